#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "neural/Network.h"

namespace neural {

/// The part of a graph that is wanted, by the names of its nodes.
struct GraphPart {
    /// Takes three channels.
    std::string input;
    std::vector<std::string> outputs;
    /// Tensors of the file that the caller needs itself.
    std::vector<std::string> constants{};
};

struct GraphModel {
    Network network;
    /// In the order of GraphPart::constants.
    std::vector<std::vector<float>> constants;
};

/// Reads a TensorFlow.js graph model: its description, and the files of weights beside it. Only the wanted part must
/// keep to what a Layer can do.
vantrel::Result<GraphModel> read_graph_model(const std::filesystem::path& description, const GraphPart& part);

}  // namespace neural
