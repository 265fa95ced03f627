#include "yva/util/rtl_impl/remote/proxy_stub_factory.h"

namespace yva::remoting {
namespace {

// The one row of the table that has the interface; none when it is not there.
ProxyStubTable FindRow(ProxyStubTable rows, std::uint32_t iid) {
    const auto found = std::ranges::find(rows, iid, [](const ProxyStubTableRow* row) { return row->iid; });
    return rows.subspan(found - rows.begin(), found == rows.end() ? 0 : 1);
}

bool IsValid(const CreationContext* context) {
    return context && context->record && context->kind == CreationContext::Kind;
}

result_t CreateProxyFrom(ProxyStubTable row, const CreationRecord& record, std::uint64_t handle, void** out) {
    if (row.empty()) return result::NotFound;
    return ResultOf([&] {
        const abi_v1_allocator memory(record.allocator);
        *out = row[0]->createProxy(memory.Allocate(row[0]->proxySize), record, handle);
    });
}

result_t CreateStubFrom(ProxyStubTable row, const CreationRecord& record, IObject* target, void** out) {
    if (row.empty()) return result::NotFound;
    return ResultOf([&] {
        const abi_v1_allocator memory(record.allocator);
        *out = row[0]->createStub(memory.Allocate(row[0]->stubSize), *row[0], record, target);
    });
}

result_t FillEntries(vector_t<FactoryEntry>* entries, IProxyStubFactory* factory, ProxyStubTable rows) {
    if (!entries) return result::InvalidArgument;
    return ResultOf([&] {
        entries->resize(rows.size());
        for (std::uint32_t i = 0; i < rows.size(); ++i) {
            (*entries)[i] = {intrusive_ptr(factory), i, rows[i]->iid};
        }
    });
}

// The entries of a fast factory that is made for them.
result_t FillEntriesOfFastFactory(vector_t<FactoryEntry>* entries, IServiceLocator* locator, ProxyStubTable rows) {
    intrusive_ptr<IProxyStubFactory> factory;
    const result_t code = CreateObject<ProxyStubFastFactory>(locator, factory, rows);
    return Failed(code) ? code : FillEntries(entries, factory.get(), rows);
}

}  // namespace

// A creation record of the factory's own services. A service that is refused stays null.
struct FactoryServices::Record : CreationRecord {
    intrusive_ptr<ISerializer> ownSerializer;
    intrusive_ptr<IObject> ownThirdService;
    intrusive_ptr<IMetaInfoProvider> ownProvider;
    intrusive_ptr<IObjectMarshaller> ownMarshaller;

