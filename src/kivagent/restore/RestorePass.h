#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <set>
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
//   Restore             what all passes of a job share
//   RestorePass         one walk over all that was selected: what its workers share
//   RestoreSource       the backup that is read
//   RestoreItemWorker   one of the threads of a pass
//   TreeRestoreItem     a directory, for as long as anything below it is to be done
//   NodeRestoreItem     the work on the stack: one entry of a directory
namespace kiv {

// What differs in restores of version-5 backups, mostly in their messages. Clients know both manners.
struct RestoreManner {
  bool namesSelection;            // in the log's line about the destination
  const char* requestingObjects;  // the activity's message while that is done
  const char* searched;           // named in the error when a selected path is not found
  bool countsStop;                // whether a stop by the user counts as an error
  bool storesLog;                 // whether a managed storage location gets a copy of the log
  const char* cacheDirectory;     // a name in the storage location's cache, for data from archives
};
inline constexpr RestoreManner kRestoreManner{
    true, "Requesting Glacier objects be made downloadable", "snapshot", false, true, "kiv"};
inline constexpr RestoreManner kKiv5RestoreManner{false, "Requesting Glacier objects", "backup record", true, false,
                                                  "kiv5"};

struct Restore {
  void log(const std::string& line);
  // Reports an error. A stop makes the work in hand fail, which is told only once. The path may be empty.
  void errorOccurred(const Error& error, const std::string& path = {});
  // Reports metadata that an item goes without. What the destination can't hold at all is only logged: the user knows
  // that or doesn't care.
  void metadataFailed(const Error& error, const std::string& path);
  // Says once for each user or group that files get the number which it had on the old computer.
  void ownerNotFound(const std::string& owner);
  // Notes the volume of an existing directory for syncToDisk(): other volumes may be mounted below the destination.
  void willWriteIn(int directory);
  // What is reported as restored must outlast a power cut.
  Result<> syncToDisk();

  ActivityJob& job;
  const RestoreManner& manner;
  const bool overwriteExistingFiles;
  const Owner requestor;            // who asked for the restore
  const bool isFromNetworkShare;    // owners and modes recorded there are not those of the files
  const Date agentStart;            // temporary files from before were left by killed restores
  RestoreSource* source = nullptr;  // set before the first pass, like the archive
  ArchiveRetriever* archive = nullptr;
  bool isToOldPath = false;  // whether a directory is restored to the path that it was backed up from

  // Messages show the share's path as the user gave it, not where the agent has mounted it. Both empty: no share.
  std::string mountedPath = {}, givenPath = {};

  NameCache names;
  std::mutex unknownMutex;  // guards unknownOwners
  std::set<std::string> unknownOwners;
  RestoredFiles hardLinks;  // only files with several names
  RestoredFiles clones;     // only large ones, and only while the file system can clone
  std::atomic<bool> canClone = true;
  std::once_flag clonesWereTried;
  std::atomic<bool> diskWasFull = false;  // then a file is only read if there is room for it
  std::mutex flagsMutex;                  // guards flagsToSet
  // The flags of files with several names are set last: an immutable file can't get another name.
  std::vector<std::pair<RestoredFiles::File, Node>> flagsToSet;
  std::mutex volumesMutex;              // guards volumes
  std::map<dev_t, Descriptor> volumes;  // a directory on each. Open before all writing, or disk errors are missed

  std::atomic<uint64_t> bytesProcessed = 0, filesProcessed = 0;
  std::atomic<int> waitingForArchive = 0;  // number of workers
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

  // Returns when all is done, or after a stop.
  void run(std::vector<NodeRestoreItem> selectedItems);
  void selectedDirectoryDidFinish();  // called when all that was selected for a directory is done

  // Called by a worker that met an archived object. Ends the pass and returns true if no objects were requested yet.
  bool stopForRequests();
  bool wasStoppedForRequests() const { return stoppedForRequests_; }

  Restore& restore;
  const bool requestsArchivedObjects;
  WorkStack<NodeRestoreItem> stack;

 private:
  const std::stop_callback<std::function<void()>> userStop_;  // the user's stop ends the pass
  std::atomic<bool> stoppedForRequests_ = false;
  std::atomic<size_t> remainingDirectories_ = 0;
};

}  // namespace kiv
