/*
 * Keeps a program's log in files that carry their time of creation in the name, and reads it back
 * from there rather than from the file system. Opening continues the newest file or begins one,
 * and each write first checks whether the current file is full or too old. Old files are removed
 * only when a new one has begun. The size of the current file is counted along with the writes,
 * without asking the system again.
 */
#include "core/base/ZoLogFileManager.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <functional>

#include "core/base/DateFormats.h"

namespace kiv {

namespace {
constexpr uint64_t kMaxSize = 1'000'000'000;
constexpr std::chrono::seconds kMaxAge(345'600);
constexpr size_t kMaxFiles = 10;
// This is 20 * 1,024 * 1,024. One file may grow far beyond it, so a full file is removed as soon
// as its successor exists.
constexpr uint64_t kMaxTotalSize = 20'971'520;
constexpr std::string_view kStamp = "yyyy-MM-dd--HH-mm-ss-SSS";
}  // namespace

// The space ends the identifier: files of "progress" don't count as those of "prog".
ZoLogFileManager::ZoLogFileManager(const std::string& directory, std::string_view identifier)
    : directory_(directory), prefix_(std::string(identifier) + " ") {}

ZoLogFileManager::~ZoLogFileManager() {
  if (descriptor_ >= 0) ::close(descriptor_);
}

Result<std::unique_ptr<ZoLogFileManager>> ZoLogFileManager::open(const std::string& directory,
                                                                 std::string_view identifier, Date now) {
  std::error_code error;
  std::filesystem::create_directories(directory, error);
  if (error) return fail(posixError(error.value(), "failed to create " + directory));

  std::unique_ptr<ZoLogFileManager> manager(new ZoLogFileManager(directory, identifier));
  const auto files = manager->logFiles();
  if (!files.empty() && files[0].size < kMaxSize && files[0].created > now - kMaxAge) {
    manager->current_ = files[0];
    // Without O_CREAT this fails if the file has vanished since it was listed, and O_NOFOLLOW
    // refuses a symbolic link. In both cases a new file is begun below.
    manager->descriptor_ = ::open(files[0].path.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC | O_NOFOLLOW);
  }
  if (manager->descriptor_ < 0) TRY(manager->createNewLogFile(now));
  return manager;
}

std::vector<ZoLogFileManager::File> ZoLogFileManager::logFiles() const {
  std::vector<File> files;
  std::error_code error;
  for (std::filesystem::directory_iterator entry(directory_, error), end; !error && entry != end;
       entry.increment(error)) {
    const auto name = entry->path().filename().string();
    if (!name.starts_with(prefix_) || !name.ends_with(".log")) continue;
    // Reads just the length of the stamp, so a number behind it, as in " 2.log", does no harm.
    const auto created = dateFromText(std::string_view(name).substr(prefix_.size(), kStamp.size()), kStamp);
    std::error_code sizeError;
    const auto size = entry->file_size(sizeError);
    if (created && !sizeError) files.push_back({entry->path().string(), *created, size});
  }
  std::ranges::sort(files, std::greater(), &File::created);
  return files;
}

Result<> ZoLogFileManager::createNewLogFile(Date now) {
  const auto name = directory_ + "/" + prefix_ + textFromDate(now, kStamp);
  auto path = name + ".log";
  int descriptor = -1;
  for (int number = 2;; ++number) {
    // O_EXCL never reuses an existing file. If the stamp is taken within the same millisecond, the
    // next name tried ends in " 2.log".
    descriptor = ::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_EXCL | O_CLOEXEC, 0644);
    if (descriptor >= 0 || errno != EEXIST) break;
    path = fmt::format("{} {}.log", name, number);
  }
  if (descriptor < 0) return fail(posixError(errno, "failed to create " + path));
  (void)::fchmod(descriptor, 0644);  // despite the umask; file systems without modes refuse, but still take a log

  // The old file is closed only now, so after a failed attempt the log can go on in it.
  if (descriptor_ >= 0) ::close(descriptor_);
  descriptor_ = descriptor;
  current_ = {path, now, 0};
  inMidLine_ = false;
  removeOldLogFiles();
  return {};
}

void ZoLogFileManager::removeOldLogFiles() {
  size_t count = 0;
  uint64_t total = 0;
  for (const auto& file : logFiles()) {
    // Counted from the newest file on. With sizes of 0, 15,000,000 and 15,000,000 the third brings
    // the total to 30,000,000 and goes, and so does whatever is older.
    total += file.size;
    if ((++count > kMaxFiles || total > kMaxTotalSize) && file.path != current_.path) ::unlink(file.path.c_str());
  }
}

void ZoLogFileManager::write(std::string text, Date now) {
  // After a failure the old file is used beyond its limits until retry_, so that not every line
  // repeats the attempt and its message.
  if ((current_.size >= kMaxSize || current_.created <= now - kMaxAge) && now >= retry_) {
    if (auto created = createNewLogFile(now); !created) {
      ::dprintf(STDERR_FILENO, "create new log file error: %s\n", created.error().description().c_str());
      retry_ = now + std::chrono::minutes(1);
    }
  }
  if (inMidLine_) text.insert(0, "\n");
  std::string_view rest = text;
  while (!rest.empty()) {
    const auto written = ::write(descriptor_, rest.data(), rest.size());
    if (written < 0 && errno == EINTR) continue;
    // A partial write only shortens the rest and is tried again; an error or no progress ends the
    // loop.
    if (written <= 0) break;
    rest.remove_prefix(written);
    current_.size += written;
  }
  // If nothing was written, the file still ends as it did before, so the flag keeps its value.
  if (rest.size() < text.size()) inMidLine_ = !rest.empty();
}

}  // namespace kiv
