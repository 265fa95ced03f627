#include <utility>
#include <vector>

#include "components/authentication/authentication.h"

// A menu is a tree of any depth, and may have come from another process. Nothing here recurses into the children of an
// item, so a deep menu can't exhaust the stack.
namespace authentication {

using Items = yva::vector_t<SerializableSubMenuContent>;

namespace {

// Follows the first children down to a leaf.
SerializableSubMenuContent* FirstLeaf(Items& items) {
    SerializableSubMenuContent* leaf = &items[0];
    while (!leaf->childItems.empty()) leaf = &leaf->childItems[0];
    return leaf;
}

// Destroys a list of items from the end, without allocating memory: the children of each item are moved below the first
// leaf that is left, and destroyed when their turn comes.
void Dissolve(Items& items) {
    if (items.empty()) return;
    SerializableSubMenuContent* leaf = FirstLeaf(items);
    while (!items.empty()) {
        Items children = std::move(items.back().childItems);
        if (items.size() == 1) {
            items = std::move(children);
            continue;
        }
        items.pop_back();
        if (children.empty()) continue;
        leaf->childItems = std::move(children);
        leaf = FirstLeaf(leaf->childItems);
    }
}

}  // namespace

SerializableSubMenuContent::SerializableSubMenuContent() = default;

SerializableSubMenuContent::SerializableSubMenuContent(const SerializableSubMenuContent& other) : item(other.item) {
    std::vector<std::pair<const Items*, Items*>> open = {{&other.childItems, &childItems}};
    while (!open.empty()) {
        const auto [source, copy] = open.back();
        open.pop_back();
        *copy = Items::WithRoom(source->size(), source->allocator());
        for (const SerializableSubMenuContent& child : *source) {
            copy->emplace_back().item = child.item;
            open.push_back({&child.childItems, &copy->back().childItems});
        }
    }
}

SerializableSubMenuContent::SerializableSubMenuContent(SerializableSubMenuContent&& other) noexcept = default;

SerializableSubMenuContent::~SerializableSubMenuContent() {
    Dissolve(childItems);
}

SerializableSubMenuContent& SerializableSubMenuContent::operator=(const SerializableSubMenuContent& other) {
    return *this = SerializableSubMenuContent(other);
}

SerializableSubMenuContent& SerializableSubMenuContent::operator=(SerializableSubMenuContent&& other) noexcept {
    // The other item may be a descendant of this one, so take it out of the tree before the tree is destroyed.
    SerializableSubMenuContent taken(std::move(other));
    std::swap(item, taken.item);
    childItems.swap(taken.childItems);
    return *this;
}

}  // namespace authentication
