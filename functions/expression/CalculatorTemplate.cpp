#include "functions/expression/CalculatorTemplate.h"

#include "platform/runtime/SyntaxErrors.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi::RasterCalculator {
namespace {

// Limits the depth of function chains, because each level uses the stack of every thread that reads it.
constexpr std::int32_t mostLevels = 400;

// In the template's description, the names of the inputs that are read several times follow this mark.
constexpr const char16_t* repeatedMark = u"RCRVN:= ";

// Covers the whole world in cells of one degree.
ComPtr<IRasterInfo> MakeGeographicRasterInfo() {
  return MakeDefaultRasterInfo({{-180, -90, 180, 90}, 360, 180, MakeSpatialReference("EPSG:4326")});
}

ComPtr<IRasterFunctionTemplate> MakeFunctionTemplate(const Call& call) {
  const auto node = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  if (!node) throw ResultError(REGDB_E_CLASSNOTREG);
  node->put_Function(call.function);
  node->put_Arguments(call.arguments);
  return node;
}

// Copies the node's content into a new node, and turns the old one into a cache that reads the new one. So all
// references to the old node now use the cache.
void WrapInCacheNode(IRasterFunctionTemplate& node) {
  Call inner;
  node.get_Function(&inner.function);
  node.get_Arguments(&inner.arguments);
  const Call cache = MakeCacheNode(Variant(MakeFunctionTemplate(inner)));
  node.put_Function(cache.function);
  node.put_Arguments(cache.arguments);
  node.put_Properties(MakePropertySet());
}

String MakeNodeKey(TextView operation, std::span<const String> operands) {
  return u"{" + String(operation) + u"(" + Join(operands, u",") + u")}";
}

// A number with a decimal point is a floating-point number, whatever its digits. It gets single precision if that is
// exact, and constant rasters keep the type.
Variant ValueOfLiteral(TextView text, double number) {
  const float single = static_cast<float>(number);
  return text.find(u'.') != TextView::npos && static_cast<double>(single) == number ? Variant(single) : Variant(number);
}

// Evaluates the postfix expression with nodes instead of numbers.
class Evaluation {
 public:
  Evaluation(TextView expression, const std::vector<NamedInput>& inputs, String& errorText)
      : m_expression(expression), m_errorText(errorText) {
    for (const auto& [name, value] : inputs) m_nodes.emplace(name, Node{value, /*levels=*/0});
  }

  HRESULT Run(std::span<const Token> postfix, ComPtr<IUnknown>& out) {
    for (const Token& token : postfix) RETURN_IF_FAILED(token.operation ? Apply(token) : PushOperand(token));
    if (m_stack.size() != 1) {
      const auto surplus = std::ranges::find_if(postfix, &Token::lacksOperatorBefore);
      return Fail(E_FAIL, surplus == postfix.end() ? 0 : surplus->place,
                  u"Two values follow each other without an operator between them");
    }
    out = m_nodes.at(m_stack.back()).object;
    return S_OK;
  }

  // Adds caches before nodes that are read several times, and before the result if the expression is long.
  void AddCaches(const ComPtr<IUnknown>& whole) const {
    constexpr std::int32_t mostWithoutCache = 2;
    for (const auto& [name, node] : m_nodes)
      if (const auto operation = node.object.Query<IRasterFunctionTemplate>();
          operation && (node.readers > 1 || (node.object == whole && m_operations > mostWithoutCache)))
        WrapInCacheNode(*operation);
  }
  std::vector<String> RepeatedInputs() const {
    std::vector<String> names;
    for (const auto& [name, node] : m_nodes)
      if (node.readers > 1 && node.object.Query<IRasterFunctionVariable>() &&
          !node.object.Query<IRasterFunctionTemplate>())
        names.push_back(name);
    return names;
  }
  ComPtr<IUnknown> GetDefaultRasterInfo() const {
    const auto given = m_nodes.find(defaultRasterInfoName);
    if (given != m_nodes.end() && given->second.object) return given->second.object;
    return MakeGeographicRasterInfo().Query<IUnknown>();
  }

