/*
 * Tests the files that hold filter banks, arrays of banks and training checkpoints, by saving,
 * loading and comparing. A small bank file written out in hex fixes the format byte by byte, and
 * the damaged files are copies of it with a few bytes replaced, inserted or cut off. A file has
 * values first and then a structure section, which lists a symbol for each value or run of values
 * read, so that the loader can check its own reading against it. The tests share one path per
 * process, removed after each test.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <numeric>

#include "tests/src/vantrel/blade/banks.h"
#include "vantrel/blade/BLADE_Checkpoint.h"
#include "vantrel/common/atomic_file.h"
#include "vantrel/common/read_file.h"

namespace vantrel::BLADE {
namespace {

// Spaces are dropped first, so they may stand anywhere. Then two digits at a time make a byte; a
// character that is no hex digit at the start of a pair makes std::stoi throw.
std::string from_hex(std::string hex) {
    std::erase(hex, ' ');
    std::string bytes;
    for (std::size_t i = 0; i < hex.size(); i += 2)
        bytes += static_cast<char>(std::stoi(hex.substr(i, 2), nullptr, 16));
    return bytes;
}

/// A bank of `tiny_config` with the weight 2, its variance 0.5 and the residual 1.
const std::string tiny_file = from_hex(
    "44000000"                                               // 0: where the structure info is
    "de1a0b00 fb 05000000"                                   // 4: magic, kind, version
    "01 00 00"                                               // 13: sizes, taps
    "01 01 00000000 0000803f 01 00000000 0000803f"           // 16: orientations, strengths, coherences
    "00 01 00000000 00000000 00000000"                       // 35: SNR, noise level
    "00 01 0000803f 00"                                      // 49: SoE, quadruple
    "00000040 0000003f 0000803f"                             // 56: the filter
    "ffffffffffffffff 40000000 19000000"                     // 68: marker, bytes, symbols
    "04030100 01030100 04030100 01030100 01030100 01030100"  // 84
    "01030100 01030100 04040100 04040100 01030100 04040100 04040100"
    "01030100 01030100 04040100 04040100 04040100 01030100 01030100 04040100 01030100"
    "040c0100 040c0100 04040100"  // 172: the filter's symbols
    "ffffffffffffffff");          // 184

// Gives each test a file name of its own process, so that test programs running side by side don't
// overwrite each other's files. A test that never writes the file is fine too, since removing a
// missing file is no error.
class BladeFile : public testing::Test {
protected:
    void TearDown() override { std::filesystem::remove(path); }

    std::string content() const { return *read_file(path, 1 << 20); }
    // Must return void, because ASSERT_TRUE leaves the function with a plain return.
    void write(std::string_view bytes) const { ASSERT_TRUE(write_file_atomically(path, bytes)); }

    const std::filesystem::path path = std::filesystem::temp_directory_path() / (std::to_string(::getpid()) + ".blade");
};

TEST_F(BladeFile, has_these_bytes) {
    BLADE_FilterBank bank = make_bank(tiny_config);
    bank.filters[0].weights[0] = 2;
    bank.filters[0].variances[0] = 0.5f;
    bank.filters[0].residual = 1;
    ASSERT_TRUE(save_filter_bank(path, bank));
    // Compares the whole file, so a change of field order, width or symbol shows up here. Files
    // saved earlier would then no longer load the same way.
    EXPECT_EQ(content(), tiny_file);

    // Reading ends at the end marker, and bytes after it do no harm.
    write(tiny_file + "whatever follows");
    const auto loaded = load_filter_bank(path);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->filters.at(0).weights[0], 2);
}

TEST_F(BladeFile, keeps_an_array) {
    // The middle bank has no filters at all. The last one checks that reading still finds its
    // place after it.
    const auto array = make_array({small_config, {.filter_size = 3, .num_orientations = 0}, tiny_config}, 0.25f);
    ASSERT_TRUE(save_multiscale_filter_bank_array(path, array));
    const auto loaded = load_multiscale_filter_bank_array(path);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->noise_level, 0.25f);
    ASSERT_EQ(loaded->filter_banks.size(), 3u);
    for (std::size_t i = 0; i < 3; i++) {
        const BLADE_FilterBank &saved = array.filter_banks[i], &bank = loaded->filter_banks[i];
        ASSERT_TRUE(bank == saved);
        for (std::size_t k = 0; k < saved.filters.size(); k++) {
            // The filters are compared value by value, apart from the comparison of the banks
            // above.
            EXPECT_TRUE(std::ranges::equal(bank.filters[k].weights, saved.filters[k].weights));
            EXPECT_TRUE(std::ranges::equal(bank.filters[k].variances, saved.filters[k].variances));
            EXPECT_EQ(bank.filters[k].residual, saved.filters[k].residual);
        }
    }
    // The kind is part of the file, so an array isn't taken for a single bank.
    EXPECT_EQ(load_filter_bank(path).error().message, "ERROR: File read error: Not a blade FilterBank.");
}

TEST_F(BladeFile, is_refused_when_damaged) {
    // The first argument brings both numbers, as in "22 and expected=25", because the message has
    // them in the middle.
    const auto differ = [](const std::string& numbers, const char* reason) {
        return "ERROR: Expected two values to be equal. Actual=" + numbers + "\n    : " + reason;
    };
    const auto end_of_file = [](const std::string& what) {
        return "ERROR: EOF reached when attempting to read " + what;
    };
    // Each case overwrites bytes at one offset of the good file. With 18 (hex 12) as the place of
    // the structure info, the eight bytes read there are four zeros and the float 1, which give
    // 4575657221408423936. Sizes of 255 and 255 make 2 · 255 · 255 = 130050 weights, as many
    // variances and a residual, or 4 · 260101 = 1040404 bytes. Without orientations there are no
    // filters, so their 3 symbols of 25 stay unread.
    const struct {
        const char* name;
        std::size_t offset;
        const char* bytes;
        std::string message;
    } cases[] = {
        {"structure info beyond the end", 0, "ffffffff", end_of_file("8 bytes at offset 4294967295.")},
        {"structure info among the values", 0, "12",
         differ("4575657221408423936 and expected=18446744073709551615", "Structure marker not found")},
        {"4 billion symbols", 80, "ffffffff", end_of_file("17179869180 bytes at offset 84.")},
        {"end marker", 184, "fe",
         differ("18446744073709551614 and expected=18446744073709551615", "End-of-structure marker not found")},
        {"magic", 4, "00", "ERROR: File read error: Not a BLADE file."},
        {"version", 9, "04", "ERROR: File read error: Not the correct version of FilterBank."},
        {"17 taps", 15, "11", "ERROR: File read error: Too many tap weights."},
        {"more filters than symbols", 16, "ffff", "ERROR: File read error: Reading too many symbols."},
        {"filters larger than the file", 13, "ffff", end_of_file("1040404 bytes at offset 56.")},
        {"fewer filters than symbols", 16, "00", differ("22 and expected=25", "Did not read all symbols")},
        {"symbol's size", 84, "01", differ("4 and expected=1", "Structure mismatch symbol size")},
        {"symbol's tag", 85, "04", differ("3 and expected=4", "Structure mismatch symbol tag")},
        {"symbol's count", 174, "02", differ("1 and expected=2", "Structure mismatch symbol count")},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string bytes = from_hex(c.bytes);
        // Damages a fresh copy, so that the cases don't add up.
        write(std::string{tiny_file}.replace(c.offset, bytes.size(), bytes));
        const auto loaded = load_filter_bank(path);
        ASSERT_FALSE(loaded);
        EXPECT_EQ(loaded.error().message, c.message);
    }

    // Puts one byte between the filter and the structure info and moves the stored offset along to
    // 69. The marker is found there, but the values end at 68.
    write(std::string{tiny_file}.insert(68, 1, 'x').replace(0, 1, 1, char{69}));
    EXPECT_EQ(load_filter_bank(path).error().message,
              differ("68 and expected=69", "File read position does not reach structure info"));
    // The cuts fall before the stored offset, inside it, inside the first marker, among the
    // symbols and one byte before the end.
    for (const std::size_t size : {0u, 3u, 70u, 100u, 191u}) {
        write(tiny_file.substr(0, size));
        EXPECT_THAT(load_filter_bank(path).error().message, testing::StartsWith(end_of_file(""))) << size;
    }
    EXPECT_EQ(load_filter_bank("/no/such.blade").error().message, "File not found: /no/such.blade");
}

TEST_F(BladeFile, stays_as_it_was_when_saving_fails) {
    write(tiny_file);
    // The number of orientations takes one byte in the file, and 256 doesn't fit. The failure must
    // not cost the file that is already there.
    EXPECT_FALSE(save_filter_bank(path, make_bank({.filter_size = 1, .num_orientations = 256})));
    EXPECT_EQ(content(), tiny_file);
    // A regular file can't be a directory, so nothing can be created below it.
    EXPECT_FALSE(save_filter_bank(path / "below a file", make_bank(tiny_config)));
}

TEST_F(BladeFile, keeps_a_checkpoint_for_its_own_configuration) {
    BLADE_Checkpoint saved;
    saved.reset(small_config);
    // 59 · 60 / 2, where 59 is 7 · 7 + 3 · 3 + 1.
    ASSERT_EQ(saved.accumulators_per_filter(), 1770u);
    // Counter and sample counts lie beyond 32 bits, and the accumulators have no exact float
    // value. Storing them in a narrower type would change them and fail the comparison below.
    saved.counter = 1ull << 40;
    std::iota(saved.accumulators.begin(), saved.accumulators.end(), 0.1);
    std::iota(saved.sample_counts.begin(), saved.sample_counts.end(), 1ull << 33);
    ASSERT_TRUE(save_checkpoint(path, saved));

    const struct {
        void (*change)(BLADE_Checkpoint&);
        const char* message;
    } others[] = {
        {[](BLADE_Checkpoint& c) { c.filter_size = 5; },
         "Actual=5 and expected=7\n    : Filter size in checkpoint differs"},
        {[](BLADE_Checkpoint& c) { c.tap_weights[1] = 1; },
         "Actual=1.000000 and expected=6.000000\n    : Tap weights differ in checkpoint file"},
        {[](BLADE_Checkpoint& c) { c.max_snr = 8; }, "Buckets in checkpoint differ"},
    };
    // Each checkpoint differs from the saved one in a single field. "Actual" is the value in
    // memory and "expected" the one in the file.
    for (const auto& other : others) {
        BLADE_Checkpoint checkpoint{small_config};
        other.change(checkpoint);
        EXPECT_THAT(load_checkpoint(path, checkpoint, true).error().message, testing::EndsWith(other.message));
        // A refused load must not have taken over the counter.
        EXPECT_EQ(checkpoint.counter, 0u);
    }

    // Without verification the checkpoint starts with another configuration and takes the one from
    // the file, along with matching sizes.
    for (const bool verify : {true, false}) {
        BLADE_Checkpoint checkpoint{verify ? small_config : tiny_config};
        ASSERT_TRUE(load_checkpoint(path, checkpoint, verify));
        EXPECT_TRUE(checkpoint == small_config);
        EXPECT_EQ(checkpoint.counter, saved.counter);
        EXPECT_TRUE(checkpoint.accumulators == saved.accumulators);
        EXPECT_EQ(checkpoint.sample_counts, saved.sample_counts);
    }

    // Saving accepts a count list that is one short. Loading finds the mismatch, even without
    // verification.
    saved.sample_counts.pop_back();
    ASSERT_TRUE(save_checkpoint(path, saved));
    EXPECT_EQ(load_checkpoint(path, saved, false).error().message,
              "ERROR: File read error: Number of filters mismatch..");
}

}  // namespace
}  // namespace vantrel::BLADE
