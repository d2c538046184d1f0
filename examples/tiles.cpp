// A small tile server. It shows the output of a template as web map tiles, to this machine only:
//
//   ./tiles 8080 shades.json Height=elevation.tif
//
// http://127.0.0.1:8080/11/1078/736 is a tile: zoom, column, row. /reload reopens the template and its files; reads in
// progress finish with the old ones. GDAL_CACHEMAX is the size of the file cache in megabytes. Build it like host.cpp.
#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <pthread.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <thread>

#include "quarnel.h"

using namespace tovi;

constexpr int tileSize = 256, threadCount = 4;
constexpr int timeout = 5;  // seconds

// ---- the raster

class Map {
 public:
  explicit Map(TemplateCall call) : m_call(std::move(call)) {}

  HRESULT Reload() {
    ComPtr<Raster> raster;
    std::vector<String> warnings;
    const HRESULT result = OpenTemplate(m_call, raster, warnings);
    for (const String& warning : warnings) std::fprintf(stderr, "tiles: %s\n", ToUtf8(warning).c_str());
    if (Failed(result)) return result;  // the previous raster stays in use
    const std::lock_guard lock(m_mutex);
    m_raster = raster;
    return S_OK;
  }

  ComPtr<Raster> Current() const {
    const std::lock_guard lock(m_mutex);
    return m_raster;
  }

 private:
  const TemplateCall m_call;
  mutable std::mutex m_mutex;
  ComPtr<Raster> m_raster;
};

// At zoom 0, a single tile shows the world. Each further zoom level halves the sides of a tile.
Grid GridOf(int zoom, int column, int row) {
  static const ComPtr<ISpatialReference> mercator = MakeSpatialReference("EPSG:3857");
  constexpr double edge = 20037508.342789244;
  const double width = std::ldexp(2 * edge, -zoom), left = column * width - edge, top = edge - row * width;
  return {{left, top - width, left + width, top}, tileSize, tileSize, mercator};
}

HRESULT ReadTile(const Raster& map, const Grid& grid, ComPtr<PixelBlock>& out) {
  const ComPtr<Raster> tile = map.Copy();  // copies only the view, and no pixels
  tile->view.grid = grid;
  out = PixelBlock::Create(tileSize, tileSize, map.BandCount(), rstU8);
  return tile->Read(0, 0, *out);
}

// ---- responses

void Append(std::string& out, std::uint32_t number, int bytes) {
  for (; bytes-- > 0; number >>= 8) out += static_cast<char>(number & 0xFF);
}

// Returns a BMP image, which browsers display and which needs no library: rows from the bottom, blue first. Invalid
// pixels are white.
std::string BitmapOf(const PixelBlock& block) {
  constexpr std::uint32_t header = 54;
  std::string out = "BM";
  // The file's size, an unused number, the start of the pixels, the size of the image header, columns and rows.
  for (const std::uint32_t number :
       {header + 3 * tileSize * tileSize, 0u, header, 40u, std::uint32_t{tileSize}, std::uint32_t{tileSize}})
    Append(out, number, 4);
  Append(out, 1, 2);   // plane
  Append(out, 24, 2);  // bits per pixel
  out.resize(header);
  for (int row = tileSize; row-- > 0;)
    for (int column = 0; column < tileSize; ++column)
      for (int colour = 3; colour-- > 0;) {
        const int band = block.Bands() < 3 ? 0 : colour, pixel = row * tileSize + column;
        out += static_cast<char>(block.Mask(band).IsValid(pixel) ? block.Pixels(band)[pixel] : 255);
      }
  return out;
}

void Send(int client, const char* status, const char* type, const std::string& body) {
  const std::string response = std::string("HTTP/1.1 ") + status + "\r\nContent-Type: " + type +
                               "\r\nContent-Length: " + std::to_string(body.size()) + "\r\nConnection: close\r\n\r\n" +
                               body;
  for (std::size_t sent = 0; sent < response.size();) {
    const ssize_t count = send(client, response.data() + sent, response.size() - sent, MSG_NOSIGNAL);
    if (count <= 0) return;
    sent += static_cast<std::size_t>(count);
  }
}

// A cancel callback, which stops a read if the browser has closed the connection.
bool IsDisconnected(void* client) {
  char next = 0;
  return recv(*static_cast<int*>(client), &next, 1, MSG_PEEK | MSG_DONTWAIT) == 0;
}

