// Reads a file through a stream and throws when a read fails. The standard library's own class won't do: in libc++ it
// takes a failed read for the end of the file.

#pragma once

#include "platform/file.h"

#include <array>
#include <ios>
#include <streambuf>
#include <string>

namespace zelk {

// A file that can't be opened or read throws std::system_error.
class InputFile : public std::streambuf {
public:
    explicit InputFile(const std::string& path) { file.open(path.c_str()); }

private:
    int_type underflow() override;
    pos_type seekpos(pos_type position, std::ios_base::openmode) override;

    File file;
    uint64_t next = 0; // where the file goes on after the bytes in the buffer
    std::array<char, 16384> buffer;
};

} // namespace zelk
