#pragma once
#include "PDF/Render/PDFAGG/Engine/RenderPage.h"

// A page goes on after a damaged element, so whatever the engine pushes is popped by one of these.
namespace flx::PDF {

// A level of the clip stack and the hinter. It also pops the levels that content left open.
class RenderPage::ClipScope {
public:
  explicit ClipScope(RenderPage& engine) : m_engine(engine), m_depth(engine.m_clip_stack.depth()) {
    engine.PushClip();
  }
  ClipScope(const ClipScope&) = delete;
  ClipScope& operator=(const ClipScope&) = delete;
  ~ClipScope() {
    while (m_engine.m_clip_stack.depth() > m_depth) m_engine.PopClip();
  }

private:
  RenderPage& m_engine;
  std::size_t m_depth;
};

// Around the elements of a form or a glyph, once the reader has entered it: leaves that level again, and puts
// back the clip and the paint.
class RenderPage::ContentScope {
public:
  explicit ContentScope(RenderPage& engine);
  ~ContentScope();

private:
  RenderPage& m_engine;
  ClipScope m_clip;
  PaintStateGuard m_paint;
  TextObject m_outer_text;
};

// A job without a reader: while it lasts, the engine paints into the request's output, clipped like a page.
class RenderPage::DirectJob {
public:
  DirectJob(RenderPage& engine, const RenderRequest& request)
      : m_engine(engine), m_is_open(engine.SetOutputBuffer(request)) {}
  DirectJob(const DirectJob&) = delete;
  DirectJob& operator=(const DirectJob&) = delete;
  ~DirectJob() {
    if (m_is_open) m_engine.EndRender();
  }

  // False when nothing can be seen.
  explicit operator bool() const { return m_is_open; }

private:
  RenderPage& m_engine;
  bool m_is_open;
};

}  // namespace flx::PDF
