#pragma once
#include <cstdint>
#include <span>

#include <folivex/PDF/Tools/ConversionOptions.h>
#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/Async.h>
#include <folivex/Runtime/String.h>

namespace folivex::Filters {
class IFilter;
}

namespace folivex::PDF {
class PDFDoc;

enum class DocumentConversionResult { Success, Incomplete, Failure };

// Converts a Word document into pages of a document, step by step, for apps that show how far it is:
//   const auto conversion = Convert::WordToPdfConversion(doc, "in.docx", nullptr);
//   while (conversion->GetConversionStatus() == DocumentConversionResult::Incomplete) {
//     conversion->ConvertNextPage();
//     Show(conversion->GetProgressLabel());
//   }
//   if (conversion->GetConversionStatus() == DocumentConversionResult::Failure)
//     Show(conversion->GetErrorString());
class DocumentConversion : public virtual IClosable {
public:
  // Runs until the end, a failure or CancelConversion. A cancelled conversion stays incomplete.
  virtual DocumentConversionResult TryConvert() = 0;
  // The same, but throws on a failure.
  virtual DocumentConversionResult Convert() = 0;
  // Adds at most one page. Failures show only in the status.
  virtual void ConvertNextPage() = 0;
  virtual DocumentConversionResult GetConversionStatus() = 0;
  // May be called from any thread.
  virtual void CancelConversion() = 0;

  // Whether the progress is known.
  virtual bool QueryFlag() = 0;
  // From 0 to 1.
  virtual double GetProgress() = 0;
  virtual String GetProgressLabel() = 0;
  // Empty unless it failed.
  virtual String GetErrorString() = 0;
  // What had to be left out, and why.
  virtual std::uint32_t GetNumWarnings() = 0;
  // Empty when there is no such warning. 0xFFFFFFFF gives, once and after the run, a report of it as JSON.
  virtual String GetWarningString(std::uint32_t index) = 0;
};

// Prepares a web package step by step:
//   while (monitor->Next()) Show(monitor->GetProgress());
//   const auto package = monitor->Filter();
// The pages are written as the package is read.
class ConversionMonitor : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.ConversionMonitor";
    virtual Ref<ConversionMonitor> New() = 0;
  };
  // A monitor of nothing. Convert::ToQdxWithMonitor gives the others.
  static Ref<ConversionMonitor> New() { return Factory<Statics>().New(); }

  // False once the package can be read. After a failure, every further call throws it again.
  virtual bool Next() = 0;
  virtual bool Ready() = 0;
  // In percent. It goes on while the package is read.
  virtual std::int32_t GetProgress() = 0;
  // Once, and not before the monitor is ready.
  virtual Ref<Filters::IFilter> Filter() = 0;
};

