// The names by which clips and callers choose a gamma, a gamut, a source of the 3D LUT, an anamorphic ratio and a
// camera. Processing works with their indices. Names match exactly.

#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace zelk {

// Indexed by ProcessingKey::gamma.
inline constexpr std::array<const char*, 16> gammaNames = {"Corvantine Film", "Corvantine Video",
    "Corvantine Extended Video", "Corvantine Custom", "Linear", "Rec.2100 Hybrid Log Gamma", "Rec.2100 ST2084 (PQ)",
    "Rec.709", "ACEScct", "V-Log", "Canon Log2", "ARRI LogC3", "N-Log", "Meridian Intermediate", "L-Log", "ARRI LogC4"};

// These gammas are more than a published curve.
enum Gamma : uint32_t { filmGamma, videoGamma, extendedVideoGamma, customGamma };

// Indexed by ProcessingKey::gamut.
inline constexpr std::array<const char*, 14> gamutNames = {"Corvantine", "Rec.709", "Rec.2020", "DCI-P3 D65",
    "DCI-P3 Theater", "ACES AP0", "ACES AP1", "CIE 1931 XYZ D65", "CIE 1931 XYZ D50 (PCS)", "V-Gamut",
    "Canon Cinema Gamut", "ARRI Wide Gamut 3", "Meridian Wide Gamut", "ARRI Wide Gamut 4"};

// These gamuts have rules of their own.
enum Gamut : uint32_t { nativeGamut, rec709Gamut, xyzD65Gamut = 7, xyzD50Gamut = 8 };

inline constexpr std::array<const char*, 3> post3dLutModeNames = {"Embedded", "Sidecar", "Disabled"};
enum LutMode : uint32_t { embeddedLutMode, sidecarLutMode, lutDisabled };

// Indexed by the anamorphic mode.
inline constexpr std::array<const char*, 6> anamorphicNames = {"Disabled", "1.33x", "1.5x", "1.66x", "1.8x", "2x"};

std::optional<uint32_t> gammaFromName(std::string_view name);
std::optional<uint32_t> gamutFromName(std::string_view name);
std::optional<uint32_t> lutModeFromName(std::string_view name);
std::optional<uint32_t> anamorphicModeFromName(std::string_view name);
std::optional<uint32_t> cameraModelFromName(std::string_view cameraType);

// These take the hash of the name.
bool isKnownGammaName(uint32_t nameHash);
bool isKnownGamutName(uint32_t nameHash);

} // namespace zelk
