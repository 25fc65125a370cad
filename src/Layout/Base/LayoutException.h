#pragma once
#include "Common/Exception.h"

namespace flx::Layout {

// A layout that can't go on, for example without any font.
class LayoutException : public Common::Exception {
public:
  using Exception::Exception;
  const char* GetTypeName() const noexcept override { return "LayoutException"; }
};

// A flow document whose structure is broken.
class BadDocumentException : public Common::Exception {
public:
  using Exception::Exception;
  const char* GetTypeName() const noexcept override { return "BadDocumentException"; }
};

// A rule of the layout engine that didn't hold.
class LayoutAssertException : public Common::Exception {
public:
  using Exception::Exception;
  const char* GetTypeName() const noexcept override { return "LayoutException"; }
};

}  // namespace flx::Layout

// Throws unless the condition holds, which is then the message too. The recorded condition has parentheses. A
// check with words of its own is FLX_CHECK_AS(LayoutAssertException, ...).
#define FLX_LAYOUT_CHECK(condition) \
  FLX_CHECK_WITH_TEXT(::flx::Layout::LayoutAssertException, condition, "(" #condition ")", #condition)
