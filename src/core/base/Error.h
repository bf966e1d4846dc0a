#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace kiv {

using Json = nlohmann::json;
class Error;

struct Url {
  std::string text;
  bool operator==(const Url&) const = default;
};

using ErrorValue = std::variant<std::string, int64_t, double, Url, std::shared_ptr<const Error>>;
using ErrorInfo = std::map<std::string, ErrorValue>;

// Domains of failures that the operating system or the HTTP layer reports. Every other domain is a class's own name
// followed by "ErrorDomain".
inline constexpr std::string_view kPosixErrorDomain = "NSPOSIXErrorDomain";
inline constexpr std::string_view kURLErrorDomain = "NSURLErrorDomain";

inline constexpr std::string_view kDescriptionKey = "NSLocalizedDescription";

// What failed: a domain, a code within it, a description for people, and further facts by key.
// An immutable value, as cheap to copy as a pointer; share it between threads freely.
class Error {
 public:
  Error(std::string_view domain, int64_t code, std::string description);
  // The description is among the facts, under kDescriptionKey.
  Error(std::string_view domain, int64_t code, ErrorInfo info);

  const std::string& domain() const;
  int64_t code() const;
  const std::string& description() const;
  const ErrorInfo& info() const;

  // The text or number under a key, if there is one of that kind.
  std::optional<std::string> text(const std::string& key) const;
  std::optional<int64_t> integer(const std::string& key) const;

  Error with(std::string key, ErrorValue value) const;
  Error errorWithModifiedDescription(std::string description) const;

  bool isErrorWithDomain(std::string_view domain, int64_t code) const;
  // The thing asked for does not exist: -2 of any domain, or the system's ENOENT.
  bool isNotFound() const;
  // Trying the same network or storage operation again may succeed.
  bool isTransientError() const;
  bool isConnectionResetError() const;
  bool isB2AuthTokenError() const;
  // S3 would refuse the same request again. isTransientError() is true even for most of these errors.
  bool isRefusalByS3() const;
  bool isSSLError() const;

  Json toJSON() const;
  static std::optional<Error> fromJSON(const Json& json);

 private:
  struct Data;
  std::shared_ptr<const Data> data_;
};

// Codes that are compared without their domain: each means the same in every domain. Backup records and clients have
// these numbers too, so none may change.
namespace code {
inline constexpr int64_t kNotFound = -2;  // the thing asked for does not exist
inline constexpr int64_t kStopped = -7;
inline constexpr int64_t kReadTimeout = -11;
inline constexpr int64_t kRefused = -12;
inline constexpr int64_t kLoginRevoked = -26;  // the user has to log in to the service again
inline constexpr int64_t kNotMounted = -35;    // ends a run, as do kInternalError and kConnectionLost
inline constexpr int64_t kKeysUnreadable = -40;
inline constexpr int64_t kAddressUnverified = -41;  // the e-mail address of an account
inline constexpr int64_t kArchived = -45;
inline constexpr int64_t kWrongPassword = -46;
inline constexpr int64_t kDamaged = -47;
inline constexpr int64_t kDamagedInUpload = -48;  // the upload is tried again
inline constexpr int64_t kInternalError = -50;
inline constexpr int64_t kConnectionLost = -55;  // to a network share
}  // namespace code

// Codes of kURLErrorDomain.
namespace url {
inline constexpr int64_t kCancelled = -999, kMalformed = -1000, kTimedOut = -1001, kHostNotFound = -1003,
                         kCannotConnect = -1004, kConnectionLost = -1005, kLookupFailed = -1006,
                         kTooManyRedirects = -1007, kUnavailable = -1008, kOffline = -1009, kBadReply = -1017,
                         kTLSFailed = -1200, kUntrustedServer = -1202, kClientCertificateRefused = -1205;
}

// Codes of SFTPServerErrorDomain and S3ServiceErrorDomain. Rooms that can't use storage/ compare them, too.
namespace sftp {
inline constexpr int64_t kFingerprintChanged = -30, kServerUnavailable = -37;
}
namespace s3 {
inline constexpr int64_t kHTTPError = -51002;  // with "HTTPStatusCode", and what the service says: "AmazonCode"
}

// Makes the error of a failed system call: "<text>: <the system's own text>". This is the only place where errno
// becomes an error. The codes leave the process (in backup records, over the API), where readers expect macOS's
// numbers.
Error posixError(int errorNumber, std::string_view text);

// The numbers that posixError gives, to compare with. Never compare a code with a bare errno constant.
namespace posix {
inline constexpr int64_t kEPERM = 1, kENOENT = 2, kEINTR = 4, kEIO = 5, kENXIO = 6, kEBADF = 9, kEDEADLK = 11,
                         kEACCES = 13, kEBUSY = 16, kEEXIST = 17, kENODEV = 19, kENOTDIR = 20, kEISDIR = 21,
                         kEINVAL = 22, kETXTBSY = 26, kENOSPC = 28, kEROFS = 30, kEPIPE = 32, kEAGAIN = 35,
                         kEMSGSIZE = 40, kEPROTOTYPE = 41, kENOTSUP = 45, kEADDRNOTAVAIL = 49, kENETDOWN = 50,
                         kENETUNREACH = 51, kENETRESET = 52, kECONNABORTED = 53, kECONNRESET = 54, kENOBUFS = 55,
                         kEISCONN = 56, kENOTCONN = 57, kETIMEDOUT = 60, kECONNREFUSED = 61, kELOOP = 62,
                         kEHOSTDOWN = 64, kEHOSTUNREACH = 65, kENOTEMPTY = 66, kEDQUOT = 69, kECANCELED = 89,
                         kENODATA = 93, kEBADMSG = 94;
inline constexpr int64_t kEAUTH = 80;  // a server refused the login; Linux itself has no such error
}  // namespace posix

}  // namespace kiv
