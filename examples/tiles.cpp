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

constexpr int side = 256, servers = 4;
constexpr int patience = 5;  // seconds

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

  ComPtr<Raster> Now() const {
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
  return {{left, top - width, left + width, top}, side, side, mercator};
}

HRESULT ReadTile(const Raster& map, const Grid& grid, ComPtr<PixelBlock>& out) {
  const ComPtr<Raster> tile = map.Copy();  // copies only the view, and no pixels
  tile->view.grid = grid;
  out = PixelBlock::Create(side, side, map.BandCount(), rstU8);
  return tile->Read(0, 0, *out);
}

// ---- answers

void Append(std::string& out, std::uint32_t number, int bytes) {
  for (; bytes-- > 0; number >>= 8) out += static_cast<char>(number & 0xFF);
}

// Returns a BMP image, which browsers display and which needs no library: rows from the bottom, blue first. Invalid
// pixels are white.
std::string BitmapOf(const PixelBlock& block) {
  constexpr std::uint32_t header = 54;
  std::string out = "BM";
  for (const std::uint32_t number :
       {header + 3 * side * side, 0u, header, 40u, std::uint32_t{side}, std::uint32_t{side}})
    Append(out, number, 4);
  Append(out, 1, 2);   // plane
  Append(out, 24, 2);  // bits per pixel
  out.resize(header);
  for (int row = side; row-- > 0;)
    for (int column = 0; column < side; ++column)
      for (int colour = 3; colour-- > 0;) {
        const int band = block.Bands() < 3 ? 0 : colour, pixel = row * side + column;
        out += static_cast<char>(block.Mask(band).IsValid(pixel) ? block.Pixels(band)[pixel] : 255);
      }
  return out;
}

void Send(int client, const char* status, const char* type, const std::string& body) {
  const std::string answer = std::string("HTTP/1.1 ") + status + "\r\nContent-Type: " + type +
                             "\r\nContent-Length: " + std::to_string(body.size()) + "\r\nConnection: close\r\n\r\n" +
                             body;
  for (std::size_t sent = 0; sent < answer.size();) {
    const ssize_t count = send(client, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
    if (count <= 0) return;
    sent += static_cast<std::size_t>(count);
  }
}

// Cancels a read if the browser has closed the connection.
bool HasLeft(void* client) {
  char next = 0;
  return recv(*static_cast<int*>(client), &next, 1, MSG_PEEK | MSG_DONTWAIT) == 0;
}

// Receives the whole request, because a part of it may look like another tile.
std::string Receive(int client) {
  constexpr std::size_t longest = 1 << 16;
  std::string request;
  while (request.size() < longest && request.find("\r\n\r\n") == std::string::npos) {
    char part[4096];
    const ssize_t count = recv(client, part, sizeof part, 0);
    if (count <= 0) return {};
    request.append(part, static_cast<std::size_t>(count));
  }
  return request;
}

// Returns false if the path has other words, a number is too large, or the tile is outside the map.
bool IsTile(const std::string& request, int& zoom, int& column, int& row) {
  std::sscanf(request.c_str(), "GET /%d/%d/%d ", &zoom, &column, &row);
  const std::string path = std::to_string(zoom) + "/" + std::to_string(column) + "/" + std::to_string(row);
  return request.starts_with("GET /" + path + " ") && zoom >= 0 && zoom <= 30 && column >> zoom == 0 &&
         row >> zoom == 0;
}

void Answer(Map& map, int client) {
  constexpr const char* text = "text/plain; charset=utf-8";
  const std::string request = Receive(client);
  if (request.empty()) return;
  int zoom = 0, column = 0, row = 0;
  if (request.starts_with("GET /reload ")) {
    if (Failed(map.Reload())) return Send(client, "500 Error", text, texts::LibraryError() + "\n");
    return Send(client, "200 OK", text, "The next tiles are new.\n");
  }
  if (!IsTile(request, zoom, column, row)) return Send(client, "404 Not Found", text, "A tile is /ZOOM/COLUMN/ROW.\n");
  SetCancelCallback(HasLeft, &client);
  ComPtr<PixelBlock> tile;
  const HRESULT result = ReadTile(*map.Now(), GridOf(zoom, column, row), tile);
  SetCancelCallback(nullptr, nullptr);
  if (Failed(result)) return Send(client, "500 Error", text, texts::LibraryError(result) + "\n");
  Send(client, "200 OK", "image/bmp", BitmapOf(*tile));
}

void Serve(Map& map, int door) {
  const ThreadLimit alone(1);  // since the other servers compute their own tiles
  while (true) {
    const int client = accept(door, nullptr, nullptr);
    if (client < 0) continue;
    const timeval longest{.tv_sec = patience, .tv_usec = 0};
    setsockopt(client, SOL_SOCKET, SO_RCVTIMEO, &longest, sizeof longest);
    setsockopt(client, SOL_SOCKET, SO_SNDTIMEO, &longest, sizeof longest);
    Answer(map, client);
    close(client);
  }
}

int OpenDoor(int port) {
  const int door = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), yes = 1;
  setsockopt(door, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
  // Browsers open connections in advance. Accept them only when their request arrives.
  setsockopt(door, IPPROTO_TCP, TCP_DEFER_ACCEPT, &patience, sizeof patience);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);  // accepts only connections from this machine
  const bool isOpen = bind(door, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 && listen(door, 64) == 0;
  return isOpen ? door : -1;
}

int main(int count, char** words) {
  if (count < 3) return std::fprintf(stderr, "tiles PORT TEMPLATE [NAME=VALUE …]\n"), 1;
  setenv("GDAL_CACHEMAX", "256", /*overwrite=*/false);
  sigset_t signals;  // only this thread handles them
  sigemptyset(&signals);
  for (const int signal : {SIGINT, SIGTERM}) sigaddset(&signals, signal);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);

  TemplateCall call{.text = words[2]};
  for (const std::string& word : std::vector<std::string>(words + 3, words + count)) {
    const std::size_t end = std::min(word.find('='), word.size());
    call.values.push_back({word.substr(0, end), word.substr(std::min(end + 1, word.size()))});
  }
  Map& map = *new Map(call);  // never deleted, since threads read it until the process ends
  if (Failed(LoadClassLibrary(ToFileName(JoinPath(InstallFolder(), u"libquarnel.so")))) || Failed(map.Reload()))
    return std::fprintf(stderr, "tiles: %s\n", texts::LibraryError().c_str()), 1;
  const int door = OpenDoor(std::atoi(words[1]));
  if (door < 0) return std::perror("tiles"), 1;
  for (int i = 0; i < servers; ++i) std::thread(Serve, std::ref(map), door).detach();
  int signal = 0;
  sigwait(&signals, &signal);
  return 0;  // stops reads in progress
}
