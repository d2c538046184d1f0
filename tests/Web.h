// What models are fetched from: a web server on the loopback address, and zip files.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace tovi::test {

class WebServer {
 public:
  struct Answer {
    std::string body;
    int status = 200;
    std::string header;  // a line like "Location: /other"
  };

  WebServer();
  ~WebServer();
  WebServer(const WebServer&) = delete;
  WebServer& operator=(const WebServer&) = delete;

  std::string Address() const { return "http://127.0.0.1:" + std::to_string(m_port); }
  // Everything else is not found.
  void Put(const std::string& target, const Answer& answer);
  // The requests so far, each with its header.
  std::vector<std::string> Requests() const;

 private:
  void Serve();

  int m_socket, m_port = 0;
  mutable std::mutex m_mutex;
  std::map<std::string, Answer> m_answers;
  std::vector<std::string> m_requests;
  std::thread m_thread;
};

struct ZipEntry {
  std::string name, content;
  std::uint32_t mode = 0100644;  // as the file system has it; links are 0120777
  std::uint32_t statedSize = 0;  // when it is not that of the content
  bool isLarge = false;          // its sizes stand where those beyond 4 GB do
};
std::string MakeZip(const std::vector<ZipEntry>& entries);

}  // namespace tovi::test