    explicit Record(const FactoryServices& services) {
        locator = services.locator_.get();
        allocator = services.allocator_.get();
        tracer = services.tracer_.get();
        GetService(locator, ownSerializer);
        locator->GetService(thirdServiceId, 0, ownThirdService.Receive());
        GetService(locator, ownProvider);
        serializer = ownSerializer.get();
        thirdService = ownThirdService.get();
        provider = ownProvider.get();
    }
    bool IsComplete() const { return serializer && thirdService && provider; }
};

result_t FactoryServices::CreateProxyHere(ProxyStubTable row, IConnection* connection, std::uint64_t handle,
                                          void** out) const {
    if (row.empty()) return result::NotFound;
    Record record(*this);
    record.connection = connection;
    connection->QueryInterface(IObjectMarshaller::iid, record.ownMarshaller.Receive());
    record.marshaller = record.ownMarshaller.get();
    if (!record.IsComplete() || !record.marshaller) return result::InterfaceNotSupported;
    return CreateProxyFrom(row, record, handle, out);
}

result_t FactoryServices::CreateStubHere(ProxyStubTable row, IObject* target, void** out) const {
    if (row.empty()) return result::NotFound;
    const Record record(*this);
    return record.IsComplete() ? CreateStubFrom(row, record, target, out) : result::InterfaceNotSupported;
}

result_t ProxyStubStaticFactoryImpl::CreateProxy(std::uint32_t iid, const CreationContext* context,
                                                 std::uint64_t handle, void** out) {
    if (!out) return result::InvalidArgument;
    if (!IsValid(context)) return result::InvalidVersion;
    return CreateProxyFrom(FindRow(rows_, iid), *context->record, handle, out);
}

result_t ProxyStubStaticFactoryImpl::CreateStub(std::uint32_t iid, const CreationContext* context, IObject* target,
                                                void** out) {
    if (!target || !out) return result::InvalidArgument;
    if (!IsValid(context)) return result::InvalidVersion;
    return CreateStubFrom(FindRow(rows_, iid), *context->record, target, out);
}

result_t ProxyStubStaticFactoryImpl::GetEntries(vector_t<FactoryEntry>* entries) {
    return FillEntriesOfFastFactory(entries, locator(), rows_);
}

result_t ProxyStubStaticFactoryImpl::GetFactoryForInterface(std::uint32_t iid, IPSFactory** out) {
    if (!out) return result::InvalidArgument;
    *out = nullptr;
    const ProxyStubTable row = FindRow(rows_, iid);
    if (row.empty()) return result::NotFound;
    intrusive_ptr<IProxyStubFactory> factory;
    const result_t code = CreateObject<PSFactoryImplTemplate>(locator(), factory, row);
    return Failed(code) ? code : factory->QueryInterface(IPSFactory::iid, reinterpret_cast<void**>(out));
}

result_t ProxyStubStaticFactoryImpl::EnumerateInterfaces(vector_t<std::uint32_t>* iids) {
    if (!iids) return result::InvalidArgument;
    return ResultOf([&] {
        iids->resize(rows_.size());
        std::ranges::transform(rows_, iids->begin(), [](const ProxyStubTableRow* row) { return row->iid; });
    });
}

result_t PSFactoryImplTemplate::CreateProxy(std::uint32_t iid, const CreationContext* context, std::uint64_t handle,
                                            void** out) {
    if (!out) return result::InvalidArgument;
    if (iid != row_[0]->iid) return result::InterfaceNotSupported;
    return IsValid(context) ? CreateProxyFrom(row_, *context->record, handle, out) : result::InvalidVersion;
}

result_t PSFactoryImplTemplate::CreateStub(std::uint32_t iid, const CreationContext* context, IObject* target,
                                           void** out) {
    if (!target || !out) return result::InvalidArgument;
    if (iid != row_[0]->iid) return result::InterfaceNotSupported;
    return IsValid(context) ? CreateStubFrom(row_, *context->record, target, out) : result::InvalidVersion;
}

result_t PSFactoryImplTemplate::GetEntries(vector_t<FactoryEntry>* entries) {
    return FillEntriesOfFastFactory(entries, locator(), row_);
}

result_t PSFactoryImplTemplate::CreateProxy(std::uint32_t iid, IConnection* connection, std::uint64_t handle,
                                            void** out) {
    if (!connection || !out) return result::InvalidArgument;
    return iid == row_[0]->iid ? CreateProxyHere(row_, connection, handle, out) : result::InterfaceNotSupported;
}

result_t PSFactoryImplTemplate::CreateStub(std::uint32_t iid, IObject* target, void** out) {
    if (!target || !out) return result::InvalidArgument;
    return iid == row_[0]->iid ? CreateStubHere(row_, target, out) : result::InterfaceNotSupported;
}

result_t ProxyStubFastFactory::CreateProxy(std::uint32_t index, const CreationContext* context, std::uint64_t handle,
                                           void** out) {
    if (!out) return result::InvalidArgument;
    if (index >= rows_.size()) return result::NotFound;
    if (!IsValid(context)) return result::InvalidVersion;
    return CreateProxyFrom(rows_.subspan(index, 1), *context->record, handle, out);
}

result_t ProxyStubFastFactory::CreateStub(std::uint32_t index, const CreationContext* context, IObject* target,
                                          void** out) {
    if (!target || !out) return result::InvalidArgument;
    if (index >= rows_.size()) return result::NotFound;
    if (!IsValid(context)) return result::InvalidVersion;
    return CreateStubFrom(rows_.subspan(index, 1), *context->record, target, out);
}

result_t ProxyStubFastFactory::GetEntries(vector_t<FactoryEntry>* entries) {
    return FillEntries(entries, this, rows_);
}

result_t ProxyStubFastFactory::CreateProxy(std::uint32_t iid, IConnection* connection, std::uint64_t handle,
                                           void** out) {
    if (!connection || !out) return result::InvalidArgument;
    return CreateProxyHere(FindRow(rows_, iid), connection, handle, out);
}

result_t ProxyStubFastFactory::CreateStub(std::uint32_t iid, IObject* target, void** out) {
    if (!target || !out) return result::InvalidArgument;
    return CreateStubHere(FindRow(rows_, iid), target, out);
}

}  // namespace yva::remoting
