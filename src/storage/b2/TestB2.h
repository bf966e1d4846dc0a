#pragma once

#include <algorithm>
#include <ranges>

#include "core/crypto/SHA1Hash.h"
#include "storage/cloud/TestCloud.h"

namespace kiv {

// B2's native API as far as we (version 4 for the login, else 1) and rclone (version 1) use it. Any key is right until
// it is revoked. Clients that can be told an address may come to "localhost" without a proxy.
class TestB2 final : public TestCloudService {
 public:
  TestB2() { store.keepsVersions = true; }

  int login = 1;                     // any other number invalidates all tokens
  std::vector<std::string> allowed;  // the buckets that keys are limited to; empty: no limit

  TestCloudObject& addBucket(const std::string& name) { return store.add(TestCloudStore::kRootId, name); }

  bool hasHost(std::string_view host) const override {
    return host.ends_with(".backblazeb2.com") || host.starts_with("localhost:");
  }
  std::string uploads() const override { return "/b2_upload_file/"; }
  TestHTTPResponse refusal(int status) const override {
    return refusal(status, status == 401 ? "expired_auth_token" : status == 429 ? "too_many_requests" : "sorry");
  }

  TestHTTPResponse reply(const TestHTTPRequest& request) override {
    const std::string function = lastPathComponent(request.path), token = headerOf(request, "Authorization");
    if (function == "b2_authorize_account") return authorise(request, token);
    if (request.path.contains(uploads())) return upload(request, token);
    if (token != accountToken() || !revoked.empty()) return refusal(401);
    if (request.path.starts_with("/file/"))
      return download(request, store.atPath(bucketOf(request.path.substr(5))), nameOf(request.path.substr(5)));
    Json args = json::parse(std::string_view(request.body)).value_or(Json::object());
    if (request.method == "GET")
      for (const auto& [key, value] : formFields(request.query)) args[key] = value;
    return call(request, function, args);
  }

 private:
  static TestHTTPResponse refusal(int status, const std::string& code, const std::string& message = "") {
    return jsonResponse({{"status", status}, {"code", code}, {"message", message}}, status);
  }
  std::string accountToken() const { return fmt::format("account-token-{}", login); }
  std::string uploadToken() const { return fmt::format("upload-token-{}", login); }
  static std::string urlFor(const TestHTTPRequest& request, const std::string& name) {
    const std::string host = headerOf(request, "Host");
    return host.starts_with("localhost:") ? "http://" + host : fmt::format("https://{}.backblazeb2.com", name);
  }

  TestHTTPResponse authorise(const TestHTTPRequest& request, const std::string& authorization) const {
    const std::string keys(textOf(decodeBase64(authorization.substr(std::min<size_t>(6, authorization.size())))));
    if (!authorization.starts_with("Basic ") || revoked.contains(keys.substr(keys.find(':') + 1)))
      return refusal(401, "unauthorized", "invalid key");
    Json api{{"apiUrl", urlFor(request, "api001")},
             {"downloadUrl", urlFor(request, "f001")},
             {"absoluteMinimumPartSize", 5'000'000},
             {"recommendedPartSize", 100'000'000}};
    Json buckets = Json::array();
    for (const auto& name : allowed) buckets.push_back({{"id", idOfBucket(name)}, {"name", name}});
    api["allowed"] = {{"buckets", allowed.empty() ? Json() : buckets}, {"capabilities", {"listBuckets", "listFiles"}}};
    Json answer{{"accountId", "account 1"}, {"authorizationToken", accountToken()}};
    if (request.path.contains("/v4/"))
      answer["apiInfo"]["storageApi"] = api;
    else
      answer.update(api);
    return jsonResponse(answer);
  }
  std::string idOfBucket(const std::string& name) const {
    auto* const bucket = const_cast<TestCloudStore&>(store).child(TestCloudStore::kRootId, name);
    return bucket ? bucket->id : "none";
  }

