#include "vexif/detail/maker_notes.h"

#include <algorithm>
#include <string_view>

#include "vexif/detail/tags.h"
#include "vexif/detail/trace_line.h"

namespace vexif::detail {
namespace {

void read_nikon_directory(ExifData& exif, const tiff::Directory& note, std::uint64_t base) {
    constexpr std::uint16_t tag_linearization_table = 0x0096;
    if (const auto table = note.find(tag_linearization_table); table && table->count() > 0) {
        exif.linearization_table = {true, base + table->offset(), static_cast<std::uint32_t>(table->bytes().size())};
    }
}

void read_nikon_note(ExifData& exif, const Section& tiff, const tiff::Entry& note) {
    // Current notes hold a whole TIFF structure behind "Nikon", a NUL and a version.
    constexpr std::uint64_t header_size = 10;
    const Section inner = tiff.part(note.offset() + header_size, tiff.bytes.size());
    if (note.text() != "Nikon") return;
    const auto file = tiff::File::open(inner.bytes);
    const auto directory = file ? file->first_directory() : std::nullopt;
    if (!directory) return;
    exif.maker_note_kind = MakerNoteKind::nikon;
    trace_line(2, "Nikon maker note: %zu entries", directory->size());
    read_nikon_directory(exif, *directory, inner.offset);
}

}  // namespace

void read_canon_note(ExifData& exif, const tiff::Directory& note) {
    exif.maker_note_kind = MakerNoteKind::canon;
    trace_line(2, "Canon maker note: %zu entries", note.size());
}

void read_maker_note(ExifData& exif, const Section& tiff, const tiff::Entry& note) {
    if (note.text() == "Nikon") read_nikon_note(exif, tiff, note);
}

}  // namespace vexif::detail
