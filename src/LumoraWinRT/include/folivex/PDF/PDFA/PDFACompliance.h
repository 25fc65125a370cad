#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::PDF::PDFA {

// The levels of PDF/A.
enum class PDFAConformance { PDFA1a = 1, PDFA1b, PDFA2a, PDFA2b, PDFA2u, PDFA3a, PDFA3b, PDFA3u };

// The violations of PDF/A. GetPDFAErrorMessage says more about each.
enum class PDFAComplianceErrorCode {
  e_invalid_structure = 10,
  e_corrupt_document = 11,
  e_corrupt_content = 12,
  e_jpeg2000 = 13,
  e_object_streams = 14,
  e_xref_streams = 15,
  e_header_not_first = 121,
  e_no_binary_comment = 122,
  e_no_file_id = 131,
  e_encrypted = 132,
  e_data_after_eof = 133,
  e_file_ids_differ = 134,
  e_xref_subsection_spacing = 141,
  e_xref_keyword_spacing = 142,
  e_bad_hex_string = 161,
  e_no_eol_after_stream = 171,
  e_no_eol_before_endstream = 172,
  e_wrong_stream_length = 173,
  e_external_stream = 174,
  e_obj_number_spacing = 181,
  e_generation_spacing = 182,
  e_no_eol_before_obj = 183,
  e_no_eol_before_endobj = 184,
  e_no_eol_after_obj = 185,
  e_no_eol_after_endobj = 186,
  e_bad_utf8 = 187,
  e_lzw = 1101,
  e_embedded_file = 1111,
  e_embedded_files_key = 1112,
  e_array_too_long = 1121,
  e_dict_too_long = 1122,
  e_name_too_long = 1123,
  e_integer_out_of_range = 1124,
  e_too_many_objects = 1125,
  e_q_nested_too_deep = 1126,
  e_optional_content = 1131,
  e_intent_profiles_differ = 221,
  e_bad_icc_profile = 232,
  e_icc_component_count = 233,
  e_device_color_without_intent = 2331,
  e_device_color_against_intent = 2332,
  e_device_color_as_alternate = 2341,
  e_image_alternates = 241,
  e_image_opi = 242,
  e_image_rendering_intent = 243,
  e_image_interpolate = 244,
  e_xobject_opi = 251,
  e_postscript_xobject = 252,
  e_reference_xobject = 261,
  e_unsupported_xobject = 271,
  e_transfer_function = 281,
  e_rendering_intent = 291,
  e_illegal_operator = 2101,
  e_font_damaged = 321,
  e_cid_system_info = 331,
  e_no_cid_to_gid_map = 332,
  e_cmap_not_embedded = 3331,
  e_cmap_wmode = 3332,
  e_font_not_embedded = 341,
  e_type0_glyph_missing = 351,
  e_type1_glyph_missing = 352,
  e_truetype_glyph_missing = 353,
  e_no_cid_set = 354,
  e_cid_set_incomplete = 356,
  e_no_char_set = 355,
  e_font_widths = 361,
  e_nonsymbolic_encoding = 371,
  e_symbolic_encoding = 372,
  e_symbolic_cmap_count = 373,
  e_gstate_soft_mask = 41,
  e_image_soft_mask = 42,
  e_transparency_group = 43,
  e_blend_mode = 44,
  e_stroke_alpha = 45,
  e_fill_alpha = 46,
  e_unknown_annot = 521,
  e_file_attachment_annot = 522,
  e_sound_annot = 523,
  e_movie_annot = 524,
  e_redact_annot = 525,
  e_3d_annot = 526,
  e_caret_annot = 527,
  e_watermark_annot = 528,
  e_polygon_annot = 529,
  e_polyline_annot = 5210,
  e_screen_annot = 5211,
  e_annot_opacity = 531,
  e_annot_without_flags = 5321,
  e_annot_not_printed = 5322,
  e_annot_hidden = 5323,
  e_annot_invisible = 5324,
  e_annot_no_view = 5325,
  e_annot_color_without_intent = 5331,
  e_annot_color_against_intent = 5332,
  e_annot_interior_without_intent = 5333,
  e_annot_interior_against_intent = 5334,
  e_no_appearance = 5340,
  e_extra_appearances = 5341,
  e_no_normal_appearance = 5342,
  e_bad_normal_appearance = 5343,
  e_forbidden_action = 611,
  e_forbidden_named_action = 612,
  e_catalog_actions = 621,
  e_javascript = 622,
  e_bad_destination = 623,
  e_no_metadata = 721,
  e_metadata_filter = 722,
  e_bad_xmp = 723,
  e_xmp_property_unknown = 724,
  e_no_xpacket = 725,
  e_title_differs = 731,
  e_author_differs = 732,
  e_subject_differs = 733,
  e_keywords_differ = 734,
  e_creator_differs = 735,
  e_producer_differs = 736,
  e_creation_date_differs = 737,
  e_mod_date_differs = 738,
  e_xmp_value_type = 739,
  e_xpacket_attribute = 751,
  e_schema_not_described = 781,
  e_schema_not_valid = 782,
  e_no_schemas = 783,
  e_schemas_type = 784,
  e_no_properties = 785,
  e_properties_type = 786,
  e_no_property_name = 787,
  e_property_name_type = 788,
  e_property_not_described = 789,
  e_no_property_value_type = 7810,
  e_extension_prefix = 7811,
  e_schema_prefix = 7812,
  e_property_prefix = 7813,
  e_type_prefix = 7814,
  e_field_prefix = 7815,
  e_no_value_types = 7816,
  e_value_types_type = 7817,
  e_value_type_not_described = 7818,
  e_no_type_name = 7819,
  e_type_name_type = 7820,
  e_no_type_description = 7821,
  e_no_type_namespace = 7822,
  e_fields_type = 7823,
  e_no_field_name = 7824,
  e_field_name_type = 7825,
  e_no_field_value_type = 7826,
  e_field_value_type_type = 7827,
  e_no_field_description = 7828,
  e_field_description_type = 7829,
  e_field_type_not_described = 7830,
  e_property_against_its_type = 7831,
  e_no_identifier = 7111,
  e_identifier_namespace = 7112,
  e_identifier_conformance = 7113,
  e_identifier_part = 7114,
  e_identifier_amendment = 7115,
  e_field_action = 91,
  e_need_appearances = 92,
  e_xfa = 93,
  e_needs_rendering = 94,
  e_no_to_unicode = 381,
  e_not_tagged = 822,
  e_bad_struct_tree_root = 8331,
  e_struct_elem_without_type = 8332,
  e_nonstandard_struct_type = 8341,
  e_bad_header = 123,
  e_crypt_filter = 1102,
  e_bad_filter = 1103,
  e_bad_permissions = 11210,
  e_page_size = 1135,
  e_dest_output_profile_ref = 2310,
  e_overprint_mode = 24220,
  e_devicen_colorants = 24221,
  e_tint_transforms_differ = 24222,
  e_alternate_spaces_differ = 24223,
  e_halftone_phase = 2510,
  e_halftone_type = 2511,
  e_halftone_name = 2512,
  e_jpeg2000_not_baseline = 2831,
  e_jpeg2000_channels = 2832,
  e_jpeg2000_color_space = 2833,
  e_jpeg2000_bit_depth = 2834,
  e_jpeg2000_mixed_depths = 2835,
  e_no_page_group = 21020,
  e_bad_blend_mode = 21021,
  e_requirements = 11000,
  e_pres_steps = 6100,
  e_alternate_presentations = 6101,
  e_bad_unicode_value = 62115,
  e_no_unicode_value = 62116,
  e_pua_without_actual_text = 62117,
  e_notdef_glyph = 62118,
  e_file_spec_names = 81,
  e_no_mime_type = 1,
  e_no_af_relationship = 2,
  e_file_not_associated = 3,
};

