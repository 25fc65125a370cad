/*
 * Opens a PDF for the commands of the app and gives it back unlocked. Failures become runtime
 * errors with a text for users.
 */
#pragma once
#include <stdexcept>
#include <string>

#include <folivex/PDF/PDFDoc.h>

#include "Commands.h"

// Throws when the document stays locked.
inline folivex::Ref<folivex::PDF::PDFDoc> OpenDocument(const std::string& path, const std::string& password) {
  CheckReadable(path);
  folivex::Ref<folivex::PDF::PDFDoc> doc;
  try {
    doc = folivex::PDF::PDFDoc::New(path);
  } catch (const folivex::Exception& failure) {
    throw std::runtime_error(ExplainFailure(path, failure.GetSentence()));
  }
  // The password is tried only if the first call returns false.
  if (!doc->InitSecurityHandler() && !doc->InitStdSecurityHandler(password))
    throw std::runtime_error(ExplainLock(path, password));
  return doc;
}
