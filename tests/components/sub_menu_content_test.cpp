#include <gtest/gtest.h>

#include "components/authentication/authentication.h"
#include "host/services.h"

namespace {

using authentication::SerializableSubMenuContent;

constexpr int deep = 200000;

std::size_t DepthOf(const SerializableSubMenuContent& menu) {
    std::size_t depth = 0;
    for (auto* level = &menu; !level->childItems.empty(); level = &level->childItems[0]) ++depth;
    return depth;
}

// A menu with two items on every level, one of which has a submenu.
SerializableSubMenuContent MakeMenu(int depth, bool goesOnWithTheLast) {
    SerializableSubMenuContent menu;
    for (int i = 0; i < depth; ++i) {
        SerializableSubMenuContent parent;
        parent.item.localizedString = u"an item with a name that needs memory";
        parent.childItems.resize(2);
        parent.childItems[goesOnWithTheLast ? 1 : 0] = std::move(menu);
        menu = std::move(parent);
    }
    return menu;
}

TEST(SubMenuContentTest, NoDepthIsTooDeep) {
    for (const bool last : {false, true}) {
        SerializableSubMenuContent menu = MakeMenu(deep, last);
        SerializableSubMenuContent copy(menu);
        menu = SerializableSubMenuContent();
        menu = copy;
        if (!last) {
            EXPECT_EQ(DepthOf(copy), std::size_t{deep});
            EXPECT_EQ(DepthOf(menu), std::size_t{deep});
        }
    }
}

TEST(SubMenuContentTest, AChildCanTakeThePlaceOfItsAncestor) {
    SerializableSubMenuContent menu = MakeMenu(5, false);
    menu.childItems[0].childItems[0].item.navigationTarget = 7;
    menu = std::move(menu.childItems[0].childItems[0]);
    EXPECT_EQ(menu.item.navigationTarget, 7u);
    EXPECT_EQ(DepthOf(menu), 3u);
    menu = menu.childItems[0];
    EXPECT_EQ(DepthOf(menu), 2u);
}

TEST(SubMenuContentTest, ACopyUsesTheAllocatorsOfItsSource) {
    host::Allocator allocator;
    {
        SerializableSubMenuContent menu;
        menu.childItems = yva::vector_t<SerializableSubMenuContent>{yva::abi_v1_allocator(&allocator)};
        menu.childItems.resize(3);
        for (long allowed = 0; allowed < 2; ++allowed) {
            allocator.FailAfter(allowed);
            try {
                const SerializableSubMenuContent copy(menu);
                EXPECT_EQ(copy.childItems.allocator().get(), &allocator);
                EXPECT_EQ(copy.childItems.capacity(), 3u);
            } catch (const std::bad_alloc&) {
                EXPECT_EQ(allowed, 0);
            }
        }
        EXPECT_EQ(allocator.blocks(), 1);
    }
    EXPECT_EQ(allocator.blocks(), 0);
}

}  // namespace
