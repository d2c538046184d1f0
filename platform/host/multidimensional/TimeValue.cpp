#include "platform/host/multidimensional/TimeValue.h"

#include "platform/host/multidimensional/StdTime.h"

namespace tovi {
namespace {

class TimeValue final : public Object<ITimeValue> {
 public:
  HRESULT ParseText(const char16_t* text, const char16_t* format) override {
    const TextView digits = View(text);
    if (digits.empty() || GetTimeValueFormat(digits) != View(format)) return E_INVALIDARG;
    return Guard([&] {
      String time =
          String(digits.substr(0, 4)) + u"-" + String(digits.substr(4, 2)) + u"-" + String(digits.substr(6, 2));
      if (digits.size() > 8) time += u"T" + String(digits.substr(8, 2)) + u":" + String(digits.substr(10, 2));
      if (digits.size() > 12) time += u":" + String(digits.substr(12, 2));
      return StringToTime(time, m_time);
    });
  }
  HRESULT get_Date(double* out) override { return SetOut(TimeToDate(m_time), out); }
  HRESULT put_Date(double date) override { return SetMember(m_time, DateToTime(date)); }
  HRESULT get_Year(std::int32_t* out) override { return SetOut<std::int32_t>(static_cast<int>(Day().year()), out); }
  HRESULT get_Month(std::int32_t* out) override {
    return SetOut(static_cast<std::int32_t>(static_cast<unsigned>(Day().month())), out);
  }
  HRESULT get_Day(std::int32_t* out) override {
    return SetOut(static_cast<std::int32_t>(static_cast<unsigned>(Day().day())), out);
  }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_TimeValue, out); }

 private:
  std::chrono::year_month_day Day() const { return std::chrono::floor<std::chrono::days>(ToTimePoint(m_time)); }

  double m_time = 0;
};

const ClassRegistration TimeValueClass(CLSID_TimeValue, u"TimeValue", CreateObject<TimeValue>);

}  // namespace
}  // namespace tovi
