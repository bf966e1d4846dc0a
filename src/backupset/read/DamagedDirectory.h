#pragma once

#include <string>

#include "core/base/OpDelegate.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// Whether a disk gives this error where it is damaged. It also gives it everywhere when it is pulled out.
bool isReadErrorOfDisk(const Error& error);

// To be called when a directory of a backup set, or a file in it, could not be read or removed. Succeeds when the disk
// is damaged there: then nothing else is lost, and the work can go on without that directory. Fails with the given
// error when there may be another reason, or when the whole disk or share fails.
Result<> blameDirectory(const std::string& directory, const Error& error, const StorageLocationFS& slfs,
                        const std::string& backupSetUUID, OpDelegate* opDelegate);

}  // namespace kiv
