#include "kivagent/activity/ReportMailer.h"

#include <curl/curl.h>
#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "core/base/DateFormats.h"
#include "core/base/LocalFormats.h"
#include "core/base/Settings.h"
#include "core/base/Text.h"
#include "core/base/Utf8.h"
#include "core/base/ZoLog.h"
#include "core/crypto/Encoding.h"
#include "core/crypto/Random.h"
#include "core/io/FileInputStream.h"
#include "model/DocumentFields.h"
#include "platform/Computer.h"
#include "platform/NetworkState.h"

namespace kiv {

namespace {

// --- The report ---

std::string htmlEscaped(std::string_view text) {
  constexpr std::string_view kEntities[] = {"&amp;", "&lt;", "&gt;", "&quot;", "&#39;"};
  std::string escaped;
  for (const char c : text) {
    const size_t special = std::string_view("&<>\"'").find(c);
    special == std::string_view::npos ? escaped += c : escaped += kEntities[special];
  }
  return escaped;
}

std::string row(std::string_view label, std::string_view value) {
  return fmt::format(R"(<tr><td style="text-align: right; padding: 3px">{}</td><td style="padding: 3px">{}</td></tr>)",
                     label, htmlEscaped(value));
}

std::string logSection(const std::string& path) {
  constexpr size_t kMost = 2'000'000;
  auto log = FileInputStream(path, 0, kMost + 1).slurp();
  if (!log) return fmt::format("<p>Error reading log file: {}</p>", htmlEscaped(log.error().description()));
  std::string html;
  if (log->size() > kMost) {
    html = fmt::format("<p>(Log file is truncated to {} bytes)</p>", kMost);
    log->resize(kMost);
  }
  for (const char c : htmlEscaped(asUTF8(textOf(*log)))) c == '\n' ? html += "<br />" : html += c;
  return html;
}

// --- The message ---

// Makes a text fit for a header field or an address, where a line break would begin a new one.
std::string singleLine(std::string text) {
  std::ranges::replace_if(
      text, [](char c) { return static_cast<uint8_t>(c) < ' ' || c == '\x7F'; }, ' ');
  text.erase(0, std::min(text.find_first_not_of(' '), text.size()));
  text.erase(text.find_last_not_of(' ') + 1);
  return text;
}

// Headers are ASCII. Other text, in UTF-8, becomes encoded words: short ones, of whole characters.
std::string headerText(std::string_view text) {
  if (std::ranges::all_of(text, [](char c) { return static_cast<uint8_t>(c) < 0x80; })) return std::string(text);
  std::string words;
  while (!text.empty()) {
    size_t length = std::min<size_t>(text.size(), 39);
    while (length < text.size() && (text[length] & 0xC0) == 0x80) --length;
    words +=
        fmt::format("{}=?UTF-8?B?{}?=", words.empty() ? "" : "\r\n ", encodeBase64(bytesOf(text.substr(0, length))));
    text.remove_prefix(length);
  }
  return words;
}

std::vector<std::string> addresses(std::string_view list) {
  std::vector<std::string> addresses;
  for (;;) {
    const size_t end = std::min(list.find(';'), list.size());
    if (auto address = singleLine(std::string(list.substr(0, end))); !address.empty())
      addresses.push_back(std::move(address));
    if (end == list.size()) return addresses;
    list.remove_prefix(end + 1);
  }
}

// --- The connection ---

struct Free {
  void operator()(CURL* curl) const { curl_easy_cleanup(curl); }
  void operator()(curl_slist* list) const { curl_slist_free_all(list); }
  void operator()(curl_mime* mime) const { curl_mime_free(mime); }
};

class Lines {
 public:
  void add(const std::string& line) { list_.reset(curl_slist_append(list_.release(), line.c_str())); }
  curl_slist* get() const { return list_.get(); }

 private:
  std::unique_ptr<curl_slist, Free> list_;
};

// Records the connection, except for the mail itself and the client's part of the login, which holds the password.
struct ConnectionLog {
  static int write(CURL*, curl_infotype type, char* data, size_t size, void* log) {
    static_cast<ConnectionLog*>(log)->add(type, {data, size});
    return 0;
  }

