#include "backupset/read/DBLStats.h"

#include <fmt/format.h>
#include <time.h>

namespace kiv {

namespace {

constexpr std::array<std::string_view, DBLStats::kBucketCount> kBucketNames = {
    "directory listing", "backup record read", "kiv5 cache wait",      "transaction",
    "tree read",         "pack download",      "name lookup",          "tree lookup",
    "pack file lookup",  "packed blob lookup", "unpacked blob lookup", "relative dir lookup"};

uint64_t nanosOf(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return static_cast<uint64_t>(time.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(time.tv_nsec);
}

double seconds(uint64_t nanos) {
  return static_cast<double>(nanos) / 1e9;
}

}  // namespace

DBLStats::Start DBLStats::start() {
  return {nanosOf(CLOCK_MONOTONIC), nanosOf(CLOCK_THREAD_CPUTIME_ID)};
}

void DBLStats::recordBucket(Bucket bucket, Start start, std::optional<bool> hit) {
  const auto now = DBLStats::start();
  const std::scoped_lock lock(mutex_);
  auto& counters = buckets_[bucket];
  ++counters.count;
  counters.nanos += now.nanos - start.nanos;
  counters.cpuNanos += now.cpuNanos - start.cpuNanos;
  if (hit) ++(*hit ? counters.hits : counters.misses);
}

void DBLStats::addBytes(uint64_t count, Bucket bucket) {
  const std::scoped_lock lock(mutex_);
  buckets_[bucket].bytes += count;
}

uint64_t DBLStats::bytesInBucket(Bucket bucket) const {
  const std::scoped_lock lock(mutex_);
  return buckets_[bucket].bytes;
}

void DBLStats::beginStage(std::string name, uint64_t itemsProcessed) {
  const auto now = nanosOf(CLOCK_MONOTONIC);
  const std::scoped_lock lock(mutex_);
  stage_ = Stage{std::move(name), now, itemsProcessed};
}

void DBLStats::endStageWithItemsProcessed(uint64_t itemsProcessed) {
  const auto now = nanosOf(CLOCK_MONOTONIC);
  const std::scoped_lock lock(mutex_);
  if (!stage_) return;
  stageLines_.push_back(fmt::format("  stage {}: {:.1f}s, {} items", stage_->name, seconds(now - stage_->startNanos),
                                    itemsProcessed - stage_->startItems));
  stage_.reset();
}

std::string DBLStats::summary() const {
  const auto now = start();
  const std::scoped_lock lock(mutex_);
  auto text = fmt::format("BackupSetDBLoader stats: total {:.1f}s ({:.1f}s cpu on this thread)\n",
                          seconds(now.nanos - started_.nanos), seconds(now.cpuNanos - started_.cpuNanos));
  for (const auto& line : stageLines_) text += line + "\n";
  if (stage_)
    text += fmt::format("  stage {}: {:.1f}s (unfinished)\n", stage_->name, seconds(now.nanos - stage_->startNanos));
  for (size_t i = 0; i < kBucketCount; ++i) {
    const auto& [count, nanos, cpuNanos, hits, misses, bytes] = buckets_[i];
    text += fmt::format("  {}: {:.1f}s ({:.1f}s cpu), {} calls, {:.3f}ms avg", kBucketNames[i], seconds(nanos),
                        seconds(cpuNanos), count, count ? seconds(nanos) * 1000 / static_cast<double>(count) : 0.0);
    if (hits || misses) text += fmt::format(", {} hits, {} misses", hits, misses);
    if (bytes) text += fmt::format(", {} bytes", bytes);
    text += "\n";
  }
  return text;
}

}  // namespace kiv
