/*
 * Turns a user's version-5 settings into storage locations and backup plans. It first takes a
 * fresh copy of the user's library and reads the general configuration from it, then goes through
 * the target files in order, finding or saving a location for each and then finding or making a
 * plan. The configuration is read once and shared by all targets, so it has to be there before the
 * first of them. A plan that fails adds a text to the result and the next target goes on, while a
 * failure to copy, to read a target or to save a location ends the import. What was saved by then
 * stays and is found again when the import is repeated.
 */
#include "kivagent/server/Kiv5SettingsImporter.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>

#include "backupset/earlier/Kiv5Text.h"
#include "core/base/ZoLog.h"
#include "core/codec/PropertyList.h"
#include "core/crypto/Random.h"
#include "core/http/URL.h"
#include "core/io/Files.h"
#include "kivagent/run/StorageLocationReachability.h"
#include "kivagent/server/Adoption.h"
#include "kivagent/server/BackupSets.h"
#include "kivagent/server/Kiv5Library.h"
#include "kivagent/server/Plans.h"
#include "model/S3Regions.h"

namespace kiv {
namespace {

// --- Reading ---

bool plistTruth(const Json& plist, std::string_view key) {
  // A key that is absent or can't be read as a bool counts as off.
  return document::read<bool>(plist, key).value_or(false);
}
int64_t plistInteger(const Json& plist, std::string_view key) {
  // Zero for an absent key is a meaningful choice to some callers: it gives the schedule "Hourly"
  // and the authentication type "none".
  return document::read<int64_t>(plist, key).value_or(0);
}
Json objectIn(const Json& json, std::string_view key) {
  // An absent key gives an empty object, so lookups can be chained without a check between them.
  const Json* const object = json::object(json, key);
  return object ? *object : Json::object();
}

Result<Json> readPropertyList(const std::string& path) {
  const Bytes content = TRY(contentsOfFile(path));
  auto plist = PropertyList::parse(content);
  // The parser gets bytes and no path, so the path is logged here before the error is passed on.
  if (!plist) LOG_ERROR("failed to parse {}: {}", path, plist.error());
  return plist;
}

// Gives nothing if the file can't be read, can't be parsed or holds something other than an array.
// The caller then has no list, which is different from having an empty one.
std::optional<Json> readList(const std::string& path) {
  const auto content = contentsOfFile(path);
  if (!content) LOG_ERROR("failed to read {}: {}", path, content.error());
  if (!content) return {};
  auto list = json::parse(*content);
  if (!list) LOG_ERROR("failed to parse {}: {}", path, list.error());
  return list && list->is_array() ? std::optional(*std::move(list)) : std::nullopt;
}

Json emailReport(const Json& config) {
  // With reports off, the other mail settings are not carried over.
  if (!plistTruth(config, "emailEnabled")) return {{"when", "never"}};
  constexpr const char* kAuthenticationTypes[] = {"none", "gssapi", "md5", "saslplain", "sasllogin"};
  Json report{{"when", plistTruth(config, "emailErrorsOnly") ? "only when errors occur" : "always"},
              {"startTLS", plistTruth(config, "emailUseTLS")}};
  const int64_t type = plistInteger(config, "emailAuthenticationType");
  // The number is an index into the names above: 3 gives "saslplain", while 7 or -1 leaves the key
  // out of the report.
  if (type >= 0 && type < std::ssize(kAuthenticationTypes)) report["authenticationType"] = kAuthenticationTypes[type];
  for (const auto& [key, from] : {std::pair("fromAddress", "emailFromAddress"),
                                  {"toAddress", "emailToAddress"},
                                  {"subject", "emailSubject"},
                                  {"hostname", "emailSMTPHostname"},
                                  {"username", "emailUsername"}})
    json::setIfPresent(report, key, kiv5Text(config, from));
  if (config.contains("emailSMTPPort")) report["port"] = config["emailSMTPPort"];
  return report;
}

// --- Storage locations ---

void setTypeByHost(StorageLocation& location) {
  // The known regions are asked in turn, and the first that has this host decides type, name and
  // region. A host that none of them knows, or an empty one, is taken as a compatible server with
  // the region "us-east-1".
  const std::string host = location.hostname.value_or("");
  const auto set = [&](const char* type, const char* name, std::string_view region) {
    location.providerType = type;
    location.name = name;
    location.regionName = region;
  };
  if (const auto* wasabi = WasabiRegion::regionWithHostname(host))
    set("wasabi", "Wasabi", wasabi->regionName);
  else if (const auto* tencent = TencentCloudStorageRegion::regionWithHostname(host))
    set("tencent", "Tencent Cloud Storage", tencent->regionName);
  else if (const auto* aws = AWSRegion::regionWithHostname(host))
    set("s3", "AWS", aws->regionName);
  else
    set("s3compatible", "S3-Compatible", "us-east-1");
}

// Builds an unsaved location from an endpoint's URL. It has no dbId yet, and saveLocation drops
// it, with its new UUID, if a location for the same place exists.
StorageLocation locationAt(const std::string& endpoint) {
  const URL url(endpoint);
  const std::string path = stringByDeletingTrailingSlash(percentDecoded(url.path));
  StorageLocation location{.active = true,
                           .useSSL = url.scheme != "http",
                           .uuid = stringWithRandomUUID(),
                           .name = endpoint,
                           .providerType = url.scheme,
                           .hostname = url.host,
                           .port = url.port,
                           .username = url.user,
                           .path = path};
  // The endpoint itself is the name of last resort. A provider that is known by the URL's scheme
  // replaces it here, and the two cases below set names of their own, so they have to come later.
  if (!location.provider().type.empty()) location.name = location.provider().displayName;
  if (url.scheme == "http" || url.scheme == "https") setTypeByHost(location);
  if (url.scheme == "file") {
    location.providerType = "folder";
    location.name = lastPathComponent(path);
    // The root directory has no last component to serve as a name.
    if (location.name->empty() || location.name == "/") location.name = "Folder";
  }
  // The private folder of an app is spelled differently today: "/appdata/Backups" becomes
  // "/appDataFolder/Backups".
  constexpr std::string_view kAppData = "/appdata/";
  if (url.scheme == "googledrive" && path.starts_with(kAppData))
    location.path = "/appDataFolder/" + path.substr(kAppData.size());
  return location;
}

// Once a folder location has been used, its path has the volume before a colon ("/Volumes/Disk:/Backups"), or the
// volume's identifier.
std::string placeOf(const StorageLocation& location, const StorageServices& services) {
  // Folders are compared by the prefix that an opened file system reports. If the folder can't be
  // opened, for example because its disk is absent, the colon is erased instead, so that
  // "/Volumes/Disk:/Backups" still equals "/Volumes/Disk/Backups". Paths that start with "//" and
  // those of other providers are compared as they are.
  std::string path = location.path.value_or("");
  if (location.providerType != "folder" || path.starts_with("//")) return path;
  StorageLocation copy = location;
  copy.dbId.reset();
  if (const auto slfs = StorageLocationFS::open(copy, services, nullptr)) return slfs->pathPrefix();
  std::erase(path, ':');
  return path;
}

// The names of locations are not compared: a password and a plan belong to a server.
bool isSamePlace(const StorageLocation& a, const StorageLocation& b, const StorageServices& services) {
  const auto portOf = [](const StorageLocation& location) {
    // An SFTP location without a port equals one with port 22. For other types, an absent port
    // equals only another absent one or 0.
    return location.port.value_or(location.providerType == "sftp" ? 22 : 0);
  };
  // When the provider's own entry has a host, hostname and port say nothing about the place and
  // are ignored.
  const bool isSameHost = !a.provider().host.empty() || (a.hostname == b.hostname && portOf(a) == portOf(b));
  return a.providerType == b.providerType && isSameHost && a.username == b.username &&
         placeOf(a, services) == placeOf(b, services);
}

// --- Plans ---

std::string timeAt(const Json& schedule, const char* key) {
  // The hour is forced into a day: 7 gives "07:00", 25 gives "23:00", and an absent key gives
  // "00:00".
  return fmt::format("{:02}:00", std::clamp<int64_t>(plistInteger(schedule, key), 0, 23));
}

// Translates a target's schedule. Types other than 1 and 2, and a target that has no schedule,
// become "Hourly". The weekly and monthly values are fixed, as nothing is read for them.
Json scheduleOf(const Json& target) {
  const Json old = objectIn(target, "targetSchedule");
  const int64_t type = plistInteger(old, "type");
  Json schedule{{"type", type == 1   ? "Daily"
                         : type == 2 ? "Manual"
                                     : "Hourly"},
                {"everyHours", plistInteger(old, "numberOfHours")},
                {"minutesAfterHour", plistInteger(old, "minutesAfterHour")},
                {"daysOfWeek", {"Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"}},
                {"everyWeeks", 1},
                {"dayOfWeek", "Mon"},
                {"timeOfDay", timeAt(old, "backupHour")},
                {"monthlyIndex", "first"},
                {"dayOfMonth", "day"},
                {"startWhenVolumeIsConnected", false},
                {"pauseDuringWindow", plistTruth(old, "pauseDuringWindow")}};
  // timeAt would turn an absent hour into "00:00", so the key is set only if there was an hour.
  if (old.contains("pauseFromHour")) schedule["pauseFrom"] = timeAt(old, "pauseFromHour");
  if (old.contains("pauseToHour")) schedule["pauseTo"] = timeAt(old, "pauseToHour");
  return schedule;
}

// Serves one request. import() fills config_ and the two lists, and importTarget and takeSettings
// read them, so neither may be called before that.
class Importer final {
 public:
  // copy_ is built from the user's name before import() has checked it. Nothing may use the path
  // until that check has passed.
  Importer(KivServer& server, const Json& request)
      : server_(server),
        username_(json::text(request, "username").value_or("")),
        homeDirectory_(json::text(request, "homeDirectory").value_or("")),
        secrets_(objectIn(request, "secretsByTargetUUID")),
        encryptionPasswords_(objectIn(request, "encryptionPasswordsByComputerUUID")),
        smtpPassword_(json::text(request, "smtpPassword")),
        copy_(fmt::format("{}/kiv5libraries/{}", server.constants.applicationSupportDir, username_)) {}

