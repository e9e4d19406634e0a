#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::commands {

/// "export [quality]" writes each selected photo into the folder "export" beside it. "export_album NAME" writes them as
/// a numbered series into "export_album"; without a name it opens the form for that.
class ExportCommand final : public Plugin {
public:
    explicit ExportCommand(Application& owner);
};

}  // namespace quillfaren::plugins::commands
