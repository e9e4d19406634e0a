#include "color/chromatic_adaptation.h"

#include <Eigen/LU>
#include <array>
#include <stdexcept>

namespace color {

namespace {

struct ResponseDomain {
    const char* name;
    std::array<double, 9> rows;
};

// Bradford: K. Lam, 1985. CAT02: CIE 159:2004. CAT16: C. Li et al., 2017.
constexpr std::array<ResponseDomain, response_domain_count> domains{{
    {"XYZ", {1, 0, 0, 0, 1, 0, 0, 0, 1}},
    {"VonKries", {0.38971, 0.68898, -0.07868, -0.22981, 1.18340, 0.04641, 0, 0, 1}},
    {"Bradford", {0.8951, 0.2664, -0.1614, -0.7502, 1.7135, 0.0367, 0.0389, -0.0685, 1.0296}},
    {"CIECAM02", {0.7328, 0.4296, -0.1624, -0.7036, 1.6975, 0.0061, 0.0030, 0.0136, 0.9834}},
    {"CIECAM16", {0.401288, 0.650173, -0.051461, -0.250268, 1.204414, 0.045854, -0.002079, 0.048952, 0.953127}},
}};

const ResponseDomain& domain_at(int response_domain) {
    if (response_domain < 0 || response_domain >= response_domain_count) throw std::invalid_argument("response domain");
    return domains[static_cast<std::size_t>(response_domain)];
}

}  // namespace

Eigen::Matrix3d responseDomainMatrix(int response_domain) {
    return Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>(domain_at(response_domain).rows.data());
}

const char* responseDomainName(int response_domain) { return domain_at(response_domain).name; }

Eigen::Matrix3d hpeXYZToLMSMatrix() { return responseDomainMatrix(1); }

Eigen::Matrix3d chromaticAdaptationMatrix(const Eigen::Matrix3d& xyz_to_cone, const Eigen::Vector3d& source_white,
                                          const Eigen::Vector3d& destination_white) {
    const Eigen::Vector3d gains = (xyz_to_cone * destination_white).cwiseQuotient(xyz_to_cone * source_white);
    return xyz_to_cone.inverse() * gains.asDiagonal() * xyz_to_cone;
}

}  // namespace color
