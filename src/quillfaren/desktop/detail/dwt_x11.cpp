#include <X11/Xatom.h>
#include <X11/extensions/XInput2.h>
#include <fmt/format.h>

#include "quillfaren/desktop/detail/SharedLibrary.h"
#include "quillfaren/desktop/detail/dwt_backends.h"

namespace quillfaren::dwt {
namespace {

/// Each device has the setting as a property of its own.
class X11 final : public Backend {
public:
    bool has_libraries() const { return xlib_.has_all() && xinput_.has_all(); }

    std::string find_enabled() override {
        std::string names;
        for_each_device([&](const Device& device) {
            if (has_state(device, true)) names += name(device);
        });
        return names;
    }

    bool write_state(const std::string& touchpads, bool on) override {
        return for_each_device([&](const Device& device) {
            // Another device may have got the id of one that was unplugged.
            const bool is_meant = touchpads.find(name(device)) != std::string::npos && has_state(device, !on);
            if (is_meant) change_state(device, on);
        });
    }

private:
    struct Device {
        Display* display;
        Atom property;
        int id;
    };

    static std::string name(const Device& device) { return fmt::format("({})", device.id); }

    /// False when there is no X server.
    template <typename Visitor>
    bool for_each_device(const Visitor& visit) const {
        Display* const display = open_display_(nullptr);
        if (!display) return false;
        // A device may be unplugged meanwhile, and the usual answer to an error is to end the program.
        const XErrorHandler previous = set_error_handler_([](Display*, XErrorEvent*) { return 0; });
        const Atom property = intern_atom_(display, "libinput Disable While Typing Enabled", /*only_if_exists=*/True);
        int count = 0;
        if (XIDeviceInfo* const devices = property == None ? nullptr : query_device_(display, XIAllDevices, &count)) {
            for (int i = 0; i < count; ++i) visit(Device{display, property, devices[i].deviceid});
            free_device_info_(devices);
        }
        close_display_(display);
        set_error_handler_(previous);
        return true;
    }

    /// False too for a device without the property.
    bool has_state(const Device& device, bool on) const {
        Atom type = None;
        int bits = 0;
        unsigned long count = 0;
        unsigned long bytes_left = 0;
        unsigned char* data = nullptr;
        const auto status = get_property_(device.display, device.id, device.property, 0, 1, False, AnyPropertyType,
                                          &type, &bits, &count, &bytes_left, &data);
        const bool matches = status == Success && bits == 8 && count > 0 && data && (*data != 0) == on;
        if (data) free_(data);
        return matches;
    }

    void change_state(const Device& device, bool on) const {
        unsigned char value = on;
        change_property_(device.display, device.id, device.property, XA_INTEGER, 8, PropModeReplace, &value, 1);
    }

    SharedLibrary xlib_{"libX11.so.6"};
    decltype(&XOpenDisplay) open_display_ = xlib_.find("XOpenDisplay");
    decltype(&XCloseDisplay) close_display_ = xlib_.find("XCloseDisplay");
    decltype(&XSetErrorHandler) set_error_handler_ = xlib_.find("XSetErrorHandler");
    decltype(&XInternAtom) intern_atom_ = xlib_.find("XInternAtom");
    decltype(&XFree) free_ = xlib_.find("XFree");
    SharedLibrary xinput_{"libXi.so.6"};
    decltype(&XIQueryDevice) query_device_ = xinput_.find("XIQueryDevice");
    decltype(&XIFreeDeviceInfo) free_device_info_ = xinput_.find("XIFreeDeviceInfo");
    decltype(&XIGetProperty) get_property_ = xinput_.find("XIGetProperty");
    decltype(&XIChangeProperty) change_property_ = xinput_.find("XIChangeProperty");
};

}  // namespace

std::unique_ptr<Backend> open_x11() {
    auto x11 = std::make_unique<X11>();
    return x11->has_libraries() ? std::move(x11) : nullptr;
}

}  // namespace quillfaren::dwt
