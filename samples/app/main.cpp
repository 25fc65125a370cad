// The sample of an app: a program with only the public headers and the shared library. Users start it as
// `lumora COMMAND …`.
#include <stdexcept>

#include "Commands.h"
#include "OpenDocument.h"

namespace {

template <void (*command)(const Arguments&)>
void RunForUsers(const Arguments& arguments) {
  try {
    command(arguments);
  } catch (const folivex::Exception& failure) {
    throw std::runtime_error(failure.GetSentence());
  }
}

}  // namespace

int main(int argc, char** argv) {
  return RunProgram(argc, argv,
                    {{"print", "FILE", "", s_print_options, RunForUsers<Print>},
                     {"show", "FILE|URL", "", s_show_options, RunForUsers<Show>}});
}
