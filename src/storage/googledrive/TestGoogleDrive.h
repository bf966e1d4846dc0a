#pragma once

#include <regex>

#include "core/crypto/Digest.h"
#include "storage/cloud/TestCloud.h"

namespace kiv {

// Google's Drive API, version 3, as far as we and rclone use it. Drives are the folders in the store's root; "me" is
// the account's own one, which Google also calls "root".
class TestGoogleDrive final : public TestCloudService {
 public:
  TestGoogleDrive() {
    store.add(TestCloudStore::kRootId, "me");
    store.add(TestCloudStore::kRootId, "appDataFolder");
  }
  std::string addSharedDrive(const std::string& name) { return idOf(store.add(TestCloudStore::kRootId, name)); }

  size_t mostOfPiece = SIZE_MAX;     // how many bytes are taken of each piece
  bool managesSharedDrives = false;  // only managers may delete there
  bool seesMalware = false;          // in every file: downloads must acknowledge it

  bool hasHost(std::string_view host) const override { return host == "www.googleapis.com"; }
  std::string uploads() const override { return "/upload/drive/v3/files"; }
  TestHTTPResponse refusal(int status) const override { return failure(status, "backendError", "Sorry"); }

  TestHTTPResponse reply(const TestHTTPRequest& request) override {
    if (!headerOf(request, "Authorization").starts_with("Bearer google-access-")) return refusal(401);
    auto query = formFields(request.query);
    const bool isUpload = request.path.starts_with("/upload");
    const std::string function = request.path.substr(std::string(isUpload ? "/upload/drive/v3/" : "/drive/v3/").size());
    if (function == "about") return jsonResponse({{"storageQuota", {{"limit", "2000000000"}, {"usage", "1000000"}}}});
    if (function == "drives") return listDrives(query["pageToken"]);
    if (request.method == "PUT") return putPiece(request, sessions_.at(query["upload_id"]));
    TestCloudObject* file = nullptr;
    if (function != "files") {
      file = find(function.substr(6));
      if (!file) return notFound(function.substr(6));
    }
    if (isUpload) return upload(request, query, file);
    if (file) return replyAbout(*file, request, query);
    if (request.method == "GET") return list(query);
    const auto metadata = json::parse(std::string_view(request.body)).value_or(Json());
    auto* const parent = find(parentOf(metadata));
    if (!parent) return notFound(parentOf(metadata));
    return describe(place(store.add(parent->id, json::text(metadata, "name").value())), query["fields"]);
  }

 private:
  struct Session {
    Json metadata;
    std::string fileId;  // of the file that is replaced
    std::string fields;
    std::string bytes = {};
  };

  static std::string idOf(const TestCloudObject& object) { return "id" + object.id; }
  static std::string parentOf(const Json& metadata) {
    const Json* const parents = json::array(metadata, "parents");
    return parents ? parents->at(0).get<std::string>() : "root";
  }
  TestCloudObject* find(const std::string& id) {
    if (id == "root") return store.child(TestCloudStore::kRootId, "me");
    if (id == "appDataFolder") return store.child(TestCloudStore::kRootId, id);
    return id.starts_with("id") ? store.object(id.substr(2)) : nullptr;
  }
  bool isTrashed(const TestCloudObject& object) {
    return object.isTrashed || (object.id != TestCloudStore::kRootId && isTrashed(*store.object(object.parentId)));
  }

  const TestCloudObject* driveOf(const TestCloudObject* object) {
    while (object->parentId != TestCloudStore::kRootId) object = store.object(object->parentId);
    return object;
  }
  static bool isSharedDrive(const TestCloudObject& drive) {
    return drive.name != "me" && drive.name != "appDataFolder";
  }

  // --- Listing ---

  // Whether listings don't show the object yet where it is now.
  bool isLate(const TestCloudObject& object) {
    const auto placed = placed_.find(object.id);
    return placed != placed_.end() && std::chrono::steady_clock::now() < placed->second + lateness;
  }
  TestCloudObject& place(TestCloudObject& object) {
    placed_[object.id] = std::chrono::steady_clock::now();
    return object;
  }

