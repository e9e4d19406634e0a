#pragma once

#include "vantrel/adjustments/GroupMix.h"

namespace quillfaren {

using vantrel::GroupMix;
using vantrel::MixGroup;

}  // namespace quillfaren
