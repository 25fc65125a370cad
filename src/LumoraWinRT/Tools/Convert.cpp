/*
 * Offers apps the core's conversions into PDF, XPS and QDX, from paths, filters, memory and open
 * documents. Calls with paths go straight to the core, while asynchronous calls with a filter
 * first copy its bytes into a temporary file. Whatever reads from a source after the call has
 * returned must hold on to it, so documents and temporary files are handed along with the results.
 * Asynchronous calls that take options copy them before the work starts, so an app may change its
 * own object meanwhile.
 */
#include "Convert/Convert.h"

#include <filesystem>

#include <folivex/Filters/Filters.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Tools/Convert.h>

#include "Common/Exception.h"
#include "Convert/ConversionMonitor.h"
#include "Convert/DocumentConversion.h"
#include "Convert/Extensions.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/StdFile.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Base/NamedFile.h"
#include "LumoraWinRT/Tools/ConversionOptions.h"
#include "SDF/DocImpl.h"
#include "SDF/TempFile.h"

namespace folivex::Internal {

namespace {

using CoreConversion = core::iDocumentConversion;
using CoreMonitor = core::ConversionMonitor;

// Each method goes to the core's conversion through Call. The document is given to the constructor
// as well, since the conversion goes on writing into it after the function that made it has
// returned.
class DocumentConversionImpl final : public Holder<PDF::DocumentConversion, CoreConversion*> {
public:
  using Holder::Holder;

  PDF::DocumentConversionResult TryConvert() override { return Call(&CoreConversion::TryConvert); }
  PDF::DocumentConversionResult Convert() override { return Call(&CoreConversion::Convert); }
  void ConvertNextPage() override { Call(&CoreConversion::Step); }
  PDF::DocumentConversionResult GetConversionStatus() override { return Call(&CoreConversion::GetState); }
  void CancelConversion() override { Call(&CoreConversion::Cancel); }
  bool QueryFlag() override { return Call(&CoreConversion::IsProgressTracked); }
  double GetProgress() override { return Call(&CoreConversion::GetProgress); }
  String GetProgressLabel() override { return Call(&CoreConversion::GetProgressText); }
  String GetErrorString() override { return Call(&CoreConversion::GetErrorText); }
  std::uint32_t GetNumWarnings() override { return Call(&CoreConversion::GetMessageCount); }
  String GetWarningString(std::uint32_t index) override { return Call(&CoreConversion::GetMessage, index); }
};
// Just the class name, without statics: an app gets these objects from WordToPdfConversion and
// can't make one itself.
Registration document_conversion_registration("folivex.PDF.DocumentConversion");

class ConversionMonitorImpl final : public Holder<PDF::ConversionMonitor, CoreMonitor*> {
public:
  using Holder::Holder;

  bool Next() override { return Call(&CoreMonitor::Step); }
  bool Ready() override { return Call(&CoreMonitor::Ready); }
  std::int32_t GetProgress() override {
    // The monitor of nothing.
    if (!GetLifetime()) return 0;
    return Call(&CoreMonitor::GetProgress);
  }
  Ref<Filters::IFilter> Filter() override { return Call(&CoreMonitor::Filter); }
};
struct ConversionMonitorStatics final : PDF::ConversionMonitor::Statics {
  // The null and the empty lifetime are what GetProgress recognizes.
  Ref<PDF::ConversionMonitor> New() override { return Make<ConversionMonitorImpl>(nullptr, LifetimePtr()); }
};
Registration<ConversionMonitorStatics> conversion_monitor_registration;

// What an app's filter still has, as a file: the converters want one.
struct InputFile {
  // Copies the bytes to disk in the constructor, so an InputFile that exists is complete. If a
  // step throws, no object comes about, and the directory member is destroyed with what was built
  // so far.
  explicit InputFile(flx::Filters::Filter& source) {
    // Reading one would never end.
    FLX_CHECK(source.IsInputFilter(), "Cannot read from an output filter.");
    FLX_CHECK(directory.Create(), "There is no temporary folder for the input");
    // A fixed name is enough, since each InputFile has a directory of its own.
    const std::string raw_path = directory.GetPath() + "/input";
    flx::Filters::StdFile output(flx::UString(raw_path, flx::UString::e_utf8),
                                 flx::Filters::StdFile::e_write_mode);
    flx::Filters::FilterReader reader(source);
    flx::Filters::FilterWriter writer(output);
    writer.WriteFilter(reader);
    // The bytes have to be out of the writer before AddExtension is called for the file.
    writer.Flush();
    // The converters get the path that AddExtension returns, not raw_path.
    path = core::Convert::AddExtension(flx::UString(raw_path, flx::UString::e_utf8));
  }

