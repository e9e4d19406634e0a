#pragma once

#include <array>

#include "vantrel/adjustments/RangedValue.h"
#include "vantrel/adjustments/shader_interface.h"

namespace vantrel {

/// How much of each group of the user's settings a view shows: 0 leaves the group out, 1 shows all of it.
class GroupMix {
public:
    using Record = RangedValue<float>;

    Record& operator[](MixGroup group) { return records_[static_cast<std::size_t>(group)]; }
    const Record& operator[](MixGroup group) const { return records_[static_cast<std::size_t>(group)]; }

    auto begin() { return records_.begin(); }
    auto end() { return records_.end(); }
    auto begin() const { return records_.begin(); }
    auto end() const { return records_.end(); }

    /// Each record takes the value, held to its own range.
    void set_all(float value) {
        for (Record& record : records_) record.set(value);
    }

private:
    static constexpr Record full{1, 0, 1};
    std::array<Record, mix_group_count> records_{full, full, full, full, full, full, full,
                                                 full, full, full, full, full, full, full};
};

}  // namespace vantrel
