#include "PDF/Linearization/SharedObjects.h"

#include <algorithm>
#include <iterator>

#include "SDF/Indirect.h"

namespace flx::SDF::lindetail {

namespace {

// Pages that all lead to the same thousands of objects would take for ever, and hints as long as that help
// nobody. From here on, pages list only a part of what they share.
constexpr std::size_t s_max_page_objs = std::size_t{1} << 24;

constexpr StdName s_document_keys[] = {e_ViewerPreferences, e_PageMode, e_Threads, e_OpenAction, e_AcroForm};

template <class Keys>
bool Contains(const Keys& keys, const Name& wanted) {
  return std::any_of(std::begin(keys), std::end(keys), [&](StdName key) { return wanted.Compare(key) == 0; });
}

}  // namespace

void ObjUsers::Add(const ObjUsers& other) {
  const auto join = [](std::uint32_t a, std::uint32_t b) {
    return a == s_none ? b : b == s_none || b == a ? a : s_many;
  };
  page = join(page, other.page);
  thumbnail = join(thumbnail, other.thumbnail);
  document |= other.document;
  first_page |= other.first_page;
  outlines |= other.outlines;
  rest |= other.rest;
}

Section ObjUsers::GetSection() const {
  if (outlines) return Section::e_outlines;
  if (document) return Section::e_document;
  if (first_page) return Section::e_first_page;
  if (page == s_many) return Section::e_shared;
  // What a page shares with its own thumbnail only is still needed to show the page.
  if (page != s_none && (thumbnail == s_none || thumbnail == page + 1) && !rest) return Section::e_page;
  if (thumbnail != s_none && !rest) return Section::e_thumbnail;
  return Section::e_rest;
}

SharedObjects::SharedObjects(const ObjGraph& graph, const Obj& trailer, const std::vector<Indirect*>& pages,
                             bool outlines_first)
    : GraphVisitor(graph),
      m_outlines_first(outlines_first),
      m_users(graph.GetTableSize()),
      m_page_objs(pages.size()) {
  const Obj& catalog = *trailer.FindObj(e_Root)->GetDirect();
  // Whatever these lead to belongs to them, so the walks of the others end there. Thus they come first.
  SetUser({.document = true});
  for (const StdName key : s_document_keys) Visit(graph.FindRefs(catalog, key));
  Visit(graph.FindRefs(trailer, e_Encrypt));
  SetUser({.outlines = true});
  Visit(graph.FindRefs(catalog, e_Outlines));
  SetUser({.rest = true});
  for (DictIterator entry = catalog.DictBegin(); entry != catalog.DictEnd(); ++entry)
    if (!Contains(s_document_keys, entry.Key()) && entry.Key().Compare(e_Outlines) != 0)
      Visit(graph.FindRefs(catalog, entry.Key()));
  for (const StdName key : {e_Info, e_ID}) Visit(graph.FindRefs(trailer, key));
  for (std::uint32_t i = 0; i < pages.size(); ++i) VisitPage(*pages[i]->GetTarget(), i);
}

void SharedObjects::SetUser(const ObjUsers& user) {
  StartWalk();
  m_user = user;
}

void SharedObjects::VisitPage(const Obj& page, std::uint32_t page_index) {
  SetUser({.thumbnail = page_index + 1});
  Visit(m_graph.FindRefs(page, e_Thumb));
  SetUser(page_index == 0 ? ObjUsers{.first_page = true} : ObjUsers{.page = page_index});
  for (DictIterator entry = page.DictBegin(); entry != page.DictEnd(); ++entry)
    if (entry.Key().Compare(e_Thumb) != 0 && entry.Key().Compare(e_Parent) != 0)
      Visit(m_graph.FindRefs(page, entry.Key()));
}

bool SharedObjects::OnFound(std::uint32_t obj_num) {
  // Each page is a section of its own, whoever refers to it.
  if (m_graph.IsPage(obj_num)) return false;
  ObjUsers& users = m_users[obj_num];
  const bool is_known_as_shared = users.page == ObjUsers::s_many;
  users.Add(m_user);
  // Pages list all that they need from the first page's section.
  const bool can_be_listed = users.outlines ? m_outlines_first : !users.document;
  if (!can_be_listed) return m_user.document || m_user.outlines;
  if (m_user.page == ObjUsers::s_none) return true;
  m_page_objs[m_user.page].push_back(obj_num);
  return ++m_page_obj_count < s_max_page_objs || !is_known_as_shared;
}

}  // namespace flx::SDF::lindetail
