// A tile server. It shows the output of a template as a map in the browser, to this machine only:
//
//   ./tiles 8080 relief.json Height=elevation.tif
//
// The map is at http://127.0.0.1:8080. In QGIS, add http://127.0.0.1:8080/{z}/{x}/{y} as XYZ tiles. /reload reopens the
// template and its files. Tiles show colours, or values from 0 (black) to 255 (white), as from Colormap and Stretch.
//
// Install Debian's packages libcpp-httplib-dev and libjs-leaflet, and build the server like host.cpp, but add
// $(pkg-config --cflags --libs cpp-httplib gdal).
#include <cpl_vsi.h>
#include <httplib.h>

#include <atomic>
#include <cmath>
#include <cstdio>
#include <mutex>

#include "platform/host/geometry/Projecting.h"
#include "quarnel.h"

using namespace tovi;

ComPtr<Raster> Open(const TemplateCall& call) {
  ComPtr<Raster> raster;
  std::vector<String> warnings;
  const HRESULT result = OpenTemplate(call, raster, warnings);
  for (const String& warning : warnings) std::fprintf(stderr, "tiles: %s\n", ToUtf8(warning).c_str());
  texts::ThrowIfFailed(result);
  return raster;
}

// At zoom 0, a single tile shows the world. Each further zoom level halves the sides of a tile.
Grid GridOf(int zoom, int column, int row) {
  static const ComPtr<ISpatialReference> mercator = MakeSpatialReference("EPSG:3857");
  constexpr double edge = 20037508.342789244;  // half the width of the map, in metres
  const double width = std::ldexp(2 * edge, -zoom), left = column * width - edge, top = edge - row * width;
  return {{left, top - width, left + width, top}, 256, 256, mercator};
}

// Returns a PNG image, in which invalid pixels are transparent.
std::string ReadTile(const Raster& map, const Grid& grid) {
  const ThreadLimit oneThread(1);          // the other threads compute tiles of their own
  const ComPtr<Raster> tile = map.Copy();  // copies only the view, and no pixels
  tile->view.grid = grid;
  tile->view.pixelType = rstU8;
  static std::atomic<int> count = 0;
  const std::string path = "/vsimem/" + std::to_string(++count) + ".png";
  texts::ThrowIfFailed(SaveRaster(*tile, FromUtf8(path), {.hasChosenType = true}));
  vsi_l_offset size = 0;
  const char* const bytes = reinterpret_cast<const char*>(VSIGetMemFileBuffer(path.c_str(), &size, /*unlink=*/FALSE));
  const std::string image(bytes, size);
  VSIUnlink(path.c_str());
  return image;
}

// Returns a page that shows the tiles.
std::string PageOf(const Raster& map) {
  WKSEnvelope degrees = map.view.grid.extent;
  texts::ThrowIfFailed(ProjectRaster(degrees, map.view.grid.reference, MakeSpatialReference("EPSG:4326")));
  char view[200];
  std::snprintf(view, sizeof view, "[[%f, %f], [%f, %f]]", degrees.ymin, degrees.xmin, degrees.ymax, degrees.xmax);
  return R"(<!DOCTYPE html><link rel="stylesheet" href="leaflet/leaflet.css"><script src="leaflet/leaflet.js"></script>
    <body id="map" style="height: 100vh; margin: 0">
    <script>L.tileLayer("{z}/{x}/{y}").addTo(L.map("map").fitBounds()" +
         std::string(view) + "))</script>";
}

int main(int count, char** arguments) try {
  if (count < 3) throw std::runtime_error("tiles PORT TEMPLATE [NAME=VALUE …]");
  TemplateCall call{.text = arguments[2]};
  for (const std::string word : std::span(arguments + 3, arguments + count))
    call.values.push_back({word.substr(0, word.find('=')), word.substr(word.find('=') + 1)});
  ComPtr<Raster> raster = Open(call);
  std::mutex mutex;  // protects the pointer; all threads may read the raster
  const auto map = [&] {
    const std::lock_guard lock(mutex);
    return raster;
  };

  using httplib::Request, httplib::Response;
  httplib::Server server;
  server.set_tcp_nodelay(true);
  server.set_keep_alive_max_count(1);         // an idle connection of a browser would occupy a thread
  server.set_socket_options([](int socket) {  // by default, two servers can share a port
    const int yes = 1;
    setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
  });
  server.set_mount_point("/leaflet", "/usr/share/javascript/leaflet");
  server.Get("/", [&](const Request&, Response& response) { response.set_content(PageOf(*map()), "text/html"); });
  server.Get(R"(/([12]?\d)/(\d{1,9})/(\d{1,9}))", [&](const Request& request, Response& response) {
    const auto number = [&](int index) { return std::stoi(request.matches[index]); };
    response.set_content(ReadTile(*map(), GridOf(number(1), number(2), number(3))), "image/png");
  });
  server.Get("/reload", [&](const Request&, Response& response) {
    const ComPtr<Raster> reopened = Open(call);  // if this fails, the previous raster stays in use
    const std::lock_guard lock(mutex);
    raster = reopened;
    response.set_content("The next tiles are new.\n", "text/plain");
  });
  server.set_exception_handler([](const Request&, Response& response, std::exception_ptr error) {
    response.status = 500;
    try {
      std::rethrow_exception(error);
    } catch (const std::exception& exception) {
      response.set_content(exception.what(), "text/plain; charset=utf-8");
    }
  });
  if (!server.listen("127.0.0.1", std::atoi(arguments[1]))) throw std::runtime_error("The port is in use.");
} catch (const std::exception& error) {
  std::fprintf(stderr, "tiles: %s\n", error.what());
  return 1;
}