  void add(curl_infotype type, std::string_view line) {
    if (type == CURLINFO_HEADER_IN) {
      if (!line.starts_with("221")) lastAnswer = singleLine(std::string(line));  // the farewell says no reason
      if (!line.starts_with("334")) isLoggingIn = false;
      text.append("< ").append(line);
    } else if (type == CURLINFO_HEADER_OUT) {
      if (line.starts_with("AUTH")) isLoggingIn = true;
      text.append("> ").append(isLoggingIn ? "(login)\r\n" : line);
    } else if (type == CURLINFO_TEXT) {
      text.append("* ").append(line);
    }
  }

  std::string text, lastAnswer;
  bool isLoggingIn = false;
};

// How the client introduces itself: by address, or by the computer's name when there is none or it isn't wanted.
std::string greeting(const std::string& hostname, bool byAddress) {
  const auto address = byAddress ? NetworkState::localAddressTowards(hostname) : std::nullopt;
  if (!address) return {};  // then curl takes the computer's name
  return stringByEscapingURLCharacters(fmt::format("[{}{}]", address->contains(':') ? "IPv6:" : "", *address));
}

const char* loginOptions(std::string_view authenticationType) {
  if (authenticationType == "gssapi") return "AUTH=GSSAPI";
  if (authenticationType == "md5") return "AUTH=CRAM-MD5";
  if (authenticationType == "saslplain") return "AUTH=PLAIN;AUTH=LOGIN";
  if (authenticationType == "sasllogin") return "AUTH=LOGIN";
  return nullptr;
}

}  // namespace

std::string ReportMailer::setting(std::string_view key) const {
  return document::read<std::string>(settings_, key).value_or("");
}

std::string ReportMailer::smtpServerHostname() const {
  return singleLine(setting("hostname"));
}

bool ReportMailer::smtpServerIsReachable() const {
  return NetworkState::hostIsReachable(smtpServerHostname());
}

Result<> ReportMailer::send(const BackupPlan& backupPlan, const StorageLocation& storageLocation, Date startDate,
                            Date endDate, const Activity& activity) const {
  std::string html = "<html><body><h2>Kiv Backup Report</h2><table>";
  html += row("Backup Plan:", backupPlan.name.value_or(""));
  html += row("Computer:", Computer::name());
  html += row("Storage Location:", storageLocation.displayDescription());
  html += row("Kiv version:", settings::kVersion);
  html += row("Start Time:", localText(startDate));
  html += row("End Time:", localText(endDate));
  html += row("Errors:", std::to_string(activity.errorCount));
  html += row("Scanned Bytes:", descriptionForSize(activity.countOfBytes));
  html += row("Scanned Files:", localText(activity.countOfFiles));
  if (activity.countOfBytesUploaded) {
    html += row("Uploaded Bytes (compressed):", descriptionForSize(activity.countOfBytesUploaded));
    html += row("Uploaded Files:", localText(activity.countOfFilesUploaded));
  }
  if (activity.aborted) html += row("Aborted:", activity.abortReason.value_or(""));
  html += "</table><p>Log:</p>";
  if (activity.activityLogPath) html += logSection(*activity.activityLogPath);
  if (!settings::kSupportAddress.empty())
    html +=
        fmt::format(R"(<p>Questions? Please email us at <a href="mailto:{0}">{0}</a>.</p>)", settings::kSupportAddress);
  html += "</body></html>";

  std::string subject = setting("subject");
  if (subject.empty()) subject = "Kiv backup report";
  subject +=
      activity.aborted ? " (aborted)" : fmt::format(" ({} error{})", activity.errorCount, plural(activity.errorCount));
  return sendHTMLBody(html, subject);
}

Result<> ReportMailer::checkSecurity() const {
  const std::string security = setting("connectionSecurity");
  if (security.empty() || security == "starttls" || security == "tls" || equalIgnoringCase(security, "none")) return {};
  return fail(errorDomain, -1,
              fmt::format(R"("connectionSecurity" is "{}", not "starttls", "tls" or "none")", security));
}

Result<> ReportMailer::sendTestEmail() const {
  TRY(checkSecurity());
  return sendHTMLBody("<html><body><h2>Kiv Backup</h2><p>This is a test email.</p></body></html>",
                      "Kiv Backup test email");
}

Result<> ReportMailer::sendHTMLBody(const std::string& htmlBody, const std::string& subject) const {
  if (setting("type") == BackupPlan::kEmailThroughService) return sendThroughService_(htmlBody, subject);
  const auto toAddresses = addresses(setting("toAddress"));
  if (toAddresses.empty()) return fail(errorDomain, -1, "missing to-address for email report");
  auto fromAddress = singleLine(setting("fromAddress"));
  if (fromAddress.empty()) fromAddress = settings::kSupportAddress;
  if (fromAddress.empty()) return fail(errorDomain, -1, "missing from-address for email report");
  const std::string hostname = smtpServerHostname();
  if (hostname.empty()) return fail(errorDomain, -1, "missing SMTP server for email report");

  ConnectionLog log;
  char reason[CURL_ERROR_SIZE] = "";
  const std::unique_ptr<CURL, Free> handle(curl_easy_init());  // declared late: its cleanup still writes into the log
  CURL* const curl = handle.get();

  std::string security = setting("connectionSecurity");
  if (security.empty() && document::read<bool>(settings_, "startTLS").value_or(false)) security = "starttls";
  const auto port = document::read<uint16_t>(settings_, "port");
  const bool greetsByAddress = document::read<bool>(settings_, "reportHELOUseIP").value_or(true);
  curl_easy_setopt(curl, CURLOPT_URL,
                   fmt::format("{}://{}{}/{}", security == "tls" ? "smtps" : "smtp", hostname,
                               port ? fmt::format(":{}", *port) : "", greeting(hostname, greetsByAddress))
                       .c_str());
  if (security == "starttls") curl_easy_setopt(curl, CURLOPT_USE_SSL, CURLUSESSL_ALL);
  if (const char* options = loginOptions(setting("authenticationType"))) {
    curl_easy_setopt(curl, CURLOPT_LOGIN_OPTIONS, options);
    curl_easy_setopt(curl, CURLOPT_USERNAME, setting("username").c_str());
    curl_easy_setopt(curl, CURLOPT_PASSWORD, password_.value_or("").c_str());
  }
  constexpr long kSeconds = 60;
  curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl, CURLOPT_TIMEOUT, kSeconds);

