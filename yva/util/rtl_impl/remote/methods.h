#pragma once

#include <span>

#include "yva/util/rtl_impl/remote/arguments.h"

// How an interface is described to the code that calls it: one constant row for each method.
namespace yva::remoting {

// What a stub does besides calling the method.
enum class Controller : std::uint8_t {
    None,
    Impersonate,  // the method runs under the caller's identity
    Subscribe,    // remembers the argument as a subscriber
    Unsubscribe,
};

struct MethodRow {
    // Null if the call is written by hand, or if only the method's position is known, so that nobody can call it.
    const Signature* signature = nullptr;
    std::uint16_t staticAttributes = 0;  // which parts of the caller's priority travel
    Controller controller = Controller::None;
    std::uint8_t position = 0;  // in the interface

    result_t call(IObject* target, ArgumentSlot* arguments) const {
        return signature->call(target, position, arguments);
    }
};

inline constexpr MethodRow uncarriedMethod;

// The rows of an interface's methods, in their order.
template <class... Rows>
constexpr std::array<MethodRow, sizeof...(Rows)> MethodTable(Rows... rows) {
    static_assert(sizeof...(Rows) <= UINT8_MAX);
    [[maybe_unused]] std::uint8_t position = 0;
    ((rows.position = position++), ...);
    return {rows...};
}

class ProxyBase6;

// All that the module knows about an interface.
struct ProxyStubTableRow {
    // Both build the object in the given memory, and can't fail. A proxy still has to be initialized.
    using ProxyCreator = ProxyBase6* (*)(void* memory);
    using StubCreator = void* (*)(void* memory, const ProxyStubTableRow& row, const CreationRecord& record,
                                  IObject* target);

    std::uint32_t iid;
    std::uint32_t stubSize;
    ProxyCreator createProxy;
    StubCreator createStub;
    std::span<const MethodRow> methods;
};

template <class... P>
struct MethodType {
    template <Direction... directions>
    static constexpr const Signature* signature = &signatureOf<Parameter<P, directions>...>;
};

template <class Interface, class... P>
MethodType<P...> TypeOf(result_t (Interface::*)(P...));
template <class Interface, class... P>
MethodType<P...> TypeOf(result_t (Interface::*)(P...) const);

// The row of an interface's method, given the directions of its parameters.
template <auto method, Direction... directions>
constexpr MethodRow Method(Controller controller = Controller::None, std::uint16_t staticAttributes = 0) {
    return {decltype(TypeOf(method))::template signature<directions...>, staticAttributes, controller};
}

}  // namespace yva::remoting
