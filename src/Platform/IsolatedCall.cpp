#include "Platform/IsolatedCall.h"

#include <cerrno>
#include <csignal>
#include <cstddef>
#include <iterator>

#include <linux/audit.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace flx::Platform {

namespace {

#if defined(__x86_64__)
constexpr unsigned s_architecture = AUDIT_ARCH_X86_64;
#elif defined(__aarch64__)
constexpr unsigned s_architecture = AUDIT_ARCH_AARCH64;
#endif

// Leaves the process its memory and its exit. All other system calls fail, so data that take a library over
// gain nothing.
void GiveUpRights() {
  // Each runs the next rule only for its number.
  constexpr auto allow = [](unsigned call) {
    return sock_filter BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1);
  };
  constexpr sock_filter accept = BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW);
  // Calls of other architectures have other numbers.
  sock_filter rules[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, arch)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, s_architecture, 1, 0),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS),
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
      allow(__NR_brk),
      accept,
      allow(__NR_munmap),
      accept,
      allow(__NR_mremap),
      accept,
      allow(__NR_madvise),
      accept,
      allow(__NR_futex),
      accept,
      allow(__NR_exit),
      accept,
      allow(__NR_exit_group),
      accept,
      allow(__NR_mmap),
      accept,
      allow(__NR_rt_sigreturn),
      accept,
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM),
  };
  const sock_fprog program = {static_cast<unsigned short>(std::size(rules)), rules};
  prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
  prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program);
}

[[noreturn]] void RunChild(const std::function<bool()>& call, unsigned seconds, std::uint8_t& result) {
  // The handlers are those of the app, which must not take this for a crash of its own.
  for (const int signal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT, SIGXCPU}) std::signal(signal, SIG_DFL);
  const rlimit no_core = {0, 0}, time = {seconds, seconds};
  setrlimit(RLIMIT_CORE, &no_core);
  setrlimit(RLIMIT_CPU, &time);
  try {
    result = call() ? 1 : 0;
  } catch (...) {
    result = 0;
  }
  _exit(0);
}

}  // namespace

std::shared_ptr<std::uint8_t[]> AllocateShared(std::uint64_t size) {
  void* const memory =
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) return nullptr;
  return {static_cast<std::uint8_t*>(memory), [size](std::uint8_t* bytes) { munmap(bytes, size); }};
}

bool RunIsolated(const std::function<bool()>& call, unsigned seconds) {
  const auto call_without_rights = [&] {
    GiveUpRights();
    return call();
  };
  return RunInChildProcess(call_without_rights, seconds);
}

bool RunInChildProcess(const std::function<bool()>& call, unsigned seconds) {
  const std::shared_ptr<std::uint8_t[]> result = AllocateShared(1);
  if (!result) return false;
  const pid_t child = fork();
  if (child < 0) return false;
  if (child == 0) RunChild(call, seconds, result[0]);
  // Fails without an interruption when the app has the ends of its children collected elsewhere.
  while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
  }
  return result[0] == 1;
}

}  // namespace flx::Platform
