#include "platform/dynamic_library.h"

#include <algorithm>
#include <cstddef>
#include <dlfcn.h>

namespace zelk {
namespace {

std::string withSlashes(std::string_view path)
{
    std::string result(path);
    std::replace(result.begin(), result.end(), '\\', '/');
    return result;
}

} // namespace

void* openDynamicLibrary(const char* path)
{
    return dlopen(path, RTLD_NOW | RTLD_LOCAL);
}

void* findDynamicSymbol(void* library, const char* name)
{
    return library && name ? dlsym(library, name) : nullptr;
}

void closeDynamicLibrary(void* library)
{
    if (library) dlclose(library);
}

std::string imagePathOf(const void* address)
{
    Dl_info info{};
    if (!address || !dladdr(address, &info) || !info.dli_fname) return {};
    return withSlashes(info.dli_fname);
}

std::string moduleDirectoryOf(const void* address)
{
    return splitPath(imagePathOf(address)).first;
}

std::pair<std::string, std::string> splitPath(std::string_view path)
{
    std::string whole = withSlashes(path);
    const size_t slash = whole.rfind('/');
    if (slash == std::string::npos) return {"./", std::move(whole)};
    if (slash + 1 == whole.size()) return {std::move(whole), ""};
    return {whole.substr(0, slash + 1), whole.substr(slash + 1)};
}

std::string directoryWithTrailingSlash(std::string_view path)
{
    std::string directory = path.empty() ? "." : withSlashes(path);
    if (directory.back() != '/') directory += '/';
    return directory;
}

} // namespace zelk
