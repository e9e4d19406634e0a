#pragma once

#include "tests/src/vexif/samples/TiffBuilder.h"

/// Small photo files as cameras write them, without image data worth decoding.
namespace vexif::test {

/// A Nikon D750 with a 24-70mm f/2.8: a thumbnail in IFD0, the raw image in a SubIFD, encrypted lens data.
Bytes make_nef(ByteOrder order);

/// Two colour matrices, and a raw image of 64 × 48 pixels that LibRaw can open.
Bytes make_dng(ByteOrder order);

/// A Canon EOS 5D with a lens that its maker notes tell only by number; a thumbnail in IFD1.
Bytes make_jpeg(ByteOrder order);

Bytes make_raf();
Bytes make_cr3();

/// Puts an EXIF structure (or none, when empty) and a frame header of 3000 × 2000 pixels into a JPEG file.
Bytes wrap_in_jpeg(const Bytes& exif);

}  // namespace vexif::test
