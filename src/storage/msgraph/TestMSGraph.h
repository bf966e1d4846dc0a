#pragma once

#include "core/base/Text.h"
#include "core/crypto/Digest.h"
#include "core/crypto/QuickXorHash.h"
#include "storage/cloud/TestCloud.h"

namespace kiv {

// Microsoft Graph with one drive, the server for its access tokens and that for uploads, as far as we and rclone use
// them. Revoking a refresh token also ends the access tokens that it gave.
class TestMSGraph final : public TestCloudService {
 public:
  TestMSGraph() { store.ignoresCase = true; }

  static Json settings() {  // for CloudServices
    return {{"microsoft", {{"clientId", "id"}, {"clientSecret", "secret"}, {"redirectURI", "https://kiv"}}}};
  }

  Json quota{{"total", 2'000'000'000}, {"remaining", 1'500'000'000}};
  std::string driveType = "business";
  bool tellsSHA1 = false;  // beside quickXorHash
  int granted = 0;

  bool hasHost(std::string_view host) const override {
    return host == "graph.microsoft.com" || host == "login.microsoftonline.com" || host == "up.microsoft.com";
  }
  std::string uploads() const override { return "PUT up.microsoft.com"; }

  TestHTTPResponse refusal(int status) const override {
    return error(status, status == 401   ? "InvalidAuthenticationToken"
                         : status == 404 ? "itemNotFound"
                                         : "generalException");
  }

  TestHTTPResponse reply(const TestHTTPRequest& request) override {
    const std::string host = headerOf(request, "Host"), path = unescaped(request.path);
    if (host.starts_with("login.")) return grant(request);
    if (host.starts_with("up.")) return replyToUpload(request, path);
    if (path.starts_with("/download/")) {
      if (request.query != kPermission) return refusal(401);
      const auto* const file = store.object(lastPathComponent(path));
      return file ? contentResponse(request, file->newest().bytes) : error(404, "itemNotFound");
    }

    const std::string login = headerOf(request, "Authorization");
    const auto token = tokens_.find(login.substr(std::min<size_t>(login.size(), 7)));
    if (login != kRclone && (token == tokens_.end() || revoked.contains(token->second))) return refusal(401);
    if (!request.path.starts_with("/v1.0/")) return error(400, "BadRequest");  // "Invalid version"
    return replyAt(request, path.substr(5));
  }

 private:
  struct Upload {
    std::string parentId, name, bytes;
    size_t length = 0;
  };
  static constexpr std::string_view kRclone = "Bearer rclone", kPermission = "tempauth=microsoft-permission";