  TestHTTPResponse call(const TestHTTPRequest& request, const std::string& function, const Json& args) {
    const auto text = [&](const char* key) { return json::text(args, key).value_or(""); };
    if (function == "b2_list_buckets") {
      if (text("accountId") != "account 1") return refusal(400, "bad_request", "accountId");
      if (!allowed.empty()) return refusal(401, "unauthorized");
      Json buckets = Json::array();
      for (const auto* bucket : store.children(TestCloudStore::kRootId)) buckets.push_back(bucketJSON(*bucket));
      return jsonResponse({{"buckets", buckets}});
    }
    if (function == "b2_create_bucket") {
      if (store.child(TestCloudStore::kRootId, text("bucketName")) || text("bucketName") == "taken")
        return refusal(400, "duplicate_bucket_name", "Bucket name is already in use.");
      auto& bucket = addBucket(text("bucketName"));
      bucket.facts["lifecycleRules"] = args.value("lifecycleRules", Json::array());
      return jsonResponse(bucketJSON(bucket));
    }
    if (function == "b2_download_file_by_id") {
      const auto* const file = store.object(text("fileId").substr(0, text("fileId").find('_')));
      return download(request, file ? store.object(file->parentId) : nullptr, file ? file->name : "");
    }
    if (function == "b2_delete_file_version") return removeVersion(text("fileName"), text("fileId"));
    const auto* const bucket = store.object(text("bucketId"));
    if (!bucket) return refusal(400, "bad_bucket_id", "invalid bucketId");
    if (function == "b2_get_upload_url")
      return jsonResponse({{"bucketId", bucket->id},
                           {"uploadUrl", fmt::format("{}/b2api/v1/b2_upload_file/{}/{}", urlFor(request, "pod-000"),
                                                     bucket->id, ++uploadURLs_)},
                           {"authorizationToken", uploadToken()}});
    if (function == "b2_list_file_names" || function == "b2_list_file_versions")
      return list(*bucket, args, function.ends_with("versions"));
    return refusal(400, "bad_request", "unknown function " + function);
  }

  static Json fact(const Json& facts, const char* key, const Json& otherwise) {
    return facts.contains(key) ? facts[key] : otherwise;
  }
  static Json bucketJSON(const TestCloudObject& bucket) {
    return {{"accountId", "account 1"},
            {"bucketId", bucket.id},
            {"bucketName", bucket.name},
            {"bucketType", "allPrivate"},
            {"lifecycleRules", fact(bucket.facts, "lifecycleRules", Json::array())}};
  }
  static std::string idOf(const TestCloudObject& file, const TestCloudVersion& version) {
    return fmt::format("{}_{}", file.id, version.id);
  }
  static Json fileJSON(const TestCloudObject& file, const TestCloudVersion& version) {
    return {{"action", "upload"},
            {"fileId", idOf(file, version)},
            {"fileName", file.name},
            {"contentLength", version.bytes.size()},
            {"size", version.bytes.size()},
            {"contentType", "application/octet-stream"},
            {"contentSha1", SHA1Hash::hashData(bytesOf(version.bytes))},
            {"fileInfo", fact(version.facts, "info", Json::object())},
            {"uploadTimestamp", static_cast<int64_t>(secondsSince1970(version.modified) * 1000)}};
  }

