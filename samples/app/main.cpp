// The sample of an app: a program with only the public headers and the shared library. Users start it as
// `lumora COMMAND …`.
#include <folivex/Lumora.h>

#include "Commands.h"

int main(int argc, char** argv) {
  folivex::Lumora::Initialize();
  return RunProgram(argc, argv, {{"print", "FILE", print_options, Print}});
}