  TestHTTPResponse grant(const TestHTTPRequest& request) {
    auto fields = formFields(request.body);
    if (request.method != "POST" || request.path != "/common/oauth2/v2.0/token" ||
        headerOf(request, "Content-Type") != "application/x-www-form-urlencoded" || fields["client_id"] != "id" ||
        fields["client_secret"] != "secret" || fields["redirect_uri"] != "https://kiv" ||
        fields["grant_type"] != "refresh_token")
      return jsonResponse({{"error", "invalid_request"}}, 400);
    const std::string refreshToken = fields["refresh_token"];
    if (!refreshToken.starts_with("microsoft-refresh") || revoked.contains(refreshToken))
      return jsonResponse({{"error", "invalid_grant"}}, 400);
    const std::string token = fmt::format("microsoft-access-{}", ++granted);
    tokens_[token] = refreshToken;
    return jsonResponse({{"token_type", "Bearer"},
                         {"expires_in", 3'599},
                         {"access_token", token},
                         {"refresh_token", fmt::format("microsoft-refresh-{}", granted)}});
  }

  TestHTTPResponse replyAt(const TestHTTPRequest& request, std::string path) {
    if (path == "/me/" || path == "/me") return jsonResponse({{"userPrincipalName", "anna@example.com"}});
    const Json drive{{"id", "drive"}, {"driveType", driveType}, {"quota", quota}};
    if (path == "/drives" || path == "/me/drives") return jsonResponse({{"value", {drive}}});
    const auto skip = [&path](std::string_view part) {
      const bool isThere = path.starts_with(part);
      if (isThere) path.erase(0, part.size());
      return isThere;
    };
    if (!skip("/me/drive") && !skip("/drives/drive") && !skip("/drive")) return error(400, "BadRequest");
    if (path.empty()) return jsonResponse(drive);

    // The path is "/root" or "/items/ID", then perhaps a path from there between colons, then perhaps an action.
    auto* object = store.object(TestCloudStore::kRootId);
    if (skip("/items/")) {
      object = store.object(path.substr(0, path.find_first_of("/:")));
      path.erase(0, std::min(path.find_first_of("/:"), path.size()));
    } else if (!skip("/root")) {
      return error(400, "BadRequest");
    }
    std::string below;
    if (skip(":")) {
      const size_t end = std::min(path.find(':'), path.size());
      below = path.substr(0, end);
      path.erase(0, std::min(end + 1, path.size()));
    }
    if (!object) return error(404, "itemNotFound");
    const std::string at = fullPath(*object) + below;
    if (at.contains("//")) return error(400, "invalidRequest");
    return replyAt(request, at, path);
  }

  TestHTTPResponse replyAt(const TestHTTPRequest& request, const std::string& path, const std::string& action) {
    const Json args = headerOf(request, "Content-Type").starts_with("application/json")
                          ? json::parse(std::string_view(request.body)).value_or(Json())
                          : Json();
    if (const bool isSession = action == "/createUploadSession" && request.method == "POST";
        isSession || (action == "/content" && request.method == "PUT")) {
      const auto* const item = json::object(args, "item");
      const auto* const folder = store.atPath(stringByDeletingLastPathComponent(path));
      if (!folder) return error(404, "itemNotFound");  // not every account makes missing folders by itself
      const auto* const present = store.atPath(path);
      if (!folder->isFolder() ||
          (present &&
           (present->isFolder() ||
            (item && json::text(*item, "@microsoft.graph.conflictBehavior").value_or("replace") != "replace"))))
        return error(409, "nameAlreadyExists");
      const Upload upload{.parentId = folder->id, .name = lastPathComponent(path), .bytes = {}};
      if (!isSession) return finish(upload, request.body);
      const std::string id = std::to_string(++lastUpload_);
      uploads_[id] = upload;
      return jsonResponse({{"uploadUrl", fmt::format("https://up.microsoft.com/{}?{}", id, kPermission)},
                           {"nextExpectedRanges", {"0-"}}});
    }

    auto* const object = store.atPath(path);
    if (!object) return error(404, "itemNotFound");
    if (action == "/content")
      return {.status = 302, .headers = {{"Location", fmt::format("/download/{}?{}", object->id, kPermission)}}};
    if (action == "/children" && request.method == "POST") {
      const auto name = json::text(args, "name").value_or("");
      if (store.child(object->id, name)) return error(409, "nameAlreadyExists");
      return jsonResponse(itemOf(store.add(object->id, name)), 201);
    }
    if (action == "/children") return list(request, *object);
    if (!action.empty()) return error(400, "BadRequest");
    if (request.method == "DELETE") {
      store.remove(object->id);
      return {.status = 204};
    }
    if (request.method == "PATCH") object->facts.merge_patch(args);
    return jsonResponse(itemOf(*object));
  }

  TestHTTPResponse list(const TestHTTPRequest& request, const TestCloudObject& folder) {
    auto children = store.children(folder.id);
    auto query = formFields(request.query);
    const size_t wanted = query.contains("$top") ? std::stoul(query["$top"]) : 200;
    const std::string next = store.takePage(children, std::min(pageSize, wanted), query["$skiptoken"]);
    Json page{{"value", Json::array()}};
    for (const auto* child : children) page["value"].push_back(itemOf(*child));
    if (!next.empty())
      page["@odata.nextLink"] =
          fmt::format("https://graph.microsoft.com{}?access_token=microsoft-access&$top={}&$skiptoken={}", request.path,
                      wanted, stringByEscapingURLCharacters(next));
    return jsonResponse(page);
  }

  TestHTTPResponse replyToUpload(const TestHTTPRequest& request, const std::string& path) {
    const auto found = uploads_.find(lastPathComponent(path));
    if (found == uploads_.end()) return error(404, "itemNotFound");
    const std::string login = headerOf(request, "Authorization");  // the service may refuse one; rclone sends its own
    if (request.query != kPermission || (!login.empty() && login != kRclone)) return refusal(401);
    Upload& upload = found->second;
    if (request.method == "PUT") {
      unsigned long long first = 0, last = 0, length = 0;
      if (std::sscanf(headerOf(request, "Content-Range").c_str(), "bytes %llu-%llu/%llu", &first, &last, &length) !=
              3 ||
          last - first + 1 != request.body.size() || (last + 1 != length && request.body.size() % 327'680))
        return error(400, "invalidRequest");
      if (first != upload.bytes.size()) return error(416, "invalidRange");
      upload.bytes += request.body;
      if (upload.bytes.size() == length) {
        const Upload whole = std::move(upload);
        uploads_.erase(found);
        return finish(whole, whole.bytes);
      }
    }
    return jsonResponse({{"nextExpectedRanges", {fmt::format("{}-", upload.bytes.size())}}},
                        request.method == "PUT" ? 202 : 200);
  }

  TestHTTPResponse finish(const Upload& upload, const std::string& bytes) {
    auto* const present = store.child(upload.parentId, upload.name);
    auto& file = present ? *present : store.add(upload.parentId, upload.name);
    store.write(file, bytes);
    return jsonResponse(itemOf(file), present ? 200 : 201);
  }

  std::string fullPath(const TestCloudObject& object) {
    if (object.id == TestCloudStore::kRootId) return "";
    return fmt::format("{}/{}", fullPath(*store.object(object.parentId)), object.name);
  }

  Json itemOf(const TestCloudObject& object) const {
    Json item{
        {"id", object.id}, {"name", object.name}, {"parentReference", {{"id", object.parentId}, {"driveId", "drive"}}}};
    const auto date =
        textFromDate(object.isFolder() ? object.created : object.newest().modified, "yyyy-MM-ddTHH:mm:ss.SSSZ");
    item["lastModifiedDateTime"] = date;
    item["fileSystemInfo"] = {{"createdDateTime", date}, {"lastModifiedDateTime", date}};
    if (object.isFolder()) {
      item["folder"] = Json::object();
    } else {
      const std::string& bytes = object.newest().bytes;
      item["size"] = bytes.size();
      item["file"]["hashes"]["quickXorHash"] = QuickXorHash::hashData(bytesOf(bytes));
      if (tellsSHA1)
        item["file"]["hashes"]["sha1Hash"] =
            uppercase(hexStringWithData(Digest::of(Digest::Kind::sha1, {bytesOf(bytes)})));
    }
    if (object.facts.is_object()) item.merge_patch(object.facts);
    return item;
  }

  static std::string uppercase(std::string text) {
    std::ranges::transform(text, text.begin(), [](unsigned char c) { return static_cast<char>(std::toupper(c)); });
    return text;
  }
  static TestHTTPResponse error(int status, const std::string& code) {
    return jsonResponse({{"error", {{"code", code}, {"message", "sorry"}}}}, status);
  }

  std::map<std::string, std::string> tokens_;  // access tokens, and which refresh token gave them
  std::map<std::string, Upload> uploads_;      // by the id in their links
  int lastUpload_ = 0;
};

}  // namespace kiv
