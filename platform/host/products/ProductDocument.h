// The XML documents of satellite products.
#pragma once

#include <memory>
#include <mutex>
#include <pugixml.hpp>

#include "platform/runtime/Variant.h"

namespace tovi {

// Reads the document when it is first needed, also from inside an archive.
class ProductDocument {
 public:
  explicit ProductDocument(std::string path) : m_path(std::move(path)) {}
  // Returns the outermost element; empty if the document is missing or damaged.
  pugi::xml_node Root() const;

 private:
  std::string m_path;
  mutable std::once_flag m_once;
  mutable pugi::xml_document m_document;
};
using SharedDocument = std::shared_ptr<const ProductDocument>;

// Converts an element to JSON. If it has children, it becomes an object, or a list if its name ends in "List". Numbers
// stay numbers. Everything else, including rows of numbers, becomes text.
Variant AsJSONValue(const pugi::xml_node& element);
// Returns the children as a list; empty if the element is missing.
Variant AsJSONList(const pugi::xml_node& parent);

}  // namespace tovi
