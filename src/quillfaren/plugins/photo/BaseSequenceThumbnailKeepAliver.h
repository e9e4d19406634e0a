#pragma once

#include "quillfaren/Plugin.h"

namespace quillfaren::plugins::photo {

/// Has no behaviour: the tiles hold their own thumbnails.
class BaseSequenceThumbnailKeepAliver final : public Plugin {
public:
    explicit BaseSequenceThumbnailKeepAliver(Application& owner) : Plugin(owner, "BaseSequenceThumbnailKeepAliver") {}
};

}  // namespace quillfaren::plugins::photo
