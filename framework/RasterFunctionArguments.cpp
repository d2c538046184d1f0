// Named arguments that belong to no single function: for functions without a class of their own, and for templates.
#include "platform/pelmora/Arguments.h"
#include "platform/pelmora/Template.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {{.name = u"Raster", .kind = ArgumentKind::Raster}};

constexpr ArgumentsClass about{
    .clsid = "D553E917-028A-4760-A86E-447CCFCDBB80"_guid,
    .name = u"RasterFunctionArguments",
    .function = "5D90799F-8EBB-46CE-84C9-17EDBD733D7E"_guid,  // the buffered function
    .rows = rows,
    .documentVersion = 8,
};

class RasterFunctionArguments final : public BasicFunctionArguments {
 public:
  RasterFunctionArguments() : BasicFunctionArguments(about) {}
};

// A template that only wraps a raster value keeps it under a name that no function has for an argument.
constexpr ArgumentRow templateRows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster, .alias = u"$$RasterValue", .resolves = false}};

constexpr ArgumentsClass aboutTemplate{
    .clsid = CLSID_RasterFunctionTemplateArguments,
    .name = u"RasterFunctionTemplateArguments",
    .function = {},
    .rows = templateRows,
};

class RasterFunctionTemplateArguments final : public BasicFunctionArguments {
 public:
  RasterFunctionTemplateArguments() : BasicFunctionArguments(aboutTemplate) {}
};

}  // namespace

const Class& RasterFunctionArgumentsClass() { return ArgumentsRow<RasterFunctionArguments, about>; }
const Class& RasterFunctionTemplateArgumentsClass() {
  return ArgumentsRow<RasterFunctionTemplateArguments, aboutTemplate>;
}

}  // namespace tovi
