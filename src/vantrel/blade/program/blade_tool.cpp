// For developers: trains the denoiser's filters, and shows what is in their files.

#include <HalideRuntime.h>

#include <algorithm>
#include <cxxopts.hpp>
#include <thread>

#include "vantrel/blade/reports/reports.h"
#include "vantrel/blade/training/trainer.h"

namespace {

using namespace vantrel;
using namespace vantrel::BLADE;

/// The trainer keeps all threads busy with whole scenes, which are too small to be worth sharing.
int run_loop_serially(void* context, halide_task_t task, int first, int count, std::uint8_t* closure) {
    for (int i = first; i < first + count; i++) {
        if (const int code = task(context, i, closure)) return code;
    }
    return 0;
}

/// An empty `checkpoint_path` means none.
Result<void> train_into(const std::filesystem::path& path, const std::filesystem::path& checkpoint_path,
                        const TrainingOptions& options) {
    if (options.scenes == 0 || options.threads < 1) return Error{.message = "Training needs a scene and a thread."};
    halide_set_custom_do_par_for(run_loop_serially);

    BLADE_Checkpoint checkpoint{trained_config()};
    if (std::filesystem::exists(checkpoint_path)) {
        if (auto loaded = load_checkpoint(checkpoint_path, checkpoint, true); !loaded) return loaded;
    }
    if (std::ranges::any_of(checkpoint.sample_counts, std::identity{})) {
        resume_training(checkpoint, options);
    } else {
        checkpoint = train(options);
    }
    if (!checkpoint_path.empty()) {
        if (auto saved = save_checkpoint(checkpoint_path, checkpoint); !saved) return saved;
    }
    return save_multiscale_filter_bank_array(path, solve_filters(checkpoint, options.threads));
}

void report(const BLADE_FilterBank& bank) {
    print_technical_overview(bank);
    print_filter_bank(bank);
}

Result<void> report_bank(const std::filesystem::path& path) {
    const auto bank = load_filter_bank(path);
    if (!bank) return bank.error();
    report(*bank);
    return {};
}

Result<void> report_array(const std::filesystem::path& path) {
    const auto array = load_multiscale_filter_bank_array(path);
    if (!array) return array.error();
    for (const BLADE_FilterBank& bank : array->filter_banks) report(bank);
    return {};
}

Result<void> report_checkpoint(const std::filesystem::path& path) {
    BLADE_Checkpoint checkpoint;
    if (auto loaded = load_checkpoint(path, checkpoint, false); !loaded) return loaded;
    print_technical_overview(checkpoint);
    print_checkpoint_stats(checkpoint);
    return {};
}

Result<void> run(int argc, char** argv) {
    std::string output, checkpoint, bank, array, statistics;
    TrainingOptions training{.threads = static_cast<int>(std::max(std::thread::hardware_concurrency(), 1u))};
    cxxopts::Options options("blade_tool", "Trains the denoiser's filters, and shows what is in their files.");
    auto add = options.add_options();
    add("train", "Train a filter-bank array", cxxopts::value(output), "FILE");
    add("scenes", fmt::format("How many scenes to train on, by default {}", training.scenes),
        cxxopts::value(training.scenes), "N");
    add("threads", "How many threads train, by default one for each core", cxxopts::value(training.threads), "N");
    add("checkpoint", "Go on from this checkpoint if it exists, and keep the new one there", cxxopts::value(checkpoint),
        "FILE");
    add("report-array", "Show the filters of a filter-bank array", cxxopts::value(array), "FILE");
    add("report-bank", "Show the filters of a single bank", cxxopts::value(bank), "FILE");
    add("report-checkpoint", "Show how many samples each filter has", cxxopts::value(statistics), "FILE");
    add("h,help", "Show this");
    if (options.parse(argc, argv).count("help") > 0) {
        fmt::print("{}", options.help());
        return {};
    }

    if (!output.empty()) return train_into(output, checkpoint, training);
    if (!array.empty()) return report_array(array);
    if (!bank.empty()) return report_bank(bank);
    if (!statistics.empty()) return report_checkpoint(statistics);
    return Error{.message = options.help()};
}

}  // namespace

int main(int argc, char** argv) {
    try {
        const auto result = run(argc, argv);
        if (result) return EXIT_SUCCESS;
        const Error& error = result.error();
        fmt::print("{}\n", error.message);
        if (!error.reason.empty()) fmt::print(stderr, "{}\n", error.reason);
        if (error.system_error) fmt::print(stderr, "{}\n", error.system_error.message());
    } catch (const std::exception& exception) {
        fmt::print("{}\n", exception.what());
    }
    return EXIT_FAILURE;
}
