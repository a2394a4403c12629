// Holds what all objects of the public interface need: reference counting, QueryInterface, counted pointers, and the
// function that turns exceptions into result codes.

#pragma once

#include "corvantine_raw_api.h"
#include "platform/strings.h"

#include <atomic>
#include <concepts>
#include <cstddef>
#include <string_view>
#include <utility>

namespace zelk {

// A counted pointer. `Ref<T>::take(p)` takes over a reference that the caller already owns, such as that of a new
// object.
template <class T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    Ref(T* object) : object(object)
    {
        if (object) object->AddRef();
    }
    Ref(const Ref& other) : Ref(other.object) {}
    Ref(Ref&& other) noexcept : object(std::exchange(other.object, nullptr)) {}
    template <class U>
    requires std::convertible_to<U*, T*> Ref(const Ref<U>& other) : Ref(other.get()) {}
    ~Ref()
    {
        if (object) object->Release();
    }
    Ref& operator=(Ref other) noexcept
    {
        std::swap(object, other.object);
        return *this;
    }

    static Ref take(T* object)
    {
        Ref result;
        result.object = object;
        return result;
    }

    T* get() const { return object; }
    T* operator->() const { return object; }
    T& operator*() const { return *object; }
    explicit operator bool() const { return object != nullptr; }

    // Hands the reference over to the caller.
    T* release() { return std::exchange(object, nullptr); }

private:
    T* object = nullptr;
};

// An object that counts its references. The count starts at 1. QueryInterface returns the first interface for IUnknown.
template <class First, class... Others>
class Object : public First, public Others... {
public:
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    HRESULT QueryInterface(REFIID id, void** out) override
    {
        if (!out) return E_POINTER;
        *out = nullptr;
        if (id == IUnknown::id) {
            *out = static_cast<First*>(this);
        } else if (!(giveInterface<First>(id, out) || ... || giveInterface<Others>(id, out))) {
            return queryFurther(id, out);
        }
        AddRef();
        return S_OK;
    }
    uint32_t AddRef() override { return ++references; }
    uint32_t Release() override
    {
        const uint32_t left = --references;
        if (left == 0) destroy();
        return left;
    }

protected:
    Object() = default;
    virtual ~Object() = default;

    // QueryInterface leaves interfaces that are not in the list to this function, which also counts the reference.
    virtual HRESULT queryFurther(REFIID, void**) { return E_NOINTERFACE; }
    virtual void destroy() { delete this; }

    std::atomic<uint32_t> references{1};

private:
    template <class Interface>
    bool giveInterface(REFIID id, void** out)
    {
        if (id != Interface::id) return false;
        *out = static_cast<Interface*>(this);
        return true;
    }
};

// An interface that lives inside another object, its owner. The owner counts the references and finds other interfaces.
template <class Interface>
class TearOff : public Interface {
public:
    explicit TearOff(IUnknown& owner) : owner(owner) {}

    HRESULT QueryInterface(REFIID id, void** out) override { return owner.QueryInterface(id, out); }
    uint32_t AddRef() override { return owner.AddRef(); }
    uint32_t Release() override { return owner.Release(); }

protected:
    ~TearOff() = default;

private:
    IUnknown& owner;
};

// Runs an operation of the public interface. Returns E_FAIL when it throws.
template <class Operation>
HRESULT guarded(Operation&& operation) noexcept
{
    try {
        return operation();
    } catch (...) {
        return E_FAIL;
    }
}

template <class Value>
HRESULT give(const Value& value, Value* out)
{
    if (!out) return E_POINTER;
    *out = value;
    return S_OK;
}

// Gives the caller the object that `make()` returns, along with its reference.
template <class Interface, class Make>
HRESULT giveObject(Interface** out, Make&& make)
{
    if (!out) return E_POINTER;
    return guarded([&] {
        *out = make();
        return S_OK;
    });
}

// Gives the caller a new string. Returns E_FAIL when the text is not UTF-8.
inline HRESULT giveString(std::string_view text, CFStringRef* out)
{
    if (!out) return E_POINTER;
    return guarded([&] {
        const CFStringRef string = createCFString(text);
        if (!string) return E_FAIL;
        *out = string;
        return S_OK;
    });
}

} // namespace zelk
