#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <set>

#include "Common/Exception.h"
#include "XPS2PDF/ColorConversion.h"
#include "XPS2PDF/GlyphConversion.h"
#include "XPS2PDF/Gradients.h"
#include "XPS2PDF/Links.h"
#include "XPS2PDF/TileBrushes.h"

namespace flx::XPSImport {
class Level;

// What all pages of a package share.
struct ImportContext {
  explicit ImportContext(SDF::SDFDoc& target)
      : doc(target), colors(target), gradients(target, colors), glyphs(target), tiles(target) {}

  // Whether this visual or keyed geometry was drawn before.
  bool IsRepeated(std::uint32_t resource_id) { return !drawn_resources.insert(resource_id).second; }

  SDF::SDFDoc& doc;
  xps::Package* package = nullptr;
  std::function<void(const Common::Exception& error)> report;

  ColorConversion colors;
  Gradients gradients;
  GlyphConversion glyphs;
  TileBrushes tiles;
  Links links;
  // By the visual's ID and the view box.
  std::map<std::array<double, 5>, SDF::Obj*> visual_forms;
  // Groups, masks and visuals inside each other.
  int open_levels = 0;
  std::set<std::uint32_t> drawn_resources;
  // Dashes that may still be drawn as areas.
  double dash_room = 500'000;
};

// Where an element is drawn: its content, and the matrices from the element's space to the content's base and
// to the page.
struct Place {
  Place Inside(const Common::Matrix2D& matrix) const { return {level, to_base * matrix, to_page * matrix}; }

  Level* level = nullptr;
  Common::Matrix2D to_base;
  Common::Matrix2D to_page;
};

}  // namespace flx::XPSImport
