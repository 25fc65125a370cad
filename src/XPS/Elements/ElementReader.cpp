/*
 * Walks the markup of a page or a single element and hands out its drawable elements one at a
 * time, as a flat sequence. A stack of open canvases stands for the nesting: GetNext() advances in
 * the innermost one, and when its children run out, closes it with a CanvasEnd. The parser, the
 * stack and the flag is_on_element must agree, as the flag says whether to read the current
 * element or to advance first. Path and Glyphs objects are used again for each element, which is
 * why a result lasts only until the next call.
 */
#include "XPS/Elements/ElementReader.h"

#include <optional>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "XPS/Elements/Canvas.h"
#include "XPS/Elements/Glyphs.h"
#include "XPS/Elements/MarkupContext.h"
#include "XPS/Elements/Path.h"
#include "XPS/Elements/ResourceDictionary.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {
namespace {

// A canvas whose children are being read, with its resources in scope.
class OpenCanvas {
public:
  OpenCanvas(XPSXMLParser& parser, MarkupContext& context) : m_context(context), m_children(parser) {
    // The context works with this canvas's own dictionary, so the object must stay in place and
    // can't be copied. Destroying it ends the scope.
    m_context.PushDictionary(m_canvas.GetResourceDictionary());
  }
  OpenCanvas(const OpenCanvas&) = delete;
  OpenCanvas& operator=(const OpenCanvas&) = delete;
  ~OpenCanvas() { m_context.PopDictionary(); }

  MarkupContext& m_context;
  Canvas m_canvas;
  ChildElements m_children;
};

}  // namespace

struct ElementReader::Impl {
  Impl(XPSXMLParser& xml_parser, MarkupContext& markup_context)
      : parser(xml_parser), context(markup_context) {}

  bool Advance();
  Element* ReadElement();
  Element* ReadCanvas();

  XPSXMLParser& parser;
  MarkupContext& context;
  std::optional<ChildElements> page_children;
  std::vector<std::unique_ptr<OpenCanvas>> canvases;
  // The parser stands on an element that wasn't read yet.
  bool is_on_element = false;
  bool is_ended = false;
  Path path;
  Glyphs glyphs;
  CanvasEnd canvas_end;
};

ElementReader::ElementReader(XPSXMLParser& parser, MarkupContext& context, ResourceDictionary& page_resources)
    : mp_impl(std::make_unique<Impl>(parser, context)) {
  mp_impl->page_children.emplace(parser);
  // Other programs may have put elements of their own before the resources.
  do {
    mp_impl->is_on_element = mp_impl->page_children->Next();
  } while (mp_impl->is_on_element && parser.GetNamespace() != XPSXMLParser::e_markup);
  mp_impl->is_ended = !mp_impl->is_on_element;
  if (mp_impl->is_ended || !parser.IsElement(XPSXMLParser::e_markup, "FixedPage.Resources")) return;
  // Cleared before parsing: even if the resources fail, GetNext() goes on behind them.
  mp_impl->is_on_element = false;
  try {
    page_resources.parse(parser, context);
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    if (parser.IsBroken()) throw;
    context.ReportError(error);
  }
}

ElementReader::ElementReader(XPSXMLParser& parser, MarkupContext& context)
    : mp_impl(std::make_unique<Impl>(parser, context)) {
  // There are no page children here, so once this element and its canvases are done, Advance()
  // returns false and the reading ends.
  mp_impl->is_on_element = true;
}

ElementReader::~ElementReader() = default;

Element* ElementReader::GetNext() {
  while (!mp_impl->is_ended) {
    // The flag is cleared before the element is read. If reading throws, the next call advances
    // and doesn't try the same element again.
    if (std::exchange(mp_impl->is_on_element, false) || mp_impl->Advance()) {
      if (Element* const element = mp_impl->ReadElement()) return element;
    } else if (!mp_impl->canvases.empty()) {
      // Also takes the canvas's dictionary out of scope, before the caller sees the CanvasEnd.
      mp_impl->canvases.pop_back();
      return &mp_impl->canvas_end;
    } else {
      mp_impl->is_ended = true;
    }
  }
  return nullptr;
}

Element* ElementReader::GetNextSkippingErrors() {
  for (;;) {
    try {
      return GetNext();
    } catch (const Common::BadAllocException&) {
      throw;
    } catch (const Common::Exception& error) {
      if (mp_impl->parser.IsBroken()) throw;
      mp_impl->context.ReportError(error);
    }
  }
}

bool ElementReader::Impl::Advance() {
  if (!canvases.empty()) return canvases.back()->m_children.Next();
  return page_children && page_children->Next();
}

Element* ElementReader::Impl::ReadElement() {
  if (parser.GetNamespace() != XPSXMLParser::e_markup) return nullptr;
  const std::string_view name = parser.GetLocalName();
  if (name == "Path") {
    path.parse(parser, context);
    return &path;
  }
  if (name == "Glyphs") {
    glyphs.parse(parser, context);
    return &glyphs;
  }
  return name == "Canvas" ? ReadCanvas() : nullptr;
}

Element* ElementReader::Impl::ReadCanvas() {
  auto open = std::make_unique<OpenCanvas>(parser, context);
  // The dictionary is in scope by now, as parse() requires. On null or an exception, the local
  // owner takes it out again.
  if (!open->m_canvas.parse(parser, open->m_children, context)) return nullptr;
  canvases.push_back(std::move(open));
  // The parser already stands on the first drawable child; advancing now would lose it.
  is_on_element = true;
  return &canvases.back()->m_canvas;
}

}  // namespace flx::xps
