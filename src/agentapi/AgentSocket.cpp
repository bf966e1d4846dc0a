/*
 * Runs the client's end of the push channel as one coroutine for each connection, on the queue's
 * context. connect() creates the connection and starts the coroutine, which connects, shakes hands
 * and then reads messages until the socket ends. processWebSocketMessage() looks up a message's
 * command in a table, whose entry decodes the fields and calls the listener. The socket and the
 * connection point at each other, and letGo() cuts both links at once. After every wait the
 * coroutine must therefore look whether it still has an owner.
 */
#include "agentapi/AgentSocket.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/core/tcp_stream.hpp>
#include <boost/beast/websocket.hpp>
#include <map>

#include "core/base/ZoLog.h"
#include "core/crypto/Random.h"

namespace kiv {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace websocket = beast::websocket;

namespace {

// Makes co_await return the error code in a tuple instead of throwing it.
constexpr auto kOutcome = asio::as_tuple(asio::use_awaitable);

// Numbers and texts that a message lacks are 0 and empty.
struct Message {
  // Refers to the JSON of the caller, so a Message must not outlive the call of its command.
  // processWebSocketMessage() makes one for JSON objects only.
  const Json& json;
  std::string text(const char* key) const { return json::text(json, key).value_or(""); }
  int64_t integer(const char* key) const { return json::integer(json, key).value_or(0); }
  bool truth(const char* key) const { return json::truth(json, key).value_or(false); }
  Json value(const char* key) const { return json.value(key, Json()); }
  BackupPlan plan() const { return BackupPlan::fromJSON(value("backupPlan"), Form::client); }
  StorageLocation location() const { return StorageLocation::fromJSON(value("storageLocation"), Form::client); }
  int64_t locationId() const { return integer("storageLocationDbId"); }
};

using Tell = void (*)(AgentSocketListener&, const Message&);

// clang-format off
const std::map<std::string_view, Tell> kCommands = {
    {"kivServerActivityDidUpdate", [](auto& to, auto& message) {
       to.activityDidUpdate(Activity::fromJSON(message.value("activity"), Form::client)); }},
    {"kivServerBackupPlanWasAdded", [](auto& to, auto& message) { to.backupPlanWasAdded(message.plan()); }},
    {"kivServerBackupPlanWasModified", [](auto& to, auto& message) { to.backupPlanWasModified(message.plan()); }},
    {"kivServerStorageLocationWasAdded", [](auto& to, auto& message) {
       to.storageLocationWasAdded(message.location()); }},
    {"kivServerStorageLocationWasModified", [](auto& to, auto& message) {
       to.storageLocationWasModified(message.location()); }},
    {"kivAgentConfigDidChange", [](auto& to, auto& message) {
       to.kivAgentConfigDidChange(message.value("kivAgentConfig")); }},
    {"kivServerBackupPlanNoBackupsForDays", [](auto& to, auto& message) {
       // Without a number of days in the message, the listener gets 0.
       to.noBackupsForDays(message.plan(), json::unsignedInteger(message.json, "days").value_or(0)); }},
    {"kivServerCacheUsageReportSendDidFail", [](auto& to, auto& message) {
       to.cacheUsageReportSendDidFail(message.text("errorMessage")); }},
    {"kivServerLogLevelDidChange", [](auto&, auto& message) {
       // The one command that doesn't reach the listener.
       ZoLog::shared().setZoLogLevel(static_cast<int32_t>(message.integer("logLevel"))); }},
    {"kivServerBackupRecordWasDeleted", [](auto& to, auto& message) {
       to.backupRecordWasDeleted(message.locationId(), message.text("backupSetUUID"), message.text("backupFolderUUID"),
                                 json::date(message.json, "creationDate")); }},
    {"kivServerBackupRecordWasCreated", [](auto& to, auto& message) {
       to.backupRecordWasCreated(message.locationId(), message.value("json")); }},
    {"kivServerHideMenubarIconDidChange", [](auto& to, auto& message) {
       to.hideMenubarIconDidChange(message.truth("hideMenubarIcon")); }},
    {"kivServerAnimateMenubarIconDidChange", [](auto& to, auto& message) {
       to.animateMenubarIconDidChange(message.truth("animateMenubarIcon")); }},
    {"kivServerSuppressAllUserNotificationsDidChange", [](auto& to, auto& message) {
       to.suppressAllUserNotificationsDidChange(message.truth("suppressAllUserNotifications")); }},
    {"kivServerBackupFolderWasDeleted", [](auto& to, auto& message) {
       to.backupFolderWasDeleted(message.locationId(), message.text("backupSetUUID"),
                                 message.text("backupFolderUUID")); }},
    {"kivServerBackupFolderWasCreated", [](auto& to, auto& message) {
       to.backupFolderWasCreated(message.locationId(), message.text("backupSetUUID"), message.value("json")); }},
    {"kivServerKiv7UpdateVersionAvailable", [](auto& to, auto& message) {
       to.kiv7UpdateAvailable(message.value("updateJSON"), message.truth("showImmediate")); }},
    {"kivServerDidRequestWiFiSSID", [](auto& to, auto&) { to.kivServerDidRequestWiFiSSID(); }},
    {"kivServerComputerRemovedFromSubscription", [](auto& to, auto& message) {
       to.computerRemovedFromSubscription(message.locationId(), message.text("storageLocationName")); }},
};
// clang-format on

Error errorOf(const boost::system::error_code& error) {
  // Errors of system calls, such as a refused connection, go through posixError() with their
  // number. Others, such as those of the web socket protocol, get -1 and their text.
  constexpr std::string_view text = "can't connect to the agent";
  if (error.category() == boost::system::system_category()) return posixError(error.value(), text);
  return Error(AgentSocket::errorDomain, -1, fmt::format("{}: {}", text, error.message()));
}

}  // namespace

struct AgentSocket::Connection {
  Connection(AgentSocket& owner, asio::io_context& context) : owner(&owner), socket(context) {}

