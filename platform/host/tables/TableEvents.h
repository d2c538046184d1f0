// Events by which hosts notify objects that have cached data of a table. The tables of this layer raise no events.
#pragma once

#include "platform/host/tables/Row.h"

namespace tovi {

struct IObjectClassEvents : Interface<> {
  static constexpr GUID iid = "E53AFB0E-E6D4-11D2-9F29-00C04F6BC979"_guid;
  virtual HRESULT OnCreate(IRow* row) = 0;
  virtual HRESULT OnChange(IRow* row) = 0;
  virtual HRESULT OnDelete(IRow* row) = 0;
};

// Only the second event is ever raised, if rows were updated or deleted through a cursor.
struct IInternalCursorEvents : Interface<> {
  static constexpr GUID iid = "15DCF2EE-1971-43DF-89DD-51C6FC135CDF"_guid;
  virtual HRESULT FirstReserved() = 0;
  virtual HRESULT OnRowsChanged() = 0;
  virtual HRESULT SecondReserved() = 0;
  virtual HRESULT ThirdReserved() = 0;
  virtual HRESULT FourthReserved() = 0;
  virtual HRESULT FifthReserved() = 0;
};

}  // namespace tovi