  // Names in the result may be folders, which end with the delimiter.
  TestHTTPResponse list(const TestCloudObject& bucket, const Json& args, bool withVersions) {
    const std::string prefix = json::text(args, "prefix").value_or(""),
                      delimiter = json::text(args, "delimiter").value_or(""),
                      first = json::text(args, "startFileName").value_or("");
    std::string firstId = json::text(args, "startFileId").value_or("");
    const size_t size = std::min<size_t>(pageSize, json::unsignedInteger(args, "maxFileCount").value_or(100));
    Json files = Json::array(), next{{"fileName", nullptr}, {"fileId", nullptr}};
    std::string folder;
    const auto add = [&](const std::string& name, const std::string& id, const auto& file) {
      if (name < first || !next["fileName"].is_null()) return;
      if (name == first && !firstId.empty() && id != firstId) return;
      firstId.clear();
      if (files.size() == size) {
        next = {{"fileName", name}, {"fileId", id}};
        return;
      }
      files.push_back(file());
      files.back().erase("contentLength");  // only answers to uploads are sure to have both lengths
    };
    for (const auto* file : store.children(bucket.id, prefix)) {
      const size_t end = delimiter.empty() ? std::string::npos : file->name.find(delimiter, prefix.size());
      if (end != std::string::npos) {
        if (const std::string name = file->name.substr(0, end + 1); name != std::exchange(folder, name))
          add(name, "", [&] { return Json{{"action", "folder"}, {"fileId", nullptr}, {"fileName", name}}; });
        continue;
      }
      for (const auto& version : file->versions | std::views::reverse) {
        add(file->name, idOf(*file, version), [&] { return fileJSON(*file, version); });
        if (!withVersions) break;
      }
    }
    Json answer{{"files", files}, {"nextFileName", next["fileName"]}};
    if (withVersions) answer["nextFileId"] = next["fileId"];
    return jsonResponse(answer);
  }

  TestHTTPResponse removeVersion(const std::string& name, const std::string& id) {
    auto* const file = store.object(id.substr(0, id.find('_')));
    if (!file || file->name != name ||
        !std::erase_if(file->versions, [&](auto& each) { return idOf(*file, each) == id; }))
      return refusal(400, "file_not_present", "File not present: " + name);
    if (file->versions.empty()) store.remove(file->id);
    return jsonResponse({{"fileId", id}, {"fileName", name}});
  }

  TestHTTPResponse upload(const TestHTTPRequest& request, const std::string& token) {
    if (token != uploadToken()) return refusal(401);
    auto* const bucket = store.object(lastPathComponent(stringByDeletingLastPathComponent(request.path)));
    const std::string name = unescaped(headerOf(request, "X-Bz-File-Name"), true);
    std::string bytes = request.body, sha1 = headerOf(request, "X-Bz-Content-Sha1");
    if (sha1 == "hex_digits_at_end") {
      sha1 = bytes.substr(bytes.size() - 40);
      bytes.resize(bytes.size() - 40);
    }
    if (name.empty() || name.starts_with('/') || headerOf(request, "Content-Type").empty())
      return refusal(400, "bad_request", "a header is wrong");
    if (sha1 != SHA1Hash::hashData(bytesOf(bytes)))
      return refusal(400, "bad_request", "Sha1 did not match data received");
    auto* file = store.child(bucket->id, name);
    if (!file) file = &store.add(bucket->id, name);
    auto& version = store.write(*file, std::move(bytes));
    version.facts["info"] = Json::object();
    for (const auto& [key, value] : request.headers)
      if (const std::string header = lowercase(key); header.starts_with("x-bz-info-"))
        version.facts["info"][header.substr(10)] = unescaped(value, true);
    return jsonResponse(fileJSON(*file, version));
  }

  static std::string bucketOf(const std::string& path) { return unescaped(path.substr(0, path.find('/', 1)), true); }
  static std::string nameOf(const std::string& path) {
    return unescaped(path.substr(std::min(path.find('/', 1), path.size() - 1) + 1), true);
  }
  TestHTTPResponse download(const TestHTTPRequest& request, const TestCloudObject* bucket, const std::string& name) {
    const auto* const file = bucket ? store.child(bucket->id, name) : nullptr;
    if (!file) return refusal(404, "not_found", fmt::format("File with such name does not exist: {}", name));
    const Json facts = fileJSON(*file, file->newest());
    auto response = contentResponse(request, file->newest().bytes);
    response.headers["X-Bz-File-Id"] = facts["fileId"];
    response.headers["X-Bz-File-Name"] = stringByEscapingURLCharacters(name);
    response.headers["X-Bz-Content-Sha1"] = facts["contentSha1"];
    response.headers["X-Bz-Upload-Timestamp"] = facts["uploadTimestamp"].dump();
    for (const auto& [key, value] : facts["fileInfo"].items()) response.headers["X-Bz-Info-" + key] = value;
    return response;
  }

  int uploadURLs_ = 0;
};

}  // namespace kiv
