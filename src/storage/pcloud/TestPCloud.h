/*
 * Answers pCloud's calls from the objects in the store. A folder goes by the store's own id, a
 * file by the id of its newest version, which files_ leads back to the store's object. reply()
 * checks the token first, then serves links and the account, then functions on a file, and last
 * those on a folder. Failures of the API are told by a "result" other than 0 in the JSON, whereas
 * a dead link is told by the HTTP status.
 */
#pragma once

#include "core/crypto/Digest.h"
#include "storage/cloud/TestCloud.h"

namespace kiv {

// pCloud's HTTP API, as far as we and rclone use it. A file has a new id with each version.
class TestPCloud final : public TestCloudService {
 public:
  bool hasHost(std::string_view host) const override { return host.ends_with(".pcloud.com"); }
  std::string uploads() const override { return "/uploadfile"; }
  // A refused token is told in the API's own way, with a result in the body. Other statuses come
  // as plain HTTP failures whose body has no "result".
  TestHTTPResponse refusal(int status) const override {
    if (status == 401) return failure(2095, "Invalid access token.");
    return jsonResponse({{"error", "sorry"}}, status);
  }

  TestHTTPResponse reply(const TestHTTPRequest& request) override {
    if (!headerOf(request, "Authorization").starts_with("Bearer ")) return failure(1000, "Log in required.");
    auto query = formFields(request.query);
    // In "/link/123/name" the last slash is at 9, so 9 - 6 = 3 characters from position 6 give
    // "123". The id names one version: after a new upload or a removal, the old link answers 410.
    if (request.path.starts_with("/link/")) {
      const auto* const file = fileWithId(request.path.substr(6, request.path.rfind('/') - 6));
      return file ? contentResponse(request, file->newest().bytes) : TestHTTPResponse{.status = 410};
    }
    if (request.path == "/userinfo")
      return success({{"email", "anna@example.com"}, {"quota", 2'000'000'000}, {"usedquota", 1'000'000}});

    // A request with a fileid ends here and never reaches the folder functions, so an upload must
    // name its folder only.
    if (query.contains("fileid")) {
      auto* const file = fileWithId(query["fileid"]);
      if (!file) return failure(2009, "File not found.");
      return replyAboutFile(*file, request.path, query);
    }
    auto* const folder = store.object(query["folderid"]);
    if (!folder || !folder->isFolder()) return failure(2005, "Directory does not exist.");
    if (request.path == "/listfolder") {
      // The array is set before the loop, so that an empty folder still has "contents".
      Json metadata = describe(*folder);
      metadata["contents"] = Json::array();
      for (const auto* child : store.children(folder->id)) metadata["contents"].push_back(describe(*child));
      return success({{"metadata", metadata}});
    }
    if (request.path == "/createfolder") {
      // Files and folders share one set of names: a file of that name also stops the new folder.
      if (store.child(folder->id, query["name"])) return failure(2004, "File or folder alredy exists.");
      return success({{"metadata", describe(store.add(folder->id, query["name"]))}});
    }
    if (request.path == "/deletefolder") {
      // Nothing is removed recursively. A client has to empty the folder first.
      if (!store.children(folder->id).empty()) return failure(2006, "Folder is not empty.");
      store.remove(folder->id);
      return success({});
    }
    if (request.path != "/uploadfile" || request.method != "PUT") return failure(1, "unknown method " + request.path);
    auto* file = store.child(folder->id, query["filename"]);
    if (file && file->isFolder()) return failure(2004, "File or folder alredy exists.");
    // An upload to a name in use adds a version to the same object instead of a second object with
    // that name.
    if (!file) file = &store.add(folder->id, query["filename"]);
    // Ids of earlier versions stay in the map. If a file had id 5 and now has 8, both lead to the
    // same object, and fileWithId() turns 5 down.
    files_[store.write(*file, request.body).id] = file->id;
    // This has to follow the write, because the id, size and date are those of the newest version.
    const Json metadata = describe(*file);
    return success({{"fileids", Json::array({metadata.at("fileid")})},
                    {"metadata", Json::array({metadata})},
                    {"checksums", Json::array({checksums(*file)})}});
  }

 private:
  // Returns null for an unknown id, for a file that the store no longer has, and for the id of a
  // version that has been replaced.
  TestCloudObject* fileWithId(const std::string& id) {
    const auto found = files_.find(id);
    auto* const file = found == files_.end() ? nullptr : store.object(found->second);
    return file && file->newest().id == id ? file : nullptr;
  }

  TestHTTPResponse replyAboutFile(TestCloudObject& file, const std::string& function,
                                  std::map<std::string, std::string>& query) {
    if (function == "/checksumfile") {
      Json sums = checksums(file);
      sums["metadata"] = describe(file);
      return success(sums);
    }
    // The path holds the fileid where the "/link/" branch of reply() looks for it, and both hosts
    // pass hasHost().
    if (function == "/getfilelink")
      return success({{"expires", dateText(now() + std::chrono::hours(6))},
                      {"path", fmt::format("/link/{}/name", query["fileid"])},
                      {"hosts", {"p1.pcloud.com", "p2.pcloud.com"}}});
    if (function == "/deletefile") {
      store.remove(file.id);
      return success({});
    }
    if (function != "/renamefile") return failure(1, "unknown method " + function);
    // A file that has the target name already is replaced. The comparison with the file itself
    // matters when the name and folder stay the same: without it, the file would be removed before
    // its own move.
    if (const auto* const other = store.child(query["tofolderid"], query["toname"]); other && other != &file)
      store.remove(other->id);
    store.move(file, query["tofolderid"], query["toname"]);
    return success({{"metadata", describe(file)}});
  }

  static Json checksums(const TestCloudObject& file) {
    const auto sum = [&](Digest::Kind kind) {
      return hexStringWithData(Digest::of(kind, {bytesOf(file.newest().bytes)}));
    };
    return {{"sha1", sum(Digest::Kind::sha1)}, {"md5", sum(Digest::Kind::md5)}};
  }

  // The id appears twice: with a letter, as in "d12" or "f34", and as a number in "folderid" or
  // "fileid". The store's ids must therefore begin with decimal digits, or stoull throws. Folders
  // have no versions to ask, so their creation date also serves as the modification date.
  static Json describe(const TestCloudObject& object) {
    const std::string id = object.isFolder() ? object.id : object.newest().id;
    Json entry{{"id", (object.isFolder() ? "d" : "f") + id},
               {"name", object.name},
               {"isfolder", object.isFolder()},
               {object.isFolder() ? "folderid" : "fileid", std::stoull(id)},
               {"created", dateText(object.created)},
               {"modified", dateText(object.isFolder() ? object.created : object.newest().modified)}};
    if (object.isFolder()) return entry;
    entry["size"] = object.newest().bytes.size();
    // Equal contents have equal hashes within one run of the program; the value isn't meant to be
    // kept beyond it.
    entry["hash"] = std::hash<std::string>()(object.newest().bytes);
    return entry;
  }

  static std::string dateText(Date date) { return textFromDate(date, "EEE, dd MMM yyyy HH:mm:ss +0000"); }
  static TestHTTPResponse success(Json json) {
    json["result"] = 0;
    return jsonResponse(json);
  }
  static TestHTTPResponse failure(int result, const std::string& text) {
    return jsonResponse({{"result", result}, {"error", text}});
  }

  std::map<std::string, std::string> files_;  // the store's id of each file, by pCloud's
};

}  // namespace kiv
