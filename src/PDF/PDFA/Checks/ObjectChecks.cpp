/*
 * Walks the cross-reference table and checks each object that is in use: the filters and endings
 * of streams, file specifications, and fonts that need another description before embedding. Some
 * repairs depend on who refers to an object, so the walk only collects those objects and the facts
 * about them. Once it is over, the collected images are converted and the attachments that no
 * object claims are associated. An error in one object is reported and the walk goes on with the
 * next.
 */
#include <algorithm>
#include <unordered_set>

#include "Common/Exception.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/Raster/JPXDecode.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/Font/Kinds/GBKFont.h"
#include "PDF/Image/Image.h"
#include "PDF/PDFA/Checks/Checks.h"
#include "SDF/Damage.h"
#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Read/StreamEnd.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
using SDF::Obj;

namespace {

bool IsOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

bool IsImageFilter(std::string_view name) {
  return IsOneOf(name, {"DCTDecode", "JPXDecode", "CCITTFaxDecode", "JBIG2Decode"});
}

// /Filter and /DecodeParms are arrays, or their only element.
std::size_t CountElements(const Obj* list) { return !list ? 0 : list->IsArray() ? list->Size() : 1; }
const Obj* FindElement(const Obj* list, std::size_t index) {
  // Also covers a missing list, which has no elements.
  if (index >= CountElements(list)) return nullptr;
  return list->IsArray() ? list->GetAt(index) : list;
}

bool HasIdentityCryptFilter(const Obj& stream) {
  // A Crypt filter must be the first of a stream's filters, so its parameters are the first
  // element. One that isn't a dictionary, such as null, names no other filter and leaves the
  // default, Identity.
  const Obj* const params = FindElement(stream.FindObj(SDF::e_DecodeParms), 0);
  return params && (!params->IsDict() || SDF::IsNamed(params->FindObj(SDF::e_Name), "Identity"));
}

// Gives the stream these data in place of its own. Nothing changes when they can't be read or stored.
void CheckIsWhole(const Filters::Filter& data) {
  // A decoder can stop early without throwing, so this must be asked after the data have been
  // read.
  FLX_CHECK(!Filters::HasFailed(data), "An image can't be decoded to its end");
}

void ReplaceData(Obj& stream, Filters::Filter& data, bool compress) {
  Filters::FilterReader reader(data);
  SDF::FileStream::CreateIndirectHelper(nullptr, reader,
                                        compress ? std::make_unique<Filters::FlateEncode>(nullptr) : nullptr,
                                        nullptr, &stream);
  // The old parameters belong to the filters that were replaced and would be applied to the new
  // data.
  stream.Erase(SDF::e_DecodeParms);
}

void ReplaceSamples(Obj& stream, const Image& image) {
  const auto data = image.GetImageData();
  // The samples come from the very stream that is to be overwritten. They are read completely and
  // checked first, so a broken image keeps its old data.
  std::vector<std::uint8_t> samples;
  Filters::FilterReader(*data).ReadAll(samples);
  CheckIsWhole(*data);
  Filters::ExtBufInputFilter whole(samples);
  ReplaceData(stream, whole, true);
}

// Flate in place of all filters, or only the image coder where that is the last one.
void Reencode(Obj& stream) {
  const Obj* const filters = stream.FindObj(SDF::e_Filter);
  // Needs at least one filter. That holds because CheckFilters asks for this repair only after
  // refusing one.
  const std::size_t last = CountElements(filters) - 1;
  // Copied, as the entry it comes from is replaced below. The parameters are cloned for the same
  // reason.
  const std::string last_name = FindElement(filters, last)->GetName();
  if (!IsImageFilter(last_name)) return ReplaceData(stream, *stream.GetDecodedStream(), true);

  const Obj* const params = FindElement(stream.FindObj(SDF::e_DecodeParms), last);
  SDF::OwnedValue kept_params(params && params->IsDict() ? params->Clone() : nullptr);
  // Undoes just the filters before the image coder, so the image isn't coded again and loses no
  // quality: [ASCII85Decode LZWDecode DCTDecode] becomes DCTDecode alone, while [ASCII85Decode
  // LZWDecode] would have become Flate above.
  ReplaceData(stream, *stream.GetDecodedStream(true), false);
  stream.PutName(SDF::e_Filter, last_name);
  if (kept_params) stream.PutClone(SDF::e_DecodeParms, kept_params.get());
}

// All entries but those that describe how the samples are stored.
void CopyStreamEntries(const Obj& source, Obj& target) {
  for (auto entry = source.DictBegin(); entry != source.DictEnd(); ++entry) {
    // The target keeps its own values for these three, as they fit the data it holds.
    if (!IsOneOf(entry.Key().GetName(), {"Length", "Filter", "DecodeParms"}))
      target.PutClone(entry.Key(), entry.Value());
  }
}

class ObjectWalk {
public:
  explicit ObjectWalk(PDFACheckContext& context) : m_context(context), m_doc(context.GetDoc().GetImpl()) {}

