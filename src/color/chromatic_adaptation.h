#pragma once

#include <Eigen/Core>

/// Cone-response spaces, in which a white balance is one factor for each channel. Every function is pure and any thread
/// may call it.
namespace color {

inline constexpr int response_domain_count = 5;

/// The matrix from XYZ to the cone responses of a domain: 0 XYZ itself, 1 Hunt-Pointer-Estevez, 2 Bradford, 3 CAT02,
/// 4 CAT16. Throws std::invalid_argument for any other.
Eigen::Matrix3d responseDomainMatrix(int response_domain);

/// "XYZ", "VonKries", "Bradford", "CIECAM02", "CIECAM16". Throws std::invalid_argument for any other domain.
const char* responseDomainName(int response_domain);

/// Hunt-Pointer-Estevez, normalised to equal energy.
Eigen::Matrix3d hpeXYZToLMSMatrix();

/// The XYZ to XYZ matrix that turns the source white into the destination white by factors on the cone responses of
/// `xyz_to_cone`. Both whites must give responses other than zero.
Eigen::Matrix3d chromaticAdaptationMatrix(const Eigen::Matrix3d& xyz_to_cone, const Eigen::Vector3d& source_white,
                                          const Eigen::Vector3d& destination_white);

}  // namespace color
