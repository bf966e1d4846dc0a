/*
 * Answers the requests of a Google Cloud Storage client from a TestCloudStore. The path is cut
 * into bucket, object and action, and reply() passes each request on to a small function that
 * changes the store and describes the result as JSON. An object holds its generations from oldest
 * to newest; isTrashed says that none of them is live, and the facts of a generation keep its
 * uploaded metadata, its lock and the time it was replaced or deleted. The bucket's facts are read
 * anew for each request, so a test may change them in between.
 */
#pragma once

#include "core/crypto/MD5Hash.h"
#include "storage/cloud/TestCloud.h"

namespace kiv {

// The JSON API of Google Cloud Storage, version 1, as far as we and rclone use it. Buckets are the folders at the top.
class TestGoogleCloudStorage final : public TestCloudService {
 public:
  // The facts of a bucket that keeps generations and can lock them.
  static Json lockingFacts() {
    // Both entries matter: the server reads versioning to decide whether old generations stay, and
    // a client can read objectRetention to learn whether locks are possible.
    return {{"objectRetention", {{"mode", "Enabled"}}}, {"versioning", {{"enabled", true}}}};
  }

  int rewriteSteps = 1;  // requests that a rewrite takes

  bool hasHost(std::string_view host) const override { return host == "storage.googleapis.com"; }
  std::string uploads() const override { return "/upload/"; }
  TestHTTPResponse refusal(int status) const override { return refusal(status, "sorry"); }

  TestHTTPResponse reply(const TestHTTPRequest& request) override {
    if (!headerOf(request, "Authorization").starts_with("Bearer ")) return refusal(401);
    const bool isJSON = headerOf(request, "Content-Type").starts_with("application/json");
    // Multipart uploads have another content type, so body stays null for them and upload() takes
    // the metadata from the parts.
    const Json body = isJSON ? json::parse(std::string_view(request.body)).value_or(Json()) : Json();
    auto query = formFields(request.query);

    // The path consists of: [upload] b BUCKET [o NAME [...]]
    std::string path = request.path;
    // The order matters, since "/upload" or "/download" stands before the rest:
    // "/upload/storage/v1/b/backups/o" shrinks to "/backups/o".
    for (const std::string start : {"/upload", "/download", "/storage/v1/b"})
      if (path.starts_with(start)) path.erase(0, start.size());
    std::vector<std::string> parts;
    while (!path.empty()) {
      // The search starts behind the leading slash. Each part is unescaped only after the cut, so
      // "/backups/o/d%2Flive" gives "backups", "o" and "d/live", and the slash in the object's
      // name separates nothing.
      const size_t end = std::min(path.find('/', 1), path.size());
      parts.push_back(unescaped(path.substr(1, end - 1)));
      path.erase(0, end);
    }
    if (parts.empty())
      return request.method == "POST" ? createBucket(body, query["project"]) : buckets(query["project"]);
    auto* const bucket = store.child(TestCloudStore::kRootId, parts[0]);
    if (!bucket) return refusal(404, "The specified bucket does not exist.");
    if (parts.size() == 1) return jsonResponse(resourceOf(*bucket));
    if (parts[1] == "acl" || parts[1] == "defaultObjectAcl") return accessControl(request.method, *bucket, parts, body);
    if (parts[1] != "o") return refusal(404, "no such function");
    if (parts.size() == 2) return request.method == "POST" ? upload(request, *bucket) : list(*bucket, query);

    auto* const object = find(*bucket, parts[2]);
    const auto* const generation = object ? generationOf(*object, query["generation"]) : nullptr;
    // Comes before the check for a generation because a rewrite names its source in
    // sourceGeneration. For a deleted object, which is what a recovery starts from, generation is
    // null here.
    if (parts.size() > 3) return rewrite(*bucket, object, parts, query, body);
    if (!generation) return refusal(404, "No such object: " + parts[2]);
    // Naming a generation removes it for good, while a plain DELETE may only hide the object.
    if (request.method == "DELETE") return remove(*bucket, *object, *generation, !query["generation"].empty());
    if (request.method == "PATCH") return lock(*bucket, *object, body);
    return query["alt"] == "media" ? contentResponse(request, generation->bytes)
                                   : jsonResponse(resourceOf(*bucket, *object, *generation));
  }

