// Events. An object that raises events has one connection point for each event interface. Listeners, called sinks,
// connect there. Any thread may connect and disconnect; sinks are called on the thread that raises the event.
#pragma once

#include <vector>

#include "platform/runtime/Unknown.h"

namespace tovi {

struct ConnectData {
  IUnknown* sink;        // points to the event interface, and owns a reference
  std::uint32_t cookie;  // identifies the connection
};

// Iterates over the current sinks: a sink that disconnects during the iteration is skipped.
struct IEnumConnections : Interface<> {
  static constexpr GUID iid = "B196B287-BAB4-101A-B69C-00AA00341D07"_guid;
  virtual HRESULT Next(std::uint32_t count, ConnectData* out, std::uint32_t* fetched) = 0;
  virtual HRESULT Skip(std::uint32_t count) = 0;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Clone(IEnumConnections** out) = 0;
};

struct IConnectionPointContainer;

struct IConnectionPoint : Interface<> {
  static constexpr GUID iid = "B196B286-BAB4-101A-B69C-00AA00341D07"_guid;
  virtual HRESULT GetConnectionInterface(GUID* out) = 0;
  virtual HRESULT GetConnectionPointContainer(IConnectionPointContainer** out) = 0;
  virtual HRESULT Advise(IUnknown* sink, std::uint32_t* cookie) = 0;
  virtual HRESULT Unadvise(std::uint32_t cookie) = 0;
  virtual HRESULT EnumConnections(IEnumConnections** out) = 0;  // null and E_NO_CONNECTIONS if there are no sinks
};

struct IEnumConnectionPoints : Interface<> {
  static constexpr GUID iid = "B196B285-BAB4-101A-B69C-00AA00341D07"_guid;
  virtual HRESULT Next(std::uint32_t count, IConnectionPoint** out, std::uint32_t* fetched) = 0;
  virtual HRESULT Skip(std::uint32_t count) = 0;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Clone(IEnumConnectionPoints** out) = 0;
};

struct IConnectionPointContainer : Interface<> {
  static constexpr GUID iid = "B196B284-BAB4-101A-B69C-00AA00341D07"_guid;
  virtual HRESULT EnumConnectionPoints(IEnumConnectionPoints** out) = 0;
  virtual HRESULT FindConnectionPoint(const GUID& events, IConnectionPoint** out) = 0;
};

// The connection points of one object.
class ConnectionPoints {
 public:
  // The container must outlive this list.
  ConnectionPoints(IConnectionPointContainer& container, std::initializer_list<GUID> events);
  ~ConnectionPoints();

  HRESULT Enumerate(IEnumConnectionPoints** out) const;
  HRESULT Find(const GUID& events, IConnectionPoint** out) const;

  // Calls `raise(sink)` for all sinks of an event interface, in the order in which they connected. Ignores their
  // results.
  template <class Events, class Raise>
  void Fire(Raise&& raise) const {
    ComPtr<IConnectionPoint> point;
    ComPtr<IEnumConnections> connections;
    if (Failed(Find(Events::iid, &point)) || Failed(point->EnumConnections(&connections))) return;
    ConnectData data;
    while (connections->Next(/*count=*/1, &data, /*fetched=*/nullptr) == S_OK)
      raise(*ComPtr<Events>::Attach(static_cast<Events*>(data.sink)));
  }

 private:
  class Point;
  std::vector<ComPtr<Point>> m_points;
};

// Base of a class that raises events.
template <class Parent>
class EventSource : public Extended<Parent, IConnectionPointContainer> {
 public:
  template <class... Arguments>
  explicit EventSource(std::initializer_list<GUID> events, Arguments&&... arguments)
      : Extended<Parent, IConnectionPointContainer>(std::forward<Arguments>(arguments)...), m_events(*this, events) {}

  HRESULT EnumConnectionPoints(IEnumConnectionPoints** out) override { return m_events.Enumerate(out); }
  HRESULT FindConnectionPoint(const GUID& events, IConnectionPoint** out) override {
    return m_events.Find(events, out);
  }

 protected:
  const ConnectionPoints m_events;
};

}  // namespace tovi