  void Run() {
    // Taken once, so objects that repairs append during the walk aren't visited.
    const std::size_t count = m_doc.GetXRefTable().Size();
    // Object 0 is the head of the list of free numbers and never a real object.
    for (std::uint32_t number = 1; number < count; ++number) {
      SDF::Indirect* const obj = m_doc.GetXRefTable().FindInUse(number);
      if (obj && Load(*obj)) Try(*obj, [&] { CheckObject(*obj); });
    }
    // These depend on who refers to the object.
    for (Obj* const image : m_images_to_convert) Try(*image, [&] { ConvertImage(*image); });
    for (Obj* const file : m_embedded_files) {
      if (!m_associated_files.contains(file)) Associate(*file);
    }
  }

private:
  // What CheckStream has to do about the filters when converting. Converting an image decodes it
  // through all its filters, so convert_image makes reencode needless and wins when both are set.
  struct Repairs {
    bool reencode = false, convert_image = false;
  };

  // What can't be checked or repaired stays as it is.
  template <class Work>
  void Try(const Obj& obj, const Work& work) {
    try {
      work();
    } catch (const Common::Exception&) {
      m_context.Report(e_corrupt_document, &obj);
    }
  }

  // False when the object can't be read, in which case it isn't checked any further. In a repair
  // it becomes null, so that references to it still lead somewhere, and is marked as modified for
  // the change to be saved.
  bool Load(SDF::Indirect& obj) {
    if (SDF::SkipDamage([&] { obj.Resolve(); }) && !SDF::IsLost(obj)) return true;
    if (m_context.Report(e_corrupt_document, &obj)) {
      obj.SetTarget(new SDF::Null, true);
      obj.SetModified(true);
    }
    return false;
  }

  void CheckObject(Obj& obj) {
    if (obj.IsStream()) {
      CheckStream(obj);
      if (const Obj* const mask = SDF::FindStream(&obj, SDF::e_SMask)) m_soft_masks.insert(mask);
    } else if (obj.IsDict()) {
      const Obj* const type = obj.FindObj(SDF::e_Type);
      // Both type names occur for file specifications. CheckFileSpec returns true just for part 3,
      // so in the other parts no file is collected for association.
      if ((SDF::IsNamed(type, "Filespec") || SDF::IsNamed(type, "F")) && CheckFileSpec(m_context, obj))
        m_embedded_files.push_back(&obj);
      // The glyphs that get embedded must be those that were meant.
      if (m_context.IsConverting() && Fnt::IsGBKFont(obj)) Fnt::DescribeAsType0(obj, obj);
    } else {
      return;
    }
    // Any dictionary or stream can claim files this way, not just the catalog, so these are
    // gathered from all of them before any file counts as unclaimed.
    const Obj* const files = SDF::FindArray(&obj, "AF");
    for (std::size_t i = 0; files && i < files->Size(); ++i) m_associated_files.insert(files->GetAt(i));
  }

