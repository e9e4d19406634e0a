#pragma once

#include <memory>
#include <string>
#include <vector>

namespace quillfaren {

class Application;
class Plugin;

using PluginFactory = std::unique_ptr<Plugin> (*)(Application&);

/// Every plugin of the program, in the order in which they are created and hear of events.
const std::vector<PluginFactory>& plugin_order();

/// A message for each key combination that two plugins claim in the same workspace and binding preset.
std::vector<std::string> find_key_conflicts(const std::vector<std::unique_ptr<Plugin>>& plugins);

}  // namespace quillfaren
