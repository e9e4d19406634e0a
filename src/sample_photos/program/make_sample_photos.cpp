#include <fmt/format.h>

#include "sample_photos/photos.h"

int main(int argument_count, char** arguments) {
    if (argument_count != 2 || arguments[1][0] == '-') {
        fmt::print(stderr,
                   "usage: make_sample_photos FOLDER\nWrites some twenty raw photos, drawn by the program, into the "
                   "folder.\n");
        return 2;
    }
    const auto written =
        sample_photos::write_photos(arguments[1], [](const std::string& file_name) { fmt::print("{}\n", file_name); });
    if (written) return 0;
    fmt::print(stderr, "{}\n", written.error());
    return 1;
}
