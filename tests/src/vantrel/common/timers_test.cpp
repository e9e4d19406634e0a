#include "vantrel/common/timers.h"

#include <gtest/gtest.h>

namespace vantrel {
namespace {

TEST(Timers, stopping_a_timer_stops_its_last_part) {
    TimerSuite suite("photo");
    TimerNode& loading = suite.add("engine", "loading");
    TimerNode& reading = loading.add("engine", "reading");
    reading.stop();
    const double reading_ms = reading.duration_ms();
    TimerNode& decoding = loading.add("engine", "decoding");
    loading.stop();
    EXPECT_FALSE(decoding.is_running());
    EXPECT_EQ(reading.duration_ms(), reading_ms);
    EXPECT_GE(loading.duration_ms(), decoding.duration_ms());
    EXPECT_EQ(suite.report().find("TimerSuite [photo] loading(engine) : "), 0U) << suite.report();
}

}  // namespace
}  // namespace vantrel
