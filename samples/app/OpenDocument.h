#pragma once
#include <stdexcept>
#include <string>

#include <folivex/PDF/PDFDoc.h>

// Throws when the document stays locked.
inline folivex::Ref<folivex::PDF::PDFDoc> OpenDocument(const std::string& path, const std::string& password) {
  folivex::Ref<folivex::PDF::PDFDoc> doc = folivex::PDF::PDFDoc::New(path);
  if (!doc->InitSecurityHandler() && !doc->InitStdSecurityHandler(password))
    throw std::runtime_error(password.empty() ? "The document needs a password" : "The password is wrong");
  return doc;
}
