#pragma once

#include <chrono>
#include <cstdint>
#include <span>
#include <vector>

namespace kiv {

// Which backup records of a folder are worth keeping: all since the top of the hour, the newest, and then the newest of
// each hour, day, week and month, going back from there as far as the plan says. Days, weeks from Sunday and months are
// those of UTC, so that each thinning keeps the same records, even when the computer travels.
//
//   months          weeks        days    hours  now
//   |        |        |   |   |   | | | | | |||||:::|
struct Retention {
  int64_t hours = 0, days = 0, weeks = 0, months = 0;  // less than 1 is none

  // Whether each of the records is kept; their dates go from the newest back. The offset is that of local time.
  std::vector<bool> keep(std::span<const std::chrono::sys_seconds> newestFirst, std::chrono::sys_seconds asOf,
                         std::chrono::seconds utcOffset) const;

  struct Record {
    std::chrono::sys_seconds created;
    bool isComplete = true;  // false: saved on the way, by a backup that had not seen all files yet
    bool isWhole = true;     // false: some of its data are lost, or nobody knows what it needs
    bool hasErrors = false;  // some files could not be read, and may be missing
  };
  // The same for records of which some are worse than others. An incomplete one, or one that isn't whole, is thinned
  // like others, but no better record goes because of it. The newest without any fault always stays.
  std::vector<bool> keepRecords(std::span<const Record> newestFirst, std::chrono::sys_seconds asOf,
                                std::chrono::seconds utcOffset) const;
};

}  // namespace kiv
