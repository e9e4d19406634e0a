#pragma once

#include <array>
#include <string>
#include <string_view>
#include <utility>

#include "vexif/ExifData.h"

namespace vexif {

/// Up to 8 names, the likeliest first; the remaining ones are empty.
using LensNames = std::array<std::string, 8>;

/// The names of the lens that took the photo. One name when the file tells the lens, several when the maker's lens
/// number stands for several lenses and nothing chooses among them, none when the file says nothing.
LensNames identify_lens(const ExifData& exif);

/// Cameras write "----" and the like for a lens that they don't know.
bool is_lens_name(std::string_view text);

/// Takes the maker off the front of a camera's or lens's name: ("", "NIKON D750") gives ("Nikon", "D750").
///
/// A known maker is recognised in any case and returned in its usual spelling. Otherwise the given maker is taken off
/// when the name starts with it and a blank. A name that starts with neither comes back whole, with the given maker.
/// The results refer to the arguments or to static texts.
std::pair<std::string_view, std::string_view> split_lens_maker(std::string_view maker, std::string_view name);

}  // namespace vexif
