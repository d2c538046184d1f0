// The XML documents of satellites' products.
#pragma once

#include <memory>
#include <mutex>
#include <pugixml.hpp>

#include "platform/runtime/Variant.h"

namespace tovi {

// Is read when first asked for, also from inside an archive.
class ProductDocument {
 public:
  explicit ProductDocument(std::string path) : m_path(std::move(path)) {}
  // The outermost element; empty when there is no such document, or it is damaged.
  pugi::xml_node Root() const;

 private:
  std::string m_path;
  mutable std::once_flag m_once;
  mutable pugi::xml_document m_document;
};
using SharedDocument = std::shared_ptr<const ProductDocument>;

// An element as JSON: one with children as an object, or as a list when its name ends in "List"; numbers as such, and
// all else, rows of numbers too, as text.
Variant AsJSONValue(const pugi::xml_node& element);
// The children as a list. Null for a missing element.
Variant AsJSONList(const pugi::xml_node& parent);

}  // namespace tovi
