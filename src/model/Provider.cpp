/*
 * Keeps the storage providers as one compile-time table and looks rows up by one text field. Both
 * lookups pass a member pointer to find, which scans the rows in order. The result refers to
 * static storage, so it stays valid and needs no owner. A miss gives a placeholder row instead of
 * null, so callers can read its fields without a check.
 */
#include "model/Provider.h"

#include <algorithm>

namespace kiv {
namespace {

// Its type is empty, its number 0 and its flags false, so code that tests a flag or the number
// sees an unknown provider as one without special abilities.
constexpr Provider kUnknown{.displayName = "unknown storage location type"};

// clang-format off
constexpr auto kProviders = std::to_array<Provider>({
    {.type = "folder", .displayName = "Folder", .number = 13, .addRequest = "addFolderStorageLocation",
     .isFolder = true, .lacksChecksums = true, .validatesByItself = true},
    {.type = "sftp", .displayName = "SFTP", .number = 12, .addRequest = "addSFTPStorageLocation",
     .hasFingerprint = true, .lacksChecksums = true, .validatesByItself = true},
    {.type = "kivpremium", .displayName = "Kiv Cloud Storage", .number = 14, .isPremium = true},
    {.type = "googlecloudstorage", .displayName = "Google Cloud Storage", .number = 9,
     .addRequest = "addGCSStorageLocation", .host = "storage.googleapis.com",
     .canRecover = true, .readsGenerations = true},
    {.type = "s3", .displayName = "S3", .number = 1, .addRequest = "addS3StorageLocation",
     .isS3Compatible = true, .canRecover = true},
    {.type = "wasabi", .displayName = "Wasabi", .number = 2, .addRequest = "addWasabiStorageLocation",
     .isS3Compatible = true},
    {.type = "tencent", .displayName = "Tencent Cloud Storage", .number = 17, .addRequest = "addTencentStorageLocation",
     .isS3Compatible = true},
    {.type = "filebase", .displayName = "Filebase", .number = 15, .addRequest = "addFilebaseStorageLocation",
     .host = "s3.filebase.io", .isS3Compatible = true},
    {.type = "megas4", .displayName = "Mega S4", .number = 19, .addRequest = "addMegaS4StorageLocation",
     .isS3Compatible = true},
    {.type = "storj", .displayName = "Storj", .number = 16, .addRequest = "addStorjStorageLocation",
     .isS3Compatible = true},
    {.type = "s3compatible", .displayName = "S3-Compatible", .number = 3,
     .addRequest = "addS3CompatibleStorageLocation", .isS3Compatible = true},
    {.type = "b2", .displayName = "B2", .number = 5, .addRequest = "addB2StorageLocation",
     .host = "api.backblazeb2.com"},
    {.type = "googledrive", .displayName = "Google Drive", .number = 10, .addRequest = "addGoogleStorageLocation",
     .host = "www.googleapis.com"},
    {.type = "onedrive", .displayName = "OneDrive", .number = 7, .addRequest = "addOneDriveStorageLocation",
     .host = "graph.microsoft.com", .needsSmallChunks = true},
    {.type = "sharepoint", .displayName = "SharePoint", .number = 8, .addRequest = "addSharePointStorageLocation",
     .host = "graph.microsoft.com", .needsSmallChunks = true},
    {.type = "dropbox", .displayName = "Dropbox", .number = 6, .addRequest = "addDropboxStorageLocation",
     .host = "api.dropboxapi.com"},
    {.type = "pcloud", .displayName = "pCloud", .number = 18, .addRequest = "addPCloudStorageLocation",
     .validatesByItself = true},
    {.type = "amazondrive", .displayName = "Amazon Drive", .number = 4, .addRequest = "addAmazonDriveStorageLocation",
     .host = "drive.amazonaws.com"},
    {.type = "smb", .displayName = "SMB", .hasBackslashes = true},
    {.type = "afp", .displayName = "AFP", .hasBackslashes = true},
});
// clang-format on

const Provider& find(std::string_view value, std::string_view Provider::*field) {
  // The match is exact, so "S3" does not find "s3". An empty value has to be refused: some rows
  // have no addRequest, and an empty request would otherwise match the first of them, kivpremium.
  const auto found = std::ranges::find(kProviders, value, field);
  return value.empty() || found == kProviders.end() ? kUnknown : *found;
}

}  // namespace

// In table order, with smb and afp included. These two have number 0, so a caller that wants only
// locations that can still be opened must look at the number.
std::span<const Provider> Provider::all() {
  return kProviders;
}

// Locations of the retired types smb and afp still find their rows here, and so keep their display
// names.
const Provider& Provider::ofType(std::string_view type) {
  return find(type, &Provider::type);
}

// "addGoogleStorageLocation" gives googledrive, while googlecloudstorage is found by
// "addGCSStorageLocation". The rows kivpremium, smb and afp cannot be found this way.
const Provider& Provider::addedBy(std::string_view request) {
  return find(request, &Provider::addRequest);
}

}  // namespace kiv