  // Has to live as long as anything reads the file at path, so the whole InputFile is kept and not
  // just the path.
  flx::SDF::TempDirectory directory{"Folivex"};
  flx::UString path;
};
// Keeps the file for what was made of it.
class InputFileHolder final : public Holder<IClosable, InputFile*> {
public:
  using Holder::Holder;
};

// The first document that is converted into a new one gives it its name. A temporary file has none to give.
class NameKeeper {
public:
  // Takes the name before the conversion starts, because the conversion may change it.
  explicit NameKeeper(const core::PDFDoc& doc)
      : m_impl(doc.GetSDFDoc().GetImpl()), m_name(m_impl.GetFileName()) {}
  NameKeeper(const NameKeeper&) = delete;
  NameKeeper& operator=(const NameKeeper&) = delete;
  // Runs after a failed conversion too, so the document keeps its name either way. A document
  // called report.pdf doesn't end up with the name of the temporary file.
  ~NameKeeper() { m_impl.SetFileName(m_name); }

private:
  // Declared before m_name, which is initialized through it. As a mere reference it needs a
  // document that outlives the keeper.
  flx::SDF::DocImpl& m_impl;
  const flx::UString m_name;
};

using ConvertFile = void (*)(core::PDFDoc& doc, const flx::UString& path);
// The common way of the asynchronous conversions into a document. They differ in the function they
// pass, and a lambda without captures fits the plain function pointer.
Ref<IAsyncAction> ConvertFilter(const Ref<PDF::PDFDoc>& doc, const Ref<Filters::IFilter>& source,
                                ConvertFile convert) {
  // Captures by copy, so the lambda holds its own references to the document and the source.
  // References to the parameters would dangle once this function has returned.
  return GuardAsync(
      [=] {
        core::PDFDoc& target = Use(doc);
        // Locals go in reverse order: after convert has returned or thrown, the name is put back
        // first and then the temporary file is given up.
        const InputFile input(Use(source));
        const NameKeeper name(target);
        convert(target, input.path);
      },
      doc, source);
}

// The output is to blame only when there is no place for it.
template <class F>
void NamingFiles(const String& input_path, const String& output_path, F function) {
  // For out/a.xps without a folder out, the output path is named in the error; with the folder,
  // the input path is. A bare a.xps has an empty parent, which counts as the current folder and so
  // as a place.
  const std::filesystem::path folder = std::filesystem::path(output_path.ToUtf8()).parent_path();
  std::error_code error;
  // With the error code a missing folder gives false instead of an exception.
  const bool has_place = folder.empty() || std::filesystem::is_directory(folder, error);
  // The comparison is of files and not of strings, so a.pdf and ./a.pdf count as the same. An
  // output that doesn't exist yet gives false through the error code and passes.
  NamingFile(has_place ? input_path : output_path, [&] {
    // Nobody means to lose the original.
    FLX_CHECK(!std::filesystem::equivalent(input_path.ToUtf8(), output_path.ToUtf8(), error),
              "The output would replace the input");
    function();
  });
}

struct ConvertStatics final : PDF::Convert::Statics {
  void FromEmf(const Ref<PDF::PDFDoc>& doc, const String& path) override {
    // Guard is outermost, so it also covers what NamingFile throws.
    Guard([&] { NamingFile(path, [&] { core::Convert::MetafileToPdf(Use(doc), Use(path)); }); });
  }
  Ref<IAsyncAction> FromEmfAsync(const Ref<PDF::PDFDoc>& doc, const Ref<Filters::IFilter>& source) override {
    return ConvertFilter(doc, source, [](core::PDFDoc& target, const flx::UString& path) {
      core::Convert::MetafileToPdf(target, path);
    });
  }
  void FromXps(const Ref<PDF::PDFDoc>& doc, const String& path) override {
    Guard([&] { NamingFile(path, [&] { core::Convert::XpsToPdf(Use(doc), Use(path)); }); });
  }
  void FromXps(const Ref<PDF::PDFDoc>& doc, std::span<const std::uint8_t> data) override {
    // The data has no path, so there is no file to name in an error.
    Guard([&] { core::Convert::XpsToPdf(Use(doc), data); });
  }
  Ref<IAsyncAction> FromXpsAsync(const Ref<PDF::PDFDoc>& doc, const Ref<Filters::IFilter>& source) override {
    return ConvertFilter(doc, source, [](core::PDFDoc& target, const flx::UString& path) {
      core::Convert::XpsToPdf(target, path);
    });
  }

