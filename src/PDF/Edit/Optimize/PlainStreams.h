#pragma once

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::PDF::optimizer {

// False for the streams that make up the file's own structure, and for those whose data lie in another file.
bool IsOrdinaryStream(const SDF::Obj& obj);

// Compresses the streams that have no filter or only an ASCII one. Metadata stay readable for programs that
// don't know PDF.
void ReencodeStreams(SDF::SDFDoc& doc);

}  // namespace flx::PDF::optimizer
