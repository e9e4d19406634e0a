#include "quillfaren/ai/DarknetObjectDetection.h"

#include "neural/read_graph_model.h"
#include "quillfaren/ai/detail/boxes.h"
#include "quillfaren/ai/detail/log.h"

namespace quillfaren::ai {
namespace {

constexpr int input_side = 300;
constexpr float least_confidence = 0.3F;
constexpr float most_overlap = 0.45F;
/// The network ends in several heads. Each looks at a grid of its own, and gives a list of boxes and one of scores.
constexpr int head_count = 6;

// By COCO's ids, of which some are not in use.
// clang-format off
constexpr const char* class_names[] = {
    "", "person", "bicycle", "car", "motorcycle", "airplane", "bus", "train", "truck", "boat",
    "traffic light", "fire hydrant", "", "stop sign", "parking meter", "bench", "bird", "cat", "dog", "horse",
    "sheep", "cow", "elephant", "bear", "zebra", "giraffe", "", "backpack", "umbrella", "",
    "", "handbag", "tie", "suitcase", "frisbee", "skis", "snowboard", "sports ball", "kite", "baseball bat",
    "baseball glove", "skateboard", "surfboard", "tennis racket", "bottle", "", "wine glass", "cup", "fork", "knife",
    "spoon", "bowl", "banana", "apple", "sandwich", "orange", "broccoli", "carrot", "hot dog", "pizza",
    "donut", "cake", "chair", "couch", "potted plant", "bed", "", "dining table", "", "",
    "toilet", "", "tv", "laptop", "mouse", "remote", "keyboard", "cell phone", "microwave", "oven",
    "toaster", "sink", "refrigerator", "", "book", "clock", "vase", "scissors", "teddy bear", "hair drier",
    "toothbrush",
};
// clang-format on
constexpr std::size_t class_count = std::size(class_names);
static_assert(class_count == 91);

neural::GraphPart wanted_part() {
    neural::GraphPart part{.input = "Preprocessor/sub", .outputs = {}, .constants = {"Postprocessor/ExpandDims"}};
    for (const char* predictor : {"BoxEncodingPredictor", "ClassPredictor"}) {
        for (int head = 0; head < head_count; ++head) {
            part.outputs.push_back(fmt::format("BoxPredictor_{}/{}/BiasAdd", head, predictor));
        }
    }
    return part;
}

neural::Tensor network_input(const DarknetObjectDetection::Image& image) {
    neural::Tensor input(input_side, input_side, 3);
    for (int y = 0; y < input_side; ++y) {
        for (int x = 0; x < input_side; ++x) {
            for (int c = 0; c < 3; ++c) input.at(y, x)[c] = 2 * image(x, y, c) - 1;
        }
    }
    return input;
}

std::vector<float> joined(std::span<const neural::Tensor> heads) {
    std::vector<float> values;
    for (const auto& head : heads) values.insert(values.end(), head.values.begin(), head.values.end());
    return values;
}

/// The lowest id wins a tie.
std::size_t best_class(const float* logits) {
    std::size_t best = 1;
    for (std::size_t id = 2; id < class_count; ++id) {
        if (logits[id] > logits[best] && *class_names[id] != 0) best = id;
    }
    return best;
}

/// `changes` moves the anchor down and right, and stretches its height and width.
DetectedObject decode_box(const float* anchor, const float* changes) {
    const Eigen::Array2f low{anchor[1], anchor[0]}, high{anchor[3], anchor[2]};
    DetectedObject box;
    box.center = (low + high) / 2 + 0.1F * Eigen::Array2f{changes[1], changes[0]} * (high - low);
    box.extent = (high - low) / 2 * (0.2F * Eigen::Array2f{changes[3], changes[2]}).exp();
    return box;
}

}  // namespace

bool DarknetObjectDetection::load() {
    const auto description = folder_ / "model.json";
    logger().debug("Loading network: {}", description.string());
    auto model = neural::read_graph_model(description, wanted_part());
    if (!model) {
        logger().warn("Objects will not be detected. {}: {}", description.string(), model.error());
        return false;
    }
    network_ = std::move(model->network);
    anchors_ = std::move(model->constants.front());
    logger().trace("Done");
    logger().debug("Network input: {}x{}x{}", input_side, input_side, 3);
    return true;
}

DarknetObjectDetection::InputSize DarknetObjectDetection::input_size() const {
    return network_ ? InputSize{input_side, input_side} : InputSize{0, 0};
}

std::vector<DetectedObject> DarknetObjectDetection::detect(const Image& image) const {
    if (!network_) return {};
    VANTREL_ASSERT(image.width() == input_side && image.height() == input_side, "The image has the input size.");
    logger().trace("Running detector network...");
    const auto heads = network_->run(network_input(image));
    if (!heads) {
        logger().warn("Objects cannot be detected. {}", heads.error());
        return {};
    }
    logger().trace("Done");
    const auto changes = joined(std::span(*heads).first(head_count));
    const auto logits = joined(std::span(*heads).last(head_count));
    const std::size_t anchor_count = anchors_.size() / 4;
    if (changes.size() != 4 * anchor_count || logits.size() != class_count * anchor_count) {
        logger().warn("Objects cannot be detected: the network's answer doesn't suit its {} anchors.", anchor_count);
        return {};
    }

    std::vector<DetectedObject> candidates;
    for (std::size_t i = 0; i < anchor_count; ++i) {
        const std::size_t id = best_class(&logits[i * class_count]);
        if (const float confidence = sigmoid(logits[i * class_count + id]); confidence >= least_confidence) {
            DetectedObject& object = candidates.emplace_back(decode_box(&anchors_[4 * i], &changes[4 * i]));
            object.what = class_names[id];
            object.confidence = confidence;
        }
    }
    logger().trace("Found {} boxes.", candidates.size());
    auto objects = keep_best(std::move(candidates), most_overlap);
    for (int number = 0; const DetectedObject& object : objects) {
        logger().debug("  {:4} prob={:4.2f} class={} '{}'  (box: {} {} {} {})", number++, object.confidence,
                       std::ranges::find(class_names, object.what) - class_names, object.what, object.center.x(),
                       object.center.y(), 2 * object.extent.x(), 2 * object.extent.y());
    }
    return objects;
}

}  // namespace quillfaren::ai