  Result<Json> import();

 private:
  Result<> copyLibrary();
  Result<> importTarget(const Json& target);
  Result<StorageLocation> saveLocation(StorageLocation location, const Json& secrets);
  Result<> makePlan(const Json& target, const std::string& targetUUID, const StorageLocation& location,
                    const std::string& computerUUID, const std::string& encryptionPassword);
  Result<> storePassword(int64_t planDbId, const std::string& encryptionPassword);
  void moveCachedIndexes(const std::string& targetUUID, const std::string& computerUUID, int64_t storageLocationDbId);
  void takeSettings(BackupPlan& plan, const Json& target, const StorageLocation& location) const;

  KivServer& server_;
  const std::string username_, homeDirectory_;
  const Json secrets_, encryptionPasswords_;
  const std::optional<std::string> smtpPassword_;
  // Must stay below username_: members are initialized in the order of their declaration, and this
  // one is made from the name.
  const std::string copy_;  // the library's copy
  Json config_;
  std::optional<Json> interfaces_, wirelessNetworks_;  // if set, backups may use no others
  Json errors_ = Json::array();
};

Result<Json> Importer::import() {
  // The name becomes that of a directory.
  if (username_.empty() || username_ == "." || username_ == ".." || username_.contains('/') || username_.contains('\0'))
    return failure(fmt::format("not the name of a user: {:?}", username_));
  // The check of the name has to come first, since this removes whatever is at copy_. With the
  // name "..", that would be applicationSupportDir itself.
  TRY(copyLibrary());
  const std::string configPath = copy_ + "/config/app_config.plist";
  // A user who never set up version 5 is no error: the result is an empty list of errors.
  if (!std::filesystem::exists(configPath)) {
    LOG_INFO("not importing Kiv 5 data because no app_config.plist found");
    return Json{{"errors", errors_}};
  }
  config_ = TRY(readPropertyList(configPath));
  if (plistTruth(config_, "useSpecificNetworkInterfaces"))
    interfaces_ = readList(copy_ + "/config/kivnetworkinterfaces.json");
  if (plistTruth(config_, "useSpecificWirelessNetworks"))
    wirelessNetworks_ = readList(copy_ + "/config/wirelessnetworks.json");

  const std::string targets = copy_ + "/config/targets";
  auto names = contentsOfDirectory(targets);
  // A missing directory means that there are no targets. Any other error must not pass for that,
  // so it ends the import.
  if (!names && !names.error().isNotFound()) return fail(names.error());
  // Sorting makes the order the same each time. It matters when two targets lead to the same
  // place, because the second uses the location that the first has saved.
  if (names) std::ranges::sort(*names);
  for (const std::string& name : names.value_or(std::vector<std::string>())) {
    if (!name.ends_with(".target")) continue;  // other programs leave files of their own everywhere
    const Json target = TRY(readPropertyList(targets + "/" + name));
    TRY(importTarget(target));
  }
  return Json{{"errors", errors_}};
}

Result<> Importer::copyLibrary() {
  std::error_code error;
  // An earlier import may have left its copy, and copyKiv5Library needs a destination that doesn't
  // exist. remove_all reports no error when there is nothing to remove.
  std::filesystem::remove_all(copy_, error);
  if (error) return fail(posixError(error.value(), "failed to remove " + copy_));
  TRY(copyKiv5Library(homeDirectory_ + "/Library/Kiv", copy_));
  // app_info.json tells how version 5 has cut the files of these backups.
  const std::string history = copy_ + "/app_info.json";
  // Without this file the import goes on, just as it does when the file can't be moved.
  if (!std::filesystem::exists(history)) return {};
  // This replaces an app_info.json that is already there, so the user who is imported last
  // determines it.
  std::filesystem::rename(history, server_.constants.applicationSupportDir + "/app_info.json", error);
  if (error) LOG_ERROR("failed to move app_info.json: {}", error.message());
  return {};
}

// Saves the target's location first, then finds or makes its plan. The location stays even if the
// plan fails.
Result<> Importer::importTarget(const Json& target) {
  const std::string targetUUID = kiv5Text(target, "uuid").value_or("");
  LOG_INFO("import: found targetUUID {}", targetUUID);
  const StorageLocation location = TRY(
      saveLocation(locationAt(json::text(target, "endpointDescription").value_or("")), objectIn(secrets_, targetUUID)));

  const auto computerUUID = json::text(objectIn(config_, "computerUUIDsByTargetUUID"), targetUUID);
  const auto encryptionPassword = json::text(encryptionPasswords_, computerUUID.value_or(""));
  // Without a computer's UUID or a password for it, the target ends here with just its location.
  if (!computerUUID || !encryptionPassword) return {};
  // A computer that already has an active plan at this location gets no second one; at most its
  // password is replaced.
  const auto known = TRY(activePlanDbId(server_, *location.dbId, *computerUUID));
  const auto made = known ? storePassword(*known, *encryptionPassword)
                          : makePlan(target, targetUUID, location, *computerUUID, *encryptionPassword);
  if (made) return {};
  LOG_ERROR("failed to import backup plan {}: {}", *computerUUID, made.error());
  // The failure of one plan is kept for the result, and success is returned so that import() goes
  // on with the next target. The fallback text keeps an entry from being empty.
  errors_.push_back(made.error().description().empty() ? "Unknown error" : made.error().description());
  return {};
}

// Saves the location, or uses the one that exists for the same place, with the secrets that came with the request.
Result<StorageLocation> Importer::saveLocation(StorageLocation location, const Json& secrets) {
  auto password = kiv5Text(secrets, "password");
  std::optional<std::string> passphrase, privateKeyPath;
  if (std::error_code error;
      password && password->starts_with('/') && std::filesystem::is_regular_file(*password, error)) {
    // The password field may hold the path of a private key instead. If it starts with a slash and
    // names an existing file, it becomes privateKeyPath, and the exchange empties password so that
    // the path isn't stored as a secret. A password that merely starts with a slash stays a
    // password.
    privateKeyPath = std::exchange(password, {});
    passphrase = kiv5Text(secrets, "passphrase");
  }
  // A folder needs no login, so a password that came with it is dropped before it can set
  // hasPassword.
  if (location.providerType == "folder") password.reset();

  const auto locations = TRY(server_.locations.activeStorageLocations());
  const auto known = std::ranges::find_if(
      locations, [&](const StorageLocation& each) { return isSamePlace(each, location, server_.storage); });
  if (known != locations.end()) {
    // The existing location wins as a whole, with its name and UUID. From the new one, only the
    // secrets below are added.
    location = *known;
    LOG_INFO("reusing existing storage location: {}", location.displayDescription());
  }
  // Has to be taken before the changes below, since comparing with it tells whether an existing
  // location needs saving at all.
  const Json before = location.toJSON();
  // With |=, a request without secrets doesn't clear the flag of a location that already has a
  // password.
  location.hasPassword |= password.has_value();
  location.hasPrivateKeyPassphrase |= passphrase.has_value();
  if (privateKeyPath) location.privateKeyPath = privateKeyPath;
  if (!location.dbId || location.toJSON() != before) location = TRY(server_.locations.saveStorageLocation(location));
  // Secrets are filed under the location's dbId, which a new location gets only when it is saved,
  // so they come after that.
  if (password) TRY(server_.secrets.save(Secret::passwordForStorageLocationDbId(*location.dbId), *password));
  if (passphrase)
    TRY(server_.secrets.save(Secret::privateKeyPassphraseForStorageLocationDbId(*location.dbId), *passphrase));
  return location;
}

Result<> Importer::makePlan(const Json& target, const std::string& targetUUID, const StorageLocation& location,
                            const std::string& computerUUID, const std::string& encryptionPassword) {
  // This comes before the check of reachability, so the indexes are moved even if no plan is made
  // now. When the import is repeated, those already at the destination are left alone.
  moveCachedIndexes(targetUUID, computerUUID, *location.dbId);
  // Asking first gives an error that names the computer and the cause, instead of whatever
  // findPlan would meet.
  const auto reached = isStorageLocationReachable(location, server_.storage, server_.services, &server_.opDelegate());
  if (!reached)
    return failure(fmt::format("Cannot import Kiv 5 settings for {} because storage location is unreachable: {}",
                               computerUUID, reached.error().description()));
  FoundPlan found = TRY(findPlan(server_, *location.dbId, computerUUID, encryptionPassword, PasswordCheck::inFirstRun));
  // The settings and the mail password have to be in place before insertFoundPlan, which gets them
  // together with the plan.
  takeSettings(found.plan, target, location);
  found.smtpPassword = smtpPassword_;
  TRY(insertFoundPlan(server_, found));
  return {};
}

// Until the plan's first run has taken the set over, a wrong password of an earlier import can be replaced.
Result<> Importer::storePassword(int64_t planDbId, const std::string& encryptionPassword) {
  BackupPlan plan = TRY(server_.plans.backupPlanWithDbId(planDbId));
  LOG_INFO("already imported backup plan {}", plan.planUUID);
  // Tested before waiting for the lease, so a plan whose set has been taken over returns at once
  // and keeps its password.
  if (!plan.needsKiv5Buckets) return {};
  // The lease is held until the function returns, so it also covers the saving of the password.
  // Waiting may take as long as somebody else holds it, which is why the plan is read and tested
  // again afterwards.
  const auto lease = TRY(waitForBackupSet(server_, plan.storageLocationDbId.value_or(0), plan.planUUID));
  plan = TRY(server_.plans.backupPlanWithDbId(planDbId));
  if (!plan.needsKiv5Buckets) return {};  // a run has ended meanwhile
  return server_.secrets.save(Secret::encryptionPasswordForBackupPlanDbId(planDbId), encryptionPassword);
}

// The plan's first run need not download the indexes that are moved here. It does download those that can't be moved,
// or were changed while they were copied.
void Importer::moveCachedIndexes(const std::string& targetUUID, const std::string& computerUUID,
                                 int64_t storageLocationDbId) {
  // Both UUIDs become single components of a path, and a slash would make them lead to another
  // directory. Nothing is lost by returning, as the indexes are just a cache.
  if (targetUUID.contains('/') || computerUUID.contains('/')) return;
  const std::string from = fmt::format("{}/cache.noindex/{}/{}/packsets", copy_, targetUUID, computerUUID);
  // The destination depends on the location alone, so the indexes of several computers that back
  // up to it come together here.
  const std::string to = fmt::format("{}/cache.noindex/storageLocations/{}/kiv5/packsets",
                                     server_.constants.applicationSupportDir, storageLocationDbId);
  const auto names = contentsOfDirectory(from);
  // A missing cache is ordinary and isn't logged. No failure in this method stops the import.
  if (!names && !names.error().isNotFound()) LOG_ERROR("error reading {}: {}", from, names.error());
  if (!names) return;
  if (const auto made = ensureDirectoryExists(to); !made) LOG_ERROR("{}", made.error());
  for (const std::string& name : *names) {
    const std::string destination = to + "/" + name;
    std::error_code error;
    // What is already there may be newer than the user's copy, so it is kept.
    if (std::filesystem::exists(destination, error)) {
      LOG_INFO("not copying cache data (destination already exists): {}", destination);
      continue;
    }
    // A rename works only within one file system. Both paths lie below applicationSupportDir, and
    // a directory moves with all that it holds.
    std::filesystem::rename(from + "/" + name, destination, error);
    if (error) LOG_ERROR("failed to copy Kiv 5 cache data to {}: {}", destination, error.message());
  }
}

// Overwrites the found plan's settings with those of version 5. Schedule, budget and scripts come
// from the target, while the rest comes from config_ and is the same for all targets of this user.
void Importer::takeSettings(BackupPlan& plan, const Json& target, const StorageLocation& location) const {
  plan.scheduleJSON = scheduleOf(target);
  if (plistTruth(target, "useS3IA")) {
    plan.kiv5UseS3IA = true;
    // Only folders with the class "STANDARD" change; one that has another class keeps it.
    for (auto& [uuid, folder] : plan.backupFolderPlansByUUID)
      if (folder.blobStorageClass == "STANDARD") folder.blobStorageClass = "STANDARD_IA";
  }
  if (plistTruth(target, "budgetEnabled")) {
    // The budget is in dollars for the type "s3" and in gigabytes for all others, including the
    // compatible servers that setTypeByHost tells apart. An enabled budget without an amount
    // becomes 0.
    if (location.providerType == "s3")
      plan.budgetDollars = document::read<double>(target, "budgetDollars").value_or(0);
    else
      plan.budgetGB = static_cast<double>(plistInteger(target, "budgetGB"));
  }
  // A script that was switched off is not carried over, even if its text is still in the target.
  if (plistTruth(target, "runPreflightScript")) plan.preflightScript = json::text(target, "preflightScript");
  if (plistTruth(target, "runPostflightScript")) plan.postflightScript = json::text(target, "postflightScript");

  plan.pauseOnBattery = plistTruth(config_, "pauseOnBattery");
  plan.preventSleep = plistTruth(config_, "preventSleepDuringBackup");
  plan.notifyOnError = true;
  plan.notifyOnSuccess = plistTruth(config_, "growlOnSuccessfulBackup");
  // A limit counts only if the index is 2 and a rate exists, so the lookup below never meets an
  // absent key. Index 2 with a rate of 500 gives an enabled limit of 500; index 2 without a rate
  // gives a disabled one of 100.
  const bool isThrottled = plistInteger(config_, "selectedThrottleIndex") == 2 && config_.contains("throttleKBPS");
  plan.transferRateJSON = {
      {"enabled", isThrottled},   {"maxKBPS", isThrottled ? config_["throttleKBPS"] : Json(100)},
      {"scheduleType", "Always"}, {"startTimeOfDay", "08:00"},
      {"endTimeOfDay", "17:00"},  {"daysOfWeek", {"Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"}}};
  // Without thinning, every backup is kept. With it, the plan keeps 24 hourly, 30 daily and 10,000
  // weekly ones. That many weeks are about 190 years, so weekly backups practically never expire
  // and monthly ones aren't needed.
  plan.retainAll = !plistTruth(config_, "thinBackups");
  if (!plan.retainAll) {
    plan.retainHours = 24;
    plan.retainDays = 30;
    plan.retainWeeks = 10'000;
    plan.retainMonths = 0;
  }
  plan.emailReportJSON = emailReport(config_);

  // Despite its name, the set below holds the interfaces that may be used once this flag is true.
  // The flag follows from having a list, so an empty list restricts too, while without one the
  // plan's set stays as it was.
  plan.includeNetworkInterfaces = interfaces_.has_value();
  if (interfaces_) {
    plan.excludedNetworkInterfaces.clear();
    for (const Json& each : *interfaces_) plan.excludedNetworkInterfaces.insert(NetworkInterface::fromJSON(each));
  }
  plan.includeWiFiNetworks = wirelessNetworks_.has_value();
  // The reader fetches values by key, so the bare array is wrapped in an object first.
  if (wirelessNetworks_) ReadDocument{Json{{"names", *wirelessNetworks_}}}("names", plan.excludedWiFiNetworkNames);
}

}  // namespace

// Each request gets an Importer of its own, so no errors or settings of one user reach the next.
Result<Json> importKiv5Settings(KivServer& server, const Json& request) {
  return Importer(server, request).import();
}

}  // namespace kiv
