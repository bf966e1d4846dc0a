#pragma once

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "core/base/TestRoot.h"
#include "storage/MemoryItemFS.h"
#include "storage/StorageLocationFS.h"

namespace kiv {

// An object store with one backup set, and an empty cache. A test may add other fixtures.
class TestLocation : virtual public testing::Test {
 protected:
  int requests(const std::string& request) const {
    const auto found = fs_->requests.find(request);
    return found == fs_->requests.end() ? 0 : found->second;
  }
  std::string at(std::string_view relativePath) const { return fmt::format("/{}/{}", uuid_, relativePath); }

  const int64_t dbId_ = ++lastDbId;
  const std::string uuid_ = "01234567-89AB-CDEF-0123-456789ABCDEF";
  MemoryItemFS* const fs_ = new MemoryItemFS;  // slfs_ owns it
  const StorageLocationFS slfs_{{.itemFS = std::unique_ptr<ItemFS>(fs_)}, Provider::ofType("s3"), dbId_};

 private:
  inline static int64_t lastDbId = 0;
};

}  // namespace kiv
