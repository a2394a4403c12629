// Static objects that last until the library is unloaded.

#pragma once

#include <atomic>
#include <utility>

namespace zelk {

// True while a factory lives. Every codec keeps it alive.
inline std::atomic<bool> isLibraryInUse = false;

// Holds a static object. When the process exits while the library is in use, the object is not destroyed: the host's
// own static objects may hold a codec and end later, and a codec's threads may still run.
template <class T>
class ProcessWide {
public:
    constexpr ProcessWide() : object() {}
    explicit ProcessWide(T value) : object(std::move(value)) {}
    ~ProcessWide()
    {
        if (!isLibraryInUse) object.~T();
    }

    T& operator*() { return object; }
    T* operator->() { return &object; }

private:
    union {
        T object;
    };
};

} // namespace zelk
