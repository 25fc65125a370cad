#pragma once
#include <expat.h>

#include <exception>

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

}  // namespace flx::XML
