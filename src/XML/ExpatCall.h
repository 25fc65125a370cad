#pragma once
#include <expat.h>

#include <cstddef>
#include <exception>

#include "Common/Exception.h"

namespace flx::XML {

// Runs what a handler does. Expat is written in C, so exceptions must not pass through it: the first one is
// kept for the caller of the parser, which stops.
template <class Action>
void RunInExpat(XML_Parser parser, std::exception_ptr& failure, Action&& action) {
  if (failure) return;
  try {
    action();
  } catch (...) {
    failure = std::current_exception();
    XML_StopParser(parser, XML_FALSE);
  }
}

// Call it with the size of all that was read since the last event. Expat keeps what isn't complete, so a
// small archive with one endless attribute would fill the memory.
inline void CheckUnfinishedSize(std::size_t size) {
  constexpr std::size_t most = std::size_t{64} << 20;
  FLX_CHECK(size <= most, "An XML tag is too long");
}

}  // namespace flx::XML
