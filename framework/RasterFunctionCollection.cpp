#include "framework/ForwardingFunction.h"
#include "module/ObjectMap.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/FunctionCollection.h"
#include "platform/toolkit/arguments/FunctionDataset.h"

namespace tovi {
namespace {

constexpr std::int16_t version = 1;
constexpr std::int16_t versions[] = {-1, -1, -1, -1, version};  // one for each document version; -1: not supported

constexpr FunctionClass about{
    .clsid = CLSID_RasterFunctionCollection,
    .name = u"RasterFunctionCollection",
    .title = u"Raster Function Collection",
    .description = u"A collection of raster functions as a single function.",
};

class RasterFunctionCollection final : public Extended<ForwardingFunction, IRasterFunctionCollection> {
 public:
  RasterFunctionCollection() : Extended(about) {}

  HRESULT Insert(std::int32_t index, IRasterFunction* function) override {
    if (!function || index > Count()) return E_INVALIDARG;
    return Guard([&] {
      m_functions.insert(index < 0 ? m_functions.end() : m_functions.begin() + index, function);
      return UseLastFunction();
    });
  }
  HRESULT Add(IRasterFunction* function) override { return Insert(/*index=*/-1, function); }
  HRESULT Remove(std::int32_t index) override {
    if (!IsValidIndex(index)) return E_INVALIDARG;
    m_functions.erase(m_functions.begin() + index);
    return UseLastFunction();
  }
  HRESULT Find(IRasterFunction* function, std::int32_t* index) override {
    if (!index) return E_POINTER;
    const auto found = std::find(m_functions.begin(), m_functions.end(), function);
    *index = found == m_functions.end() ? -1 : static_cast<std::int32_t>(found - m_functions.begin());
    return *index < 0 ? S_FALSE : S_OK;
  }
  HRESULT get_Element(std::int32_t index, IRasterFunction** out) override {
    RETURN_IF_FAILED(SetOut(nullptr, out));
    return IsValidIndex(index) ? CopyToOut(m_functions[static_cast<std::size_t>(index)], out) : S_FALSE;
  }
  HRESULT put_Element(std::int32_t index, IRasterFunction* function) override {
    if (!function || !IsValidIndex(index)) return E_INVALIDARG;
    m_functions[static_cast<std::size_t>(index)] = function;
    return UseLastFunction();
  }
  HRESULT get_Count(std::int32_t* out) override { return SetOut(Count(), out); }
  HRESULT RemoveAll() override {
    m_functions.clear();
    return UseLastFunction();
  }

  HRESULT Bind(IUnknown* arguments) override {
    if (m_isBinding) return E_FAIL;
    m_isBinding = true;
    const HRESULT result = BindChain(arguments);
    m_isBinding = false;
    return result;
  }
  HRESULT Update() override { return m_arguments ? Bind(ComPtr<IUnknown>(m_arguments)) : E_FAIL; }

  void Persist(Archive& archive) override;
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;

 private:
  std::int32_t Count() const { return static_cast<std::int32_t>(m_functions.size()); }
  bool IsValidIndex(std::int32_t index) const { return index >= 0 && index < Count(); }
  // The output is that of the last function in the list, even if it was bound elsewhere.
  HRESULT UseLastFunction() {
    m_function = m_functions.empty() ? nullptr : m_functions.back();
    return S_OK;
  }

  HRESULT BindChain(IUnknown* arguments);

  bool m_isBinding = false;                          // stops collections that contain each other
  std::vector<ComPtr<IRasterFunction>> m_functions;  // each reads the output of the one before; m_function is the last
  ComPtr<IUnknown> m_arguments;
  ComPtr<IUnknown> m_output;  // the last dataset; while it exists, no other dataset binds m_function
};

HRESULT RasterFunctionCollection::BindChain(IUnknown* arguments) {
  m_function = nullptr;
  m_output = nullptr;
  return Guard([&]() -> HRESULT {
    ComPtr<IUnknown> input = arguments;
    ComPtr<IRasterFunction> last;
    for (const auto& function : m_functions) {
      ComPtr<BasicRasterDataset> dataset;
      if (const HRESULT result = MakeFunctionDataset(function, input, dataset); Failed(result))
        return ChainError(result, about.title, {});
      // This is a copy if the function is in the list twice, or is also used elsewhere.
      dataset.Query<IFunctionRasterDataset>()->get_Function(&last);
      input = dataset.Query<IUnknown>();
    }
    m_function = last;
    m_output = input;
    m_arguments = arguments;
    return S_OK;
  });
}

// A stream contains only the functions, which are appended when it is read.
void RasterFunctionCollection::Persist(Archive& archive) {
  if (archive.form != Archive::Stream) BasicFunction::Persist(archive);
  archive.List(u"Functions", u"RasterFunction", m_functions);
  if (!archive.reads) return;
  if (std::erase(m_functions, nullptr) > 0) archive.Note(E_FAIL);
  UseLastFunction();
}

HRESULT RasterFunctionCollection::Save(IStream* stream, bool) {
  if (!stream) return E_POINTER;
  const std::int16_t written = GetClassVersion(GetDocumentVersion(stream), versions);
  if (written < 1) return E_FAIL;
  RETURN_IF_FAILED(Write(stream, written));
  return WriteFields(stream, written);
}

HRESULT RasterFunctionCollection::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  std::int16_t read = 0;
  RETURN_IF_FAILED(tovi::Read(stream, read));
  return read > version ? E_FAIL : ReadFields(stream, read);
}

const ObjectMapEntry entry({CLSID_RasterFunctionCollection, u"RasterFunctionCollection",
                            CreateObject<RasterFunctionCollection>});

}  // namespace
}  // namespace tovi