 private:
  static TestHTTPResponse refusal(int status, const std::string& message) {
    return jsonResponse({{"error", {{"code", status}, {"message", message}, {"errors", Json::array()}}}}, status);
  }

  // --- Buckets ---

  static Json resourceOf(const TestCloudObject& bucket) {
    Json resource = bucket.facts.is_null() ? Json::object() : bucket.facts;
    resource["kind"] = "storage#bucket";
    resource["id"] = resource["name"] = bucket.name;
    return resource;
  }
  TestHTTPResponse createBucket(const Json& body, const std::string& project) {
    const std::string name = json::text(body, "name").value_or("");
    if (name.empty() || project.empty()) return refusal(400, "Required parameter");
    // Bucket names are shared by all projects, so the reply is the same whichever project has the
    // bucket. A client must find out by itself whether it is its own.
    if (store.child(TestCloudStore::kRootId, name)) return refusal(409, "The requested bucket name is not available.");
    auto& bucket = store.add(TestCloudStore::kRootId, name);
    bucket.facts = body;
    // Kept so that buckets() can tell the projects apart.
    bucket.facts["projectNumber"] = project;
    return jsonResponse(resourceOf(bucket));
  }
  TestHTTPResponse buckets(const std::string& project) {
    Json items = Json::array();
    for (const auto* bucket : store.children(TestCloudStore::kRootId))
      if (json::text(bucket->facts, "projectNumber") == project) items.push_back(resourceOf(*bucket));
    // A project without buckets gets a reply that has no "items" at all, so clients have to cope
    // with the missing field.
    return jsonResponse(items.empty() ? Json::object() : Json{{"items", items}});
  }
  static TestHTTPResponse accessControl(const std::string& method, TestCloudObject& bucket,
                                        const std::vector<std::string>& parts, const Json& body) {
    // Entries are keyed by entity, so a second POST for the same entity replaces its role. "acl"
    // and "defaultObjectAcl" are kept apart by parts[1].
    Json& entries = bucket.facts["access"][parts[1]];
    if (method == "POST") return jsonResponse(entries[json::text(body, "entity").value()] = body);
    // erase() returns how many entries went, so an unknown entity gives 404.
    if (method == "DELETE") return {.status = entries.erase(parts.at(2)) ? 204 : 404};
    Json items = Json::array();
    for (const Json& entry : entries) items.push_back(entry);
    return jsonResponse({{"items", items}});
  }
  static bool keepsGenerations(const TestCloudObject& bucket) {
    const Json* const versioning = json::object(bucket.facts, "versioning");
    return versioning && json::truth(*versioning, "enabled").value_or(false);
  }

  // --- Objects ---

  // Also finds a deleted object, of which only generations are left.
  TestCloudObject* find(const TestCloudObject& bucket, const std::string& name) {
    // The store looks names up by prefix: a search for "a" also returns "ab", hence the
    // comparison.
    for (auto* object : store.children(bucket.id, name))
      if (object->name == name) return object;
    return nullptr;
  }
  static TestCloudVersion* generationOf(TestCloudObject& object, const std::string& generation) {
    // Without a number only the live generation will do, so a deleted object is not found. With a
    // number, its old generations can still be reached.
    if (generation.empty()) return object.isTrashed ? nullptr : &object.versions.back();
    for (auto& version : object.versions)
      if (version.id == generation) return &version;
    return nullptr;
  }