  void Associate(Obj& file) {
    Obj& catalog = *m_doc.GetRoot();
    Obj* files = SDF::FindArray(&catalog, "AF");
    if (!files && m_context.Report(e_file_not_associated, &file)) files = catalog.PutArray("AF");
    if (files) files->PushBack(&file);
  }

  void CheckStream(Obj& stream) {
    for (const char* const key : {"F", "FFilter", "FDecodeParms"})
      m_context.ForbidKey(stream, key, e_external_stream);
    // A stream that is written anew gets a new ending too, so the old one is checked only when the
    // stream stays as it is.
    const Repairs repairs = CheckFilters(stream);
    if (m_context.IsConverting() && repairs.convert_image)
      m_images_to_convert.push_back(&stream);
    else if (m_context.IsConverting() && repairs.reencode)
      Reencode(stream);
    else
      CheckEnding(stream);
  }

  Repairs CheckFilters(Obj& stream) {
    Repairs repairs;
    const Obj* const filters = stream.FindObj(SDF::e_Filter);
    if (filters && !filters->IsArray() && !filters->IsName()) {
      m_context.Report(e_bad_filter, &stream);
      return repairs;
    }
    for (std::size_t i = 0; i < CountElements(filters); ++i) {
      // In [LZWDecode JPXDecode] the image coder is still examined, since Reencode would keep it.
      const std::string_view name = FindElement(filters, i)->GetName();
      // Of the filters behind a forbidden one, only an image coder outlives the repair.
      if (!repairs.reencode || IsImageFilter(name)) CheckStreamFilter(stream, name, repairs);
    }
    return repairs;
  }

  void CheckStreamFilter(Obj& stream, std::string_view name, Repairs& repairs) {
    // Sets the mark whether or not a conversion is running; CheckStream heeds it only in a
    // conversion.
    const auto refuse = [&](ErrorCode id, bool& repair) {
      m_context.Report(id, &stream);
      repair = true;
    };
    if (name == "LZWDecode" || name == "LZW") {
      refuse(e_lzw, repairs.reencode);
    } else if (name == "Crypt") {
      if (!HasIdentityCryptFilter(stream)) refuse(e_crypt_filter, repairs.reencode);
    } else if (name == "JPXDecode") {
      for (const ErrorCode id : FindJPXFaults(stream)) refuse(id, repairs.convert_image);
    } else if (!IsImageFilter(name) &&
               !IsOneOf(name, {"FlateDecode", "ASCIIHexDecode", "ASCII85Decode", "RunLengthDecode"})) {
      // An unknown filter gets no repair mark, so the stream keeps its data.
      m_context.Report(e_bad_filter, &stream);
    }
  }

  std::vector<ErrorCode> FindJPXFaults(Obj& stream) const {
    // Part 1 is based on PDF 1.4, which has no JPEG 2000, so nothing about the image needs to be
    // read.
    if (m_context.IsPart1()) return {e_jpeg2000};
    std::uint32_t width = 0, height = 0, channels = 0, bit_depth = 0;
    const bool has_header =
        Filters::JPXGetImageInfo(*stream.GetDecodedStream(true), width, height, channels, bit_depth);
    const auto is_allowed = [](std::int64_t count) { return count == 1 || count == 3 || count == 4; };
    std::vector<ErrorCode> faults;
    // The image dictionary and the JPEG 2000 header can disagree, so both counts must be 1, 3 or
    // 4. A header with two channels is a fault even if the color space has one component. When the
    // header can't be read, only the first count is judged.
    if (!is_allowed(Image(&stream).GetComponentNum()) || (has_header && !is_allowed(channels)))
      faults.push_back(e_jpeg2000_channels);
    // Depths from 1 to 38 are allowed: 16 passes, 39 doesn't. This fault can come on top of the
    // one above.
    if (has_header && (bit_depth < 1 || bit_depth > 38)) faults.push_back(e_jpeg2000_bit_depth);
    return faults;
  }

