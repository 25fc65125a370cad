/*
 * Keeps, per object number, the largest size at which an image is drawn, and selects the images
 * that may be changed. Record enters a mask along with its image, and Select needs all uses to be
 * recorded first.
 */
#include "PDF/Edit/Optimize/ImageUsage.h"

#include <algorithm>
#include <set>

#include "SDF/Indirect.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF::optimizer {

using SDF::Obj;

namespace {

Obj* FindMaskStream(const Obj& image) {
  Obj* const stencil = SDF::FindStream(&image, SDF::e_Mask);
  return stencil ? stencil : SDF::FindStream(&image, SDF::e_SMask);
}

}  // namespace

void ImageUsage::Record(Obj& image, double size, bool is_page_included) {
  RecordUse(image, size, is_page_included);
  if (Obj* const mask = FindMaskStream(image)) RecordUse(*mask, size, is_page_included).use.is_mask = true;
}

ImageUsage::Entry& ImageUsage::RecordUse(Obj& image, double size, bool is_page_included) {
  Entry& entry = m_entries[image.GetObjNum()];
  entry.use.image = SDF::GetReference(&image);
  // The largest use decides, so that it keeps enough pixels.
  entry.use.size = std::max(entry.use.size, size);
  entry.is_included |= is_page_included;
  // Also what isn't a number.
  entry.has_unknown_size |= !(size >= 0);
  return entry;
}

std::vector<ImageUse> ImageUsage::Select(const std::function<bool(const Obj&)>& has_unseen_use) const {
  // This takes a pass of its own, since a mask may have a lower number than the image that spares
  // it, or serve several images.
  std::set<std::uint32_t> spared;
  for (const auto& [obj_num, entry] : m_entries) {
    if (!entry.has_unknown_size && !has_unseen_use(*entry.use.image)) continue;
    spared.insert(obj_num);
    if (const Obj* const mask = FindMaskStream(*entry.use.image)) spared.insert(mask->GetObjNum());
  }
  std::vector<ImageUse> uses;
  for (const auto& [obj_num, entry] : m_entries) {
    if (entry.is_included && !spared.contains(obj_num)) uses.push_back(entry.use);
  }
  return uses;
}

}  // namespace flx::PDF::optimizer
