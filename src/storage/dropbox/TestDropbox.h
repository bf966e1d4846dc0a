/*
 * Answers HTTP requests as Dropbox's file service would, out of the store that it inherits.
 * reply() checks method and login, then splits by host: the content host's calls go to
 * replyWithContent(), which reads its arguments from a header because the body is needed for file
 * contents, while the others bring them as JSON in the body. Objects are described by metadata(),
 * which for files relies on two facts that an upload writes into each version. Listing keeps no
 * state between pages, since the cursor itself holds the folder and the place to go on from.
 */
#pragma once

#include "core/crypto/DropboxHash.h"
#include "storage/cloud/TestCloud.h"

namespace kiv {

// Dropbox's API, version 2, as far as we and rclone use it.
class TestDropbox final : public TestCloudService {
 public:
  // Dropbox takes "/Docs" and "/docs" for the same path.
  TestDropbox() { store.ignoresCase = true; }

  // Sent as it stands by get_space_usage. It is public, so a test can put another allocation here
  // before the request.
  Json allocation{{".tag", "individual"}, {"allocated", 2'000'000'000}};

  bool hasHost(std::string_view host) const override {
    return host == "api.dropboxapi.com" || host == "content.dropboxapi.com";
  }

  std::string uploads() const override { return "/2/files/upload"; }

  // 401 and 429 come in the JSON form of Dropbox's errors, with a tag to tell them apart. Any
  // other status gets plain text, so a client also meets an error body that it can't parse.
  TestHTTPResponse refusal(int status) const override {
    if (status == 401) return conflict("invalid_access_token/", {{".tag", "invalid_access_token"}}, 401);
    if (status == 429) return conflict("too_many_requests/", {{".tag", "too_many_requests"}}, 429);
    return {.status = status, .body = "sorry", .headers = {{"Content-Type", "text/plain"}}};
  }

  TestHTTPResponse reply(const TestHTTPRequest& request) override {
    if (request.method != "POST") return badRequest("the method is not POST");
    if (!headerOf(request, "Authorization").starts_with("Bearer ")) return refusal(401);
    if (headerOf(request, "Host").starts_with("content.")) return replyWithContent(request);

    // The service refuses a content type without a body, and a body without a content type.
    const bool isJSON = headerOf(request, "Content-Type").starts_with("application/json");
    // Equal values are the two bad cases: JSON announced but no body (true, true), or a body that
    // isn't announced as JSON (false, false). A call without arguments has to send neither.
    if (isJSON == request.body.empty()) return badRequest("request body: could not decode input as JSON");
    const Json args = isJSON ? json::parse(std::string_view(request.body)).value_or(Json()) : Json();
    const std::string path = json::text(args, "path").value_or("");
    if (request.path == "/2/users/get_current_account")
      return jsonResponse({{"account_id", "dbid:1"}, {"email", "anna@example.com"}});
    if (request.path == "/2/users/get_space_usage")
      return jsonResponse({{"used", 1'000'000}, {"allocation", allocation}});
    // Must come before the checks of the path, because this call brings a cursor and no path.
    if (request.path == "/2/files/list_folder/continue") return list(json::text(args, "cursor").value_or(""));
    // The root is written as an empty text, not as "/". Other paths begin with a slash and don't
    // end with one, as in "/a/b"; an id such as "id:7" needs no slash.
    if (path == "/" || path.ends_with('/') || (!path.empty() && !path.starts_with('/') && !path.starts_with("id:")))
      return badRequest(fmt::format("path: '{}' did not match pattern", path));
    // A path with a newline and nothing after it is a cursor with an empty token, which stands for
    // the first page.
    if (request.path == "/2/files/list_folder") return list(path + "\n");
    // Listing is done with by now, and the functions below can't work on the root.
    if (path.empty()) return badRequest("path: The root folder is unsupported.");

    auto* const object = find(path);
    if (request.path == "/2/files/create_folder_v2") {
      if (object) return conflictAt("path", "conflict");
      return jsonResponse({{"metadata", metadata(*store.addFolders(path))}});
    }
    const bool isRemoval = request.path.starts_with("/2/files/delete");
    if (!isRemoval && request.path != "/2/files/get_metadata") return badRequest("unknown function " + request.path);
    // A removal reports a missing object under another tag than get_metadata does:
    // "path_lookup/not_found/" instead of "path/not_found/".
    if (!object) return conflictAt(isRemoval ? "path_lookup" : "path", "not_found");
    // Has to be taken before the removal, because the reply describes the object that is then
    // gone.
    const Json found = metadata(*object);
    if (isRemoval) store.remove(object->id);
    // The functions with "_v2" wrap the entry in "metadata"; the older ones return the bare entry.
    return jsonResponse(request.path.ends_with("_v2") ? Json{{"metadata", found}} : found);
  }

 private:
  // rclone names files that it has listed by their ids.
  TestCloudObject* find(const std::string& path) {
    // metadata() puts "id:" before the store's own id, so the three characters are cut off again:
    // "id:7" looks up "7".
    return path.starts_with("id:") ? store.object(path.substr(3)) : store.atPath(path);
  }

  TestHTTPResponse replyWithContent(const TestHTTPRequest& request) {
    const std::string header = headerOf(request, "Dropbox-API-Arg");
    const auto args = json::parse(std::string_view(header));
    if (!args) return badRequest("HTTP header \"Dropbox-API-Arg\": could not decode input as JSON");
    const std::string path = json::text(*args, "path").value_or("");

    if (request.path == "/2/files/download") {
      const auto* const file = find(path);
      if (!file) return conflictAt("path", "not_found");
      if (file->isFolder()) return conflictAt("path", "not_file");
      auto response = contentResponse(request, file->newest().bytes);
      // The body is taken by the file's bytes, so its metadata travels in a header.
      response.headers["Dropbox-API-Result"] = json::write(metadata(*file));
      return response;
    }
    if (request.path != "/2/files/upload") return badRequest("unknown function " + request.path);
    if (headerOf(request, "Content-Type") != "application/octet-stream") return badRequest("Content-Type");
    const Json* const mode = args->contains("mode") ? &args->at("mode") : nullptr;
    // The mode may be a plain text, "overwrite", or an object, {".tag": "overwrite"}. Without a
    // mode, an existing file is not replaced.
    const bool overwrites = mode && (*mode == "overwrite" || json::text(*mode, ".tag") == "overwrite");
    auto* const folder = store.addFolders(stringByDeletingLastPathComponent(path));
    auto* file = store.atPath(path);
    // A folder of that name blocks the upload even when overwriting is allowed; a file blocks it
    // only when it isn't.
    if (!folder || (file && (file->isFolder() || !overwrites))) return conflictAt("path", "conflict");
    if (!file) file = &store.add(folder->id, lastPathComponent(path));
    auto& version = store.write(*file, request.body);
    // metadata() reads this fact and the next with at(), which throws if one is missing, so a
    // version needs both before it is described.
    version.facts["client_modified"] = json::text(*args, "client_modified").value_or(dateText(now()));
    version.facts["content_hash"] = DropboxHash::hashData(bytesOf(version.bytes));
    return jsonResponse(metadata(*file));
  }

  TestHTTPResponse list(const std::string& cursor) {  // "path\ntoken"
    const size_t end = cursor.find('\n');
    const auto* const folder = store.atPath(cursor.substr(0, end));
    if (!folder) return conflictAt("path", "not_found");
    if (!folder->isFolder()) return conflictAt("path", "not_folder");
    auto children = store.children(folder->id);
    // An empty token means that no page follows. With "/a\n" as cursor and "x" as the token
    // returned, the client gets "/a\nx" and sends it back for the next page.
    const auto next = store.takePage(children, pageSize, cursor.substr(end + 1));
    Json entries = Json::array();
    for (const auto* child : children) entries.push_back(metadata(*child));
    return jsonResponse({{"entries", entries},
                         {"has_more", !next.empty()},
                         {"cursor", fmt::format("{}\n{}", cursor.substr(0, end), next)}});
  }

  Json metadata(const TestCloudObject& object) {
    std::string path;
    // Climbs from the object to the root and puts each name in front: "/c.txt", "/b/c.txt",
    // "/a/b/c.txt". The root itself gets an empty path. Each parent must still be in the store,
    // because the result of the lookup is used unchecked.
    for (const auto* at = &object; at->id != TestCloudStore::kRootId; at = store.object(at->parentId))
      path = "/" + at->name + path;
    Json entry{{".tag", object.isFolder() ? "folder" : "file"},
               {"name", object.name},
               {"path_lower", lowercase(path)},
               {"path_display", path},
               {"id", "id:" + object.id}};
    if (object.isFolder()) return entry;
    const auto& version = object.newest();
    entry["client_modified"] = version.facts.at("client_modified");
    entry["server_modified"] = dateText(version.modified);
    // The store's version id must be a decimal number, as stoull throws otherwise. It is written
    // with 15 hexadecimal digits: "26" becomes "00000000000001a".
    entry["rev"] = fmt::format("{:015x}", std::stoull(version.id));
    entry["size"] = version.bytes.size();
    entry["is_downloadable"] = true;
    entry["content_hash"] = version.facts.at("content_hash");
    return entry;
  }

  static std::string dateText(Date date) { return textFromDate(date, "yyyy-MM-ddTHH:mm:ssZ"); }
  static TestHTTPResponse badRequest(const std::string& text) {
    return {.status = 400, .body = "Error in call: " + text, .headers = {{"Content-Type", "text/plain"}}};
  }
  static TestHTTPResponse conflict(const std::string& summary, const Json& error, int status = 409) {
    return jsonResponse({{"error_summary", summary + "..."}, {"error", error}}, status);
  }
  // Builds the nested form of Dropbox's errors: "path" and "not_found" give the summary
  // "path/not_found/..." and the error {".tag": "path", "path": {".tag": "not_found"}}.
  static TestHTTPResponse conflictAt(const std::string& where, const std::string& what) {
    return conflict(where + "/" + what + "/", {{".tag", where}, {where, {{".tag", what}}}});
  }
};

}  // namespace kiv
