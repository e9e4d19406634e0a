#include "quillfaren/thumbnails/ThumbnailProvider.h"

#include "quillfaren/thumbnails/detail/ThumbDB.h"
#include "quillfaren/thumbnails/detail/log.h"

namespace quillfaren {
namespace {

namespace fs = std::filesystem;
namespace jrs = vantrel::jrs;
using vantrel::Error;
using vantrel::LODRef;
using vantrel::Result;

constexpr const char* database_name = "quillfaren.thumb_db";

bool has_space(const fs::path& folder) {
    constexpr std::uintmax_t needed_bytes = 2 << 20;
    std::error_code unknown;
    const auto space = fs::space(folder, unknown);
    return !unknown && space.available > needed_bytes;
}

/// The folder's path as the name of one file.
std::string flat_name(const fs::path& folder) {
    std::string name = folder.string();
    for (char& c : name) {
        if (std::string_view(" !\"#$%&'*+/:<=>?@\\`{|}").find(c) != std::string_view::npos) c = '_';
    }
    return name;
}

/// The folder's own database, or else one in the temporary folder.
Result<std::unique_ptr<ThumbDB>> open_database(const fs::path& folder, std::uint64_t photo_count) {
    const auto open = [&](const fs::path& path, unsigned mode) {
        auto db = ThumbDB::open(path, photo_count, mode);
        if (db) log::thumbdb().info("Created thumbnail database: {}", path.string());
        return db;
    };
    const auto own = folder / database_name;
    std::error_code missing;
    if (has_space(folder) || fs::file_size(own, missing) > 0) {
        auto db = open(own, 0666);
        // Another program that shows this folder uses it.
        if (db || db.error().system_error == std::errc::operation_would_block) return db;
        log::thumbdb().info("{} keeps no thumbnails itself. {}", folder.string(), db.error());
    }
    const auto temporary = fs::temp_directory_path(missing);
    if (missing || !has_space(temporary)) {
        return Error{.context = "thumbdb", .message = "not enough space to make thumbnail database"};
    }
    return open(temporary / (flat_name(folder) + database_name), 0600);
}

}  // namespace

ThumbnailProvider::ThumbnailProvider(vantrel::Engine& engine, std::unique_ptr<ThumbDB> db, int semaphore)
    : engine_(engine), db_(std::move(db)), semaphore_(semaphore) {}

ThumbnailProvider::~ThumbnailProvider() = default;

LODRef ThumbnailProvider::get_thumbnail(const std::shared_ptr<photo::Photo>& photo,
                                        const std::shared_ptr<vantrel::EngineDataFrame>& frame,
                                        const std::shared_ptr<jrs::SemaphoreToken>& token) {
    auto& jobs = engine_.jobs();
    const auto [lod, lod_op] = frame->lods[ThumbDB::stored_lod].acquire(jobs, true);
    if (lod_op == jrs::AcquireOp::LOCKED) return lod;

    // What went wrong earlier, such as loading a photo that nobody wanted any more, may go well now.
    if (const auto known = photo->thumbdb_entry_offset.lock(); known && known.is_ready() && known.has_error()) {
        photo->thumbdb_entry_offset.replace_control_block();
    }
    const auto [entry, entry_op] = photo->thumbdb_entry_offset.acquire(jobs, true);
    if (entry_op == jrs::AcquireOp::CREATED) {
        photo->thumbdb_entry_offset_ref = entry;
        const auto file = PhotoFileIdentity::of(photo->path);
        const auto found = file ? db_->find(*file) : std::nullopt;
        if (!found) {
            engine_.schedule_lod(frame, lod, ThumbDB::stored_lod, token);
            if (file) {
                store_when_ready(*file, frame, lod, entry);
            } else {
                entry.set_failed(file.error());
            }
            return lod;
        }
        entry.produce(static_cast<long>(*found));
    }
    load(photo, frame, lod, entry, token);
    return lod;
}

void ThumbnailProvider::store_when_ready(PhotoFileIdentity file, const std::shared_ptr<vantrel::EngineDataFrame>& frame,
                                         const LODRef& lod, const EntryRef& entry) {
    auto job = jrs::make_job(engine_.jobs(), "store_thumbnail", file.filename);
    // Before other photos are loaded: until it has run, this one stays in memory.
    job->priority = 44000;
    job->semaphore_token = engine_.jobs().create_semaphore_token(semaphore_);
    job->set_dependencies(lod, frame->color_info);
    job->set_products(entry);
    // The frame tells the urgency of the jobs that load the photo.
    job->set_task([self = shared_from_this(), file = std::move(file), frame](
                      const std::unique_ptr<vantrel::EngineDataFrameLOD>& image,
                      const vantrel::ds::ColorInfo& color_info, EntryRef& product) {
        const auto stored = self->db_->store(file, color_info, *image);
        if (!stored) {
            product.set_failed(stored.error());
            return jrs::Job::Status::FAILED;
        }
        product.produce(static_cast<long>(*stored));
        return jrs::Job::Status::SUCCESS;
    });
    job->submit();
}

void ThumbnailProvider::load(const std::shared_ptr<photo::Photo>& photo,
                             const std::shared_ptr<vantrel::EngineDataFrame>& frame, const LODRef& lod,
                             const EntryRef& entry, const std::shared_ptr<jrs::SemaphoreToken>& token) {
    auto job = jrs::make_job(engine_.jobs(), "load_thumbnail", photo->path.filename().string());
    job->weight = 0.2F;
    job->priority_function = photo::create_priority_indicator(photo);
    job->set_dependencies(jrs::optional(entry));
    job->set_products(lod);
    job->set_task([self = shared_from_this(), frame, token](const Result<long*>& offset, LODRef& product) {
        auto& engine = self->engine_;
        auto thumbnail = offset ? self->db_->load(static_cast<std::uint64_t>(**offset)) : offset.error();
        if (!thumbnail) {
            log::thumbdb().debug("{} comes from the raw file. {}", frame->name, thumbnail.error());
            engine.schedule_lod(frame, product, ThumbDB::stored_lod, token);
            return;
        }
        log::thumbdb().debug("Loaded thumbnail (LoD {}): {}x{}x3 for {}", thumbnail->lod.lod,
                             thumbnail->lod.image.width(), thumbnail->lod.image.height(), frame->name);
        const auto [color_info, op] = frame->color_info_resource.acquire(engine.jobs(), true);
        if (op == jrs::AcquireOp::CREATED) color_info.produce(thumbnail->color_info);
        product.produce(std::make_unique<vantrel::EngineDataFrameLOD>(std::move(thumbnail->lod)));
    });
    job->submit();
}

ThumbnailProviders::ThumbnailProviders(vantrel::Engine& engine)
    : engine_(engine), semaphore_(engine.jobs().create_semaphore(1, "semaphore thumbdb")) {}

std::shared_ptr<ThumbnailProvider> ThumbnailProviders::open(const fs::path& folder, std::uint64_t photo_count) {
    const std::lock_guard lock(mutex_);
    auto& known = providers_[folder];
    if (auto provider = known.lock()) return provider;
    auto db = open_database(folder, photo_count);
    if (!db) {
        log::thumbdb().warn("{} has no thumbnail database. {}", folder.string(), db.error());
        return nullptr;
    }
    auto provider = std::make_shared<ThumbnailProvider>(engine_, *std::move(db), semaphore_);
    known = provider;
    return provider;
}

}  // namespace quillfaren
