#include "kivagent/run/Compaction.h"

#include <fmt/format.h>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"
#include "platform/FileStatus.h"

namespace kiv {
namespace {

constexpr uint64_t kSpareBytes = 1'000'000'000;
constexpr uint64_t kPagesPerChunk = 25'600;

uint64_t totalBytes(const PageStatistics& pages) {
  return pages.pageCount * pages.pageSize;
}
uint64_t freeBytes(const PageStatistics& pages) {
  return pages.freePageCount * pages.pageSize;
}
double percentFree(const PageStatistics& pages) {
  return pages.pageCount ? static_cast<double>(pages.freePageCount) * 100 / static_cast<double>(pages.pageCount) : 0;
}

}  // namespace

Compaction compactionFor(const PageStatistics& pages) {
  if (pages.autoVacuum == 2) return pages.freePageCount ? Compaction::incremental : Compaction::none;
  const bool isWorthIt = freeBytes(pages) >= kSpareBytes || percentFree(pages) >= 10;
  return pages.autoVacuum == 0 && isWorthIt ? Compaction::full : Compaction::none;
}

std::optional<std::string> shortfallForFullVacuum(const std::string& indexDirectory, const std::string& tempDirectory,
                                                  uint64_t usedBytes) {
  const auto index = FileStatus::ofPath(slashed(indexDirectory)), temp = FileStatus::ofPath(slashed(tempDirectory));
  if (!index || !temp)
    return fmt::format("error reading volume of {} or {}: {}", indexDirectory, tempDirectory,
                       (index ? temp : index).error().description());

  const auto shortfall = [](const std::string& path, uint64_t required) -> std::optional<std::string> {
    const auto available = freeBytesAtPath(path);
    if (!available)
      return fmt::format("error reading free disk space for {}: {}", path, available.error().description());
    if (*available >= required) return std::nullopt;
    return fmt::format("needs {} of free disk space on the volume of {}, {} available", descriptionForSize(required),
                       path, descriptionForSize(*available));
  };
  if (index->dev == temp->dev) return shortfall(indexDirectory, usedBytes * 2 + kSpareBytes);
  const auto missing = shortfall(indexDirectory, usedBytes + kSpareBytes);
  return missing ? missing : shortfall(tempDirectory, usedBytes + kSpareBytes);
}

void compactBackupSetDB(Run& run, PreparedRun& prepared) {
  if (run.control.stopRequested()) return;
  BackupSetDB& index = *prepared.index;
  const auto readPages = [&] {
    auto pages = index.inDatabase([](Connection& db) { return pageStatistics(db); });
    if (!pages) LOG_ERROR("error reading backupset.db page counts: {}", pages.error());
    return pages;
  };
  const auto before = readPages();
  if (!before) return;
  const Compaction compaction = compactionFor(*before);
  if (compaction == Compaction::none) return;
  const bool isFull = compaction == Compaction::full;
  const std::string total = descriptionForSize(totalBytes(*before)), free = descriptionForSize(freeBytes(*before));

  if (isFull) {
    const auto tempDirectory = index.inDatabase([](Connection& db) { return db.temporaryDirectory(); });
    const auto shortfall = tempDirectory
                               ? shortfallForFullVacuum(stringByDeletingLastPathComponent(index.path()), *tempDirectory,
                                                        totalBytes(*before) - freeBytes(*before))
                               : tempDirectory.error().description();
    if (shortfall) return run.log.writeLine("Not compacting internal database: " + *shortfall);
    run.log.writeLine(fmt::format("Compacting internal database ({}, {} free)", total, free));
  }

  const std::string_view name = isFull ? "full VACUUM" : "incremental vacuum";
  LOG_INFO("backupset.db before {}: {}, {} free ({:.1f}%)", name, total, free, percentFree(*before));
  const RunPhase phase = run.progress.phase.exchange(RunPhase::compactingIndex);
  const auto shouldStop = [&] { return run.control.stopRequested(); };
  const auto compacted = isFull ? vacuumAndEnableIncrementalAutoVacuum(index, shouldStop)
                                : incrementalVacuumInChunksOfPages(index, kPagesPerChunk, shouldStop);
  run.progress.phase = phase;

  if (!compacted) {
    LOG_ERROR("error compacting backupset.db: {}", compacted.error());
    if (isFull) run.log.writeLine("Failed to compact internal database: " + compacted.error().description());
    return;
  }
  const auto after = readPages();
  if (!after) return;
  const std::string newTotal = descriptionForSize(totalBytes(*after));
  LOG_INFO("backupset.db after {}: {}, {} free, auto_vacuum={}", name, newTotal, descriptionForSize(freeBytes(*after)),
           after->autoVacuum);
  if (isFull) run.log.writeLine(fmt::format("Compacted internal database from {} to {}", total, newTotal));
}

}  // namespace kiv
