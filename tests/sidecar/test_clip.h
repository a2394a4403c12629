// The sidecar's tests share this: a clip, a delegate that remembers all reports, and a function that reads a file.

#pragma once

#include "sidecar/sidecar_file.h"

#include <fstream>
#include <sstream>
#include <string>

namespace zelk::test {

// Has 24 frames a second, starts at 01:00:00:00, and comes from a camera that allows all changes.
inline ZelkSidecarClip testClip()
{
    return {
        .calibration = findCameraCalibration(29, 1, 5), .frameCount = 1000, .startFrame = 86400, .timecodeRate = 24};
}

struct Reports final : ZelkSidecarErrorDelegate {
    void reportWarning(std::string_view path, uint64_t line, std::string_view message) override
    {
        add("warning", path, line, message);
    }
    void reportError(std::string_view path, uint64_t line, std::string_view message) override
    {
        add("error", path, line, message);
    }
    void add(const char* kind, std::string_view from, uint64_t line, std::string_view message)
    {
        text += kind + std::to_string(line) + ' ' + std::string(message) + '\n';
        path = from;
    }

    std::string text;
    std::string path;
};

inline std::string textOf(const std::string& path)
{
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

} // namespace zelk::test
