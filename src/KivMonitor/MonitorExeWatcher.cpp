/*
 * Notices through inotify that a program's file was replaced, and runs the new file to learn its
 * version. Events are gathered on `queue_`, the program is run on `requests_`, and the callback is
 * posted back to `queue_` if the version differs. The blocks on both queues use `this`, so the
 * watcher must outlive them.
 */
#include "KivMonitor/MonitorExeWatcher.h"

#include <sys/inotify.h>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "platform/Task.h"

namespace kiv {

MonitorExeWatcher::MonitorExeWatcher(MainQueue& queue, MainQueue& requests, std::string exe,
                                     std::function<void()> versionDidChange, std::string version)
    : queue_(queue),
      requests_(requests),
      exe_(std::move(exe)),
      versionDidChange_(std::move(versionDidChange)),
      version_(std::move(version)),
      events_(queue.context()) {
  // Non-blocking, so that the read loop in watch() ends once there are no more events.
  const int descriptor = ::inotify_init1(IN_CLOEXEC | IN_NONBLOCK);
  // Watches the directory, since installers put a new file in the old one's place. They may make it executable last.
  if (descriptor < 0 || ::inotify_add_watch(descriptor, stringByDeletingLastPathComponent(exe_).c_str(),
                                            IN_CLOSE_WRITE | IN_MOVED_TO | IN_ATTRIB) < 0)
    LOG_ERROR("{}", posixError(errno, "can't watch " + exe_));
  if (descriptor < 0) return;
  events_.assign(descriptor);
  watch();
}

void MonitorExeWatcher::watch() {
  // A wait fires once, so the block below calls watch() again. It ends with an error when
  // `events_` is destroyed, and must not touch the members then.
  events_.async_wait(events_.wait_read, [this](boost::system::error_code error) {
    if (error) return;
    // The events of one installation come within a moment: wait for all of them.
    queue_.after(std::chrono::milliseconds(200), [this] {
      alignas(inotify_event) char buffer[4096];
      bool isOurs = false;
      for (ssize_t length; (length = ::read(events_.native_handle(), buffer, sizeof buffer)) > 0;)
        for (const char* at = buffer; at < buffer + length;) {
          const auto* const event = reinterpret_cast<const inotify_event*>(at);
          // After an overflow events are lost, and ours may have been among them.
          isOurs |= (event->len && lastPathComponent(exe_) == event->name) || (event->mask & IN_Q_OVERFLOW);
          at += sizeof *event + event->len;
        }
      if (isOurs) requests_.post([this] { appFilesChanged(); });
      watch();
    });
  });
}

void MonitorExeWatcher::appFilesChanged() {
  const auto version = versionOnDisk();
  if (!version) LOG_ERROR("appFilesChanged error: {}", version.error());
  // A file that can't tell its version yet is left until the next event.
  if (!version || *version == version_) return;
  LOG_INFO("program on disk has changed to {}; restarting", *version);
  queue_.post(versionDidChange_);
}

Result<std::string> MonitorExeWatcher::versionOnDisk() const {
  Task task(exe_, {"--version"});
  TRY(task.execute());
  std::string version(textOf(task.stdoutData()));
  // "7.2\n" becomes "7.2". With nothing but newlines, npos + 1 is 0 and all is erased.
  version.erase(version.find_last_not_of('\n') + 1);
  if (task.exitCode() != 0 || version.empty()) return fail(errorDomain, -1, "missing version of " + exe_);
  return version;
}

}  // namespace kiv
