#pragma once
#include <cstdint>
#include <functional>
#include <memory>

// For libraries that damaged data can crash: they run in a process of their own, which can do nothing but
// compute.
namespace flx::Platform {

// Zeros that a call can write to. Pages never touched take no memory. Null when there is none.
std::shared_ptr<std::uint8_t[]> AllocateShared(std::uint64_t size);

// Returns what the call does; false when it crashes, throws or takes more processor time than given. It works
// on a copy of all other memory, and must not wait for other threads.
bool RunIsolated(const std::function<bool()>& call, unsigned seconds);
// The same for a call that has to open files: its process keeps the rights of this one.
bool RunInChildProcess(const std::function<bool()>& call, unsigned seconds);

}  // namespace flx::Platform
