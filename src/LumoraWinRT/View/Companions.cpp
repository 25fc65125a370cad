/*
 * Wraps core values in the objects that an app sees, and gets core values back out of them. The
 * Make functions build event arguments, selections and links; the two Use functions go the other
 * way, for a selection or for request options. Selections and links keep their value in a Holder
 * and read it through Call, whereas event arguments and options have fields of their own.
 */
#include "LumoraWinRT/View/Companions.h"

#include <map>
#include <utility>

#include <folivex/PDF/Action.h>
#include <folivex/PDF/Rect.h>

#include "LumoraWinRT/Base/Holder.h"

namespace folivex::Internal {

namespace {

class ActionEventArgsImpl final : public PDF::ActionEventArgs, private LiveObject {
public:
  explicit ActionEventArgsImpl(Ref<PDF::Action> action) : m_action(std::move(action)) {}

  Ref<PDF::Action> GetAction() override { return m_action; }
  bool GetHandled() override { return m_is_handled; }
  void SetHandled(bool handled) override { m_is_handled = handled; }

private:
  const Ref<PDF::Action> m_action;
  // A handler sets this on the shared object, so whoever raised the event can read the answer from
  // its own reference afterwards.
  bool m_is_handled = false;
};
Registration action_event_args_registration("folivex.PDF.ActionEventArgs");

class SelectionImpl final : public Holder<PDF::PDFViewCtrlSelection, flx::PDF::PageSelection, Kind::e_value> {
public:
  using Holder::Holder;

  std::int32_t GetPageNum() override {
    return Call([](const Core& selection) { return selection.page; });
  }
  // Flattens the quads to x, y pairs, corner by corner. With four corners a quad takes 8 numbers,
  // so two quads give 16.
  std::vector<double> GetQuads() override {
    return Call([](const Core& selection) {
      std::vector<double> numbers;
      for (const core::QuadPoint& quad : selection.quads)
        for (const flx::Common::Point& corner : quad) numbers.insert(numbers.end(), {corner.x, corner.y});
      return numbers;
    });
  }
  std::int32_t GetQuadArraySize() override {
    // Counts numbers, not quads, so the factor must match what GetQuads writes for each quad.
    return Call([](const Core& selection) { return static_cast<std::int32_t>(8 * selection.quads.size()); });
  }
  String GetAsUnicode() override {
    return Call([](const Core& selection) { return WrapPageText(selection.text); });
  }
};
Registration selection_registration("folivex.PDF.PDFViewCtrlSelection");

struct FoundLink {
  String url;
  flx::PDF::Rect rect;
};

class LinkInfoImpl final : public Holder<PDF::PDFViewCtrlLinkInfo, FoundLink, Kind::e_value> {
public:
  using Holder::Holder;

  String GetURL() override {
    return Call([](const Core& link) { return link.url; });
  }
  Ref<PDF::Rect> GetRect() override {
    return Call([](const Core& link) { return link.rect; });
  }
};
Registration link_info_registration("folivex.PDF.PDFViewCtrlLinkInfo");

class HTTPRequestOptionsImpl final : public PDF::HTTPRequestOptions, private LiveObject {
public:
  void AddHeader(const String& header, const String& value) override {
    // A name given twice keeps the latest value. The map sorts by name, so GetHeaders lists the
    // headers in that order and not as they were added.
    Guard([&] { m_headers.insert_or_assign(ToAscii(header), ToUtf8(value)); });
  }
  flx::NetLib::HeaderList GetHeaders() const { return {m_headers.begin(), m_headers.end()}; }

private:
  std::map<std::string, std::string> m_headers;
};
struct HTTPRequestOptionsStatics final : PDF::HTTPRequestOptions::Statics {
  Ref<PDF::HTTPRequestOptions> New() override {
    return Guard([] { return Make<HTTPRequestOptionsImpl>(); });
  }
};
Registration<HTTPRequestOptionsStatics> http_request_options_registration;

}  // namespace

Ref<PDF::ActionEventArgs> MakeActionEventArgs(const Ref<PDF::Action>& action) {
  return Make<ActionEventArgsImpl>(action);
}

Ref<PDF::PDFViewCtrlSelection> MakeSelection(flx::PDF::PageSelection selection) {
  return Make<SelectionImpl>(std::move(selection));
}

Ref<PDF::PDFViewCtrlLinkInfo> MakeLinkInfo(const String& url, const flx::PDF::Rect& rect) {
  return Make<LinkInfoImpl>(FoundLink{url, rect});
}

const flx::PDF::PageSelection& Use(const Ref<PDF::PDFViewCtrlSelection>& selection) {
  // A reference and not a copy, so the selection must stay alive while the result is used.
  return SelectionImpl::Of(*selection);
}

flx::NetLib::HeaderList Use(const Ref<PDF::HTTPRequestOptions>& options) {
  // Another implementation of the interface has no m_headers to read, so the cast decides whether
  // the object can be used.
  const auto known = options.As<HTTPRequestOptionsImpl>();
  if (!known) throw Exception(E_INVALIDARG, "The object wasn't made by this library");
  return known->GetHeaders();
}

}  // namespace folivex::Internal