  TestHTTPResponse listDrives(const std::string& token) {
    Json drives = Json::array();
    for (const auto* drive : store.children(TestCloudStore::kRootId))
      if (drive->name != "me" && drive->name != "appDataFolder")
        drives.push_back({{"id", idOf(*drive)}, {"name", drive->name}});
    const size_t begin = token.empty() ? 0 : std::stoul(token), end = std::min(begin + 10, drives.size());
    Json page{{"drives", Json(drives.begin() + static_cast<long>(begin), drives.begin() + static_cast<long>(end))}};
    if (end < drives.size()) page["nextPageToken"] = std::to_string(end);
    return jsonResponse(page);
  }

  // Understands the conditions that clients ask for, joined by "and".
  TestHTTPResponse list(std::map<std::string, std::string>& query) {
    const std::string& expression = query["q"];
    const auto values = [&](const std::string& pattern) {
      std::vector<std::string> found;
      const std::regex regex(pattern);
      for (std::sregex_iterator at(expression.begin(), expression.end(), regex), end; at != end; ++at)
        found.push_back(std::regex_replace((*at)[1].str(), std::regex(R"(\\(.))"), "$1"));
      return found;
    };
    constexpr const char* kText = R"('((?:[^'\\]|\\.)*)')";
    const auto names = values(fmt::format("name ?= ?{}", kText));
    const bool onlyFolders = expression.contains("mimeType='application/vnd.google-apps.folder'");
    const bool noFolders = expression.contains("mimeType!='application/vnd.google-apps.folder'");
    std::vector<TestCloudObject*> found;
    for (const auto& id : values(fmt::format("{} in parents", kText))) {
      const auto* const folder = find(id);
      if (!folder) return notFound(id);
      const auto* const drive = driveOf(folder);
      const bool isShared = isSharedDrive(*drive);
      if ((drive->name == "appDataFolder") != (query["spaces"] == "appDataFolder")) continue;
      if (isShared != (query["corpora"] == "drive" && query["driveId"] == idOf(*drive))) continue;
      for (auto* child : store.children(folder->id))
        if (!isTrashed(*child) && !isLate(*child) &&
            (names.empty() ||
             std::ranges::any_of(names, [&](const auto& name) { return equalIgnoringCase(name, child->name); })) &&
            !(child->isFolder() ? noFolders : onlyFolders))
          found.push_back(child);
    }
    const std::string next = store.takePage(found, pageSize, query["pageToken"]);
    Json page{{"files", Json::array()}};
    for (const auto* object : found) page["files"].push_back(metadata(*object, query["fields"]));
    if (!next.empty()) page["nextPageToken"] = next;
    return jsonResponse(page);
  }

  // --- One file ---

  TestHTTPResponse replyAbout(TestCloudObject& file, const TestHTTPRequest& request,
                              std::map<std::string, std::string>& query) {
    if (request.method == "DELETE") {
      if (isSharedDrive(*driveOf(&file)) && !managesSharedDrives)
        return failure(403, "insufficientFilePermissions",
                       "The user does not have sufficient permissions for this file.");
      store.remove(file.id);
      return {.status = 204};
    }
    if (request.method == "PATCH") {
      const auto changes = json::parse(std::string_view(request.body)).value_or(Json());
      file.isTrashed = json::truth(changes, "trashed").value_or(file.isTrashed);
      const auto* const parent = query.contains("addParents") ? find(query["addParents"]) : store.object(file.parentId);
      if (!parent) return notFound(query["addParents"]);
      if (parent->id != file.parentId) place(file);
      store.move(file, parent->id, json::text(changes, "name").value_or(file.name));
      if (const auto modified = json::text(changes, "modifiedTime")) file.facts["modifiedTime"] = *modified;
    }
    if (query["alt"] != "media") return describe(file, query["fields"]);
    if (file.isFolder()) return failure(403, "fileNotDownloadable", "Only files with binary content can be downloaded");
    if (seesMalware && query["acknowledgeAbuse"] != "true")
      return failure(403, "cannotDownloadAbusiveFile",
                     "This file has been identified as malware or spam and cannot be downloaded.");
    return contentResponse(request, file.newest().bytes);
  }

  TestHTTPResponse describe(const TestCloudObject& object, const std::string& fields) {
    return jsonResponse(metadata(object, fields));
  }

