#pragma once
#include <initializer_list>

#include "Common/Text/UString.h"

namespace flx::PDF::Convert {

// That of the path's last part, with its dot. Empty without a dot.
UString GetExtension(const UString& path);
// Whether it is one of the extensions, which are given in lower case.
bool HasExtension(const UString& extension, std::initializer_list<const char*> extensions);
// Of a picture that ImageToPdf reads.
bool IsImageExtension(const UString& extension);
// Of a format that documents are made of.
bool IsInputExtension(const UString& extension);
// Of a format that Write writes.
bool IsOutputExtension(const UString& extension);

// The extension of an existing file. Throws in the function's name when there is no such file, or it has
// none.
UString CheckInput(const UString& path, const char* function);

// Renames a file so that it has the extension that its first bytes ask for, and returns its new path. What no
// converter reads gets one that none knows, and so does text.
UString AddExtension(const UString& path);

}  // namespace flx::PDF::Convert
