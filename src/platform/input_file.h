// A file to read through a stream. The standard library's own won't do where errors count: that of libc++ takes a
// failed read for the end of the file.

#pragma once

#include <array>
#include <streambuf>
#include <string>

namespace zelk {

// A read or seek that fails throws std::system_error.
class InputFile : public std::streambuf {
public:
    explicit InputFile(const std::string& path);
    ~InputFile() override;
    InputFile(const InputFile&) = delete;
    InputFile& operator=(const InputFile&) = delete;

    bool isOpen() const { return descriptor != -1; }

private:
    int_type underflow() override;
    pos_type seekpos(pos_type position, std::ios_base::openmode) override;

    int descriptor;
    std::array<char, 16384> buffer;
};

} // namespace zelk
