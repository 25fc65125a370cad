// Writes an ICC profile for coated paper, as the elements of a C array. It agrees with what the kit shows for
// CMYK colours while colour management is off.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>
#include <vector>

#define CMS_NO_REGISTER_KEYWORD
#include <lcms2.h>

#include "CMS/InkCorners.h"

namespace {

using flx::PDF::Color::MixInks;

// Points per axis of the two lookup tables. Four ink axes give 9^4 = 6561 samples and three Lab
// axes give 33^3 = 35937. Raising the second is costly, as each of its samples runs the search in
// FindInks.
constexpr int s_paper_grid = 9, s_ink_grid = 33;

struct Inks {
  double amounts[4] = {};
  // The square of the distance from the wanted colour.
  double error = 0;
};

double Dot(const double* a, const double* b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

// The best amounts of three inks. Each is improved in turn: the colour depends on it linearly.
Inks FindInks(const double* rgb, int unused_ink) {
  // The amounts start at 0, and the loop skips the unused ink, so its amount is still 0 at the
  // end.
  Inks inks;
  double mixed[3];
  // Changing one ink moves the best amount of the others, hence the repeated rounds. Sixty is the
  // upper bound; the loop leaves earlier once no ink moved by 1e-5 or more.
  for (int round = 0; round < 60; ++round) {
    double largest_step = 0;
    for (int ink = 0; ink < 4; ++ink) {
      if (ink == unused_ink) continue;
      double without[3], with[3], wanted[3];
      // The ink is taken out and then set to full strength. The difference of the two mixtures is
      // the direction in which this ink moves the colour while the others stand still.
      const double old_amount = std::exchange(inks.amounts[ink], 0);
      MixInks(inks.amounts, without);
      inks.amounts[ink] = 1;
      MixInks(inks.amounts, with);
      for (int i = 0; i < 3; ++i) {
        with[i] -= without[i];
        wanted[i] = rgb[i] - without[i];
      }
      const double reach = Dot(with, with);
      // Least squares along one direction: with (-1, 0, 0) and wanted (-0.25, 0, 0) the amount is
      // 0.25 / 1 = 0.25. The clamp keeps it between no ink and full cover. An ink that changes
      // nothing has reach 0 and gets 0 instead of a division by zero.
      inks.amounts[ink] = reach > 0 ? std::clamp(Dot(with, wanted) / reach, 0.0, 1.0) : 0;
      largest_step = std::max(largest_step, std::abs(inks.amounts[ink] - old_amount));
    }
    if (largest_step < 1e-5) break;
  }
  MixInks(inks.amounts, mixed);
  for (int i = 0; i < 3; ++i) inks.error += (mixed[i] - rgb[i]) * (mixed[i] - rgb[i]);
  return inks;
}

// Black takes over what cyan, magenta and yellow share, so at most three inks lie on one spot.
Inks FindInks(const double* rgb) {
  // Tries leaving out ink 0, 1 and 2 in turn. Ink 3, the black, is available in each attempt. On
  // equal errors the earlier attempt stays.
  Inks best = FindInks(rgb, 0);
  for (int unused_ink = 1; unused_ink < 3; ++unused_ink) {
    const Inks inks = FindInks(rgb, unused_ink);
    if (inks.error < best.error) best = inks;
  }
  return best;
}

// Sampler for the table from inks to Lab. Little CMS calls it once for each grid point and stops
// sampling if it returns 0.
cmsInt32Number MixPaperColor(const cmsUInt16Number* in, cmsUInt16Number* out, void* rgb_to_lab) {
  double inks[4], rgb[3];
  std::transform(in, in + 4, inks, [](cmsUInt16Number amount) { return amount / 65535.0; });
  MixInks(inks, rgb);
  for (double& channel : rgb) channel = std::clamp(channel, 0.0, 1.0);
  cmsCIELab lab;
  cmsDoTransform(rgb_to_lab, rgb, &lab, 1);
  // The version 2 encoding of Lab fits the profile version that main sets; version 4 scales the
  // 16-bit numbers differently.
  cmsFloat2LabEncodedV2(out, &lab);
  return true;
}

// Sampler for the opposite table, from Lab to inks. The grid spans the whole Lab range, so many
// points lie outside sRGB; clamping each channel gives FindInks a colour within it.
cmsInt32Number SeparateColor(const cmsUInt16Number* in, cmsUInt16Number* out, void* lab_to_rgb) {
  cmsCIELab lab;
  cmsLabEncoded2FloatV2(&lab, in);
  double rgb[3];
  cmsDoTransform(lab_to_rgb, &lab, rgb, 1);
  for (double& channel : rgb) channel = std::clamp(channel, 0.0, 1.0);
  const Inks inks = FindInks(rgb);
  // Rounds to the nearest step: 0.5 * 65535 = 32767.5 becomes 32768.
  std::transform(inks.amounts, inks.amounts + 4, out,
                 [](double amount) { return static_cast<cmsUInt16Number>(std::lround(amount * 65535)); });
  return true;
}

void WriteTable(cmsHPROFILE profile, cmsTagSignature tag, int grid_size, int in_channels, int out_channels,
                cmsSAMPLER16 sampler, void* transform) {
  cmsPipeline* const table = cmsPipelineAlloc(nullptr, in_channels, out_channels);
  cmsStage* const grid = cmsStageAllocCLut16bit(nullptr, grid_size, in_channels, out_channels, nullptr);
  cmsStageSampleCLut16bit(grid, sampler, transform, 0);
  // The pipeline owns the stage from here on, so freeing the pipeline frees the grid too. The tag
  // keeps its own copy, which is why the pipeline can go right after cmsWriteTag.
  cmsPipelineInsertStage(table, cmsAT_BEGIN, grid);
  cmsWriteTag(profile, tag, table);
  cmsPipelineFree(table);
}

void WriteText(cmsHPROFILE profile, cmsTagSignature tag, const char* text) {
  cmsMLU* const texts = cmsMLUalloc(nullptr, 1);
  cmsMLUsetASCII(texts, "en", "US", text);
  cmsWriteTag(profile, tag, texts);
  cmsMLUfree(texts);
}

}  // namespace

int main() {
  const cmsHPROFILE srgb = cmsCreate_sRGBProfile(), lab = cmsCreateLab4Profile(nullptr);
  constexpr int intent = INTENT_RELATIVE_COLORIMETRIC;
  const cmsHTRANSFORM rgb_to_lab = cmsCreateTransform(srgb, TYPE_RGB_DBL, lab, TYPE_Lab_DBL, intent, 0);
  const cmsHTRANSFORM lab_to_rgb = cmsCreateTransform(lab, TYPE_Lab_DBL, srgb, TYPE_RGB_DBL, intent, 0);

  const cmsHPROFILE profile = cmsCreateProfilePlaceholder(nullptr);
  // The version has to be set before the tags are written, because Little CMS chooses the stored
  // type of a tag by it.
  cmsSetProfileVersion(profile, 2.1);
  cmsSetDeviceClass(profile, cmsSigOutputClass);
  cmsSetColorSpace(profile, cmsSigCmykData);
  cmsSetPCS(profile, cmsSigLabData);
  WriteText(profile, cmsSigProfileDescriptionTag, "Coated paper");
  WriteText(profile, cmsSigCopyrightTag, "No copyright, use freely");
  cmsWriteTag(profile, cmsSigMediaWhitePointTag, cmsD50_XYZ());
  WriteTable(profile, cmsSigAToB0Tag, s_paper_grid, 4, 3, MixPaperColor, rgb_to_lab);
  WriteTable(profile, cmsSigBToA0Tag, s_ink_grid, 3, 4, SeparateColor, lab_to_rgb);

  cmsUInt32Number size = 0;
  // Without a buffer the call only reports the size needed; the second call fills the buffer.
  if (!cmsSaveProfileToMem(profile, nullptr, &size)) return 1;
  std::vector<unsigned char> bytes(size);
  if (!cmsSaveProfileToMem(profile, bytes.data(), &size)) return 1;
  for (const cmsHTRANSFORM transform : {rgb_to_lab, lab_to_rgb}) cmsDeleteTransform(transform);
  for (const cmsHPROFILE used : {srgb, lab, profile}) cmsCloseProfile(used);
  // The time of creation would make each build differ.
  constexpr unsigned char date[12] = {0x07, 0xE8, 0, 1, 0, 1};
  // Bytes 24 to 35 of an ICC header hold the creation time as six big-endian 16-bit numbers. The
  // elements not listed in the array are 0.
  std::copy_n(date, sizeof date, bytes.begin() + 24);
  for (const unsigned char byte : bytes) std::printf("%d,\n", byte);
  return 0;
}