  // Unless `fields` names more, the reply has only a few fields.
  Json metadata(const TestCloudObject& object, const std::string& fields) {
    Json all{{"kind", "drive#file"},
             {"id", idOf(object)},
             {"name", object.name},
             {"mimeType", object.isFolder() ? "application/vnd.google-apps.folder" : "binary/octet-stream"},
             {"parents", Json::array({"id" + object.parentId})},
             {"trashed", isTrashed(object)},
             {"createdTime", dateText(object.created)},
             {"modifiedTime", json::text(object.facts, "modifiedTime").value_or(dateText(object.created))}};
    if (!object.isFolder()) {
      const auto& version = object.newest();
      all["modifiedTime"] = json::text(version.facts, "modifiedTime").value_or(dateText(version.modified));
      all["size"] = std::to_string(version.bytes.size());
      all["md5Checksum"] = hexStringWithData(Digest::of(Digest::Kind::md5, {bytesOf(version.bytes)}));
    }
    const std::string wish = fields.empty() ? "kind,id,name,mimeType" : fields;
    const auto isWished = [&](const std::string& key) {
      return std::regex_search(wish, std::regex("\\b" + key + "\\b"));
    };
    Json told = Json::object();
    for (const auto& [key, value] : all.items())
      if (isWished(key)) told[key] = value;
    return told;
  }

  // --- Uploads ---

  TestHTTPResponse upload(const TestHTTPRequest& request, std::map<std::string, std::string>& query,
                          const TestCloudObject* file) {
    Session session{.metadata = json::parse(std::string_view(request.body)).value_or(Json()),
                    .fileId = file ? file->id : "",
                    .fields = query["fields"]};
    if (query["uploadType"] == "resumable") {
      const std::string id = std::to_string(sessions_.size());
      sessions_[id] = std::move(session);
      return {.headers = {{"Location", "https://www.googleapis.com/upload/drive/v3/files?upload_id=" + id}}};
    }
    auto parts = multipartRelated(headerOf(request, "Content-Type"), request.body);
    if (!parts) return failure(400, "badRequest", "Malformed multipart body");
    session.metadata = std::move(parts->metadata);
    session.bytes = std::move(parts->bytes);
    return finish(session);
  }

  TestHTTPResponse putPiece(const TestHTTPRequest& request, Session& session) {
    const std::string range = headerOf(request, "Content-Range");
    unsigned long long first = 0, last = 0, total = 0;
    const bool isPiece = std::sscanf(range.c_str(), "bytes %llu-%llu/%llu", &first, &last, &total) == 3;
    if (!isPiece && std::sscanf(range.c_str(), "bytes */%llu", &total) != 1) return failure(400, "badRequest", range);
    if (isPiece) {
      if (first > session.bytes.size() || request.body.size() != last - first + 1)
        return failure(400, "badRequest", "Invalid range");
      session.bytes.resize(first);
      session.bytes += request.body.substr(0, mostOfPiece);
    }
    if (session.bytes.size() == total) return finish(session);
    TestHTTPResponse more{.status = 308};
    if (!session.bytes.empty()) more.headers["Range"] = fmt::format("bytes=0-{}", session.bytes.size() - 1);
    return more;
  }

  TestHTTPResponse finish(Session& session) {
    auto* file = session.fileId.empty() ? nullptr : store.object(session.fileId);
    if (!file) {
      auto* const parent = find(parentOf(session.metadata));
      if (!parent) return notFound(parentOf(session.metadata));
      file = &place(store.add(parent->id, json::text(session.metadata, "name").value()));
    }
    session.fileId = file->id;
    store.write(*file, session.bytes).facts = session.metadata;
    return describe(*file, session.fields);
  }

  static std::string dateText(Date date) { return textFromDate(date, "yyyy-MM-ddTHH:mm:ss.SSSZ"); }
  static TestHTTPResponse failure(int status, const std::string& reason, const std::string& message) {
    const Json detail{{"domain", "global"}, {"reason", reason}, {"message", message}};
    return jsonResponse({{"error", {{"code", status}, {"message", message}, {"errors", Json::array({detail})}}}},
                        status);
  }
  static TestHTTPResponse notFound(const std::string& id) {
    return failure(404, "notFound", fmt::format("File not found: {}.", id));
  }

  std::map<std::string, Session> sessions_;
  std::map<std::string, std::chrono::steady_clock::time_point> placed_;  // when each object got its present place
};

}  // namespace kiv
