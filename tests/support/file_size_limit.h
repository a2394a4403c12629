// Lets no file of the process grow beyond a size, so that writing fails as on a full disk.

#pragma once

#include <csignal>
#include <sys/resource.h>

namespace zelk::test {

class FileSizeLimit {
public:
    explicit FileSizeLimit(rlim_t size)
    {
        oldHandler = std::signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &oldLimit);
        const rlimit limit{size, oldLimit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    FileSizeLimit(const FileSizeLimit&) = delete;
    FileSizeLimit& operator=(const FileSizeLimit&) = delete;
    ~FileSizeLimit()
    {
        setrlimit(RLIMIT_FSIZE, &oldLimit);
        std::signal(SIGXFSZ, oldHandler);
    }

private:
    void (*oldHandler)(int);
    rlimit oldLimit{};
};

} // namespace zelk::test