// Receives the whole request, because a part of it may look like another tile.
std::string Receive(int client) {
  constexpr std::size_t maximumSize = 1 << 16;
  std::string request;
  while (request.size() < maximumSize && request.find("\r\n\r\n") == std::string::npos) {
    char part[4096];
    const ssize_t count = recv(client, part, sizeof part, 0);
    if (count <= 0) return {};
    request.append(part, static_cast<std::size_t>(count));
  }
  return request;
}

// Reads the numbers of a tile from a request. Returns false if the path has another form, a number is too large, or the
// tile is outside the map.
bool ParseTile(const std::string& request, int& zoom, int& column, int& row) {
  std::sscanf(request.c_str(), "GET /%d/%d/%d ", &zoom, &column, &row);
  const std::string path = std::to_string(zoom) + "/" + std::to_string(column) + "/" + std::to_string(row);
  return request.starts_with("GET /" + path + " ") && zoom >= 0 && zoom <= 30 && column >> zoom == 0 &&
         row >> zoom == 0;
}

void HandleRequest(Map& map, int client) {
  constexpr const char* text = "text/plain; charset=utf-8";
  const std::string request = Receive(client);
  if (request.empty()) return;
  int zoom = 0, column = 0, row = 0;
  if (request.starts_with("GET /reload ")) {
    if (Failed(map.Reload())) return Send(client, "500 Error", text, texts::LibraryError() + "\n");
    return Send(client, "200 OK", text, "The next tiles are new.\n");
  }
  if (!ParseTile(request, zoom, column, row))
    return Send(client, "404 Not Found", text, "A tile is /ZOOM/COLUMN/ROW.\n");
  SetCancelCallback(IsDisconnected, &client);
  ComPtr<PixelBlock> tile;
  const HRESULT result = ReadTile(*map.Current(), GridOf(zoom, column, row), tile);
  SetCancelCallback(nullptr, nullptr);
  if (Failed(result)) return Send(client, "500 Error", text, texts::LibraryError(result) + "\n");
  Send(client, "200 OK", "image/bmp", BitmapOf(*tile));
}

void HandleClients(Map& map, int listener) {
  const ThreadLimit oneThread(1);  // the other threads compute tiles of their own
  while (true) {
    const int client = accept(listener, nullptr, nullptr);
    if (client < 0) continue;
    const timeval limit{.tv_sec = timeout, .tv_usec = 0};
    setsockopt(client, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    setsockopt(client, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
    HandleRequest(map, client);
    close(client);
  }
}

int Listen(int port) {
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), yes = 1;
  setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
  // Browsers open connections in advance. Accept them only when their request arrives.
  setsockopt(listener, IPPROTO_TCP, TCP_DEFER_ACCEPT, &timeout, sizeof timeout);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);  // accepts only connections from this machine
  const bool isOpen =
      bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 && listen(listener, 64) == 0;
  return isOpen ? listener : -1;
}

int main(int count, char** arguments) {
  if (count < 3) return std::fprintf(stderr, "tiles PORT TEMPLATE [NAME=VALUE …]\n"), 1;
  setenv("GDAL_CACHEMAX", "256", /*overwrite=*/false);
  sigset_t signals;  // only this thread handles them
  sigemptyset(&signals);
  for (const int signal : {SIGINT, SIGTERM}) sigaddset(&signals, signal);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);

  TemplateCall call{.text = arguments[2]};
  for (const std::string& word : std::vector<std::string>(arguments + 3, arguments + count)) {
    const std::size_t end = std::min(word.find('='), word.size());
    call.values.push_back({word.substr(0, end), word.substr(std::min(end + 1, word.size()))});
  }
  Map& map = *new Map(call);  // never deleted, since threads read it until the process ends
  if (Failed(LoadClassLibrary(ToFileName(JoinPath(InstallFolder(), u"libquarnel.so")))) || Failed(map.Reload()))
    return std::fprintf(stderr, "tiles: %s\n", texts::LibraryError().c_str()), 1;
  const int listener = Listen(std::atoi(arguments[1]));
  if (listener < 0) return std::perror("tiles"), 1;
  for (int i = 0; i < threadCount; ++i) std::thread(HandleClients, std::ref(map), listener).detach();
  int signal = 0;
  sigwait(&signals, &signal);
  return 0;  // stops reads in progress
}