 private:
  struct Node {
    ComPtr<IUnknown> object;
    std::int32_t levels;       // the depth of nested operations
    std::int32_t readers = 0;  // counts a node twice if it reads this one twice
  };

  HRESULT Fail(HRESULT code, std::size_t place, TextView what) {
    m_errorText = PointAt(m_expression, place, what);
    return code;
  }

  // The name of an input may look like a number, and then takes precedence.
  HRESULT PushOperand(const Token& token) {
    double number = 0;
    if (!m_nodes.contains(token.text)) {
      if (!IsNumber(token.text, &number)) return E_FAIL;
      m_nodes.emplace(token.text, Node{AsObject(ValueOfLiteral(token.text, number)), /*levels=*/0});
    }
    m_stack.push_back(token.text);
    return S_OK;
  }

  HRESULT Apply(const Token& token) {
    const OperatorToken& operation = *token.operation;
    if (std::ssize(m_stack) < operation.arity)
      return Fail(E_FAIL, token.place,
                  FormatString(u"%s lacks a value", operation.text == unaryMinus ? u"-" : operation.text));
    if (operation.code == powerCode) RETURN_IF_FAILED(ConvertExponent(token));
    const std::vector<String> names(m_stack.end() - operation.arity, m_stack.end());
    m_stack.resize(m_stack.size() - names.size());
    const String key = MakeNodeKey(operation.text, names);
    if (!m_nodes.contains(key)) RETURN_IF_FAILED(MakeNode(token, names, key));
    m_stack.push_back(key);
    return S_OK;
  }

  // The arithmetic function returns powers of small integers in 32 bits, which soon overflow. So the exponent is
  // converted to a floating-point number.
  HRESULT ConvertExponent(const Token& token) {
    String& last = m_stack.back();
    const auto number = m_nodes.at(last).object.Query<IScalar>();
    if (!number) {
      RETURN_IF_FAILED(PushOperand({.text = u"1.0", .place = token.place}));
      return Apply({.operation = FindOperator(u"*"), .place = token.place});
    }
    const Variant value = CallGetter(number, &IScalar::get_Value);
    last = u"float(" + last + u")";
    m_nodes.emplace(last, Node{AsObject(ValueOfLiteral(u".", To<double>(value))), 0});  // "." for floating-point
    return S_OK;
  }

  HRESULT MakeNode(const Token& token, std::span<const String> names, const String& key) {
    const OperatorToken& operation = *token.operation;
    std::vector<ComPtr<IUnknown>> operands;
    std::int32_t levels = 0;
    for (const String& name : names) {
      Node& operand = m_nodes.at(name);
      ++operand.readers;
      if (const auto variable = operand.object.Query<IRasterFunctionVariable>();
          variable && std::ranges::count(names, name) > 1)
        variable->put_Description(u"[CacheMe]");  // tells hosts that this input is read repeatedly
      operands.push_back(operand.object);
      levels = std::max(levels, operand.levels + 1);
    }
    if (levels > mostLevels)
      return Fail(E_FAIL, token.place, FormatString(u"More than %d operations stand inside each other", mostLevels));
    Call call;
    if (const HRESULT result = MakeCall(operation, operands, call); Failed(result))
      return Fail(result, token.place,
                  FormatString(u"All values of %s except the first must be numbers", operation.text));
    if (!operation.builder) PutCommonArguments(call);  // not for functions like slope
    call.function->put_Name(String(operation.text).c_str());
    call.function->put_Description(key.c_str());
    m_nodes.emplace(key, Node{MakeFunctionTemplate(call).Query<IUnknown>(), levels});
    ++m_operations;
    return S_OK;
  }

  // The grid for operations between numbers, and variables for the arguments that control how slices are matched.
  void PutCommonArguments(const Call& call) {
    if (const auto given = m_nodes.find(defaultRasterInfoName); given != m_nodes.end()) ++given->second.readers;
    const auto arguments = call.arguments.Query<IRasterFunctionArguments>();
    arguments->PutValue(u"RasterInfo", Variant(GetDefaultRasterInfo()));
    for (const ArgumentRow& rule : sliceRules) {
      const auto variable = MakeVariable(rule.name);
      variable->put_Value(Variant(rule.fallback != 0));
      arguments->PutValue(rule.name, Variant(variable));
    }
  }

