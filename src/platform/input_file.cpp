#include "platform/input_file.h"

#include <cerrno>
#include <system_error>

namespace zelk {

InputFile::int_type InputFile::underflow()
{
    int64_t count;
    while ((count = file.readAt(buffer.data(), buffer.size(), next)) < 0)
        if (errno != EINTR) throw std::system_error(errno, std::system_category());
    next += count;
    setg(buffer.data(), buffer.data(), buffer.data() + count);
    return count == 0 ? traits_type::eof() : traits_type::to_int_type(buffer[0]);
}

InputFile::pos_type InputFile::seekpos(pos_type position, std::ios_base::openmode)
{
    next = std::streamoff(position);
    setg(nullptr, nullptr, nullptr);
    return position;
}

} // namespace zelk
