/*
 * Stands in for some file calls of the C library so that a chosen one reports an error. Each
 * wrapper asks Fails(), which counts down the number that FailingCall has set, and otherwise hands
 * the call on to the next definition the dynamic linker finds. Counter and flag are thread_local,
 * so calls on other threads neither count nor fail.
 */
#include "SDF/FailingCalls.h"

#include <cerrno>
#include <cstdarg>

#include <dlfcn.h>
#include <fcntl.h>
#include <unistd.h>

namespace {

// Counts down to the call that fails; 0 when none will.
thread_local int countdown = 0;
thread_local bool has_failed = false;

// A counter of 0 stays 0, by the short circuit. With 3 set, two calls pass at 2 and 1, the third
// reaches 0 and fails, and later ones pass again.
bool Fails() {
  if (countdown == 0 || --countdown > 0) return false;
  has_failed = true;
  errno = EIO;
  return true;
}

template <class Function>
Function* FindNext(const char* name) {
  // RTLD_NEXT skips the definition in this program; an ordinary lookup could find the wrapper
  // again and recurse without end.
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

// The program's own definitions come before those of the system.
extern "C" {

ssize_t pread(int descriptor, void* buffer, size_t size, off_t offset) {
  static auto* const next = FindNext<ssize_t(int, void*, size_t, off_t)>("pread");
  return Fails() ? -1 : next(descriptor, buffer, size, offset);
}

// A full disk takes a part of the data.
ssize_t pwrite(int descriptor, const void* buffer, size_t size, off_t offset) {
  static auto* const next = FindNext<ssize_t(int, const void*, size_t, off_t)>("pwrite");
  if (!Fails()) return next(descriptor, buffer, size, offset);
  // Half of the data really goes to the file. ENOSPC is set afterwards because this call may
  // change errno, and it replaces the EIO from Fails().
  next(descriptor, buffer, size / 2, offset);
  errno = ENOSPC;
  return -1;
}

int fsync(int descriptor) {
  static auto* const next = FindNext<int(int)>("fsync");
  return Fails() ? -1 : next(descriptor);
}

int rename(const char* old_path, const char* new_path) noexcept {
  static auto* const next = FindNext<int(const char*, const char*)>("rename");
  return Fails() ? -1 : next(old_path, new_path);
}

int open(const char* path, int flags, ...) {
  static auto* const next = FindNext<int(const char*, int, ...)>("open");
  // Callers pass a mode only when the flags can create a file, so it may be read only then.
  // O_TMPFILE consists of several bits, hence the comparison with the whole mask.
  va_list arguments;
  va_start(arguments, flags);
  // NOLINTNEXTLINE(clang-analyzer-valist.Uninitialized): it doesn't know va_start here
  const int mode = flags & O_CREAT || (flags & O_TMPFILE) == O_TMPFILE ? va_arg(arguments, int) : 0;
  va_end(arguments);
  return Fails() ? -1 : next(path, flags, mode);
}
}

namespace flx::SDF {

FailingCall::FailingCall(int number) {
  // Counts from 1. The thread has a single counter, so a second object on it would restart the
  // count of the first.
  countdown = number;
  has_failed = false;
}
FailingCall::~FailingCall() { countdown = 0; }
bool FailingCall::HasFailed() const { return has_failed; }

}  // namespace flx::SDF
