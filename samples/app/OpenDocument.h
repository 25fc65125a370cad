#pragma once
#include <stdexcept>
#include <string>

#include <folivex/PDF/PDFDoc.h>

#include "Commands.h"

// Failures of the kit tell developers where they come from. Users get the message alone.
std::string GetMessage(const folivex::Exception& failure);

// Throws when the document stays locked.
inline folivex::Ref<folivex::PDF::PDFDoc> OpenDocument(const std::string& path, const std::string& password) {
  CheckReadable(path);
  folivex::Ref<folivex::PDF::PDFDoc> doc;
  try {
    doc = folivex::PDF::PDFDoc::New(path);
  } catch (const folivex::Exception& failure) {
    throw std::runtime_error(ExplainFailure(path, GetMessage(failure)));
  }
  if (!doc->InitSecurityHandler() && !doc->InitStdSecurityHandler(password))
    throw std::runtime_error(
        path + (password.empty() ? ": The document needs a password" : ": The password is wrong"));
  return doc;
}
