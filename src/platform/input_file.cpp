/*
 * Feeds a stream from a file in blocks: underflow() reads the next block at the offset `next`, and
 * seekpos() drops the buffer and sets that offset.
 */
#include "platform/input_file.h"

namespace zelk {

InputFile::int_type InputFile::underflow()
{
    const uint64_t count = file.readAt(buffer.data(), buffer.size(), next);
    next += count;
    setg(buffer.data(), buffer.data(), buffer.data() + count);
    // to_int_type() turns a byte of 0xFF into 255, which keeps it apart from eof().
    return count == 0 ? traits_type::eof() : traits_type::to_int_type(buffer[0]);
}

InputFile::pos_type InputFile::seekpos(pos_type position, std::ios_base::openmode)
{
    next = uint64_t(std::streamoff(position));
    setg(nullptr, nullptr, nullptr);
    return position;
}

} // namespace zelk
