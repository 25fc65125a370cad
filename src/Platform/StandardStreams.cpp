// The standard streams for static libraries that became part of the shared one. The linker's --wrap gives
// them these three names in place of the C library's.
#include <cstdio>

extern "C" {
extern std::FILE *__real_stdin, *__real_stdout, *__real_stderr;
std::FILE *__wrap_stdin, *__wrap_stdout, *__wrap_stderr;

// Before any other constructor, which may already print.
[[gnu::constructor(101)]] static void CopyStandardStreams() {
  __wrap_stdin = __real_stdin;
  __wrap_stdout = __real_stdout;
  __wrap_stderr = __real_stderr;
}
}
