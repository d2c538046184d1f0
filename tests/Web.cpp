#include "tests/Web.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>

namespace tovi::test {

WebServer::WebServer() : m_socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  auto* const general = reinterpret_cast<sockaddr*>(&address);
  if (bind(m_socket, general, size) != 0 || listen(m_socket, 8) != 0 || getsockname(m_socket, general, &size) != 0)
    throw std::runtime_error("There is no free port.");
  m_port = ntohs(address.sin_port);
  m_thread = std::thread([this] { Serve(); });
}

WebServer::~WebServer() {
  shutdown(m_socket, SHUT_RDWR);
  m_thread.join();
  close(m_socket);
}

void WebServer::Put(const std::string& target, const Answer& answer) {
  const std::lock_guard lock(m_mutex);
  m_answers[target] = answer;
}
std::vector<std::string> WebServer::Requests() const {
  const std::lock_guard lock(m_mutex);
  return m_requests;
}

void WebServer::Serve() {
  for (int client = 0; (client = accept(m_socket, nullptr, nullptr)) >= 0; close(client)) {
    std::string request;
    char piece[4096];
    while (request.find("\r\n\r\n") == std::string::npos) {
      const ssize_t count = recv(client, piece, sizeof piece, 0);
      if (count <= 0) break;
      request.append(piece, static_cast<std::size_t>(count));
    }
    Answer answer{"nothing here", 404, {}};
    {
      const std::lock_guard lock(m_mutex);
      m_requests.push_back(request);
      const std::size_t begin = request.find(' ') + 1;
      const auto found = m_answers.find(request.substr(begin, request.find(' ', begin) - begin));
      if (found != m_answers.end()) answer = found->second;
    }
    const std::string text = "HTTP/1.1 " + std::to_string(answer.status) + " Answer\r\nConnection: close\r\n" +
                             (answer.header.empty() ? "" : answer.header + "\r\n") +
                             "Content-Length: " + std::to_string(answer.body.size()) + "\r\n\r\n" + answer.body;
    send(client, text.data(), text.size(), MSG_NOSIGNAL);
  }
}

namespace {

std::string LittleEndian(std::uint32_t value, int bytes) {
  std::string text;
  for (; bytes > 0; --bytes, value >>= 8) text += static_cast<char>(value);
  return text;
}

std::uint32_t CheckSum(const std::string& bytes) {
  std::uint32_t sum = ~0u;
  for (const char byte : bytes) {
    sum ^= static_cast<std::uint8_t>(byte);
    for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320 : 0);
  }
  return ~sum;
}

}  // namespace

// Stores the entries uncompressed.
std::string MakeZip(const std::vector<ZipEntry>& entries) {
  std::string files, directory;
  for (const auto& [name, content, mode, statedSize, isLarge] : entries) {
    const auto size = static_cast<std::uint32_t>(content.size()), length = static_cast<std::uint32_t>(name.size());
    constexpr std::uint32_t inExtraField = 0xFFFFFFFF;
    std::string extra;
    if (isLarge) extra = LittleEndian(1, 2) + LittleEndian(16, 2) + LittleEndian(size, 8) + LittleEndian(size, 8);
    // Version, flags, method, time and date; then checksum and sizes; then the lengths of the name and the extra field.
    const std::string about = LittleEndian(20, 2) + LittleEndian(0, 2) + LittleEndian(0, 2) + LittleEndian(0, 4) +
                              LittleEndian(CheckSum(content), 4) + LittleEndian(isLarge ? inExtraField : size, 4) +
                              LittleEndian(isLarge      ? inExtraField
                                           : statedSize ? statedSize
                                                        : size,
                                           4) +
                              LittleEndian(length, 2) + LittleEndian(static_cast<std::uint32_t>(extra.size()), 2);
    constexpr std::uint32_t madeOnUnix = 3 << 8;
    directory += "PK\1\2" + LittleEndian(madeOnUnix | 20, 2) + about + LittleEndian(0, 6) +
                 LittleEndian(mode << 16, 4) + LittleEndian(static_cast<std::uint32_t>(files.size()), 4) + name + extra;
    files += "PK\3\4" + about + name + extra + content;
  }
  const auto count = static_cast<std::uint32_t>(entries.size());
  return files + directory + "PK\5\6" + LittleEndian(0, 4) + LittleEndian(count, 2) + LittleEndian(count, 2) +
         LittleEndian(static_cast<std::uint32_t>(directory.size()), 4) +
         LittleEndian(static_cast<std::uint32_t>(files.size()), 4) + LittleEndian(0, 2);
}

}  // namespace tovi::test
