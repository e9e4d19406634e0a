#pragma once

#include <string>
#include <vector>

namespace quillfaren {

class Setting;

/// A JSON description of every setting: name, texts, and the choices of enumerated ones. Each help text comes with its
/// hash, so that translations can tell when it changed.
std::string describe_settings(const std::vector<Setting*>& settings);

}  // namespace quillfaren