  // The coroutine holds the connection until the socket has ended, which may be long after the owner forgot it.
  static asio::awaitable<void> run(std::shared_ptr<Connection> self, int32_t port) {
    const asio::ip::tcp::endpoint agent(asio::ip::address_v4::loopback(), static_cast<uint16_t>(port));
    // Kept outside the handshake because the status of a declined upgrade is read from it below.
    websocket::response_type response;
    auto [error] = co_await beast::get_lowest_layer(self->socket).async_connect(agent, kOutcome);
    if (!error) std::tie(error) = co_await self->socket.async_handshake(response, "127.0.0.1", "/", kOutcome);
    // Comes before the look at the error: disconnect() closes the socket, which ends the wait with
    // an error that the listener must not hear of.
    if (!self->owner) co_return;
    if (error) {
      LOG_INFO("AgentSocket: web socket did fail: {}", error.message());
      // A declined upgrade means that the agent did answer over HTTP. Status 403 is then its
      // refusal of the key, and any other status counts as an ordinary failure.
      const bool isRefused =
          error == websocket::error::upgrade_declined && response.result() == beast::http::status::forbidden;
      if (isRefused) LOG_INFO("AgentSocket: web socket did fail with 403 error code");
      const Error failure = isRefused ? Error(errorDomain, code::kRefused, "Access denied") : errorOf(error);
      self->letGo().agentSocketConnectDidFail(failure);
      co_return;
    }

    LOG_INFO("AgentSocket: web socket is open");
    self->owner->listener_.agentSocketDidConnect();
    // The listener may call disconnect() from within agentSocketDidConnect() or while it handles a
    // message, hence the condition. The buffer is cleared after each message because async_read()
    // appends to it.
    for (beast::flat_buffer buffer; self->owner; buffer.clear()) {
      std::tie(error, std::ignore) = co_await self->socket.async_read(buffer, kOutcome);
      if (!self->owner) co_return;
      if (error) break;
      const auto data = buffer.data();
      // A message that can't be processed is logged and the connection goes on.
      const auto result = self->owner->processWebSocketMessage({static_cast<const uint8_t*>(data.data()), data.size()});
      if (!result) LOG_ERROR("AgentSocket: error processing web socket message: {}", result.error());
    }
    // Needed for the case that the loop ended by its condition, with no owner left.
    if (!self->owner) co_return;
    // Filled from the close frame of the agent. If the connection broke without one, the reason is
    // empty, and the listener is told that no authentication is required.
    const auto reason = self->socket.reason();
    LOG_INFO("AgentSocket: websocket closed with code: {}, reason: {}, wasClean: {}", static_cast<int>(reason.code),
             reason.reason.c_str(), error == websocket::error::closed ? "YES" : "NO");
    self->letGo().agentSocketDidDisconnect(reason.reason == "authentication required");
  }

