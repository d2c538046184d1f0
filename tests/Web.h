// Sources for downloads of models: a web server on the loopback address, and zip files.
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
  // Sets the answer for a path. All other paths return 404.
  void Put(const std::string& target, const Answer& answer);
  // Returns all requests so far with their headers.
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
  std::uint32_t mode = 0100644;  // a regular file; 0120777 is a symbolic link
  std::uint32_t statedSize = 0;  // if it differs from the actual size
  bool isLarge = false;          // stores its sizes in the ZIP64 extra field, like files beyond 4 GB
};
std::string MakeZip(const std::vector<ZipEntry>& entries);

}  // namespace tovi::test
