#pragma once
#include <functional>
#include <random>

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "BitmapCache/CachedBitmap.h"
#include "PDF/Lumora.h"
#include "Platform/Scratch.h"

namespace flx::Common {

inline UString Utf8(const std::string& text) { return {text, UString::e_utf8}; }

// Noise, which doesn't compress.
inline CachedBitmap MakeThumb(unsigned seed, std::uint32_t side = 8) {
  const std::uint64_t size = std::uint64_t{side} * side * 4;
  const auto pixels = std::make_shared<std::uint8_t[]>(size);
  std::generate_n(pixels.get(), size, std::mt19937(seed));
  return {pixels.get(), side, side, side * 4, 4, size, false, pixels, 0};
}

// Starts a process that ends without any cleaning up. It fails when one of its expectations does.
inline pid_t StartProcess(const std::function<void()>& work) {
  const pid_t child = fork();
  if (child != 0) return child;
  // Damage can send LMDB into a loop.
  alarm(60);
  work();
  std::fflush(stdout);
  _exit(testing::Test::HasFailure());
}

inline bool Succeeds(pid_t process) {
  int status = -1;
  return waitpid(process, &status, 0) == process && status == 0;
}

inline void InProcess(const std::function<void()>& work) { EXPECT_TRUE(Succeeds(StartProcess(work))); }

// Gives the caches a folder of their own.
class CacheTest : public testing::Test {
protected:
  CacheTest() { Lumora::SetPersistentCachePath(Utf8(scratch.Path(""))); }
  ~CacheTest() override { Lumora::SetPersistentCachePath({}); }

  Scratch scratch;
};

}  // namespace flx::Common