  // Forgets the connection before the listener hears of its end, because the listener may connect anew at once.
  AgentSocketListener& letGo() {
    // Taken first, since the owner is out of reach two lines below. The reset doesn't destroy this
    // object: while connection_ is set, the coroutine is still running and holds a share of its
    // own.
    AgentSocketListener& listener = owner->listener_;
    owner->connection_.reset();
    owner = nullptr;
    return listener;
  }

  // Also the sign by which run() knows that it must stay silent.
  AgentSocket* owner;  // null once it has forgotten this connection
  websocket::stream<beast::tcp_stream> socket;
};

// The UUID is made once, so the agent sees the same one after a reconnection.
AgentSocket::AgentSocket(MainQueue& queue, AgentSocketListener& listener)
    : queue_(queue), listener_(listener), clientUUID_(stringWithRandomUUID()) {}

AgentSocket::~AgentSocket() {
  // Without this, the coroutine would go on to use an owner that no longer exists.
  disconnect();
}

void AgentSocket::connect(const APIAuthenticator& authenticator, int32_t port) {
  if (connection_) {
    LOG_INFO("AgentSocket: socket already created");
    return;
  }
  connection_ = std::make_shared<Connection>(*this, queue_.context());
  auto& socket = connection_->socket;
  // The header and the HMAC must carry the very same text, so the time is taken once.
  const std::string date = std::to_string(wholeSecondsSince1970(now()));
  // The handshake runs after connect() has returned, so the lambda holds copies. The HMAC is
  // computed here, and the authenticator isn't needed any longer.
  socket.set_option(websocket::stream_base::decorator(
      [date, uuid = clientUUID_, hmac = authenticator.base64HMAC(date)](websocket::request_type& request) {
        request.set(apiheader::kClientUUID, uuid);
        request.set(apiheader::kDateSeconds, date);
        request.set(apiheader::kHMAC, hmac);
      }));
  // The handshake has 30 seconds, but an open channel may be silent for any length of time, since
  // the agent speaks when something changes.
  socket.set_option(websocket::stream_base::timeout{.handshake_timeout = std::chrono::seconds(30),
                                                    .idle_timeout = websocket::stream_base::none(),
                                                    .keep_alive_pings = false});
  // The copy of connection_ that goes along keeps the connection alive for the coroutine.
  asio::co_spawn(queue_.context(), Connection::run(connection_, port), asio::detached);
}

void AgentSocket::disconnect() {
  if (!connection_) return;
  // The socket is closed first because letGo() clears connection_. The pending wait then ends with
  // an error, and run() finds no owner and returns.
  beast::get_lowest_layer(connection_->socket).close();
  connection_->letGo();
}

Result<> AgentSocket::processWebSocketMessage(ByteView message) {
  LOG_DEBUG("web socket message: {}", textOf(message));
  const Json json = TRY(json::parse(message));
  if (!json.is_object())
    return fail(errorDomain, -1, fmt::format("unexpected web socket message: {}", textOf(message)));
  // A command that is missing or isn't a text becomes the empty name, which is in no entry and so
  // is reported as unknown.
  const std::string name = json::text(json, "command").value_or("");
  const auto command = kCommands.find(name);
  if (command == kCommands.end()) return fail(errorDomain, -1, "unknown web socket command: " + name);
  command->second(listener_, {json});
  return {};
}

}  // namespace kiv
