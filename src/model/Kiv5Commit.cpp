#include "model/Kiv5Commit.h"

#include <algorithm>

#include "model/DocumentFields.h"

namespace kiv {

static void fields(auto& commit, auto&& visit) {
  visit("author", commit.author);
  visit("comment", commit.comment);
  visit("location", commit.location);
  visit("creationDate", commit.creationDate);
  visit("hasMissingNodes", commit.hasMissingNodes);
  visit("isComplete", commit.isComplete);
  visit("bucketXML", commit.bucketXMLData);
  visit("kivVersion", commit.kivVersion);
}

CommitFailedFile CommitFailedFile::fromJSON(const Json& json) {
  return {document::read<std::string>(json, "path"), document::read<std::string>(json, "errorMessage")};
}

Json CommitFailedFile::toJSON() const {
  Json json = Json::object();
  json::setIfPresent(json, "path", path);
  json::setIfPresent(json, "errorMessage", errorMessage);
  return json;
}

std::string_view Kiv5Commit::computer() const {
  const std::string_view text = location ? *location : std::string_view();
  constexpr std::string_view kScheme = "file://";
  if (text.size() <= kScheme.size() || !text.starts_with(kScheme) || !text.ends_with('/')) return {};
  return text.substr(kScheme.size(), text.size() - kScheme.size() - 1);
}

Kiv5Commit Kiv5Commit::fromJSON(const Json& json) {
  Kiv5Commit commit;
  fields(commit, ReadDocument{json});
  if (const Json* const key = json::object(json, "parentCommitBlobKey"))
    commit.parentCommitBlobKey = BlobKey::fromJSON(*key);
  const Json* const key = json::object(json, "treeBlobKey");
  commit.treeBlobKey = BlobKey::fromJSON(key ? *key : Json());
  if (const Json* const files = json::array(json, "commitFailedFiles"))
    std::ranges::transform(*files, std::back_inserter(commit.commitFailedFiles), CommitFailedFile::fromJSON);
  return commit;
}

Json Kiv5Commit::toJSON() const {
  Json json = {{"treeBlobKey", treeBlobKey.toJSON()}, {"commitFailedFiles", Json::array()}};
  fields(*this, WriteDocument{json});
  for (const CommitFailedFile& file : commitFailedFiles) json["commitFailedFiles"].push_back(file.toJSON());
  if (parentCommitBlobKey)
    json["parentCommitBlobKey"] = {{"sha1", parentCommitBlobKey->sha1},
                                   {"stretchEncryptionKey", parentCommitBlobKey->stretchEncryptionKey}};
  return json;
}

}  // namespace kiv
