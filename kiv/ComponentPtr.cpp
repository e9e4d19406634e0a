#include "kiv/ComponentPtr.h"

#include <utility>
#include <vector>

#include "kiv/Component.h"

namespace kiv {

namespace {

struct Deferred {
    int open_scopes = 0;
    std::vector<Component*> components;
};

Deferred& deferred() {
    static Deferred instance;
    return instance;
}

}  // namespace

void DeferredDelete::operator()(Component* component) const {
    if (deferred().open_scopes > 0) {
        deferred().components.push_back(component);
    } else {
        delete component;
    }
}

DestructionScope::DestructionScope() { ++deferred().open_scopes; }

DestructionScope::~DestructionScope() {
    if (--deferred().open_scopes > 0) return;
    // The list is emptied first, since a destructor may open another scope, which uses the list too.
    for (Component* component : std::exchange(deferred().components, {})) delete component;
}

}  // namespace kiv
