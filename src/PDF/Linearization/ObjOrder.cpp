/*
 * Decides where each object of a linearized file goes and which number it gets. Make first sorts
 * the objects into section lists, then moves what it can into object streams if the file has
 * cross-reference streams, and then gives out numbers section by section. The order of the Place
 * calls matters, because later ones come across the same objects again and PlaceRest sweeps up
 * what remains. Objects keep their old numbers here, which index the graph and m_plain; the new
 * number is the place in the object list of m_info.
 */
#include "PDF/Linearization/ObjOrder.h"

#include <algorithm>
#include <utility>

#include "SDF/DocImpl.h"
#include "SDF/SignatureRegistry.h"
#include "SDF/Write/DocWriter.h"

namespace flx::SDF::lindetail {

namespace {

std::vector<Indirect*> ToIndirect(const std::vector<Obj*>& objs) {
  std::vector<Indirect*> indirect;
  indirect.reserve(objs.size());
  for (Obj* const obj : objs) indirect.push_back(static_cast<Indirect*>(obj));
  return indirect;
}

}  // namespace

ObjOrder::ObjOrder(DocWriter& writer)
    : m_writer(writer),
      m_trailer(*writer.GetDoc().GetTrailer()),
      m_catalog(static_cast<Indirect&>(*writer.GetDoc().GetRoot())),
      m_pages(ToIndirect(writer.GetPages())),
      m_graph(writer.GetLoader(), writer.GetDoc().GetXRefTable(), m_trailer),
      m_outlines_first(HasName(writer.GetLoader(), *m_catalog.GetTarget(), e_PageMode, "UseOutlines")),
      m_shared_objects(m_graph, m_trailer, m_pages, m_outlines_first),
      m_placer(m_graph),
      m_visitor(m_graph, m_shared_objects, m_placer),
      m_resource_visitor(m_graph, m_shared_objects, m_placer),
      m_page_sections(m_pages.size()),
      m_thumbnails(m_pages.size()),
      m_plain(m_graph.GetTableSize()) {}

LinInfo ObjOrder::Make() {
  PlaceDocument();
  for (std::size_t i = 0; i < m_pages.size(); ++i) PlacePage(i);
  PlaceSharedObjects();
  PlaceThumbnails();
  PlaceOutlines();
  PlaceNamedDests();
  PlaceRest();
  if (m_writer.WritesXRefStream()) PackAll();
  NumberAll();
  FindPageRefs();
  return std::move(m_info);
}

// --- Which objects stand together

void ObjOrder::PlaceDocument() {
  m_placer.SetList(m_document.objs);
  m_placer.PlaceObject(m_catalog.GetObjNum());
  m_visitor.SetSection(Section::e_document);
  for (const StdName key : {e_ViewerPreferences, e_PageMode, e_OpenAction, e_Threads, e_AcroForm})
    m_visitor.PlaceTree(*m_catalog.GetTarget(), key);
  m_visitor.PlaceTree(m_trailer, e_Encrypt);
}

// First what the page needs to be laid out, then its pictures.
void ObjOrder::PlacePage(std::size_t page_index) {
  Indirect& page = *m_pages[page_index];
  const Obj& dict = *page.GetTarget();
  const Section section = page_index == 0 ? Section::e_first_page : Section::e_page;
  // Both visitors fill the same list, so both must know the section. The first page needs no page
  // number, as its section already tells it apart.
  for (ObjLinVisitor* const visitor : {&m_visitor, static_cast<ObjLinVisitor*>(&m_resource_visitor)})
    visitor->SetSection(section, page_index == 0 ? ObjUsers::s_none : static_cast<std::uint32_t>(page_index));
  m_placer.SetList(m_page_sections[page_index].objs);
  m_placer.PlaceObject(page.GetObjNum());
  m_visitor.PlaceTree(dict, e_Annots);
  m_visitor.PlaceTree(dict, e_B);
  m_resource_visitor.PlaceTree(dict, e_Resources);
  m_visitor.PlaceTree(dict, e_Contents);
  // Picks up what the remaining keys lead to. The parent would lead up into the page tree and on
  // to other pages, and the thumbnail has a section of its own.
  for (DictIterator entry = dict.DictBegin(); entry != dict.DictEnd(); ++entry)
    if (entry.Key().Compare(e_Parent) != 0 && entry.Key().Compare(e_Thumb) != 0)
      m_visitor.PlaceTree(dict, entry.Key());
}

// In the order in which the pages need them.
void ObjOrder::PlaceSharedObjects() {
  m_placer.SetList(m_shared.objs);
  // Page 0 is left out, as what it needs stands in the first page's section even if other pages
  // use it too.
  for (std::size_t i = 1; i < m_pages.size(); ++i)
    for (const std::uint32_t obj_num : m_shared_objects.GetPageObjs(i))
      if (m_shared_objects.GetUsers(obj_num).GetSection() == Section::e_shared) m_placer.PlaceObject(obj_num);
}

void ObjOrder::PlaceThumbnails() {
  m_visitor.SetSection(Section::e_thumbnail);
  for (std::size_t i = 0; i < m_pages.size(); ++i) {
    m_placer.SetList(m_thumbnails[i].objs);
    m_visitor.PlaceTree(*m_pages[i]->GetTarget(), e_Thumb);
  }
}

void ObjOrder::PlaceOutlines() {
  // What else it leads to may be null in the file, where the hints promise bookmarks.
  const Obj* const outlines = FindValue(m_writer.GetLoader(), *m_catalog.GetTarget(), e_Outlines);
  // The list then stays empty, and PlaceRest takes whatever the key leads to.
  if (!outlines || !outlines->IsDict()) return;
  m_placer.SetList(m_outlines.objs);
  m_visitor.SetSection(Section::e_outlines);
  m_visitor.PlaceTree(*m_catalog.GetTarget(), e_Outlines);
}

void ObjOrder::PlaceNamedDests() {
  m_placer.SetList(m_dests.objs);
  m_visitor.SetSection(Section::e_rest);
  // Named destinations can stand in the catalog itself or in its name dictionary, so both are
  // looked at.
  m_visitor.PlaceTree(*m_catalog.GetTarget(), e_Dests);
  if (const Obj* const names = FindValue(m_writer.GetLoader(), *m_catalog.GetTarget(), e_Names);
      names && names->IsDict())
    m_visitor.PlaceTree(*names, e_Dests);
}

void ObjOrder::PlaceRest() {
  m_placer.SetList(m_page_tree.objs);
  m_visitor.SetSection(Section::e_rest);
  m_visitor.PlaceTree(*m_catalog.GetTarget(), e_Pages);
  m_placer.SetList(m_rest.objs);
  // A viewer will want those that a page needs together.
  for (std::size_t i = 1; i < m_pages.size(); ++i)
    for (const std::uint32_t obj_num : m_shared_objects.GetPageObjs(i)) m_placer.PlaceObject(obj_num);
  for (const StdName key : {e_Names, e_StructTreeRoot}) m_visitor.PlaceTree(*m_catalog.GetTarget(), key);
  // Goes through the whole graph once more, so that objects which no earlier step reached also get
  // into the file.
  for (const std::uint32_t obj_num : m_graph.GetAll()) m_placer.PlaceObject(obj_num);
}

// --- Which of them share object streams

void ObjOrder::PackAll() {
  // A page comes first in its section and the catalog first in the document's, which they can't do
  // as members of an object stream.
  for (const Indirect* const page : m_pages) m_plain[page->GetObjNum()] = true;
  m_plain[m_catalog.GetObjNum()] = true;
  // Object streams are encrypted as a whole, so a reader couldn't get at this dictionary inside
  // one.
  if (const Indirect* const encrypt_dict = m_writer.GetEncryptDict())
    m_plain[encrypt_dict->GetObjNum()] = true;
  // The hints promise to begin with the root.
  if (!m_outlines.objs.empty()) m_plain[m_outlines.objs[0]->GetObjNum()] = true;

  for (SectionObjs* const section : {&m_document, m_page_sections.data(), &m_outlines}) {
    Pack(*section);
    CloseGroup(*section);
  }
  // The group stays open from page to page, so that leftovers of several pages fill one stream. If
  // objects used by page 3 alone and by page 4 alone meet in it, it becomes a shared one; with
  // those of page 3 alone it goes to that page.
  for (std::size_t i = 1; i < m_page_sections.size(); ++i) Pack(m_page_sections[i]);
  Pack(m_shared);
  CloseGroup(m_shared);
  for (SectionObjs* const section : {&m_page_tree, &m_dests, &m_rest}) {
    Pack(*section);
    CloseGroup(*section);
  }
}

bool ObjOrder::StaysPlain(const Indirect& obj) const {
  return m_plain[obj.GetObjNum()] || !CanBePacked(*obj.GetTarget()) ||
         m_writer.GetDoc().GetSignatureRegistry().IsPending(obj);
}

void ObjOrder::Pack(SectionObjs& section) {
  const auto pack = [&](Indirect* obj) {
    if (StaysPlain(*obj)) return false;
    if (m_group_open && m_info.obj_streams.back().members.size() == ObjStreamBuilder::s_max_count)
      CloseGroup(section);
    if (!m_group_open) m_info.obj_streams.emplace_back();
    m_group_open = true;
    m_info.obj_streams.back().members.push_back(obj);
    m_info.obj_streams.back().users.Add(m_shared_objects.GetUsers(obj->GetObjNum()));
    return true;
  };
  // The test does the packing itself: an object that goes into a group leaves the section's own
  // list, and the others stay.
  std::erase_if(section.objs, pack);
}

void ObjOrder::CloseGroup(SectionObjs& origin) {
  if (!m_group_open) return;
  m_group_open = false;
  // The users of all members are known only now, so the section is chosen here. The stream is kept
  // by index, since the list of streams can still grow.
  FindSection(m_info.obj_streams.back().users, origin).streams.push_back(m_info.obj_streams.size() - 1);
}

ObjOrder::SectionObjs& ObjOrder::FindSection(const ObjUsers& users, SectionObjs& origin) {
  switch (users.GetSection()) {
    case Section::e_page:
      return m_page_sections[users.page];
    case Section::e_shared:
      return m_shared;
    default:
      return origin;
  }
}

// --- Their numbers

ObjRange ObjOrder::Number(const SectionObjs& section) {
  // With 40 entries so far, three objects and one stream get the numbers 40 to 43, the stream
  // last, and the range is {40, 4}. An empty section gives a count of 0.
  const auto first = static_cast<std::uint32_t>(m_info.objs.size());
  m_info.objs.insert(m_info.objs.end(), section.objs.begin(), section.objs.end());
  for (const std::size_t stream : section.streams) {
    m_info.obj_streams[stream].obj_num = static_cast<std::uint32_t>(m_info.objs.size());
    m_info.objs.push_back(nullptr);
  }
  return {first, static_cast<std::uint32_t>(m_info.objs.size()) - first};
}

// Those of the streams that got a number by now and whose members have none.
void ObjOrder::NumberObjStmMembers(std::size_t first_group) {
  // Streams without a number still have 0, so the first call, with 1, leaves out those of the
  // file's first part. The second passes the number of the linearization dictionary: if that is
  // 200, stream 150 is passed over and stream 203 taken.
  for (const ObjStmGroup& group : m_info.obj_streams)
    if (group.obj_num >= first_group)
      m_info.objs.insert(m_info.objs.end(), group.members.begin(), group.members.end());
}

void ObjOrder::NumberAll() {
  LinInfo& info = m_info;
  const auto number_one = [&] {
    info.objs.push_back(nullptr);
    return static_cast<std::uint32_t>(info.objs.size() - 1);
  };
  number_one();
  // Holds the place of page 0, whose numbers come later, so that page i keeps index i.
  info.page_sections.resize(1);
  for (std::size_t i = 1; i < m_page_sections.size(); ++i)
    info.page_sections.push_back(Number(m_page_sections[i]));
  info.shared = Number(m_shared);
  Number(m_page_tree);
  for (const SectionObjs& thumbnails : m_thumbnails) info.thumbnails.push_back(Number(thumbnails));
  if (!m_outlines_first) info.outlines = Number(m_outlines);
  info.dests = Number(m_dests);
  Number(m_rest);
  NumberObjStmMembers(1);

  // Divides the numbers: objects with lower ones are written behind the first page. The
  // cross-reference streams get higher ones and so are listed with the first page's data.
  info.linearization_dict = number_one();
  info.document = Number(m_document);
  info.page_sections[0] = Number(m_page_sections[0]);
  if (m_outlines_first) {
    info.outlines = Number(m_outlines);
    // The outlines were numbered right behind the page, so one range can cover both: {205, 10} and
    // 4 more objects give {205, 14}.
    info.page_sections[0].count += info.outlines.count;
  }
  info.hint_stream = number_one();
  if (m_writer.WritesXRefStream()) {
    info.main_xref_stream = number_one();
    info.first_xref_stream = number_one();
  }
  // Compressed objects must have the highest numbers of a cross-reference section.
  NumberObjStmMembers(info.linearization_dict);
  info.table_size = static_cast<std::uint32_t>(info.objs.size());
}

void ObjOrder::FindPageRefs() {
  // The number of each object, or of the stream that holds it.
  std::vector<std::uint32_t> places(m_graph.GetTableSize());
  for (std::uint32_t i = 1; i < m_info.objs.size(); ++i)
    if (m_info.objs[i]) places[m_info.objs[i]->GetObjNum()] = i;
  // Has to follow the loop above, which gave members their own numbers. Hints can point only to
  // what lies in the file by itself, which is the stream.
  for (const ObjStmGroup& group : m_info.obj_streams)
    for (const Indirect* const member : group.members) places[member->GetObjNum()] = group.obj_num;

  const ObjRange& first_page = m_info.page_sections[0];
  const ObjRange& shared = m_info.shared;
  m_info.page_refs.resize(m_pages.size());
  for (std::size_t i = 1; i < m_pages.size(); ++i) {
    std::vector<std::uint32_t>& refs = m_info.page_refs[i];
    for (const std::uint32_t obj_num : m_shared_objects.GetPageObjs(i)) {
      const std::uint32_t place = places[obj_num];
      // With a first page of {205, 14} and shared objects of {120, 30}, place 210 gives 5, and
      // place 125 gives 5 + 14 = 19. What lies elsewhere, such as in the page's own section, is
      // left out.
      if (place >= first_page.first && place < first_page.GetEnd())
        refs.push_back(place - first_page.first);
      else if (place >= shared.first && place < shared.GetEnd())
        refs.push_back(place - shared.first + first_page.count);
    }
    std::ranges::sort(refs);
    // Two members of the same stream give the same place, which should count once.
    refs.erase(std::unique(refs.begin(), refs.end()), refs.end());
    refs.shrink_to_fit();
  }
}

}  // namespace flx::SDF::lindetail
