#include "vantrel/common/type_name.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

namespace vantrel {

struct Lod {};

namespace {

TEST(TypeName, is_short_and_readable) {
    const struct {
        const std::type_info& type;
        const char* name;
    } cases[] = {
        {typeid(std::string), "string"},
        {typeid(unsigned short), "uint16_t"},
        {typeid(long), "int64_t"},
        {typeid(std::unique_ptr<Lod>), "unique_ptr<vl::Lod>"},
        {typeid(std::vector<std::shared_ptr<Lod>>), "vector<shared_ptr<vl::Lod>>"},
        {typeid(std::vector<std::vector<unsigned int>>), "vector<vector<uint32_t>>"},
    };
    for (const auto& c : cases) EXPECT_EQ(pretty_type_name(c.type), c.name);
}

}  // namespace
}  // namespace vantrel