// An empty list of errors.
class PDFAComplianceErrorCodeReference : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.PDFA.PDFAComplianceErrorCodeReference";
    virtual Ref<PDFAComplianceErrorCodeReference> New() = 0;
  };
  static Ref<PDFAComplianceErrorCodeReference> New() { return Factory<Statics>().New(); }

  virtual std::vector<PDFAComplianceErrorCode> GetErrorCodes() = 0;
};

// Checks a document against a level of PDF/A and, when asked to convert, repairs it in memory. New does all
// the work:
//   const auto check = PDFACompliance::New(false, "in.pdf", "", PDFAConformance::PDFA2b);
//   for (int i = 0; i < check->GetErrorCount(); ++i)
//     Show(PDFACompliance::GetPDFAErrorMessage(check->GetError(i)));
//
// After a conversion the errors are those of the source, repaired or not, and the document claims the level
// either way. To learn what is left, save it and check the result.
class PDFACompliance : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.PDFA.PDFACompliance";
    virtual Ref<PDFACompliance> New(bool convert, const String& file_path, const String& password,
                                    PDFAConformance conformance,
                                    const Ref<PDFAComplianceErrorCodeReference>& exceptions = nullptr,
                                    std::int32_t max_ref_objs = 10, bool first_stop = false) = 0;
    virtual Ref<PDFACompliance> New(bool convert, std::span<const std::uint8_t> file, const String& password,
                                    PDFAConformance conformance,
                                    const Ref<PDFAComplianceErrorCodeReference>& exceptions = nullptr,
                                    std::int32_t max_ref_objs = 10, bool first_stop = false) = 0;
    virtual String GetPDFAErrorMessage(PDFAComplianceErrorCode code) = 0;
  };
  // Takes a path, or the bytes of a file, which are copied. An empty password is none. The exceptions don't
  // count. Each error keeps up to `max_ref_objs` object numbers, all when that is negative. With `first_stop`
  // a run that doesn't convert may end at an error, so that others go unreported.
  static Ref<PDFACompliance> New(bool convert, const auto& file, const String& password,
                                 PDFAConformance conformance, const auto&... options) {
    return Factory<Statics>().New(convert, file, password, conformance, options...);
  }
  // "Bad id" for a number that names no error.
  static String GetPDFAErrorMessage(PDFAComplianceErrorCode code) {
    return Factory<Statics>().GetPDFAErrorMessage(code);
  }

  // The errors, each once, in the order of their numbers.
  virtual std::int32_t GetErrorCount() = 0;
  virtual PDFAComplianceErrorCode GetError(std::int32_t index) = 0;
  // The numbers of the objects that show an error, in ascending order. 0 when the index is out of range. Both
  // fail for an error that wasn't found.
  virtual std::int32_t GetRefObjCount(PDFAComplianceErrorCode code) = 0;
  virtual std::int32_t GetRefObj(PDFAComplianceErrorCode code, std::int32_t index) = 0;

  virtual void SaveAs(const String& file_path, bool linearize = false) = 0;
};

}  // namespace folivex::PDF::PDFA