// Files of other formats as pages of a document, which are added at its end, and documents as XPS and web
// packages. Pages that are done stay there when a conversion fails; a file is only replaced once the new one
// is complete.
//
// No conversion takes the document's lock. A filter is read from its position to its end, and what it holds
// shows in its first bytes.
class Convert : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Convert";
    using Options = Ref<QDXOutputOptions>;
    using Package = Ref<Filters::IFilter>;

    virtual void FromEmf(const Ref<PDFDoc>& doc, const String& path) = 0;
    virtual Ref<IAsyncAction> FromEmfAsync(const Ref<PDFDoc>& doc, const Ref<Filters::IFilter>& source) = 0;
    virtual void FromXps(const Ref<PDFDoc>& doc, const String& path) = 0;
    virtual void FromXps(const Ref<PDFDoc>& doc, std::span<const std::uint8_t> data) = 0;
    virtual Ref<IAsyncAction> FromXpsAsync(const Ref<PDFDoc>& doc, const Ref<Filters::IFilter>& source) = 0;
    virtual void WordToPdf(const Ref<PDFDoc>& doc, const String& path,
                           const Ref<WordToPDFOptions>& options) = 0;
    virtual void WordToPdf(const Ref<PDFDoc>& doc, const Ref<Filters::IFilter>& source,
                           const Ref<WordToPDFOptions>& options) = 0;
    virtual Ref<DocumentConversion> WordToPdfConversion(const Ref<PDFDoc>& doc, const String& path,
                                                        const Ref<WordToPDFOptions>& options) = 0;
    virtual Ref<DocumentConversion> WordToPdfConversion(const Ref<PDFDoc>& doc,
                                                        const Ref<Filters::IFilter>& source,
                                                        const Ref<WordToPDFOptions>& options) = 0;
    virtual void ToPdf(const Ref<PDFDoc>& doc, const String& path) = 0;
    virtual Ref<IAsyncAction> ToPdfAsync(const Ref<PDFDoc>& doc, const Ref<Filters::IFilter>& source) = 0;

    // A document that becomes a web package changes: images shrink, and pages become pictures. Convert a
    // copy, or don't save it afterwards.
    virtual Package ToQdx(const String& path, const Options& options = nullptr) = 0;
    virtual Package ToQdx(const Ref<PDFDoc>& doc, const Options& options = nullptr) = 0;
    virtual void ToQdx(const String& input_path, const String& output_path,
                       const Options& options = nullptr) = 0;
    virtual Ref<IAsyncOperation<Package>> ToQdxAsync(const Ref<Filters::IFilter>& source,
                                                     const Options& options = nullptr) = 0;
    virtual Ref<IAsyncOperation<Package>> ToQdxAsync(const Ref<PDFDoc>& doc,
                                                     const Options& options = nullptr) = 0;
    virtual Ref<IAsyncAction> ToQdxAsync(const Ref<Filters::IFilter>& source,
                                         const Ref<Filters::IFilter>& destination,
                                         const Options& options = nullptr) = 0;
    virtual Ref<ConversionMonitor> ToQdxWithMonitor(const Ref<PDFDoc>& doc, const Options& options) = 0;
    virtual void ToXps(const String& input_path, const String& output_path,
                       const Ref<XPSOutputOptions>& options = nullptr) = 0;
  };

  // One page, from an EMF or WMF file.
  static void FromEmf(const Ref<PDFDoc>& doc, const String& path) { Factory<Statics>().FromEmf(doc, path); }
  static Ref<IAsyncAction> FromEmfAsync(const Ref<PDFDoc>& doc, const Ref<Filters::IFilter>& source) {
    return Factory<Statics>().FromEmfAsync(doc, source);
  }
  // From a path, or the bytes of a package.
  static void FromXps(const Ref<PDFDoc>& doc, const auto& source) { Factory<Statics>().FromXps(doc, source); }
  static Ref<IAsyncAction> FromXpsAsync(const Ref<PDFDoc>& doc, const Ref<Filters::IFilter>& source) {
    return Factory<Statics>().FromXpsAsync(doc, source);
  }
  // From a path, or a filter, which then belongs to the conversion. The options may be null.
  //
  // This returns also when the document has footnotes, equations or other things that had to be left out. To
  // learn of them, convert it so:
  //   const auto conversion = Convert::WordToPdfConversion(doc, "in.docx", nullptr);
  //   conversion->Convert();
  //   for (std::uint32_t i = 0; i < conversion->GetNumWarnings(); ++i)
  //     Show(conversion->GetWarningString(i));
  static void WordToPdf(const Ref<PDFDoc>& doc, const auto& source, const Ref<WordToPDFOptions>& options) {
    Factory<Statics>().WordToPdf(doc, source, options);
  }
  static Ref<DocumentConversion> WordToPdfConversion(const Ref<PDFDoc>& doc, const auto& source,
                                                     const Ref<WordToPDFOptions>& options) {
    return Factory<Statics>().WordToPdfConversion(doc, source, options);
  }
  // By the file's extension: PDF, DOCX, EMF, XPS, OXPS and QDX, text and pictures. For WMF there is FromEmf.
  // What a Word document loses on the way shows only with WordToPdfConversion, as for WordToPdf.
  static void ToPdf(const Ref<PDFDoc>& doc, const String& path) { Factory<Statics>().ToPdf(doc, path); }
  // The same but for text, which has no mark of its own.
  static Ref<IAsyncAction> ToPdfAsync(const Ref<PDFDoc>& doc, const Ref<Filters::IFilter>& source) {
    return Factory<Statics>().ToPdfAsync(doc, source);
  }

  // A web package: an XPS package that a viewer can show page by page while it arrives.
  //   ToQdx(source, options)        gives one that is made while it is read; the source is a path or a PDFDoc
  //   ToQdx(path, path, options)    writes a file
  // The conversion changes a document that it is given: images become smaller, pages pictures. Convert a
  // copy, or don't save afterwards.
  static auto ToQdx(const auto&... args) { return Factory<Statics>().ToQdx(args...); }
  //   ToQdxAsync(source, options)               with a PDFDoc or a filter
  //   ToQdxAsync(source, destination, options)  from filter to filter
  static auto ToQdxAsync(const auto&... args) { return Factory<Statics>().ToQdxAsync(args...); }
  // Changes the document too.
  static Ref<ConversionMonitor> ToQdxWithMonitor(const Ref<PDFDoc>& doc,
                                                 const Ref<QDXOutputOptions>& options = nullptr) {
    return Factory<Statics>().ToQdxWithMonitor(doc, options);
  }

  // An XPS file is copied as it is; DOCX and text are refused.
  static void ToXps(const String& input_path, const String& output_path,
                    const Ref<XPSOutputOptions>& options = nullptr) {
    Factory<Statics>().ToXps(input_path, output_path, options);
  }
};

}  // namespace folivex::PDF
