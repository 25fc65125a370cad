#include "Platform/IsolatedCall.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstddef>
#include <ctime>
#include <iterator>
#include <new>

#include <linux/audit.h>
#include <linux/filter.h>
#include <linux/futex.h>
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

namespace {

// Of a worker's tasks.
constexpr std::size_t s_most_task_bytes = 4 << 20;
constexpr unsigned s_worker_seconds = 10;

// The standard library's waiting works only within a process.
void WaitWhile(const std::atomic<std::uint32_t>& number, std::uint32_t value, const timespec* timeout) {
  syscall(SYS_futex, &number, FUTEX_WAIT, value, timeout, nullptr, 0);
}
void SetAndWake(std::atomic<std::uint32_t>& number, std::uint32_t value) {
  number = value;
  syscall(SYS_futex, &number, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
}

}  // namespace

// What lies at the start of the shared memory. The bytes of the task follow: input, then output.
struct alignas(64) IsolatedWorker::Desk {
  enum State : std::uint32_t { e_idle, e_asked, e_done, e_failed };

  std::atomic<std::uint32_t> state = e_idle;
  Task task = nullptr;
  std::size_t input_size = 0, output_size = 0;

  static std::size_t GetRoom(std::size_t input_size) {
    return (input_size + alignof(Desk) - 1) / alignof(Desk) * alignof(Desk);
  }
  std::uint8_t* GetInput() { return reinterpret_cast<std::uint8_t*>(this + 1); }
  void Serve();
};

// To the first task that fails.
void IsolatedWorker::Desk::Serve() {
  for (bool is_done = true; is_done;) {
    for (std::uint32_t seen = state; seen != e_asked; seen = state) WaitWhile(state, seen, nullptr);
    const std::span output(GetInput() + GetRoom(input_size), output_size);
    std::fill(output.begin(), output.end(), std::uint8_t{0});
    try {
      is_done = task({GetInput(), input_size}, output);
    } catch (...) {
      is_done = false;
    }
    SetAndWake(state, is_done ? e_done : e_failed);
  }
}

bool IsolatedWorker::Start() {
  mp_memory = AllocateShared(2 * sizeof(Desk) + s_most_task_bytes);
  if (!mp_memory) return false;
  Desk* const desk = new (mp_memory.get()) Desk;
  const pid_t owner = getpid();
  m_process = fork();
  if (m_process < 0) return false;
  if (m_process > 0) return true;
  const auto serve = [&]() -> bool {
    // It must not outlive the app, nor keep files and connections open that the app has closed.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != owner) return false;
    close_range(0, ~0U, 0);
    GiveUpRights();
    desk->Serve();
    return true;
  };
  std::uint8_t result = 0;
  RunChild(serve, s_worker_seconds, result);
}

// Also where the app has the ends of its children collected elsewhere.
bool IsolatedWorker::HasEnded() { return waitpid(m_process, nullptr, WNOHANG) != 0; }

void IsolatedWorker::Stop() {
  if (m_process > 0 && !HasEnded()) {
    kill(m_process, SIGKILL);
    while (waitpid(m_process, nullptr, 0) < 0 && errno == EINTR) {
    }
  }
  m_process = 0;
  mp_memory.reset();
}

bool IsolatedWorker::Run(Task task, std::span<const std::uint8_t> input, std::span<std::uint8_t> output) {
  if (m_has_failed || input.size() + output.size() > s_most_task_bytes) return false;
  m_has_failed = true;
  if (m_process == 0 && !Start()) return false;
  Desk& desk = *std::launder(reinterpret_cast<Desk*>(mp_memory.get()));
  desk.task = task;
  desk.input_size = input.size();
  desk.output_size = output.size();
  std::copy(input.begin(), input.end(), desk.GetInput());
  SetAndWake(desk.state, Desk::e_asked);
  constexpr timespec interval = {0, 5'000'000};
  while (desk.state == Desk::e_asked) {
    WaitWhile(desk.state, Desk::e_asked, &interval);
    if (desk.state == Desk::e_asked && HasEnded()) break;
  }
  if (desk.state != Desk::e_done) {
    Stop();
    return false;
  }
  std::copy_n(desk.GetInput() + Desk::GetRoom(input.size()), output.size(), output.data());
  m_has_failed = false;
  return true;
}

}  // namespace flx::Platform