  void WordToPdf(const Ref<PDF::PDFDoc>& doc, const String& path,
                 const Ref<PDF::WordToPDFOptions>& options) override {
    Guard([&] {
      NamingFile(path, [&] {
        // The copied options are a temporary that lives until the end of this statement, so they
        // outlast Convert. Splitting the statement would end them earlier.
        core::Convert::CreateDocxConversion(Use(doc), Use(path), CopyOptions(options).get())->Convert();
      });
    });
  }
  void WordToPdf(const Ref<PDF::PDFDoc>& doc, const Ref<Filters::IFilter>& source,
                 const Ref<PDF::WordToPDFOptions>& options) override {
    // Needs no Guard of its own: WordToPdfConversion has one, and Convert goes through Call.
    WordToPdfConversion(doc, source, options)->Convert();
  }
  Ref<PDF::DocumentConversion> WordToPdfConversion(const Ref<PDF::PDFDoc>& doc, const String& path,
                                                   const Ref<PDF::WordToPDFOptions>& options) override {
    return Guard([&] {
      const auto create = [&] {
        return core::Convert::CreateDocxConversion(Use(doc), Use(path), CopyOptions(options).get());
      };
      // NamingFile covers just the creation. Failures in later steps come from the conversion
      // object itself.
      return Make<DocumentConversionImpl>(NamingFile(path, create), doc);
    });
  }
  Ref<PDF::DocumentConversion> WordToPdfConversion(const Ref<PDF::PDFDoc>& doc,
                                                   const Ref<Filters::IFilter>& source,
                                                   const Ref<PDF::WordToPDFOptions>& options) override {
    return Guard([&] {
      // Options and document are looked up first, so that unusable ones fail before the source is
      // taken.
      const flx::SDF::OwnedValue settings = CopyOptions(options);
      core::PDFDoc& target = Use(doc);
      return Make<DocumentConversionImpl>(
          core::Convert::CreateDocxConversion(target, TakeInput(source), settings.get()), doc);
    });
  }

  void ToPdf(const Ref<PDF::PDFDoc>& doc, const String& path) override {
    Guard([&] { NamingFile(path, [&] { core::Convert::ToPdf(Use(doc), Use(path)); }); });
  }
  Ref<IAsyncAction> ToPdfAsync(const Ref<PDF::PDFDoc>& doc, const Ref<Filters::IFilter>& source) override {
    return ConvertFilter(doc, source, [](core::PDFDoc& target, const flx::UString& path) {
      core::Convert::ToPdf(target, path);
    });
  }

