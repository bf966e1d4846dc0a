/*
 * Answers Amazon Drive requests from the objects in store, so that tests need no network. reply()
 * goes by the request's path: first the token request, which alone needs no Authorization header,
 * then the account's facts, then the nodes. Ids go out as "node-" plus the store's id, and find()
 * turns them back into the store's objects. An upload is add() followed by a write, so new names
 * are checked in one place.
 */
#pragma once

#include "core/crypto/Digest.h"
#include "storage/cloud/TestCloud.h"

namespace kiv {

// Amazon Drive and its server for logins, as far as we use them.
class TestAmazonDrive final : public TestCloudService {
 public:
  int granted = 0;  // the access tokens are "amazon-access-1" ...

  bool hasHost(std::string_view host) const override {
    return host == "api.amazon.com" || host == "drive.amazonaws.com" || host == "content.drive.amazonaws.com";
  }
  std::string uploads() const override { return " content.drive.amazonaws.com/nodes"; }
  TestHTTPResponse refusal(int status) const override { return failure(status, "sorry"); }

  TestHTTPResponse reply(const TestHTTPRequest& request) override {
    if (request.path == "/auth/o2/token") return grant(formFields(request.body));
    // Only the beginning of the token is compared: after a second grant, "amazon-access-1" is
    // still accepted along with "amazon-access-2".
    if (!headerOf(request, "Authorization").starts_with("Bearer amazon-access-")) return refusal(401);
    if (request.path == "/user/profile") return jsonResponse({{"email", "anna@example.com"}});
    if (request.path == "/drive/v1/account/endpoint")
      return jsonResponse({{"contentUrl", "https://content.drive.amazonaws.com/"},
                           {"metadataUrl", "https://drive.amazonaws.com/drive/v1/"}});
    if (request.path == "/drive/v1/account/quota") return jsonResponse({{"available", 1'999'000'000}});
    auto query = formFields(request.query);
    if (request.path == "/drive/v1/nodes/" && query["filters"] == "isRoot:true")
      return jsonResponse({{"count", 1}, {"data", Json::array({describe(*store.object(TestCloudStore::kRootId))})}});

    if (request.path.starts_with("/drive/v1/trash/")) return trash(unescaped(request.path.substr(16)));
    if (request.path == "/nodes") return upload(request);
    if (request.path == "/drive/v1/nodes") return add(json::parse(std::string_view(request.body)).value());
    const std::string path = unescaped(request.path.substr(request.path.find("/nodes/") + 7));  // "ID/children"
    // For "node-7/children" this finds "node-7"; without a slash, find() gives npos and substr
    // takes the whole text.
    auto* const node = find(path.substr(0, path.find('/')));
    if (!node) return failure(404, "Node does not exist");
    if (path.ends_with("/children")) return list(*node, query);
    if (request.method == "GET") return contentResponse(request, node->newest().bytes);
    store.write(*node, part(request, "content"));
    return jsonResponse(describe(*node));
  }

 private:
  static std::string idOf(const std::string& id) { return "node-" + id; }
  // Drops the five characters of "node-" again: "node-12" is looked up as "12". An id without them
  // gives null.
  TestCloudObject* find(const std::string& id) {
    return id.starts_with("node-") ? store.object(id.substr(5)) : nullptr;
  }

  TestHTTPResponse grant(std::map<std::string, std::string> fields) {
    // A field missing from the form reads as an empty string, so a request without a client id or
    // grant type is refused like one with a wrong value.
    if (fields["client_id"] != "id" || fields["client_secret"] != "secret" || fields["grant_type"] != "refresh_token" ||
        revoked.contains(fields["refresh_token"]))
      return jsonResponse({{"error", "invalid_grant"}}, 400);
    return jsonResponse({{"access_token", fmt::format("amazon-access-{}", ++granted)}, {"expires_in", 3'600}});
  }

  TestHTTPResponse list(const TestCloudObject& folder, std::map<std::string, std::string>& query) {
    auto children = store.children(folder.id);
    if (const std::string filter = query["filters"]; !filter.empty()) {
      std::string name;
      // Copies the text behind "name:" without the backslashes of escaped characters: at a
      // backslash, ++i steps to the next character, which is taken as it is. "name:a\(b" gives
      // "a(b".
      for (size_t i = std::string("name:").size(); i < filter.size(); ++i) name += filter[filter[i] == '\\' ? ++i : i];
      std::erase_if(children, [&](const auto* child) { return child->name != name; });
    }
    // Counted before takePage gets the list, so the number covers the matching children of the
    // folder and not just one page.
    Json page{{"count", children.size()}, {"data", Json::array()}};
    // The request must carry a "limit": std::stoul throws on an empty text.
    const auto next = store.takePage(children, std::stoul(query["limit"]), query["startToken"]);
    for (const auto* child : children) page["data"].push_back(describe(*child));
    if (!next.empty()) page["nextToken"] = next;
    return jsonResponse(page);
  }

  // The service never forgets which items were moved to the trash.
  TestHTTPResponse trash(const std::string& id) {
    auto* const node = find(id);
    // An id that was trashed here before gets 409, an unknown one 404, so a client can tell a
    // repeated removal from a wrong id.
    if (!node) return trashed_.contains(id) ? failure(409, "Node is already trashed") : failure(404, "none");
    trashed_.insert(id);
    store.remove(node->id);
    return jsonResponse({{"id", id}});
  }

  TestHTTPResponse upload(const TestHTTPRequest& request) {
    const Json metadata = json::parse(std::string_view(part(request, "metadata"))).value();
    // A name that is taken ends the upload with 409 before any content is written. Otherwise the
    // new node's id is read back from the JSON that add() answers with.
    auto response = add(metadata);
    if (response.status != 200) return response;
    auto* const node = find(json::parse(std::string_view(response.body)).value().at("id"));
    store.write(*node, part(request, "content"));
    return jsonResponse(describe(*node));
  }

  TestHTTPResponse add(const Json& metadata) {
    const std::string name = metadata.at("name");
    const auto* const parent = find(metadata.at("parents").at(0));
    if (!parent) return failure(404, "Parent does not exist");
    const auto* const existing = store.child(parent->id, name);
    if (!existing) return jsonResponse(describe(store.add(parent->id, name)));
    return jsonResponse({{"message", "Node with this name already exists"},
                         {"code", "NAME_ALREADY_EXISTS"},
                         {"info", {{"nodeId", idOf(existing->id)}}}},
                        409);
  }

  // One field of a multipart form.
  static std::string part(const TestHTTPRequest& request, const std::string& name) {
    const std::string type = headerOf(request, "Content-Type");
    // The line break before a boundary belongs to the boundary; without it here, the content would
    // end with two bytes too many.
    const std::string boundary = "\r\n--" + type.substr(type.find("boundary=") + 9);
    // The part's headers end with an empty line, and its four characters are skipped to reach the
    // content.
    const size_t begin = request.body.find("\r\n\r\n", request.body.find("name=\"" + name + "\"")) + 4;
    return request.body.substr(begin, request.body.find(boundary, begin) - begin);
  }

  static Json describe(const TestCloudObject& object) {
    Json node{{"id", idOf(object.id)},
              {"name", object.name},
              {"kind", object.isFolder() ? "FOLDER" : "FILE"},
              {"parents", Json::array({idOf(object.parentId)})}};
    // For folders the description ends here, without date, size and checksum.
    if (object.isFolder()) return node;
    const auto& version = object.newest();
    node["modifiedDate"] = textFromDate(version.modified, "yyyy-MM-ddTHH:mm:ss.SSSZ");
    node["contentProperties"] = {{"size", version.bytes.size()},
                                 {"md5", hexStringWithData(Digest::of(Digest::Kind::md5, {bytesOf(version.bytes)}))}};
    return node;
  }

  static TestHTTPResponse failure(int status, const std::string& message) {
    return jsonResponse({{"message", message}}, status);
  }

  std::set<std::string> trashed_;
};

}  // namespace kiv
