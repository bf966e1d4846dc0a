#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "agentapi/KivAgentAPI.h"
#include "core/base/ZoLog.h"
#include "core/io/FDInputStream.h"

// kivapi METHOD PATH [JSON | -]: one request to the agent's API, for developers and scripts.

namespace kiv {
namespace {

constexpr const char* kUsage =
    "usage: kivapi METHOD PATH [JSON | -]\n"
    "\tkivapi GET /api/v1/backups/all\n"
    "\tkivapi POST /api/v1/addFolderStorageLocation '{\"path\": \"/backups\", \"name\": \"Disk\"}'\n"
    "With \"-\" the JSON comes from standard input: other users can see arguments, so no password belongs there.\n"
    "KIV_PASSWORD in the environment is the app password.\n"
    "src/agentapi/Routes.cpp has all requests.\n";

// The agent passes over keys of a plan that it doesn't know, since other versions may have more. Here they are
// mistyped.
void nameIgnored(const Json& sent, const Json& saved) {
  for (const auto& [key, value] : sent.items())
    if (!saved.contains(key) && !value.is_null() && value != 0 && key != "encryptionPassword" &&
        key != "reportAuthenticationPassword")
      std::fprintf(stderr, "ignored: \"%s\"\n", key.c_str());
    else if (const Json* part = json::object(saved, key))
      nameIgnored(value, *part);
}

Result<std::string> reply(const std::string& method, const std::string& path, std::string body) {
  if (body == "-") body = textOf(TRY(FDInputStream(STDIN_FILENO, "standard input").slurp()));
  const char* password = std::getenv("KIV_PASSWORD");
  // All calls of a user count as one client's, so that a later call can get the results of a search.
  const std::string client = fmt::format("kivapi {}", ::getuid());
  const auto api = TRY(KivAgentAPI::create(client, password ? password : settings::kDefaultAppPassword));
  TRY(api.requireSecretKey());
  const Bytes reply = TRY(api.executeRequest(path, method, body));
  const auto json = json::parse(reply);  // an activity's log is not JSON
  if (const auto sent = json::parse(body); sent && json && method == "PUT" && path == "/api/v1/backups")
    nameIgnored(*sent, *json);
  return json ? json::writeIndented(*json) + '\n' : std::string(textOf(reply));
}

}  // namespace
}  // namespace kiv

int main(int argc, char** argv) {
  if (argc < 3 || argc > 4) {
    std::fputs(kiv::kUsage, stderr);
    return 1;
  }
  kiv::ZoLog::shared().setZoLogLevel(0);
  const auto reply = kiv::reply(argv[1], argv[2], argc == 4 ? argv[3] : "{}");
  if (!reply) {
    std::fprintf(stderr, "%s\n", reply.error().description().c_str());
    return 1;
  }
  if (std::fwrite(reply->data(), 1, reply->size(), stdout) == reply->size() && std::fflush(stdout) == 0) return 0;
  std::perror("write error");
  return 1;
}