  static Json resourceOf(const TestCloudObject& bucket, const TestCloudObject& object,
                         const TestCloudVersion& version) {
    // Starts from the stored facts and then sets the computed fields, so that uploaded metadata
    // can't override the real name, size or hash.
    Json resource = version.facts.is_null() ? Json::object() : version.facts;
    resource["kind"] = "storage#object";
    resource["name"] = object.name;
    resource["bucket"] = bucket.name;
    resource["generation"] = version.id;
    // The service writes 64-bit numbers as strings in its JSON.
    resource["size"] = std::to_string(version.bytes.size());
    resource["md5Hash"] = MD5Hash::hashDataBase64Encode(bytesOf(version.bytes));
    resource["timeCreated"] = resource["updated"] = dateText(version.modified);
    resource["owner"] = {{"entity", "user-anna@example.com"}};
    resource["mediaLink"] = fmt::format("https://storage.googleapis.com/download/storage/v1/b/{}/o/{}?alt=media",
                                        bucket.name, stringByEscapingURLCharacters(object.name));
    return resource;
  }

  // Goes through the generations by name and number, skips those up to the page token and stops
  // adding after pageSize of them. With a delimiter, names that have one after the prefix are
  // reduced to folders.
  TestHTTPResponse list(const TestCloudObject& bucket, std::map<std::string, std::string>& query) {
    const std::string& prefix = query["prefix"];
    const bool withGenerations = query["versions"] == "true";
    Json items = Json::array();
    std::set<std::string> folders;
    const std::string token = query["pageToken"];  // "GENERATION NAME" of the last object
    // "12 d/live" gives the name "d/live" and the number 12. For an empty token find() returns
    // npos, adding 1 wraps to 0, and the result is an empty name with 0, which comes before any
    // object.
    const std::pair last(token.substr(std::min(token.find(' ') + 1, token.size())),
                         std::strtoull(token.c_str(), {}, 10));
    std::string next;
    size_t count = 0;
    for (const auto* object : store.children(bucket.id, prefix)) {
      for (const auto& version : object->versions) {
        const bool isLive = &version == &object->newest() && !object->isTrashed;
        if (std::pair(object->name, std::stoull(version.id)) <= last || !(isLive || withGenerations)) continue;
        // This leaves only the inner loop, but count stays above pageSize, so later objects add
        // nothing either. The surplus also shows below that another page is needed.
        if (++count > pageSize) break;
        // With the prefix "d/", the search in "d/sub/file" starts at 2 and finds the slash at 5,
        // which makes the folder "d/sub/".
        const size_t slash = query["delimiter"].empty() ? std::string::npos : object->name.find('/', prefix.size());
        if (slash == std::string::npos)
          items.push_back(resourceOf(bucket, *object, version));
        else
          folders.insert(object->name.substr(0, slash + 1));
        next = fmt::format("{} {}", version.id, object->name);
      }
    }
    Json page{{"kind", "storage#objects"}, {"items", items}, {"prefixes", folders}};
    if (count > pageSize) page["nextPageToken"] = next;
    return jsonResponse(page);
  }

  TestHTTPResponse upload(const TestHTTPRequest& request, TestCloudObject& bucket) {
    const auto parts = multipartRelated(headerOf(request, "Content-Type"), request.body);
    if (!parts) return refusal(400, "malformed multipart body");
    const auto& [metadata, bytes] = *parts;
    // Checked before write(), so a damaged upload changes nothing. Without a hash the bytes are
    // taken as they are.
    if (const auto hash = json::text(metadata, "md5Hash");
        hash && *hash != MD5Hash::hashDataBase64Encode(bytesOf(bytes)))
      return refusal(400, fmt::format("Provided MD5 hash \"{}\" doesn't match calculated MD5 hash.", *hash));
    return write(bucket, json::text(metadata, "name").value_or(""), bytes, metadata);
  }

  TestHTTPResponse write(TestCloudObject& bucket, const std::string& name, std::string bytes, Json facts) {
    auto* object = find(bucket, name);
    // Overwriting destroys the old contents only where generations aren't kept, so only there does
    // a lock stand in the way.
    if (object && !keepsGenerations(bucket))
      if (const auto locked = refusalIfLocked(bucket, *object, object->newest())) return *locked;
    if (!object) object = &store.add(bucket.id, name);
    // The generation that was live until now is marked as replaced. If the object was deleted
    // before, its last generation has its time already.
    if (!object->versions.empty() && !object->isTrashed) object->versions.back().facts["timeDeleted"] = dateText(now());
    object->isTrashed = false;
    // The setting belongs to the whole store, so it has to follow the bucket before each write.
    store.keepsVersions = keepsGenerations(bucket);
    auto& version = store.write(*object, std::move(bytes));
    // Replaces the facts as a whole, so a rewritten generation has a lock only if the request
    // brings one.
    version.facts = std::move(facts);
    return jsonResponse(resourceOf(bucket, *object, version));
  }

