#include "platform/runtime/ConnectionPoint.h"

#include <gtest/gtest.h>

namespace tovi::test {
namespace {

struct IBell : Interface<> {
  static constexpr GUID iid = "678CC9AC-48D7-4B06-B4D1-56534916557A"_guid;
  virtual void Ring() = 0;
};
struct INoise : Interface<> {
  static constexpr GUID iid = "D2F98E5E-B225-4514-A5B2-503F6CDDF5E4"_guid;
};

class Door final : public EventSource<Object<INoise>> {
 public:
  Door() : EventSource({IBell::iid, INoise::iid}) {}
  void Knock() {
    m_events.Fire<IBell>([](IBell& bell) { bell.Ring(); });
  }
};

// A sink that adds its name to `log` when it is called, and the name in upper case when it is destroyed.
class Bell final : public Object<IBell> {
 public:
  explicit Bell(std::string& log, char name) : m_log(log), m_name(name) {}
  ~Bell() override { m_log += static_cast<char>(m_name - 'a' + 'A'); }
  void Ring() override {
    m_log += m_name;
    if (point) point->Unadvise(cookie);
  }
  IConnectionPoint* point = nullptr;  // if set, the sink disconnects from it during its first call
  std::uint32_t cookie = 0;

 private:
  std::string& m_log;
  char m_name;
};

TEST(ConnectionPointTest, SinksAreCalledInOrderAndMayDisconnectDuringACall) {
  const auto door = Make<Door>();
  ComPtr<IConnectionPoint> point;
  ASSERT_EQ(door->FindConnectionPoint(IBell::iid, &point), S_OK);
  std::string log;
  for (const char name : {'a', 'b', 'c'}) {
    const auto bell = Make<Bell>(log, name);
    EXPECT_EQ(point->Advise(bell, &bell->cookie), S_OK);
    EXPECT_EQ(bell->cookie, 100u + static_cast<std::uint32_t>(name - 'a'));  // cookies count from 100
    if (name != 'c') bell->point = point;
  }
  // Disconnected sinks are released when the last enumeration of the list ends.
  ComPtr<IEnumConnections> connections;
  ASSERT_EQ(point->EnumConnections(&connections), S_OK);
  door->Knock();
  EXPECT_EQ(log, "abc");
  ConnectData remaining[2];
  std::uint32_t fetched = 0;
  EXPECT_EQ(connections->Next(2, remaining, nullptr), E_POINTER);
  EXPECT_EQ(connections->Next(2, remaining, &fetched), S_FALSE);
  EXPECT_EQ(fetched, 1u);
  EXPECT_EQ(remaining[0].cookie, 102u);
  remaining[0].sink->Release();
  connections = nullptr;
  EXPECT_EQ(log, "abcAB");
  EXPECT_EQ(point->Unadvise(102), S_OK);
  EXPECT_EQ(log, "abcABC");
  EXPECT_EQ(point->EnumConnections(&connections), E_NO_CONNECTIONS);
}

TEST(ConnectionPointTest, RefusesUnknownEventsSinksAndCookies) {
  auto door = Make<Door>();
  ComPtr<IConnectionPoint> point;
  EXPECT_EQ(door->FindConnectionPoint(IUnknown::iid, &point), E_NOINTERFACE);
  ASSERT_EQ(door->FindConnectionPoint(IBell::iid, &point), S_OK);
  std::uint32_t cookie = 5;
  EXPECT_EQ(point->Advise(door->Identity(), &cookie), CONNECT_E_CANNOTCONNECT);
  EXPECT_EQ(cookie, 0u);
  EXPECT_EQ(point->Advise(door->Identity(), nullptr), E_POINTER);
  EXPECT_EQ(point->Unadvise(0), E_INVALIDARG);
  EXPECT_EQ(point->Unadvise(100), CONNECT_E_NOCONNECTION);
  // A connection point may outlive its object.
  ComPtr<IConnectionPointContainer> container;
  EXPECT_EQ(point->GetConnectionPointContainer(&container), S_OK);
  EXPECT_TRUE(IsSameObject(container.Get(), door->Identity()));
  container = nullptr;
  door = nullptr;
  EXPECT_EQ(point->GetConnectionPointContainer(&container), E_FAIL);
}

TEST(ConnectionPointTest, EnumeratesTheConnectionPointsOfAnObject) {
  const auto door = Make<Door>();
  ComPtr<IEnumConnectionPoints> points, same;
  ASSERT_EQ(door->EnumConnectionPoints(&points), S_OK);
  EXPECT_EQ(points->Skip(1), S_OK);
  ASSERT_EQ(points->Clone(&same), S_OK);
  IConnectionPoint* found[2];
  std::uint32_t fetched = 0;
  EXPECT_EQ(same->Next(2, found, &fetched), S_FALSE);
  ASSERT_EQ(fetched, 1u);
  EXPECT_EQ(found[1], nullptr);
  GUID events;
  EXPECT_EQ(found[0]->GetConnectionInterface(&events), S_OK);
  EXPECT_EQ(events, INoise::iid);
  found[0]->Release();
  EXPECT_EQ(points->Skip(2), S_FALSE);
  EXPECT_EQ(points->Skip(0), S_OK);
}

}  // namespace
}  // namespace tovi::test
