/*
 * Converts one metafile into a form XObject. WMF data are first rewritten as EMF, so a single
 * player reads both; it writes through an ElementWriter and takes its faces from a MetafileFonts
 * that lives for one conversion. What couldn't be converted is kept in members, which the next
 * conversion overwrites and from which DescribeLosses makes its sentences.
 */
#include "EMF2PDF/EMF2PDF.h"

#include <vector>

#include "Common/Exception.h"
#include "EMF2PDF/MetafileFonts.h"
#include "EMF2PDF/Player.h"
#include "EMF2PDF/WMF2EMF.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Pages/Page.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::EMF {

namespace {

// The group is neither isolated nor a knockout one, and blends in RGB. One that the page already
// has stays as it is.
void AddTransparencyGroup(SDF::SDFDoc& doc, SDF::Obj& page) {
  if (page.FindObj("Group")) return;
  SDF::Obj* const group = doc.CreateIndirectDict();
  group->PutName("CS", "DeviceRGB");
  group->PutBool("I", false);
  group->PutBool("K", false);
  group->PutName("S", "Transparency");
  group->PutName("Type", "Group");
  page.Put("Group", group);
}

}  // namespace

SDF::Obj* EMF2PDF::Convert(const Page& page, std::span<const std::uint8_t> metafile,
                           EMFConvertParams& params) {
  // Outlives the block below, since metafile becomes a view of it and the player still reads
  // through that.
  std::vector<std::uint8_t> rewritten;
  if (WMF2EMF wmf(metafile); wmf.IsWMF()) {
    rewritten = wmf.Convert();
    metafile = rewritten;
  }
  params.m_target.Normalize();
  const Device device = ReadHeader(metafile, params);
  ElementWriter writer;
  writer.Begin(m_doc);
  // A save completes the fonts, and the document knows those that it has until then.
  MetafileFonts fonts(m_doc);
  Player player(m_doc, writer, fonts, device, metafile, params);
  player.Play();
  m_skipped_count = player.GetSkippedCount();
  m_has_unread_drawings = player.HasUnreadDrawings();
  m_missing_text = fonts.DescribeMissing();
  // The losses are stored above, so they can be read even when this throws.
  FLX_CHECK(!m_has_unread_drawings || player.HasPainted(),
            "The metafile has only EMF+ drawings, which can't be converted");
  SDF::Obj* const form = writer.End();
  form->PutName("Type", "XObject");
  form->PutName("Subtype", "Form");
  form->PutRect("BBox", 0, 0, params.m_target.x2 - params.m_target.x1,
                params.m_target.y2 - params.m_target.y1);
  AddTransparencyGroup(m_doc, *page.GetSDFObj());
  return form;
}

std::vector<std::string> EMF2PDF::DescribeLosses() const {
  std::vector<std::string> losses;
  if (m_has_unread_drawings) losses.emplace_back("Drawings in EMF+ records were left out");
  if (m_skipped_count != 0)
    losses.push_back(std::to_string(m_skipped_count) + " damaged records were left out");
  losses.insert(losses.end(), m_missing_text.begin(), m_missing_text.end());
  return losses;
}

bool EMF2PDF::IsMetafile(std::span<const std::uint8_t> data) {
  // Type and size take 8 bytes of an EMF header and its two rectangles 32, so the signature stands
  // at 40.
  constexpr std::size_t signature_position = 40;
  constexpr std::uint32_t signature = 0x464D4520;
  return RecordReader(data, signature_position).ReadUInt32() == signature || WMF2EMF(data).IsWMF();
}

}  // namespace flx::PDF::EMF
