// Arguments of the cached raster function.
#pragma once

#include <cstdlib>

#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/chains/DatasetPaths.h"

namespace tovi {

// How RequestSize changes the cell size of the cache. Other codes, and negative sizes, change nothing.
enum toviCacheRequestSize : std::int32_t { toviRequestTimesCellSize = 2, toviRequestAsCellSize = 3 };
// The texts stand for the same codes that RequestSizeType stores, so a new code in the enum needs
// an entry here to be available as text.
inline constexpr Choice cacheRequestSizes[] = {{u"TimesCellSize", toviRequestTimesCellSize},
                                               {u"AsCellSize", toviRequestAsCellSize}};

// CompressionQuality is tied to toviCacheJPEG alone. With the other two values it has no role.
enum toviCacheCompression : std::int32_t {
  toviCacheUncompressed = 0,
  toviCacheLossless,  // also for any other value
  toviCacheJPEG,      // if the pixels allow it
};
inline constexpr Choice cacheCompressions[] = {
    {u"None", toviCacheUncompressed}, {u"Lossless", toviCacheLossless}, {u"JPEG", toviCacheJPEG}};

// These are the texts for the argument Format, which has no accessors in the interface below.
inline constexpr const char16_t* cacheFormats[] = {u"TIFF", u"IMAGINE Image", u"MRF", u"ZRF"};

// With the fallbacks, the file keeps the raster's cell size, because RequestSize is 1 and counts
// as a multiple. For a raster with cells of 10 map units, a RequestSize of 2 gives cells of 20;
// with toviRequestAsCellSize, the same 2 gives cells of 2.
struct ICachedRasterFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "3CCF7E76-79C5-4F18-B2E3-4B5E25D89912"_guid;
  // Unlike the other arguments of this interface, this one has neither a fallback nor a default in
  // its help.
  ARGUMENT(IUnknown*, Raster, .help = u"The raster that is cached in a file.")
  ARGUMENT_SETTER_FIRST(toviCacheCompression, CompressionType, .fallback = toviCacheLossless,
                        .choices = cacheCompressions, .codeIfAbsent = S_OK,
                        .help = u"The compression of the file. JPEG changes pixels slightly.")
  ARGUMENT_SETTER_FIRST(std::int32_t, CompressionQuality, .fallback = 80, .low = 0, .high = 100,
                        .settersAcceptAnyNumber = true, .onlyWith = {u"CompressionType", {toviCacheJPEG}},
                        .help = u"The quality of JPEG compression, from 0 to 100.")
  ARGUMENT(std::int32_t, MaxAllowedInputCols, .fallback = 200000,
           .help = u"The maximum number of columns. Larger rasters are refused.")
  ARGUMENT(std::int32_t, MaxAllowedInputRows, .fallback = 200000,
           .help = u"The maximum number of rows. Larger rasters are refused.")
  ARGUMENT(String, CacheBaseName, .help = u"The name of the file in CacheLocation. Default: a new name.")
  ARGUMENT(IGeometry*, ClippingGeometry, .help = u"The area that is cached. Default: the whole raster.")
  ARGUMENT(
      double, RequestSize, .fallback = 1,
      .help = u"The cell size of the file, in the unit of RequestSizeType. Negative numbers use that of the raster.")
  ARGUMENT(toviCacheRequestSize, RequestSizeType, .fallback = toviRequestTimesCellSize, .choices = cacheRequestSizes,
           .codeIfAbsent = S_OK,
           .help = u"Whether RequestSize is a multiple of the raster's cell size, or a length in map units.")
  ARGUMENT_WITHOUT_ACCESSORS(String, Format, .texts = cacheFormats, .acceptsCatalogFields = false,
                             .help = u"The format of the file. Default: TIFF.")
};

// Code that handles copies of chains recognises arguments with a cache by this interface.
// SeparateCaches queries each object for it, and puts a new CacheLocation where it is found.
struct IRasterCacheArguments : ArgumentsInterface {
  static constexpr GUID iid = "454319D6-468A-4143-9BBC-571F0E51E656"_guid;
  // The accessors are declared separately because their types differ: the getter returns an IName,
  // but the setter takes an IUnknown. An absent location has the code E_FAIL, not S_OK as for
  // CompressionType.
  ARGUMENT_WITHOUT_ACCESSORS(IName*, CacheLocation, .codeIfAbsent = E_FAIL,
                             .help = u"The folder of the file, or a table of rasters. Default: a new temporary folder.")
  ARGUMENT_GET(IName*, get_CacheLocation, CacheLocation)
  ARGUMENT_PUT(IUnknown*, put_CacheLocation, CacheLocation)
};

// Implemented by the function.
struct ICachedRasterFunction : Interface<> {
  static constexpr GUID iid = "D19975B1-D6D1-46C2-9BD4-F27F2D1E23AD"_guid;
  virtual HRESULT get_CacheName(BSTR* out) = 0;  // file name with extension; empty before the first Bind
};

inline constexpr GUID CLSID_CachedRasterFunction = "ACA03769-2D4E-484D-8E14-1BC4ACB17A59"_guid;

// Returns the folder of "CacheLocation", which is stated by name or path. If it was moved, returns the new path from
// the host.
inline String CacheFolder(const BasicFunctionArguments& arguments) {
  const Variant location = IRasterCacheArguments::CacheLocation.Value(arguments);
  const BString path = CallGetter(ObjectOf<IWorkspaceName>(location), &IWorkspaceName::get_PathName);
  // Text is used as it is, and for other values the path comes from the workspace name.
  // SeparateCaches takes an empty result to mean that the cache is in a table, and leaves its
  // location alone.
  return FindMoved(location.vt == VT_BSTR ? String(View(location.bstrVal)) : String(path.Text()));
}

class CachedRasterFunctionArguments final
    : public FunctionArguments<ICachedRasterFunctionArguments, IRasterCacheArguments> {
 public:
  // A new cache gets a folder of its own.
  explicit CachedRasterFunctionArguments(const ArgumentsClass& argumentsClass) : FunctionArguments(argumentsClass) {
    // The environment variable takes precedence over the usual temporary folder. It is null if
    // unset, so that is tested before its first character; an empty value counts as unset.
    const char* folder = std::getenv("PRYLTMPDIR");
    const String parent = folder && *folder ? FromFileName(folder) : TempFolder();
    // CreateCopyWithNewPaths generates names with the same prefix, but next to the folder of the
    // cache that it copies.
    PutValue(CacheLocation, Variant(MakeWorkspaceName(GenerateFileName(parent, u"cache.", /*extension=*/{}))));
  }
};

}  // namespace tovi
