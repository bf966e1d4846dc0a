// Gives one program another clock than the computer's, when LD_PRELOAD names this library. The file that MOVED_CLOCK
// names holds the moves, as pairs of 64-bit integers: since when, and how far ahead the program's clock is from then
// on, in nanoseconds. More may be added at any time; a zero ends them. Files keep their times from before a move.
#include <dlfcn.h>
#include <fcntl.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <initializer_list>

namespace {

struct Move {
  int64_t since, ahead;
};
constexpr int64_t kSecond = 1'000'000'000;

template <class Function>
Function* next(const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

// How far ahead the program's clock is at this true time.
int64_t aheadAt(int64_t time) {
  static const volatile Move* const moves = []() -> const volatile Move* {
    const char* path = getenv("MOVED_CLOCK");
    const int file = path ? open(path, O_RDONLY | O_CLOEXEC) : -1;
    struct stat status {};
    if (file < 0 || fstat(file, &status) != 0) abort();
    void* const mapped = mmap(nullptr, status.st_size, PROT_READ, MAP_SHARED, file, 0);
    close(file);
    if (mapped == MAP_FAILED) abort();
    return static_cast<const volatile Move*>(mapped);
  }
  ();
  int64_t ahead = 0;
  for (const volatile Move* move = moves; move->since && move->since <= time; ++move) ahead = move->ahead;
  return ahead;
}

int64_t trueTime() {
  static const auto clockGetTime = next<decltype(clock_gettime)>("clock_gettime");
  timespec time{};
  clockGetTime(CLOCK_REALTIME, &time);
  return time.tv_sec * kSecond + time.tv_nsec;
}

template <class Time>  // timespec and the like
void move(Time& time, int64_t by) {
  const int64_t moved = time.tv_sec * kSecond + time.tv_nsec + by;
  time.tv_sec = moved / kSecond;
  time.tv_nsec = moved % kSecond;
}

}  // namespace

extern "C" {

int clock_gettime(clockid_t clock, timespec* time) noexcept {
  static const auto original = next<decltype(clock_gettime)>("clock_gettime");
  const int result = original(clock, time);
  if (result == 0 && clock == CLOCK_REALTIME) move(*time, aheadAt(time->tv_sec * kSecond + time->tv_nsec));
  return result;
}

time_t time(time_t* result) noexcept {
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  if (result) *result = now.tv_sec;
  return now.tv_sec;
}

int gettimeofday(timeval* result, void* /*zone*/) noexcept {
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  *result = {now.tv_sec, now.tv_nsec / 1000};
  return 0;
}

int statx(int directory, const char* path, int flags, unsigned mask, struct statx* status) noexcept {
  static const auto original = next<decltype(statx)>("statx");
  const int result = original(directory, path, flags, mask, status);
  if (result != 0) return result;
  for (auto* time : {&status->stx_mtime, &status->stx_ctime, &status->stx_btime})
    move(*time, aheadAt(time->tv_sec * kSecond + time->tv_nsec));
  return result;
}

int pthread_cond_clockwait(pthread_cond_t* condition, pthread_mutex_t* mutex, clockid_t clock, const timespec* end) {
  static const auto original = next<decltype(pthread_cond_clockwait)>("pthread_cond_clockwait");
  timespec trueEnd = *end;
  if (clock == CLOCK_REALTIME) move(trueEnd, -aheadAt(trueTime()));
  return original(condition, mutex, clock, &trueEnd);
}

int pthread_cond_timedwait(pthread_cond_t* condition, pthread_mutex_t* mutex, const timespec* end) {
  return pthread_cond_clockwait(condition, mutex, CLOCK_REALTIME, end);
}

int timerfd_settime(int descriptor, int flags, const itimerspec* setting, itimerspec* previous) noexcept {
  static const auto original = next<decltype(timerfd_settime)>("timerfd_settime");
  itimerspec trueSetting = *setting;
  if (flags & TFD_TIMER_CANCEL_ON_SET) {  // only timers of the system's clock have this flag
    const int64_t now = trueTime();
    move(trueSetting.it_value, -aheadAt(now));
    // Such a timer also ends when somebody sets the clock. The kernel doesn't know of moves, so it ends every 20 ms.
    constexpr int64_t kLongest = kSecond / 50;
    if (trueSetting.it_value.tv_sec * kSecond + trueSetting.it_value.tv_nsec > now + kLongest) {
      trueSetting.it_value = {};
      move(trueSetting.it_value, now + kLongest);
    }
  }
  return original(descriptor, flags, &trueSetting, previous);
}

}  // extern "C"
