/*
 * Keeps the sinks that listen to an object's events, and lets them be enumerated while threads
 * connect and disconnect. Each event interface has a Point with its own list, lock and cookies;
 * ConnectionPoints creates, finds and enumerates them for the object. Advise appends a sink;
 * Unadvise only marks it, and it leaves the list when no SinkIterator of that Point exists, so
 * that iterators can work with plain indices. The lock is held while a sink is fetched, not while
 * it is called, so a sink may connect or disconnect others during an event.
 */
#include "platform/runtime/ConnectionPoint.h"

#include <algorithm>
#include <mutex>
#include <optional>

namespace tovi {

class ConnectionPoints::Point final : public Object<IConnectionPoint> {
 public:
  Point(IConnectionPointContainer& container, const GUID& events) : m_container(&container), m_interface(events) {}

  // Needed because a client may hold a Point longer than its container lives; from then on
  // GetConnectionPointContainer gives null and E_FAIL.
  void ForgetContainer() { m_container = nullptr; }

  HRESULT GetConnectionInterface(GUID* out) override { return SetOut(m_interface, out); }
  HRESULT GetConnectionPointContainer(IConnectionPointContainer** out) override {
    RETURN_IF_FAILED(CopyToOut(m_container, out));
    return m_container ? S_OK : E_FAIL;
  }
  HRESULT Advise(IUnknown* sink, std::uint32_t* cookie) override;
  HRESULT Unadvise(std::uint32_t cookie) override;
  HRESULT EnumConnections(IEnumConnections** out) override;

 private:
  class SinkIterator;
  struct Sink {
    ComPtr<IUnknown> object;
    std::uint32_t cookie;
    bool isDisconnected = false;  // removed later, because an iteration in progress needs stable indices
  };

  // Removes one disconnected sink from the list and returns it, unless an iteration is in progress.
  std::optional<Sink> RemoveOneDisconnected() {
    const std::lock_guard lock(m_mutex);
    const auto disconnected = std::ranges::find_if(m_sinks, &Sink::isDisconnected);
    // With two iterators alive, destroying the first lowers the count to 1 and nothing is removed;
    // destroying the second brings it to 0 and the marked sinks go.
    if (m_iterationsInProgress > 0 || disconnected == m_sinks.end()) return std::nullopt;
    Sink removed = std::move(*disconnected);
    m_sinks.erase(disconnected);
    return removed;
  }
  // Releases the sinks outside the lock, because a sink's destructor may connect or disconnect other sinks.
  void ReleaseDisconnected() {
    while (RemoveOneDisconnected()) continue;
  }

  // Not a counted reference, because the container and the Point would then keep each other alive.
  IConnectionPointContainer* m_container;  // owns this object
  GUID m_interface;
  std::mutex m_mutex;  // guards the members below: threads share some event sources, like the workspace of a folder
  std::vector<Sink> m_sinks;
  std::uint32_t m_nextCookie = 100;  // any number except 0, which stands for no connection
  std::int32_t m_iterationsInProgress = 0;
};

class ConnectionPoints::Point::SinkIterator final : public Object<IEnumConnections> {
 public:
  explicit SinkIterator(ComPtr<Point> point, std::size_t at = 0) : m_point(std::move(point)), m_at(at) {
    const std::lock_guard lock(m_point->m_mutex);
    ++m_point->m_iterationsInProgress;
  }
  ~SinkIterator() override {
    std::unique_lock lock(m_point->m_mutex);
    --m_point->m_iterationsInProgress;
    lock.unlock();
    m_point->ReleaseDisconnected();
  }

  HRESULT Next(std::uint32_t count, ConnectData* out, std::uint32_t* fetched) override {
    // With count 1 the result alone tells whether a sink was fetched, so fetched may be null, as
    // in Fire.
    if (!out || (!fetched && count > 1)) return E_POINTER;
    const std::lock_guard lock(m_point->m_mutex);
    std::uint32_t found = 0;
    // With cookies 100, 101 and 102, of which 101 is disconnected, Next(3) from the start returns
    // 100 and 102, sets fetched to 2 and returns S_FALSE.
    while (found < count && Find()) {
      const Sink& sink = m_point->m_sinks[m_at++];
      // The copy adds a reference, and Detach hands it to the caller, who must release it.
      out[found++] = {ComPtr<IUnknown>(sink.object).Detach(), sink.cookie};
    }
    if (fetched) *fetched = found;
    return found == count ? S_OK : S_FALSE;
  }
  HRESULT Skip(std::uint32_t count) override {
    const std::lock_guard lock(m_point->m_mutex);
    for (; count > 0; --count, ++m_at)
      if (!Find()) return S_FALSE;
    return S_OK;
  }
  HRESULT Reset() override { return SetMember(m_at, 0); }
  HRESULT Clone(IEnumConnections** out) override {
    // The lock must not be held here, because the constructor of the new iterator takes it.
    return GuardOut(out, [&] { return CopyToOut(Make<SinkIterator>(m_point, m_at), out); });
  }

