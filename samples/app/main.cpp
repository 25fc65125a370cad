// The sample of an app: a program with only the public headers and the shared library. Users start it as
// `lumora COMMAND …`.
#include <stdexcept>

#include <folivex/Common/LumoraException.h>
#include <folivex/Lumora.h>

#include "Commands.h"
#include "OpenDocument.h"

namespace {

template <void (*command)(const Arguments&)>
void RunForUsers(const Arguments& arguments) {
  try {
    command(arguments);
  } catch (const folivex::Exception& failure) {
    throw std::runtime_error(GetMessage(failure));
  }
}

}  // namespace

std::string GetMessage(const folivex::Exception& failure) {
  const auto details = folivex::Common::LumoraException::New(failure.GetHResult());
  return details->IsCoreException() ? details->GetMessage().ToUtf8() : failure.what();
}

int main(int argc, char** argv) {
  folivex::Lumora::Initialize();
  return RunProgram(argc, argv,
                    {{"print", "FILE", "", s_print_options, RunForUsers<Print>},
                     {"show", "FILE|URL", "", s_show_options, RunForUsers<Show>}});
}