  Lines recipients;
  for (const auto& address : toAddresses) recipients.add(address);
  curl_easy_setopt(curl, CURLOPT_MAIL_FROM, fromAddress.c_str());
  curl_easy_setopt(curl, CURLOPT_MAIL_RCPT, recipients.get());

  Lines headers;
  headers.add("Date: " + textFromDate(now(), "EEE, dd MMM yyyy HH:mm:ss") + " +0000");
  headers.add("From: " + fromAddress);
  headers.add(fmt::format("To: {}", fmt::join(toAddresses, ", ")));
  headers.add("Subject: " + headerText(singleLine(asUTF8(subject))));
  headers.add(fmt::format("Message-ID: <{}@{}>", stringWithRandomUUID(), hostname));
  curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers.get());
  const std::unique_ptr<curl_mime, Free> message(curl_mime_init(curl));
  curl_mimepart* const part = curl_mime_addpart(message.get());
  curl_mime_data(part, htmlBody.data(), htmlBody.size());
  curl_mime_type(part, "text/html; charset=UTF-8");
  curl_mime_encoder(part, "base64");
  curl_easy_setopt(curl, CURLOPT_MIMEPOST, message.get());

  curl_easy_setopt(curl, CURLOPT_VERBOSE, 1L);
  curl_easy_setopt(curl, CURLOPT_DEBUGFUNCTION, ConnectionLog::write);
  curl_easy_setopt(curl, CURLOPT_DEBUGDATA, &log);
  curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, reason);

  const CURLcode result = curl_easy_perform(curl);
  LOG_DEBUG("connection log: {}", log.text);
  if (result == CURLE_OK) {
    LOG_DETAIL("sent email");
    return {};
  }
  long code = 0;
  curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &code);
  const bool refused = code >= 400;
  std::string description = *reason ? reason : curl_easy_strerror(result);
  if (refused) description += " " + log.lastAnswer;
  if (result == CURLE_OPERATION_TIMEDOUT) description = fmt::format("failed to send email within {} seconds", kSeconds);
  LOG_ERROR("failed to send email: {}", description);
  return fail(
      Error(errorDomain, refused ? code : -1, std::move(description)).with("ConnectionLog", std::move(log.text)));
}

}  // namespace kiv
