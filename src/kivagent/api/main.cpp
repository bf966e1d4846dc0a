#include <fcntl.h>
#include <malloc.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <unistd.h>

#include <boost/asio/signal_set.hpp>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <thread>

#include "core/base/Sleep.h"
#include "core/base/ZoLog.h"
#include "core/io/Files.h"
#include "core/io/StandardStreams.h"
#include "core/io/SystemCall.h"
#include "kivagent/api/RequestHandlers.h"
#include "kivagent/api/RequestManager.h"
#include "kivagent/api/WebSocketManager.h"
#include "kivagent/management/ProSync.h"
#include "kivagent/server/KivServer.h"
#include "kivagent/settings/AgentCrashReport.h"
#include "platform/CrashHandler.h"
#include "platform/ProcessPriority.h"
#include "platform/ServiceManager.h"
#include "platform/System.h"
#include "storage/sftp/SFTPServerImpl.h"

namespace kiv {
namespace {

constexpr std::chrono::seconds kLongestEnd{15};
constexpr std::chrono::minutes kNextBeginning{1};

constexpr const char* kUsage = "usage: KivAgent [--version]\n"
                               "Runs until it gets SIGTERM or SIGINT. All its files lie below /Library, or\n"
                               "$KIV_ROOT/Library; it listens on the ports KIV_API_PORT and KIV_PUSH_PORT.\n";

// Keeps a second agent from using the same database. The scripts of a run don't inherit the lock.
Result<Descriptor> lockAgentFiles(const std::string& directory) {
  TRY(ensureDirectoryExists(directory));
  const std::string path = directory + "/agent.lock";
  Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  if (!file) return callFailed("open", path, "failed to open " + path);
  // After a kill, a program that the agent was just starting may hold the lock for a moment.
  for (int tries = 1; ::flock(file.get(), LOCK_EX | LOCK_NB) != 0; ++tries) {
    if (tries == 30) return fail(KivServer::errorDomain, -1, "Another KivAgent already uses " + directory);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  return file;
}

// The usual limit of open files is low for many workers and clients.
void allowMoreOpenFiles() {
  rlimit limit{};
  if (::getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
  limit.rlim_cur = limit.rlim_max;
  if (::setrlimit(RLIMIT_NOFILE, &limit) != 0) LOG_WARN("failed to allow more open files: {}", ::strerror(errno));
}

// Ends the agent: on the first signal with some time for its jobs, on the second at once.
class SignalHandler {
 public:
  SignalHandler(KivServer& server, ProSync& sync, RequestManager& requests, WebSocketManager& pushes)
      : server_(server),
        sync_(sync),
        requests_(requests),
        pushes_(pushes),
        signals_(server.queue.context(), SIGTERM, SIGINT) {
    signals_.async_wait([this](boost::system::error_code cancelled, int) {
      if (!cancelled) end();
    });
  }

 private:
  void end() {
    LOG_INFO("ending");
    for (const int signal : {SIGTERM, SIGINT}) std::signal(signal, [](int) { ::_exit(1); });
    server_.stop();
    // Requests may wait for the main queue, so it goes on until they have ended.
    thread_ = std::jthread([this] {
      const auto limit = std::chrono::steady_clock::now() + kLongestEnd;
      pushes_.stop();
      bool ended = sync_.stop(kLongestEnd) && requests_.stop(limit - std::chrono::steady_clock::now());
      const auto isIdle = [this] {
        bool idle = false;
        server_.queue.runAndWait([&] { idle = server_.isIdle(); });
        return idle;
      };
      while (ended && !isIdle()) {
        ended = std::chrono::steady_clock::now() < limit;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
      }
      if (ended) return server_.queue.stop();
      LOG_WARN("ending in the middle of a job");
      ::_exit(0);
    });
  }

  KivServer& server_;
  ProSync& sync_;
  RequestManager& requests_;
  WebSocketManager& pushes_;
  boost::asio::signal_set signals_;
  std::jthread thread_;
};

Result<> runAgent() {
  const KivAgentConstants& constants = KivAgentConstants::shared();
  const Descriptor lock = TRY(lockAgentFiles(constants.applicationSupportDir));
  TRY(ZoLog::shared().initializeWithLogsDir(constants.agentLogsDir, kKivAgent,
                                            System::productVersion().value_or("unknown system")));
  CrashHandler::install(AgentCrashReport::newPath(constants.root), "KivAgent " KIV_VERSION);
  allowMoreOpenFiles();
  (void)ProcessPriority::lowerCPUPriority();  // a failure is logged, and the agent goes on

  TRY(SFTPServerImpl::initializeLibrary());

  MainQueue queue;
  WebSocketManager pushes;
  const auto server = TRY(KivServer::create(constants, queue, pushes));
  for (const Error& error : server->initializationErrors())
    std::fprintf(stderr, "server initialization errors: %s\n", error.description().c_str());

  ProSync sync(*server, [&pushes] { pushes.disconnectAllWebSockets(); });
  RequestHandlers handlers(*server, sync, pushes);
  RequestManager requests(handlers);
  const SignalHandler signals(*server, sync, requests, pushes);
  int closedPorts = 2;  // on the main queue
  const auto portIsOpen = [&] {
    queue.post([&] {
      if (--closedPorts == 0) (void)ServiceManager::tellReady();  // a failure is logged, too
    });
  };
  queue.post([&] {
    server->finishInit([&sync] { return sync.start(); });
    pushes.start(constants.webSocketPort, handlers, requests, portIsOpen);
    requests.start(constants.agentRequestPort, portIsOpen);
    if (server->initializationErrors().empty()) return;
    // For a minute, clients can ask for the reason. Then the service manager starts the agent anew: a full disk may
    // have room again.
    queue.after(kNextBeginning, [] {
      LOG_ERROR("ending, to begin once more");
      ::_exit(1);
    });
  });
  queue.run();
  return {};
}

}  // namespace
}  // namespace kiv

int main(int argc, char** argv) {
  kiv::keepPlacesOfStandardStreams();
  if (argc > 1) {
    const std::string_view argument = argv[1];
    const bool isKnown = argument == "--version" || argument == "--help";
    std::fputs(argument == "--version" ? KIV_VERSION "\n" : kiv::kUsage, isKnown ? stdout : stderr);
    return isKnown ? 0 : 1;
  }
  ::mallopt(M_ARENA_MAX, 4);      // else each thread's arena would keep what jobs have freed
  std::signal(SIGPIPE, SIG_IGN);  // a write to a helper that died fails with an error
  const auto ran = kiv::runAgent();
  if (!ran) std::fprintf(stderr, "%s\n", ran.error().description().c_str());
  return ran ? 0 : 1;
}