  void CheckEnding(const Obj& stream) {
    using Ending = SDF::StreamEnding;
    const auto* const file_stream = dynamic_cast<const SDF::FileStream*>(stream.GetDirect());
    // Only a stream that was read from a file has an ending to find fault with.
    const Ending ending = file_stream ? file_stream->GetEnding() : Ending::sound;
    if (ending == Ending::no_line_end) m_context.Report(e_wrong_stream_length, &stream);
    if (ending == Ending::no_endstream) m_context.Report(e_no_eol_before_endstream, &stream);
    if (ending == Ending::no_endobj) m_context.Report(e_no_eol_before_endobj, &stream);
  }

  // Stores a JPEG 2000 image in a form that PDF 1.4 has.
  void ConvertImage(Obj& stream) {
    const Image image(&stream);
    // A mask has no color space, so it must be dealt with before one is asked for.
    if (image.IsImageMask()) return ReplaceSamples(stream, image);
    const ColorSpace space = image.GetImageColorSpace();
    FLX_CHECK(space, "Incorrect color space");
    const int component_num = space.GetComponentNum();
    Obj* const own_space = stream.FindObj(SDF::e_ColorSpace);
    // The image's own space can stay only if it has as many components as the decoded samples.
    // This and the next question are asked before the data are replaced, while the image still has
    // its old coder.
    const bool keeps_space = own_space && ColorSpace(own_space).GetComponentNum() == component_num;
    const bool keeps_decode = image.GetDecodeArray() != nullptr;

    // Colour keys need the very samples, and programs disagree about JPEG of four components.
    if (component_num > 3 || SDF::FindArray(&stream, SDF::e_Mask))
      ReplaceSamples(stream, image);
    else
      Recreate(image, space);

    // Describes the new samples. /SMaskInData has a meaning for JPEG 2000 only, and /DL gave the
    // length of the old data.
    stream.PutNumber(SDF::e_BitsPerComponent, 8);
    stream.Erase(SDF::e_SMaskInData);
    stream.Erase("DL");
    if (!keeps_decode) stream.Erase(SDF::e_Decode);
    if (keeps_space) return;
    // A soft mask must be in DeviceGray. The set is complete by now, because the walk has seen
    // each image that could refer to this one.
    if (m_soft_masks.contains(&stream) && component_num == 1)
      stream.PutName(SDF::e_ColorSpace, SDF::e_DeviceGray);
    else
      stream.Put(SDF::e_ColorSpace,
                 component_num == 1 ? m_context.GetDefaultGray() : m_context.GetDefaultRGB());
  }

  // With the coder that new images of this kind get.
  void Recreate(const Image& image, const ColorSpace& space) {
    const auto samples = image.GetImageData();
    Filters::FilterReader reader(*samples);
    Obj& created =
        *Image::Create(m_context.GetDoc(), reader, image.GetImageWidth(), image.GetImageHeight(), 8, space)
             .GetSDFObj();
    // Comes after Image::Create has read the samples and before the swap, so an image that breaks
    // off leaves the old one in its place.
    CheckIsWhole(*samples);
    // Brings over entries such as masks and metadata that the new image lacks.
    CopyStreamEntries(*image.GetSDFObj(), created);
    // References go by object number, so after the swap those to the old image lead to the new
    // one, and ConvertImage goes on to edit that.
    m_doc.Swap(image.GetSDFObj()->GetObjNum(), created.GetObjNum());
  }

  PDFACheckContext& m_context;
  SDF::DocImpl& m_doc;
  // All of these hold indirect objects.
  std::vector<Obj*> m_images_to_convert, m_embedded_files;
  // Filled during the walk and read after it. Lookups compare addresses, which works because an
  // indirect object is the same one for everybody who refers to it.
  std::unordered_set<const Obj*> m_soft_masks, m_associated_files;
};

}  // namespace

void CheckObjects(PDFACheckContext& context) { ObjectWalk(context).Run(); }

}  // namespace flx::PDF::PDFA
