#pragma once

#include <optional>
#include <stop_token>
#include <unordered_map>

#include "core/base/ZoLog.h"
#include "core/io/Buffer.h"
#include "kivagent/run/BackupPass.h"
#include "kivagent/run/RunTransfer.h"

namespace kiv {

// One of the threads that walk the folders, with its buffers. It is started anew after every checkpoint. Its items use
// it to store what they find.
class BackupItemWorker final {
 public:
  BackupItemWorker(BackupPass& pass, size_t number);

  // Works until there is nothing left, or until the stop: then it finishes the item in hand.
  void run(const std::stop_token& stop);

  BackupPass& pass() { return pass_; }
  Run& runState() { return pass_.run; }
  PreparedRun& prepared() { return pass_.prepared; }
  BufferSet& buffers() { return buffers_; }

  Result<BackupSetWriter::PutBlob> putBlob(ByteView blob, const std::string& path, const BackupRunnerFolder& folder,
                                           MemoryAllowance::Chunk* memory = nullptr);
  Result<BlobLoc> putTree(const Tree& tree, const BackupRunnerFolder& folder);
  Result<std::shared_ptr<const Tree>> tree(const Node& node);
  // Fails if the index lacks data of the node, which is from an earlier record: then no new tree may contain the node.
  Result<> checkIndexed(const std::string& name, std::shared_ptr<const Node> node, const BackupRunnerFolder& folder);

  // Fills in times, owner and whatever else the status says. `last` is the item in the last backup, or null.
  void describe(Node& node, const FileStatus& status, const Node* last);
  // Stores ACL and extended attributes. What can't be read is an error of the run, and the node does without it.
  Result<> putAttributes(Node& node, const FileStatus& status, const Source::Attributes& attributes,
                         BackupRunnerFolder& folder, const std::string& path);

  // Tries the operation again after a timeout, which network shares may cause.
  template <class Operation>
  std::invoke_result_t<Operation> retryingTimeouts(const std::string& path, Operation operation) {
    for (const int seconds : {1, 5}) {
      auto result = operation();
      if (result || !result.error().isErrorWithDomain(kPosixErrorDomain, posix::kETIMEDOUT)) return result;
      LOG_INFO("timeout reading {}; sleeping {}s before the next try", path, seconds);
      if (!runState().control.wait(std::chrono::seconds(seconds))) return result;
    }
    return operation();
  }

 private:
  BackupPass& pass_;
  BufferSet buffers_;
  RunTransfer transfer_;
  const UploadOptions uploadOptions_;
  const int64_t iterationsBetweenSleeps_;  // 0: never
  int64_t iterations_ = 0;
  std::unordered_map<uid_t, Shared<std::string>> userNames_;  // one text for all nodes
  std::unordered_map<gid_t, Shared<std::string>> groupNames_;
};

}  // namespace kiv