  const TextView m_expression;
  String& m_errorText;
  std::map<String, Node> m_nodes;  // inputs, numbers and operations, by their text
  std::vector<String> m_stack;
  std::int32_t m_operations = 0;
};

// An expression that is only a number gives a constant raster.
HRESULT MakeConstant(const Evaluation& evaluation, IScalar& number, ComPtr<IUnknown>& out) {
  Variant value = CallGetter(&number, &IScalar::get_Value);
  value.ChangeType(VT_R8);
  Call constant;
  RETURN_IF_FAILED(MakeCall(u"ConstantFunction",
                            {{u"Constant", value}, {u"RasterInfo", Variant(evaluation.GetDefaultRasterInfo())}},
                            constant));
  out = MakeFunctionTemplate(constant).Query<IUnknown>();
  return S_OK;
}

}  // namespace

Call MakeCacheNode(const Variant& source) {
  Call cache;
  const HRESULT result =
      MakeCall(u"BufferedRasterFunction", {{u"Raster", source}, {u"KeepsBlocks", Variant(false)}}, cache);
  if (Failed(result)) throw ResultError(result);
  cache.function->put_Name(u"_Cache");
  return cache;
}

ComPtr<IRasterFunctionVariable> MakeVariable(const char16_t* name) {
  const auto variable = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
  if (!variable) throw ResultError(REGDB_E_CLASSNOTREG);
  variable->put_Name(name);
  variable->put_IsDataset(VARIANT_FALSE);
  return variable;
}

ComPtr<IRasterInfo> MakeDefaultRasterInfo(const Grid& grid) {
  const auto info = Create<IRasterInfo>(CLSID_RasterInfo);
  if (!info) throw ResultError(REGDB_E_CLASSNOTREG);
  const auto extent = MakeEnvelope(grid.extent, grid.reference);
  info->put_NativeSpatialReference(grid.reference);
  info->put_NativeExtent(extent);
  info->put_Extent(extent);
  info->put_CellSize(Make<Pnt>(grid.CellWidth(), grid.CellHeight()));
  info->put_BandCount(1);
  return info;
}

HRESULT ExpressionAsTemplate(TextView expression, const std::vector<NamedInput>& inputs,
                             ComPtr<IRasterFunctionTemplate>& out, String& errorText) {
  out = nullptr;
  if (Trim(expression).empty() || inputs.empty()) return E_INVALIDARG;
  const std::vector<String> names = ListOf(inputs, &NamedInput::name);
  String normalised(expression);
  std::vector<Token> postfix;
  RETURN_IF_FAILED(ToPostfix(normalised, names, postfix, errorText));
  if (postfix.empty()) {
    errorText = u"The expression has no value.";
    return E_FAIL;
  }

  Evaluation evaluation(expression, inputs, errorText);
  ComPtr<IUnknown> result;
  if (Failed(evaluation.Run(postfix, result))) return E_FAIL;
  if (const auto number = result.Query<IScalar>())
    if (Failed(MakeConstant(evaluation, *number, result))) return E_FAIL;
  const auto whole = result.Query<IRasterFunctionTemplate>();
  if (!whole) {
    errorText = u"There is no operation: the expression is only an input.";
    return E_FAIL;
  }

  evaluation.AddCaches(result);
  const auto function = result.Query<IRasterFunction>();
  function->put_Name(u"<CalculatorRFx>.Output");
  function->put_Description(
      (u"XPRSN:= " + normalised + u" " + repeatedMark + Join(evaluation.RepeatedInputs(), u",")).c_str());
  out = whole;
  return S_OK;
}

std::vector<String> RepeatedInputs(IRasterFunctionTemplate& algebra) {
  BString description;
  Query<IRasterFunction>(&algebra)->get_Description(&description);
  const std::size_t mark = description.Text().find(repeatedMark);
  if (mark == TextView::npos) return {};
  return Split(Trim(description.Text().substr(mark + TextView(repeatedMark).size())), u",");
}

}  // namespace tovi::RasterCalculator
