#include "quillfaren/photo/PhotosInUse.h"

#include <algorithm>
#include <array>
#include <random>

#include "tests/src/quillfaren/photo/PhotoFolder.h"

namespace quillfaren::photo {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t photo_count = 5;

/// One of several programs that show the same folder.
struct Viewer {
    /// Where it has found each photo.
    std::array<fs::path, photo_count> files{};
    EditSequence sequence{};
    PhotosInUse in_use{};

    std::shared_ptr<Photo> photo(std::size_t i) const { return sequence.find_photo(files[i]); }
    void read_folder(const std::array<fs::path, photo_count>& now, vantrel::jrs::JobSystem& jobs) {
        auto found = sequence.rescanner(in_use.hold())(jobs);
        ASSERT_TRUE(found);
        sequence.take(*std::move(found), in_use);
        for (const auto& photo : sequence.photos) {
            if (!photo->file()->is_content_known()) photo->read_exif_data(jobs);
        }
        files = now;
    }
};

class SharedFolder : public PhotoFolder {
protected:
    std::size_t below(std::size_t end) { return random() / 7 % end; }

    /// With its sidecar.
    static void rename(const fs::path& from, const fs::path& to) {
        fs::rename(from, to);
        std::error_code missing;
        fs::rename(fs::path(from).replace_extension(".qfa"), fs::path(to).replace_extension(".qfa"), missing);
    }
    /// As programs do that write a copyright.
    void write_into(const fs::path& photo) {
        std::string content = read(photo.filename());
        for (int i = 0; i < 8; ++i) content[below(1000)] = static_cast<char>(below(256));
        write("new", content);
        fs::rename(folder / "new", photo);
    }

    std::minstd_rand random{1};
};

TEST_F(SharedFolder, keeps_all_that_anybody_does) {
    std::array<fs::path, photo_count> files;
    for (fs::path& file : files) {
        std::string content(40'000, '\0');
        std::ranges::generate(content, [&] { return static_cast<char>(below(256)); });
        file = write(fmt::format("{}.nef", &file - files.data()), content);
    }
    std::array<Viewer, 2> viewers;
    for (Viewer& viewer : viewers) {
        viewer.sequence.directory = folder;
        viewer.read_folder(files, jobs);
    }
    // The first user gives stars, and the second one exposes.
    std::array<std::array<int, photo_count>, 2> done{};
    const auto value_of = [&](std::size_t user, std::size_t i) {
        const auto edit = viewers[user].photo(i)->first_edit();
        return user == 0 ? edit->rating : static_cast<int>(edit->adjustments->base_exposure.value);
    };
    // Photos that have been renamed or written into, and who has seen it.
    std::array<std::array<bool, 2>, photo_count> is_known;
    is_known.fill({true, true});
    for (int step = 0; step < 600; ++step) {
        SCOPED_TRACE(step);
        const std::size_t user = below(2), i = below(photo_count), other = below(photo_count);
        Viewer& viewer = viewers[user];
        const auto photo = viewer.photo(i);
        const bool is_settled = is_known[i] == std::array{true, true} && is_known[other] == std::array{true, true};
        const std::size_t deed = below(20);
        if (deed < 8) {
            const int value = done[user][i] = static_cast<int>(below(6));
            const auto edit = photo->first_edit();
            if (user == 0) {
                edit->rating = static_cast<std::int8_t>(value);
            } else {
                edit->adjustments->base_exposure.set(static_cast<float>(value));
                edit->adjustments->modified_groups |= vantrel::adjustment_groups::base_exposure;
            }
        } else if (deed < 16) {
            if (photo->save_sidecar(jobs)) photo->catch_up_with_others();
        } else if (deed == 16 && is_settled) {
            write_into(files[i]);
            is_known[i] = {};
        } else if (deed == 17 && is_settled && i != other) {
            rename(files[i], folder / "aside.nef");
            rename(files[other], files[i]);
            rename(folder / "aside.nef", files[other]);
            std::swap(files[i], files[other]);
            is_known[i] = is_known[other] = {};
        } else if (deed == 18) {
            viewer.read_folder(files, jobs);
            for (auto& known : is_known) known[user] = true;
        }
        for (std::size_t each = 0; each < photo_count; ++each) {
            ASSERT_EQ(value_of(user, each), done[user][each]) << each;
        }
    }
    for (Viewer& viewer : viewers) {
        viewer.read_folder(files, jobs);
        for (const auto& photo : viewer.sequence.photos) EXPECT_TRUE(photo->save_sidecar(jobs));
    }
    for (std::size_t i = 0; i < photo_count; ++i) {
        const auto edit = open(files[i].filename())->first_edit();
        EXPECT_EQ(edit->rating, done[0][i]);
        EXPECT_EQ(edit->adjustments->base_exposure.value, static_cast<float>(done[1][i]));
    }
}

}  // namespace
}  // namespace quillfaren::photo
