#include "platform/host/products/SARVectorTable.h"

#include <charconv>

#include "platform/host/documents/LazyList.h"
#include "platform/host/products/SARTexts.h"
#include "platform/parallel/Lazy.h"

namespace tovi {
namespace {

// Rounds a number as its text does, so that a table stays the same after it was stored in a file.
double WithSevenDigits(double number) {
  char text[40];
  const auto [end, error] = std::to_chars(text, text + sizeof text, static_cast<float>(number));
  std::from_chars(text, end, number);
  return number;
}

template <class T>
Variant NumbersAsText(const std::vector<T>& numbers) {
  std::string text;
  text.reserve(numbers.size() * 9);  // about seven digits, a point and a blank
  char one[40];
  for (const T number : numbers) {
    if (!text.empty()) text += ' ';
    text.append(one, std::to_chars(one, one + sizeof one, number).ptr);
  }
  return Variant(FromUtf8(text));
}

struct IVectorTable : Interface<IListSource> {
  static constexpr GUID iid = "C4A7B1E9-6D38-4F52-9E0B-83F5D2716ACB"_guid;
  virtual HRESULT GetTable(std::shared_ptr<const SARVectorTable>& out) = 0;
};

class VectorTable final : public Object<IVectorTable> {
 public:
  explicit VectorTable(std::function<HRESULT(SARVectorTable&)> build) : m_build(std::move(build)) {}

  HRESULT GetTable(std::shared_ptr<const SARVectorTable>& out) override {
    const std::shared_ptr<const SARVectorTable>* built = nullptr;
    RETURN_IF_FAILED(m_table.Get(built, [&](std::shared_ptr<const SARVectorTable>& newTable) -> HRESULT {
      const auto table = std::make_shared<SARVectorTable>();
      RETURN_IF_FAILED(m_build(*table));
      for (SARVector& vector : table->vectors)
        for (std::vector<double>& values : vector.values)
          for (double& value : values) value = WithSevenDigits(value);
      newTable = table;
      m_build = nullptr;  // frees the documents that it may hold
      return S_OK;
    }));
    out = *built;
    return S_OK;
  }

  HRESULT AddElements(IJSONArrayEx& list) override {
    std::shared_ptr<const SARVectorTable> table;
    RETURN_IF_FAILED(GetTable(table));
    Variant columns;
    const std::vector<std::int32_t>* columnsInText = nullptr;  // most vectors have the same columns
    for (const SARVector& vector : table->vectors) {
      if (!columnsInText || *columnsInText != vector.columns) columns = NumbersAsText(vector.columns);
      columnsInText = &vector.columns;
      const ComPtr<IJSONObjectEx> element = MakeJSONObject();
      element->AddValue(u"azimuthTime", Variant(TimeToText(vector.time)));
      element->AddValue(u"line", Variant(vector.line));
      element->AddValue(u"pixel", columns);
      for (std::size_t name = 0; name < vector.values.size(); ++name)
        if (!vector.values[name].empty())
          element->AddValue(table->names[name].c_str(), NumbersAsText(vector.values[name]));
      RETURN_IF_FAILED(list.AddValue(Variant(element)));
    }
    return S_OK;
  }

 private:
  std::function<HRESULT(SARVectorTable&)> m_build;
  Lazy<std::shared_ptr<const SARVectorTable>> m_table;
};

}  // namespace

ComPtr<IJSONArray> MakeVectorList(std::function<HRESULT(SARVectorTable&)> build) {
  return MakeLazyList(Make<VectorTable>(std::move(build)));
}

HRESULT GetVectorTable(IJSONArray* list, std::shared_ptr<const SARVectorTable>& out) {
  const auto table = SourceOf(list).Query<IVectorTable>();
  return table ? table->GetTable(out) : S_OK;
}

}  // namespace tovi
