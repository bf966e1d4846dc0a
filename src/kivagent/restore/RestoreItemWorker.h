#pragma once

#include "core/http/SimpleDTD.h"
#include "core/io/Buffer.h"
#include "kivagent/restore/RestorePass.h"
#include "platform/XattrSet.h"

namespace kiv {

// An item that has been written, and is open to get its metadata; a link is open only as a path (O_PATH).
struct RestoredItem {
  const Node& node;
  int descriptor;
  const std::string& path;
  bool wasThere;  // before the restore, with attributes of its own
};

// One of the threads of a pass, with its buffers.
class RestoreItemWorker final {
 public:
  RestoreItemWorker(RestorePass& pass, size_t id);

  void run();  // until all is done, or until a stop: then it finishes the item in hand

  // Reads a blob into one of the worker's buffers. Waits for an object that can't be downloaded yet. An object that
  // unpacks to more than both a chunk and the size of its file is damaged.
  Result<ByteView> readBlob(const BlobLoc& named, uint64_t fileSize = 0);
  void requestArchivedObjects(const Node& node);

  // The owner and the mode that the restored item gets.
  Owner ownerOf(const Node& node);
  mode_t modeOf(const Node& node) const;
  // Whether a program that was there has lost its capabilities, as it does when it gets another owner.
  bool lacksCapabilities(const RestoredItem& item);
  // Owner, attributes, ACL, mode and times. What can't be set is reported, and the rest is set all the same.
  void applyMetadata(const RestoredItem& item);
  // The last thing to do: an immutable file can't be moved to its place, nor get another name.
  void applyFlags(const RestoredItem& item);

  RestorePass& pass;
  const size_t id;
  BufferSet buffers;

 private:
  void applyXattrs(const RestoredItem& item);
  void applyACL(const RestoredItem& item);
  Result<XattrSet> savedXattrs(const Node& node);

  SimpleDTD dtd_;
};

}  // namespace kiv
