#pragma once

namespace flx::Platform {

// A library that is loaded when it is needed, because linking it would slow every start. It stays loaded
// until the process ends.
//
//   struct Curl {
//     Platform::SharedLibrary library{"libcurl.so.4"};
//     FLX_LIBRARY_FUNCTION(library, curl_easy_init);
//   };
class SharedLibrary {
public:
  // Throws with the system's reason when the library can't be loaded.
  explicit SharedLibrary(const char* file_name);

  // Throws when the library has no such function.
  template <class Function>
  Function* GetFunction(const char* name) const {
    return reinterpret_cast<Function*>(GetAddress(name));
  }

private:
  void* GetAddress(const char* name) const;

  void* mp_handle;
};

}  // namespace flx::Platform

// Declares a member that is called like the library's function, and has its name.
#define FLX_LIBRARY_FUNCTION(library, name) \
  decltype(::name)* const name = (library).GetFunction<decltype(::name)>(#name)
