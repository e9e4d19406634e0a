#include "quillfaren/diagnostics/system_info.h"

#include <gmock/gmock.h>

#include <fstream>

#include "quillfaren/diagnostics/PciIdDatabase.h"
#include "tests/TemporaryFolder.h"

namespace quillfaren::sysinfo {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::HasSubstr;

class SystemInfo : public testing::Test {
protected:
    void write(const fs::path& file, const std::string& text) const {
        fs::create_directories((root / file).parent_path());
        std::ofstream(root / file) << text;
    }

    const TemporaryFolder root;
};

TEST_F(SystemInfo, lists_each_processor_package_once) {
    write("proc/cpuinfo",
          "processor\t: 0\nvendor_id\t: Maker\nmodel\t: 7\nmodel name\t: Chip @ 3GHz\ncache size\t: 16384 KB\n"
          "physical id\t: 0\nsiblings\t: 8\ncpu cores\t: 4\nflags\t\t: fpu avx2\n\n"
          "processor\t: 1\nphysical id\t: 0\n\n"
          "processor\t: 2\nphysical id\t: 1\nsiblings\t: many\nno colon\n\n"
          "processor\t: 3\nphysical id\t: 0\n\n");
    write("sys/devices/system/cpu/cpu0/cpufreq/scaling_max_freq", "4200999\n");
    write("sys/devices/system/cpu/cpu2/cpufreq/base_frequency", "2000000\n");
    EXPECT_THAT(get_cpus(root), ElementsAre(FieldsAre(0, "Chip @ 3GHz", "Maker", 4, 8, 4200, -1, -1, -1, 16777216,
                                                      ElementsAre("fpu", "avx2")),
                                            FieldsAre(1, "", "", -1, -1, -1, 2000, -1, -1, -1, ElementsAre())));
}

TEST_F(SystemInfo, reads_system_and_memory) {
    write("etc/os-release", "PRETTY_NAME=\"Some Linux\"\nVERSION=12\nVERSION_ID=\"13\"\n");
    write("lib64/ld-linux-x86-64.so.2", "");
    write("proc/meminfo", "MemTotal:    1024 kB\nMemFree:   2 kB\nMemAvailable:  8388608 kB\n");
    EXPECT_THAT(get_os(root), FieldsAre("Some Linux", "12", testing::Ne(""), true));
    EXPECT_THAT(get_memory(root), FieldsAre(1048576, 2048, 8589934592, testing::SizeIs(1)));
}

TEST_F(SystemInfo, does_without_its_files) {
    EXPECT_TRUE(get_cpus(root).empty());
    EXPECT_TRUE(get_gpus(root).empty());
    EXPECT_THAT(get_os(root), FieldsAre("Linux", "<unknown>", testing::_, false));
    EXPECT_THAT(get_memory(root), FieldsAre(testing::Gt(0), -1, testing::Gt(0), testing::_));
}

TEST_F(SystemInfo, names_the_graphics_adapters) {
    const auto add_card = [this](const std::string& name, const char* vendor, const char* device) {
        write("sys/class/drm/" + name + "/device/vendor", vendor);
        write("sys/class/drm/" + name + "/device/device", device);
    };
    add_card("card1", "0x8086\n", "0x5917\n");
    write("sys/class/drm/card1/gt_max_freq_mhz", "1150\n");
    write("sys/class/drm/card1/device/driver/module/version", "1.6\n");
    add_card("card2", "", "0x5917\n");
    add_card("card3", "0x10de\n", "0xffff\n");
    add_card("card5", "0x8086\n", "0x5917\n");
    EXPECT_THAT(get_gpus(root),
                ElementsAre(FieldsAre(HasSubstr("Intel"), HasSubstr("620"), "1.6", 0, 1150, 0, "0x8086", "0x5917"),
                            FieldsAre(HasSubstr("NVIDIA"), "invalid", "", 0, -1, 0, "0x10de", "0xffff")));
}

TEST(PciIdDatabase, finds_a_device_only_below_its_vendor) {
    const PciIdDatabase database{
        "# 0002  Comment\n0001  One\n\t00aa  First\n\t\t00cc 0001  Board\n# Note\n\n\t00bb  Second\n"
        "0002  Two\n\t00cc  Third"};
    const struct {
        const char *vendor_id, *device_id, *vendor, *device;
    } cases[] = {
        {"0x0001", "0x00bb", "One", "Second"}, {"0002", "00cc", "Two", "Third"},
        {"0001", "00cc", "One", "invalid"},    {"00aa", "00aa", "invalid", "invalid"},
        {"000", "00aa", "invalid", "invalid"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(database.vendor(c.vendor_id).name, c.vendor);
        EXPECT_EQ(database.vendor(c.vendor_id).device(c.device_id), c.device);
    }
}

}  // namespace
}  // namespace quillfaren::sysinfo
