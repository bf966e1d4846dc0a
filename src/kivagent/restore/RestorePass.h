#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "core/io/Files.h"
#include "kivagent/activity/ActivityJob.h"
#include "kivagent/activity/WorkStack.h"
#include "kivagent/restore/ArchiveRetriever.h"
#include "kivagent/restore/NodeRestoreItem.h"
#include "kivagent/restore/RestoreSource.h"
#include "kivagent/restore/RestoredFiles.h"
#include "platform/NameCache.h"

// How a restore is put together:
//
//   RestoreJob          the job: opens the backup set, finds what was selected, and runs a pass, or more
//   Restore             what lasts from its first pass to its end
//   RestorePass         one walk over all that was selected: what its workers share
//   RestoreSource       the backup that is read
//   RestoreItemWorker   one of its threads
//   TreeRestoreItem     a directory, for as long as anything below it is to be done
//   NodeRestoreItem     the work on the stack: one entry of a directory
namespace kiv {

// Restores of version 5 are told a little differently, and clients know both.
struct RestoreManner {
  bool namesSelection;            // where the log says what goes where
  const char* requestingObjects;  // the message meanwhile
  const char* searched;           // in which a selected path was not found
  bool countsStop;                // as an error
  bool storesLog;                 // at a managed storage location, too
  const char* cacheDirectory;     // that of the storage location, for what archives give out
};
inline constexpr RestoreManner kRestoreManner{
    true, "Requesting Glacier objects be made downloadable", "snapshot", false, true, "kiv"};
inline constexpr RestoreManner kKiv5RestoreManner{false, "Requesting Glacier objects", "backup record", true, false,
                                                  "kiv5"};

struct Restore {
  void log(const std::string& line);
  // A stop ends what is being done with an error, which is none. The path may be empty.
  void errorOccurred(const Error& error, const std::string& path = {});
  // Of metadata that an item goes without. What the destination can't hold at all is only logged: the user knows that
  // or doesn't care.
  void metadataFailed(const Error& error, const std::string& path);
  // Of a directory that was there: other volumes may be mounted below the destination.
  void willWriteIn(int directory);
  // What is reported as restored must outlast a power cut.
  Result<> syncToDisk();

  ActivityJob& job;
  const RestoreManner& manner;
  const bool overwriteExistingFiles;
  const Owner requestor;            // who asked for the restore
  const bool isFromNetworkShare;    // the owners and modes there are not those of files
  const Date agentStart;            // what restores left before is from killed ones
  RestoreSource* source = nullptr;  // both are there before the first pass
  ArchiveRetriever* archive = nullptr;

  // Users read the path on the share that they gave, not the one where the agent has mounted it. Both empty: no share.
  std::string mountedPath = {}, givenPath = {};

  NameCache names;
  RestoredFiles hardLinks;  // only files with several names
  RestoredFiles clones;     // only large ones, and only while the file system can clone
  std::atomic<bool> canClone = true;
  std::once_flag clonesWereTried;
  std::atomic<bool> diskWasFull = false;  // then sizes are compared first
  std::mutex flagsMutex;                  // guards flagsToSet
  // Of files with several names, which come last: an immutable file gets no more names.
  std::vector<std::pair<RestoredFiles::File, Node>> flagsToSet;
  std::mutex volumesMutex;              // guards volumes
  std::map<dev_t, Descriptor> volumes;  // a directory of each. Open from the start, or errors of the disk are missed

  std::atomic<uint64_t> bytesProcessed = 0, filesProcessed = 0;
  std::atomic<int> waitingForArchive = 0;  // workers
  std::atomic<bool> requestsArchivedObjects = false, requestedArchivedObjects = false;
  std::atomic<uint64_t> objectsRequested = 0;
  std::atomic<bool> loggedAbort = false;
};

// Any thread.
class RestorePass final : public Stoppable {
 public:
  static constexpr std::string_view errorDomain = "RestoreJobErrorDomain";

  // A pass that requests archived objects writes nothing.
  RestorePass(Restore& restore, bool requestsArchivedObjects);

  // Until all is done, or until a stop.
  void run(std::vector<NodeRestoreItem> selectedItems);
  void selectedDirectoryDidFinish();  // with all that was selected for it

  // Somebody met an object that must be requested. True when nobody has done that: then this pass is over.
  bool stopForRequests();
  bool wasStoppedForRequests() const { return stoppedForRequests_; }

  Restore& restore;
  const bool requestsArchivedObjects;
  WorkStack<NodeRestoreItem> stack;

 private:
  const std::stop_callback<std::function<void()>> userStop_;  // leads to that of the pass
  std::atomic<bool> stoppedForRequests_ = false;
  std::atomic<size_t> remainingDirectories_ = 0;
};

}  // namespace kiv