  static std::optional<TestHTTPResponse> refusalIfLocked(const TestCloudObject& bucket, const TestCloudObject& object,
                                                         const TestCloudVersion& version) {
    // A retention blocks whatever its date is; the date is not compared with the clock.
    const Json* const retention = json::object(version.facts, "retention");
    if (!retention) return {};
    return refusal(403,
                   fmt::format("Object '{}/{}' is subject to object retention and cannot be deleted or overwritten "
                               "until {}",
                               bucket.name, object.name, json::text(*retention, "retainUntilTime").value_or("")));
  }

  TestHTTPResponse remove(const TestCloudObject& bucket, TestCloudObject& object, const TestCloudVersion& version,
                          bool forGood) {
    // Hides the object and keeps its generations, so a lock isn't consulted: nothing is lost.
    if (!forGood && keepsGenerations(bucket)) {
      object.isTrashed = true;
      object.versions.back().facts["timeDeleted"] = dateText(now());
      return {.status = 204};
    }
    if (auto locked = refusalIfLocked(bucket, object, version)) return *locked;
    // Has to come before the removal, while newest() is still this generation. Older generations
    // don't become live in its place.
    if (&version == &object.newest()) object.isTrashed = true;
    // The id is copied because version refers to an element of the list that is being changed.
    std::erase_if(object.versions, [id = version.id](const auto& each) { return each.id == id; });
    if (object.versions.empty()) store.remove(object.id);
    return {.status = 204};
  }

  static TestHTTPResponse lock(const TestCloudObject& bucket, TestCloudObject& object, const Json& body) {
    auto& facts = object.versions.back().facts;
    const auto until = [](const Json& facts) {
      const Json* const retention = json::object(facts, "retention");
      return retention ? json::text(*retention, "retainUntilTime").value_or("") : "";
    };
    // The dates are compared as text, which works while both have the same format in UTC. No lock
    // is an empty text and sorts before any date, so a first lock passes, and so does repeating
    // the same date.
    if (until(body) < until(facts)) return refusal(403, "a locked retention can't be shortened");
    facts["retention"] = body.at("retention");
    return jsonResponse(resourceOf(bucket, object, object.newest()));
  }

  TestHTTPResponse rewrite(TestCloudObject& bucket, TestCloudObject* source, const std::vector<std::string>& parts,
                           std::map<std::string, std::string>& query, const Json& body) {
    const auto* const generation = source ? generationOf(*source, query["sourceGeneration"]) : nullptr;
    // Supports only copying an object onto itself within its bucket.
    if (!generation || parts != std::vector<std::string>{bucket.name, "o", source->name, "rewriteTo", "b", bucket.name,
                                                         "o", source->name})
      return refusal(404, "No such object");
    // With rewriteSteps at 3, an empty token makes step 1 and returns "1/+&", that makes step 2
    // and returns "2/+&", and step 3 writes. atoi stops at the slash; the signs behind it are ones
    // that need escaping in a query.
    const int step = std::atoi(query["rewriteToken"].c_str()) + 1;
    if (step < rewriteSteps) return jsonResponse({{"done", false}, {"rewriteToken", fmt::format("{}/+&", step)}});
    const auto written = write(bucket, source->name, generation->bytes, body);
    // A refusal by write(), for example because of a lock, is passed on unchanged.
    return written.status == 200 ? jsonResponse({{"done", true}}) : written;
  }

  static std::string dateText(Date date) { return textFromDate(date, "yyyy-MM-ddTHH:mm:ss.SSSZ"); }
};

}  // namespace kiv
