#pragma once
#include "Common/Exception.h"

namespace flx::OOXML {

// What ends the conversion of a document, or of the part of it that the class names. Throw with FLX_CHECK_AS.
class OOXMLException : public Common::Exception {
public:
  using Exception::Exception;
  const char* GetTypeName() const noexcept override { return "OOXMLException"; }
};

// The file is no document, or too damaged to be one.
class OOXMLBadDocxException final : public OOXMLException {
public:
  using OOXMLException::OOXMLException;
  const char* GetTypeName() const noexcept override { return "OOXMLBadDocxException"; }
};

class OOXMLParagraphException final : public OOXMLException {
public:
  using OOXMLException::OOXMLException;
  const char* GetTypeName() const noexcept override { return "OOXMLParagraphException"; }
};

class OOXMLRunException final : public OOXMLException {
public:
  using OOXMLException::OOXMLException;
  const char* GetTypeName() const noexcept override { return "OOXMLRunException"; }
};

// Costs only the table that it comes from.
class OOXMLTableException final : public OOXMLException {
public:
  using OOXMLException::OOXMLException;
  const char* GetTypeName() const noexcept override { return "OOXMLTableException"; }
};

// Costs only the shape that it comes from.
class OOXMLShapeException final : public OOXMLException {
public:
  using OOXMLException::OOXMLException;
  const char* GetTypeName() const noexcept override { return "OOXMLShapeException"; }
};

// Raised by the formulas and outlines of shapes.
class OOXMLInternalException final : public OOXMLException {
public:
  using OOXMLException::OOXMLException;
  const char* GetTypeName() const noexcept override { return "OOXMLInternalException"; }
};

}  // namespace flx::OOXML
