#pragma once

namespace flx::PDF {
class Disp;
class DispView;

// Records the page of a build, and with it the forms, patterns, soft masks and Type 3 glyphs that it names,
// each into a view of its own. For the build's worker, which holds the document's shared lock.
//
// A view is stopped at the first thing that is no plain operator. Its readers go on in the stream from there,
// so they alone decide what damaged content means.
void BuildDispList(Disp& disp, DispView& page_view);

}  // namespace flx::PDF
