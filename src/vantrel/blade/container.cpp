#include "vantrel/blade/container.h"

#include <bit>
#include <cstring>
#include <limits>

#include "vantrel/common/MappedFile.h"
#include "vantrel/common/atomic_file.h"

namespace vantrel::BLADE {
namespace {

static_assert(std::endian::native == std::endian::little && sizeof(BLADE_Symbol) == 4);

constexpr std::uint32_t magic = 0xB1ADE;
constexpr std::uint32_t version = 5;
constexpr std::uint64_t marker = 0xFFFFFFFFFFFFFFFF;

constexpr std::uint8_t unsigned_tag = 3;
constexpr std::uint8_t float_tag = 4;
constexpr std::uint8_t float_array_tag = 12;

template <typename T>
void append(std::string& bytes, const T& value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

Error file_error(std::string message) { return {.context = "blade", .message = std::move(message)}; }

}  // namespace

BLADE_Writer::BLADE_Writer(std::size_t expected_bytes) {
    bytes_.reserve(expected_bytes);
    bytes_.resize(sizeof(std::uint32_t));
}

void BLADE_Writer::write_u8(std::int64_t value) {
    const auto byte = static_cast<std::uint8_t>(value);
    if (byte != value) unfit_ = fmt::format("{} does not fit into a byte", value);
    write({1, unsigned_tag, 1}, &byte);
}

void BLADE_Writer::write_u32(std::uint32_t value) { write({4, unsigned_tag, 1}, &value); }
void BLADE_Writer::write_u64(std::uint64_t value) { write({8, unsigned_tag, 1}, &value); }
void BLADE_Writer::write_f32(float value) { write({4, float_tag, 1}, &value); }
void BLADE_Writer::write_f64(double value) { write({8, float_tag, 1}, &value); }

void BLADE_Writer::write_f32_array(std::span<const float> values) {
    const auto count = static_cast<std::uint16_t>(values.size());
    if (count != values.size()) unfit_ = fmt::format("an array of {} values is too long", values.size());
    write({4, float_array_tag, count}, values.data());
}

void BLADE_Writer::write(const BLADE_Symbol& symbol, const void* values) {
    bytes_.append(static_cast<const char*>(values), std::size_t{symbol.element_size} * symbol.count);
    append(symbols_, symbol);
}

Result<std::string> BLADE_Writer::finish() && {
    const auto info_offset = static_cast<std::uint32_t>(bytes_.size());
    if (info_offset != bytes_.size()) unfit_ = fmt::format("{} bytes are too many", bytes_.size());
    if (!unfit_.empty()) return file_error(fmt::format("ERROR: File write error: {}.", unfit_));

    std::memcpy(bytes_.data(), &info_offset, sizeof info_offset);
    append(bytes_, marker);
    append(bytes_, static_cast<std::uint32_t>(info_offset - sizeof info_offset));
    append(bytes_, static_cast<std::uint32_t>(symbols_.size() / sizeof(BLADE_Symbol)));
    bytes_ += symbols_;
    append(bytes_, marker);
    return std::move(bytes_);
}

BLADE_Reader::BLADE_Reader(std::span<const std::byte> bytes) : bytes_(bytes) {
    position_ = info_offset_ = read_raw<std::uint32_t>();
    read_structure_info();
    position_ = sizeof info_offset_;
}

void BLADE_Reader::read_structure_info() {
    read_marker("Structure marker not found");
    read_raw<std::uint32_t>();  // The size of the values, which the offset has told already.
    const std::uint64_t size = read_raw<std::uint32_t>() * std::uint64_t{sizeof(BLADE_Symbol)};
    if (!has_bytes(size)) return;
    symbols_ = bytes_.subspan(position_, size);
    position_ += size;
    read_marker("End-of-structure marker not found");
}

void BLADE_Reader::read_marker(const char* reason) { expect_equal(read_raw<std::uint64_t>(), marker, reason); }

template <typename T>
T BLADE_Reader::read_raw() {
    T value{};
    if (!has_bytes(sizeof value)) return value;
    std::memcpy(&value, &bytes_[position_], sizeof value);
    position_ += sizeof value;
    return value;
}

template <typename T>
T BLADE_Reader::read_value(std::uint8_t tag) {
    return take_symbol(sizeof(T), tag, 1) ? read_raw<T>() : T{};
}

std::uint8_t BLADE_Reader::read_u8() { return read_value<std::uint8_t>(unsigned_tag); }
std::uint32_t BLADE_Reader::read_u32() { return read_value<std::uint32_t>(unsigned_tag); }
std::uint64_t BLADE_Reader::read_u64() { return read_value<std::uint64_t>(unsigned_tag); }
float BLADE_Reader::read_f32() { return read_value<float>(float_tag); }
double BLADE_Reader::read_f64() { return read_value<double>(float_tag); }

void BLADE_Reader::read_f32_array(std::span<float> values) {
    if (!take_symbol(sizeof(float), float_array_tag, values.size()) || values.empty()) return;
    if (values.size_bytes() > bytes_.size() - position_) {
        fail_with(fmt::format("ERROR: EOF reached when attempting to read array of {} times {} bytes at offset {}.",
                              values.size(), sizeof(float), position_));
        return;
    }
    std::memcpy(values.data(), &bytes_[position_], values.size_bytes());
    position_ += values.size_bytes();
}

bool BLADE_Reader::has_room_for(std::uint64_t count, std::uint64_t values_each, std::uint64_t bytes_each) {
    if (count > (symbols_.size() / sizeof(BLADE_Symbol) - next_symbol_) / values_each) fail("Reading too many symbols");
    std::uint64_t size = 0;
    if (__builtin_mul_overflow(count, bytes_each, &size)) size = std::numeric_limits<std::uint64_t>::max();
    return has_bytes(size);
}

bool BLADE_Reader::take_symbol(std::size_t element_size, std::size_t tag, std::size_t count) {
    if (!has_room_for(1, 1, 0)) return false;
    BLADE_Symbol symbol;
    std::memcpy(&symbol, &symbols_[next_symbol_++ * sizeof symbol], sizeof symbol);
    return expect_equal(element_size, symbol.element_size, "Structure mismatch symbol size") &&
           expect_equal(tag, symbol.tag, "Structure mismatch symbol tag") &&
           expect_equal(count, symbol.count, "Structure mismatch symbol count");
}

bool BLADE_Reader::has_bytes(std::uint64_t size) {
    if (!has_failed() && (position_ > bytes_.size() || size > bytes_.size() - position_)) {
        fail_with(fmt::format("ERROR: EOF reached when attempting to read {} bytes at offset {}.", size, position_));
    }
    return !has_failed();
}

bool BLADE_Reader::expect_equal(std::uint64_t actual, std::uint64_t expected, const char* reason) {
    if (actual != expected) fail_with(mismatch_error(std::to_string(actual), std::to_string(expected), reason).message);
    return !has_failed();
}

void BLADE_Reader::fail(std::string_view reason) { fail_with(fmt::format("ERROR: File read error: {}.", reason)); }

void BLADE_Reader::fail_with(std::string message) {
    if (!has_failed()) failure_ = std::move(message);
}

Result<void> BLADE_Reader::finish() {
    expect_equal(next_symbol_, symbols_.size() / sizeof(BLADE_Symbol), "Did not read all symbols");
    expect_equal(position_, info_offset_, "File read position does not reach structure info");
    if (has_failed()) return file_error(failure_);
    return {};
}

Result<void> load_file(const std::filesystem::path& path, const FileKind& kind,
                       const std::function<void(BLADE_Reader&)>& read_content) {
    const auto file = MappedFile::open(path);
    if (!file) {
        Error error = file_error(fmt::format("File not found: {}", path.string()));
        error.system_error = file.error().system_error;
        return error;
    }
    BLADE_Reader reader(file->bytes());
    if (reader.read_u32() != magic) reader.fail(kind.wrong_magic);
    if (reader.read_u8() != kind.number) reader.fail(kind.wrong_kind);
    if (reader.read_u32() != version) reader.fail(kind.wrong_version);
    read_content(reader);
    if (!file->is_whole()) reader.fail("The file was shortened meanwhile");
    return reader.finish();
}

Result<void> save_file(const std::filesystem::path& path, const FileKind& kind,
                       const std::function<void(BLADE_Writer&)>& write_content, std::size_t expected_bytes) {
    BLADE_Writer writer(expected_bytes);
    writer.write_u32(magic);
    writer.write_u8(kind.number);
    writer.write_u32(version);
    write_content(writer);
    const auto bytes = std::move(writer).finish();
    if (!bytes) return bytes.error();
    return write_file_atomically(path, *bytes);
}

Error mismatch_error(std::string_view actual, std::string_view expected, std::string_view reason) {
    return file_error(fmt::format("ERROR: Expected two values to be equal. Actual={} and expected={}\n    : {}", actual,
                                  expected, reason));
}

}  // namespace vantrel::BLADE
