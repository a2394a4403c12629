// Buffered reading from a file descriptor.

#include "platform/input_file.h"

#include <cerrno>
#include <fcntl.h>
#include <system_error>
#include <unistd.h>

namespace zelk {

InputFile::InputFile(const std::string& path) : descriptor(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {}

InputFile::~InputFile()
{
    if (isOpen()) close(descriptor);
}

InputFile::int_type InputFile::underflow()
{
    ssize_t count;
    while ((count = read(descriptor, buffer.data(), buffer.size())) < 0)
        if (errno != EINTR) throw std::system_error(errno, std::system_category());
    setg(buffer.data(), buffer.data(), buffer.data() + count);
    return count == 0 ? traits_type::eof() : traits_type::to_int_type(buffer[0]);
}

InputFile::pos_type InputFile::seekpos(pos_type position, std::ios_base::openmode)
{
    if (lseek(descriptor, std::streamoff(position), SEEK_SET) < 0)
        throw std::system_error(errno, std::system_category());
    setg(nullptr, nullptr, nullptr);
    return position;
}

} // namespace zelk
