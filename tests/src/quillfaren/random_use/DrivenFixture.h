#pragma once

#include <cstdlib>

#include "tests/src/quillfaren/ApplicationFixture.h"
#include "vantrel/common/compute_api.h"

namespace quillfaren {

/// For tests with a Driver. Each gets an application of its own, which draws no pixels.
class DrivenFixture : public ApplicationFixture {
public:
    static void SetUpTestSuite() {
        // "Reveal..." must find no file manager.
        ::setenv("PATH", "/nonexistent", 1);
        // The software renderer takes each command and fills nothing.
        ::setenv("LP_NO_RAST", "1", 0);
        ::setenv("LP_NUM_THREADS", "0", 0);
        vantrel::select_compute_api(vantrel::ComputeAPI::None);
    }
    static void TearDownTestSuite() {}

protected:
    void SetUp() override { ApplicationFixture::SetUpTestSuite(); }
    void TearDown() override { ApplicationFixture::TearDownTestSuite(); }
};

}  // namespace quillfaren
