/*
 * Carries out a linearized save on a DocWriter. LinO has to come first, because ObjOrder relies on
 * prepared pages; WriteLinearized then has the objects ordered and renumbered before LinWriter
 * writes them.
 */
#include "Common/Exception.h"
#include "PDF/Linearization/LinInfo.h"
#include "PDF/Linearization/LinWriter.h"
#include "PDF/Linearization/ObjOrder.h"
#include "PDF/Linearization/PagePreparation.h"
#include "PDF/Linearization/SDFLinarDoc.h"
#include "SDF/Write/DocWriter.h"

namespace flx::SDF {

bool SDFLinarDoc::LinO(DocWriter& writer) {
  lindetail::PreparePages(writer);
  return true;
}

lindetail::LinInfo SDFLinarDoc::LinearizeObjects(DocWriter& writer) {
  const auto itr = writer.GetPages().begin(), end = writer.GetPages().end();
  // PreparePages lets an empty list pass, so it is stopped here, before ObjOrder.
  FLX_CHECK(itr != end, "The document contains no pages.");
  lindetail::LinInfo info = lindetail::ObjOrder(writer).Make();
  writer.Renumber(info.objs);
  return info;
}

void SDFLinarDoc::WriteLinearized(DocWriter& writer, const char* header) {
  lindetail::LinWriter(writer, LinearizeObjects(writer)).Write(header);
}

}  // namespace flx::SDF