  Package ToQdx(const String& path, const Options& options) override {
    return Guard([&] {
      return NamingFile(path, [&] { return core::Convert::ToQdx(Use(path), CopyOptions(options).get()); });
    });
  }
  Package ToQdx(const Ref<PDF::PDFDoc>& doc, const Options& options) override {
    // Guard gets the document here, as the returned package is made from it; the version with a
    // path has no such object to pass.
    return Guard(doc, [&] { return core::Convert::ToQdx(Use(doc), CopyOptions(options).get()); });
  }
  void ToQdx(const String& input_path, const String& output_path, const Options& options) override {
    Guard([&] {
      NamingFiles(input_path, output_path, [&] {
        core::Convert::ToQdx(Use(input_path), Use(output_path), CopyOptions(options).get());
      });
    });
  }
  Ref<IAsyncOperation<Package>> ToQdxAsync(const Ref<Filters::IFilter>& source,
                                           const Options& options) override {
    return GuardAsync(
        [source, settings = SharedOptions(CopyOptions(options))] {
          // On the heap and not a local, because the package is used after this lambda has ended.
          // Guard gets the holder, so the temporary file stays for the package.
          const auto input = Make<InputFileHolder>(std::make_unique<InputFile>(Use(source)));
          return Guard(
              input, [&] { return core::Convert::ToQdx(InputFileHolder::Of(*input)->path, settings.get()); });
        },
        source);
  }
  Ref<IAsyncOperation<Package>> ToQdxAsync(const Ref<PDF::PDFDoc>& doc, const Options& options) override {
    return GuardAsync(
        [doc, settings = SharedOptions(CopyOptions(options))] {
          return core::Convert::ToQdx(Use(doc), settings.get());
        },
        doc);
  }
  Ref<IAsyncAction> ToQdxAsync(const Ref<Filters::IFilter>& source, const Ref<Filters::IFilter>& destination,
                               const Options& options) override {
    return GuardAsync(
        [source, destination, settings = SharedOptions(CopyOptions(options))] {
          flx::Filters::Filter& output = Use(destination);
          // Checked before the input is copied and converted, so a wrong destination costs no
          // work.
          FLX_CHECK(!output.IsInputFilter(), "Cannot write to an input filter.");
          // A local is enough here, since the package is read to its end below. It is declared
          // before the package and so goes after it, and the file is there for as long as the
          // package may read.
          const InputFile input(Use(source));
          const auto package = core::Convert::ToQdx(input.path, settings.get());
          flx::Filters::FilterReader reader(*package);
          flx::Filters::FilterWriter writer(output);
          writer.WriteFilter(reader);
          // The writer goes first and the chain after it; the other way round, bytes still in the
          // writer would miss the chain's flush.
          writer.Flush();
          flx::Filters::FlushFilterChain(output);
        },
        source, destination);
  }
  Ref<PDF::ConversionMonitor> ToQdxWithMonitor(const Ref<PDF::PDFDoc>& doc, const Options& options) override {
    return Guard([&] {
      // Returns a monitor instead of a finished package: the app moves the work on with Next and
      // gets the output from Filter. The document goes along, as the conversion still reads it.
      return Make<ConversionMonitorImpl>(
          core::Convert::StartQdxConversion(Use(doc), CopyOptions(options).get()), doc);
    });
  }

  void ToXps(const String& input_path, const String& output_path,
             const Ref<PDF::XPSOutputOptions>& options) override {
    Guard([&] {
      // Makes the same checks as ToQdx with two paths, so an output that is the input itself is
      // refused before the core opens either.
      NamingFiles(input_path, output_path, [&] {
        core::Convert::ToXps(Use(input_path), Use(output_path), CopyOptions(options).get());
      });
    });
  }

private:
  using SharedOptions = std::shared_ptr<const flx::SDF::Obj>;
};
Registration<ConvertStatics> convert_registration;

}  // namespace

}  // namespace folivex::Internal
