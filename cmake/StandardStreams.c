// The standard streams for static libraries that became part of the shared one. The linker's --wrap gives
// them these three names in place of the C library's.
#include <stdio.h>

extern FILE *__real_stdin, *__real_stdout, *__real_stderr;
FILE *__wrap_stdin, *__wrap_stdout, *__wrap_stderr;

// Before any other constructor, which may already print.
__attribute__((constructor(101))) static void CopyStandardStreams(void) {
  __wrap_stdin = __real_stdin;
  __wrap_stdout = __real_stdout;
  __wrap_stderr = __real_stderr;
}
