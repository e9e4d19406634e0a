#pragma once

#include <dlfcn.h>

namespace quillfaren {

/// A library that the system may lack. It is never unloaded, since it may have started threads.
class SharedLibrary {
public:
    explicit SharedLibrary(const char* file_name) : handle_(::dlopen(file_name, RTLD_LAZY)) {}

    /// Becomes the function pointer that it is assigned to; null when the function is missing.
    struct Symbol {
        void* address;

        template <typename Function>
        operator Function*() const {
            return reinterpret_cast<Function*>(address);
        }
    };

    Symbol find(const char* name) {
        void* const address = handle_ ? ::dlsym(handle_, name) : nullptr;
        has_all_ = has_all_ && address;
        return {address};
    }
    /// Was every function found?
    bool has_all() const { return has_all_; }

private:
    void* handle_;
    bool has_all_ = true;
};

}  // namespace quillfaren
