/*
 * Loads a shared library with dlopen and finds its functions by name with dlsym; a null from
 * either fails the check, with a message that says what was missing.
 */
#include "Platform/SharedLibrary.h"

#include <dlfcn.h>

#include <string>

#include "Common/Exception.h"

namespace flx::Platform {

SharedLibrary::SharedLibrary(const char* file_name) : mp_handle(dlopen(file_name, RTLD_LAZY | RTLD_LOCAL)) {
  FLX_CHECK(mp_handle, std::string("Could not load a library: ") + dlerror());
}

void* SharedLibrary::GetAddress(const char* name) const {
  void* const address = dlsym(mp_handle, name);
  FLX_CHECK(address, std::string("The library lacks the function ") + name);
  return address;
}

}  // namespace flx::Platform
