#pragma once

#include "components/app_core/services.h"
#include "yva/util/rtl_impl/remote/host_services.h"

// How a storage gets to an update controller in another process: its state is sent, and the controller's side makes a
// new storage from it. Only one method of each of these interfaces is known.
namespace app_core {

// Offered by a storage.
struct IStorageState : yva::IObject {
    static constexpr std::uint32_t iid = 0x122d3d95;
    virtual yva::result_t Save(yva::vector_t<std::uint8_t>* state) = 0;
};

// Offered by an update controller, to find services as a host's locator does.
struct IUpdateServices : yva::IServiceLocator {
    static constexpr std::uint32_t iid = IAppCore_84b5bc07::iid;
};

// One of these services.
struct IStorageRestorer : yva::IObject {
    static constexpr std::uint32_t iid = 0x868fc331;
    virtual yva::result_t Restore(const yva::remoting::ByteRange* state, void** storage) = 0;
};

}  // namespace app_core
