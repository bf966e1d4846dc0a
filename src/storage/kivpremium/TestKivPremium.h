#pragma once

#include "core/crypto/MD5Hash.h"
#include "storage/cloud/TestCloud.h"

namespace kiv {

// The maker's storage service. Buckets are the folders at the top, and exist once somebody writes to them.
class TestKivPremium final : public TestCloudService {
 public:
  static constexpr const char* kURL = "https://%@.storage.kiv.test";

  bool answersWrongHash = false;

  bool hasHost(std::string_view host) const override { return host.ends_with(".storage.kiv.test"); }
  std::string uploads() const override { return "storage.kiv.test"; }  // all requests have one address
  TestHTTPResponse refusal(int status) const override { return jsonResponse({{"error", "sorry"}}, status); }

  TestHTTPResponse reply(const TestHTTPRequest& request) override {
    const std::string command = headerOf(request, "X-Kiv-Command");
    if (request.method != "POST" || request.path + request.query != "/" || headerOf(request, "Date").empty() ||
        headerOf(request, "x-kiv-request-uuid").size() != 36)
      return refusal(400);
    if (command == "createFile2") {
      if (!knows(headerOf(request, "X-Kiv-GCSCreds"), headerOf(request, "X-Kiv-ComputerSerial"))) return refusal(401);
      return createFile(request, headerOf(request, "x-kiv-bucket-name"), headerOf(request, "x-kiv-relative-path"));
    }

    const Json body = json::parse(std::string_view(request.body)).value_or(Json());
    const auto text = [&](const char* key) { return json::text(body, key).value_or(""); };
    if (!knows(text("gcsCreds"), text("computerSerial"))) return refusal(401);
    const auto* const bucket = store.child(TestCloudStore::kRootId, text("bucketName"));
    if (command == "itemsByName") return list(bucket, text("relativePath"), text("pageToken"));
    const auto* const object = bucket ? store.child(bucket->id, text("relativePath")) : nullptr;
    if (!object) return refusal(404);
    const std::string& bytes = object->newest().bytes;
    if (command == "itemAtPath") return jsonResponse(entryOf(*object));
    if (command == "contentsOfFile") return {.body = bytes};
    if (command == "contentsOfRangeOfFile") {
      const size_t offset = json::unsignedInteger(body, "offset").value();
      if (offset >= bytes.size()) return refusal(416);
      return {.body = bytes.substr(offset, json::unsignedInteger(body, "length").value())};
    }
    if (command != "removeFile") return refusal(400);
    store.remove(object->id);
    return {};
  }

 private:
  bool knows(const std::string& gcsCreds, const std::string& computerSerial) const {
    return gcsCreds == "premium-credentials" && !revoked.contains(gcsCreds) && !computerSerial.empty();
  }

  static Json entryOf(const TestCloudObject& object) {
    const auto& [id, bytes, modified, facts] = object.newest();
    Json entry{{"name", object.name},
               {"size", bytes.size()},
               {"updated", textFromDate(modified, "yyyy-MM-ddTHH:mm:ss.SSSZ")},
               {"md5Hash", MD5Hash::hashDataBase64Encode(bytesOf(bytes))}};
    if (std::stoull(id) % 2) entry["size"] = std::to_string(bytes.size());  // the service sends both numbers and texts
    return entry;
  }

  TestHTTPResponse list(const TestCloudObject* bucket, const std::string& directory, const std::string& token) {
    const std::string prefix = directory.empty() ? "" : slashed(directory);
    auto objects = bucket ? store.children(bucket->id, prefix) : std::vector<TestCloudObject*>();
    const std::string next = store.takePage(objects, pageSize, token);
    Json items = Json::array();
    std::set<std::string> prefixes;
    for (const auto* object : objects) {
      const size_t slash = object->name.find('/', prefix.size());
      if (slash == std::string::npos)
        items.push_back(entryOf(*object));
      else
        prefixes.insert(object->name.substr(0, slash + 1));
    }
    return jsonResponse({{"items", items}, {"prefixes", prefixes}, {"nextPageToken", next}});
  }

  TestHTTPResponse createFile(const TestHTTPRequest& request, const std::string& bucketName, const std::string& name) {
    auto upload = multipartRelated(headerOf(request, "x-kiv-content-type"), request.body);
    if (!upload || json::text(upload->metadata, "name") != name || bucketName.empty() || name.empty())
      return refusal(400);
    const std::string hash = MD5Hash::hashDataBase64Encode(bytesOf(upload->bytes));
    if (hash != headerOf(request, "x-kiv-md5-base64")) return refusal(400);
    auto* const bucket = store.addFolders("/" + bucketName);
    auto* object = store.child(bucket->id, name);
    if (!object) object = &store.add(bucket->id, name);
    store.write(*object, std::move(upload->bytes));
    return jsonResponse({{"name", name}, {"md5Hash", answersWrongHash ? "0" + hash.substr(1) : hash}});
  }
};

}  // namespace kiv
