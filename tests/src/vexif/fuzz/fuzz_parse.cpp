#include "vexif/lens.h"
#include "vexif/read.h"
#include "vexif/write.h"

/// Whatever the bytes are, reading them must end, and the record must be good for everything that uses it.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const auto exif = vexif::parse_exif_buffer(reinterpret_cast<const std::byte*>(data), size);
    if (exif) {
        (void)vexif::identify_lens(*exif);
        (void)vexif::write_exif_app1(*exif);
    }
    return 0;
}