 private:
  // Moves to the next connected sink; returns false at the end.
  bool Find() {
    // Callers hold the lock. Sinks that connect during the iteration are appended, so they are
    // still reached.
    const auto& sinks = m_point->m_sinks;
    while (m_at < sinks.size() && sinks[m_at].isDisconnected) ++m_at;
    return m_at < sinks.size();
  }

  ComPtr<Point> m_point;
  std::size_t m_at;
};

HRESULT ConnectionPoints::Point::Advise(IUnknown* sink, std::uint32_t* cookie) {
  if (!cookie) return E_POINTER;
  *cookie = 0;
  void* object = nullptr;
  // Fire casts the stored pointer straight to the event interface, so the pointer from this query
  // is kept rather than the sink itself.
  if (!sink || Failed(sink->QueryInterface(m_interface, &object))) return CONNECT_E_CANNOTCONNECT;
  // Declared outside the locked block, so that if the sink cannot be stored, this reference is
  // released after the lock is given up.
  const auto held = ComPtr<IUnknown>::Attach(static_cast<IUnknown*>(object));
  return Guard([&] {
    const std::lock_guard lock(m_mutex);
    m_sinks.push_back({held, m_nextCookie});
    *cookie = m_nextCookie++;
  });
}

HRESULT ConnectionPoints::Point::Unadvise(std::uint32_t cookie) {
  if (cookie == 0) return E_INVALIDARG;
  std::unique_lock lock(m_mutex);
  const auto sink = std::find_if(m_sinks.begin(), m_sinks.end(), [&](const Sink& s) { return s.cookie == cookie; });
  if (sink == m_sinks.end()) return CONNECT_E_NOCONNECTION;
  sink->isDisconnected = true;
  lock.unlock();
  ReleaseDisconnected();
  return S_OK;
}

HRESULT ConnectionPoints::Point::EnumConnections(IEnumConnections** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  // The lock lasts only for this statement, because the iterator's constructor takes it again.
  if (const std::lock_guard lock(m_mutex); m_sinks.empty()) return E_NO_CONNECTIONS;
  return Guard([&] { return CopyToOut(Make<SinkIterator>(this), out); });
}

// ---- the connection points of one object

namespace {

// Works on its own copy of the list of points, and holds the container so that the points can
// still name it.
class PointIterator final : public Object<IEnumConnectionPoints> {
 public:
  PointIterator(IConnectionPointContainer* container, std::vector<ComPtr<IConnectionPoint>> points, std::size_t at = 0)
      : m_container(container), m_points(std::move(points)), m_at(at) {}

  HRESULT Next(std::uint32_t count, IConnectionPoint** out, std::uint32_t* fetched) override {
    if (!out || !fetched) return E_POINTER;
    std::fill_n(out, count, nullptr);
    for (*fetched = 0; *fetched < count && m_at < m_points.size(); ++*fetched)
      CopyToOut(m_points[m_at++], out + *fetched);
    return *fetched == count ? S_OK : S_FALSE;
  }
  HRESULT Skip(std::uint32_t count) override {
    const std::size_t left = m_points.size() - m_at;
    // Skip(5) with 2 points left moves to the end and returns S_FALSE.
    m_at += std::min<std::size_t>(count, left);
    return count <= left ? S_OK : S_FALSE;
  }
  HRESULT Reset() override { return SetMember(m_at, 0); }
  HRESULT Clone(IEnumConnectionPoints** out) override {
    return GuardOut(out, [&] { return CopyToOut(Make<PointIterator>(m_container, m_points, m_at), out); });
  }

 private:
  ComPtr<IConnectionPointContainer> m_container;
  std::vector<ComPtr<IConnectionPoint>> m_points;
  std::size_t m_at;
};

}  // namespace

ConnectionPoints::ConnectionPoints(IConnectionPointContainer& container, std::initializer_list<GUID> events) {
  for (const GUID& iid : events) m_points.push_back(Make<Point>(container, iid));
}
ConnectionPoints::~ConnectionPoints() {
  for (const auto& point : m_points) point->ForgetContainer();
}

HRESULT ConnectionPoints::Enumerate(IEnumConnectionPoints** out) const {
  return GuardOut(out, [&]() -> HRESULT {
    if (m_points.empty()) return E_NO_CONNECTIONS;
    ComPtr<IConnectionPointContainer> container;
    // The list does not store the container, so it asks a point; all points were made with the
    // same one.
    RETURN_IF_FAILED(m_points.front()->GetConnectionPointContainer(&container));
    return CopyToOut(
        Make<PointIterator>(container, std::vector<ComPtr<IConnectionPoint>>(m_points.begin(), m_points.end())), out);
  });
}

HRESULT ConnectionPoints::Find(const GUID& events, IConnectionPoint** out) const {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  for (const auto& point : m_points) {
    GUID iid;
    point->GetConnectionInterface(&iid);
    if (iid == events) return CopyToOut(point, out);
  }
  return E_NOINTERFACE;
}

}  // namespace tovi
