#include "platform/scratch_file.hpp"

#include <fcntl.h>
#include <pthread.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <utility>

#include "platform/system.hpp"

namespace orvo::platform {
namespace {

/// Of this process. Both are needed: a file that is opened while a fork goes on may be in the copy.
std::atomic<int64_t> forks_begun{0}, forks_ended{0};
[[maybe_unused]] const int forks_are_counted =
    pthread_atfork([] { ++forks_begun; }, [] { ++forks_ended; }, [] { forks_ended = forks_begun.load(); });

int64_t or_error(int64_t result) { return result < 0 ? -errno : result; }

/// To pass this limit would end the process by a signal.
bool may_be_so_long(int64_t bytes) {
  rlimit limit;
  return getrlimit(RLIMIT_FSIZE, &limit) != 0 || static_cast<rlim_t>(bytes) <= limit.rlim_cur;
}

}  // namespace

bool scratch_file::is_unshared() const { return forks_before_ == forks_begun; }

int64_t scratch_file::open(const char* directory, bool by_name) {
  close();
  forks_before_ = forks_ended;
  if (!by_name) {
    descriptor_ = ::open(directory, O_TMPFILE | O_RDWR | O_EXCL | O_CLOEXEC, 0600);
    if (is_open()) return leave_standard_numbers();
    if (errno != EOPNOTSUPP && errno != EISDIR) return -errno;
  }
  if (directory[0] == '\0') return -ENOENT;
  char path[PATH_MAX];
  if (snprintf(path, sizeof path, "%s/orvo.XXXXXX", directory) >= PATH_MAX) return -ENAMETOOLONG;
  descriptor_ = mkostemp(path, O_CLOEXEC);
  if (!is_open()) return -errno;
  const int64_t result = or_error(unlink(path));
  if (result == 0) return leave_standard_numbers();
  close();
  return result;
}

int64_t scratch_file::leave_standard_numbers() {
  if (descriptor_ > STDERR_FILENO) return 0;
  const int left = std::exchange(descriptor_, fcntl(descriptor_, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
  const int64_t result = is_open() ? 0 : -errno;
  ::close(left);
  return result;
}

void scratch_file::close() {
  const no_cancellation uninterrupted;  // a thread that ended in a destructor would end the process
  if (is_open()) ::close(descriptor_);
  descriptor_ = -1;
}

int64_t scratch_file::reserve(int64_t bytes) const {
  if (!may_be_so_long(bytes)) return -EFBIG;
  if (bytes == 0) return 0;
  const auto claim = [&] { return or_error(fallocate(descriptor_, 0, 0, bytes)); };
  int64_t result = claim();
  if (result == -EINTR) {
    // On tmpfs a signal undoes the whole call before Linux 6.11, and a periodic one would do so for ever.
    sigset_t all, former;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &former);
    result = claim();
    pthread_sigmask(SIG_SETMASK, &former, nullptr);
  }
  return result == -EOPNOTSUPP || result == -ENOSYS ? 0 : result;
}

int64_t scratch_file::read_some(int64_t offset, int64_t bytes, void* to) const {
  return or_error(pread(descriptor_, to, bytes, offset));
}

int64_t scratch_file::write_some(int64_t offset, int64_t bytes, const void* from) const {
  if (!may_be_so_long(offset + bytes)) return -EFBIG;  // the limit may be lower by now
  return or_error(pwrite(descriptor_, from, bytes, offset));
}

int64_t scratch_file::late_error() const {
  // The system waits for the pages of the range that are on their way to the device, and then reports the errors of the
  // whole file. So the range lies far behind its end, where there are no pages.
  constexpr off64_t behind_the_end = std::numeric_limits<off64_t>::max() - 1;
  if (sync_file_range(descriptor_, behind_the_end, 1, SYNC_FILE_RANGE_WAIT_BEFORE) == 0) return 0;
  return errno == ENOSYS ? 0 : -errno;
}

}  // namespace orvo::platform
