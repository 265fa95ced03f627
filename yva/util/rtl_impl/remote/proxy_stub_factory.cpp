/*
 * Creates proxies and stubs from the rows of a table, on behalf of three factories that differ in
 * how they find a row and which codes they return. Creation with a context uses the host's record;
 * creation without one first gathers a Record from the factory's own locator. Both ways meet in
 * CreateProxyFrom and CreateStubFrom, which allocate the memory and let the row build the object
 * in it. GetEntries lists rows by their index in a fast factory, and that index is then the key
 * for creation there.
 */
#include "yva/util/rtl_impl/remote/proxy_stub_factory.h"

namespace yva::remoting {
namespace {

// Callers return InvalidVersion if this fails, and they must ask before they use the record.
bool IsValid(const CreationContext* context) {
    return context && context->record && context->kind == CreationContext::Kind;
}

result_t CreateProxyFrom(const ProxyStubTableRow* row, const CreationRecord& record, std::uint64_t handle, void** out) {
    if (!row) return result::NotFound;
    return ResultOf([&] {
        const abi_v1_allocator memory(record.allocator);
        *out = memory.Allocate(ProxyBase6::proxySize());
        // The address in out is that of the interface, at the start of the block. The base lies
        // behind it, so Init goes through the pointer that createProxy returns.
        row->createProxy(*out)->Init(record, handle);
    });
}

result_t CreateStubFrom(const ProxyStubTableRow* row, const CreationRecord& record, IObject* target, void** out) {
    if (!row) return result::NotFound;
    return ResultOf([&] {
        // Unlike proxies, which all have one size, stubs differ in size, so the row tells how much
        // to allocate.
        const abi_v1_allocator memory(record.allocator);
        *out = row->createStub(memory.Allocate(row->stubSize), *row, record, target);
    });
}

// The index in an entry is a position in this table, so the factory must be a fast one with the
// same table. Otherwise, a host would get the wrong row for its key.
result_t FillEntries(vector_t<FactoryEntry>* entries, IProxyStubFactory* factory, const ProxyStubTable& table) {
    if (!entries) return result::InvalidArgument;
    return ResultOf([&] {
        entries->resize(table.rows.size());
        for (std::uint32_t i = 0; i < table.rows.size(); ++i) {
            (*entries)[i] = {intrusive_ptr(factory), i, table.rows[i]->iid};
        }
    });
}

// Lists entries whose factory is a new fast one.
result_t FillEntriesOfFastFactory(vector_t<FactoryEntry>* entries, IServiceLocator* locator,
                                  const ProxyStubTable& table) {
    intrusive_ptr<IProxyStubFactory> factory;
    const result_t code = CreateObject<ProxyStubFastFactory>(locator, factory, table);
    return Failed(code) ? code : FillEntries(entries, factory.get(), table);
}

}  // namespace

// A creation record with the factory's own services. Those that the locator refuses are null.
struct FactoryServices::Record : CreationRecord {
    // The base gets plain pointers to the services, and these members keep them alive while the
    // record exists, which is for one creation.
    intrusive_ptr<ISerializer> ownSerializer;
    intrusive_ptr<IObject> ownThirdService;
    intrusive_ptr<IMetaInfoProvider> ownProvider;
    intrusive_ptr<IObjectMarshaller> ownMarshaller;

    explicit Record(const FactoryServices& services) {
        locator = services.locator_.get();
        allocator = services.allocator_.get();
        tracer = services.tracer_.get();
        GetService(locator, ownSerializer);
        GetService(locator, ownThirdService, thirdServiceId);
        GetService(locator, ownProvider);
        serializer = ownSerializer.get();
        thirdService = ownThirdService.get();
        provider = ownProvider.get();
    }
    // The tracer may be missing. The marshaller isn't checked here, because only proxies need it.
    bool IsComplete() const { return serializer && thirdService && provider; }
};

result_t FactoryServices::CreateProxyWithOwnServices(const ProxyStubTableRow* row, IConnection* connection,
                                                     std::uint64_t handle, void** out) const try {
    if (!row) return result::NotFound;
    Record record(*this);
    record.connection = connection;
    // The marshaller comes from the connection and not from the locator. A connection that doesn't
    // offer one can't carry proxies made here, and the answer is InterfaceNotSupported.
    GetInterface(*connection, record.ownMarshaller);
    record.marshaller = record.ownMarshaller.get();
    if (!record.IsComplete() || !record.marshaller) return result::InterfaceNotSupported;
    return CreateProxyFrom(row, record, handle, out);
} catch (...) {
    // Gathering the record happens outside the ResultOf of CreateProxyFrom, so exceptions from it
    // are caught here.
    return CurrentExceptionToResultCode();
}

result_t FactoryServices::CreateStubWithOwnServices(const ProxyStubTableRow* row, IObject* target, void** out) const
    try {
    if (!row) return result::NotFound;
    const Record record(*this);
    return record.IsComplete() ? CreateStubFrom(row, record, target, out) : result::InterfaceNotSupported;
} catch (...) {
    return CurrentExceptionToResultCode();
}

result_t ProxyStubStaticFactoryImpl::CreateProxy(std::uint32_t iid, const CreationContext* context,
                                                 std::uint64_t handle, void** out) {
    if (!out) return result::InvalidArgument;
    // The context is checked before the id: if both are wrong, the code is InvalidVersion. The
    // factory of a single interface checks them the other way round and returns
    // InterfaceNotSupported.
    if (!IsValid(context)) return result::InvalidVersion;
    return CreateProxyFrom(table_.Find(iid), *context->record, handle, out);
}

result_t ProxyStubStaticFactoryImpl::CreateStub(std::uint32_t iid, const CreationContext* context, IObject* target,
                                                void** out) {
    if (!target || !out) return result::InvalidArgument;
    if (!IsValid(context)) return result::InvalidVersion;
    return CreateStubFrom(table_.Find(iid), *context->record, target, out);
}

result_t ProxyStubStaticFactoryImpl::GetEntries(vector_t<FactoryEntry>* entries) {
    return FillEntriesOfFastFactory(entries, locator(), table_);
}

result_t ProxyStubStaticFactoryImpl::GetFactoryForInterface(std::uint32_t iid, IPSFactory** out) {
    if (!out) return result::InvalidArgument;
    *out = nullptr;
    // The part has one row but keeps the ids of the whole component. For the interface at position
    // 2, first becomes 2, so its own id gives 2 - 2 = 0, the only row. The id at position 1 wraps
    // round to a huge index and isn't found.
    const ProxyStubTable row = table_.Only(iid);
    if (row.rows.empty()) return result::NotFound;
    intrusive_ptr<IProxyStubFactory> factory;
    const result_t code = CreateObject<PSFactoryImplTemplate>(locator(), factory, row);
    // The local pointer lets go of the factory on return, so the caller's reference has to come
    // from QueryInterface.
    return Failed(code) ? code : factory->QueryInterface(IPSFactory::iid, reinterpret_cast<void**>(out));
}

result_t ProxyStubStaticFactoryImpl::EnumerateInterfaces(vector_t<std::uint32_t>* iids) {
    if (!iids) return result::InvalidArgument;
    return ResultOf([&] {
        iids->resize(table_.rows.size());
        std::ranges::transform(table_.rows, iids->begin(), [](const ProxyStubTableRow* row) { return row->iid; });
    });
}

result_t PSFactoryImplTemplate::CreateProxy(std::uint32_t iid, const CreationContext* context, std::uint64_t handle,
                                            void** out) {
    if (!out) return result::InvalidArgument;
    const ProxyStubTableRow* row = table_.Find(iid);
    if (!row) return result::InterfaceNotSupported;
    return IsValid(context) ? CreateProxyFrom(row, *context->record, handle, out) : result::InvalidVersion;
}

result_t PSFactoryImplTemplate::CreateStub(std::uint32_t iid, const CreationContext* context, IObject* target,
                                           void** out) {
    if (!target || !out) return result::InvalidArgument;
    const ProxyStubTableRow* row = table_.Find(iid);
    if (!row) return result::InterfaceNotSupported;
    return IsValid(context) ? CreateStubFrom(row, *context->record, target, out) : result::InvalidVersion;
}

result_t PSFactoryImplTemplate::GetEntries(vector_t<FactoryEntry>* entries) {
    // The table here has one row if it came from GetFactoryForInterface, and the list then has one
    // entry, with index 0.
    return FillEntriesOfFastFactory(entries, locator(), table_);
}

result_t PSFactoryImplTemplate::CreateProxy(std::uint32_t iid, IConnection* connection, std::uint64_t handle,
                                            void** out) {
    if (!connection || !out) return result::InvalidArgument;
    const ProxyStubTableRow* row = table_.Find(iid);
    return row ? CreateProxyWithOwnServices(row, connection, handle, out) : result::InterfaceNotSupported;
}

result_t PSFactoryImplTemplate::CreateStub(std::uint32_t iid, IObject* target, void** out) {
    if (!target || !out) return result::InvalidArgument;
    const ProxyStubTableRow* row = table_.Find(iid);
    return row ? CreateStubWithOwnServices(row, target, out) : result::InterfaceNotSupported;
}

result_t ProxyStubFastFactory::CreateProxy(std::uint32_t index, const CreationContext* context, std::uint64_t handle,
                                           void** out) {
    if (!out) return result::InvalidArgument;
    // The key is a position in the rows and comes from the host, so it is checked before it is
    // used.
    if (index >= table_.rows.size()) return result::NotFound;
    if (!IsValid(context)) return result::InvalidVersion;
    return CreateProxyFrom(table_.rows[index], *context->record, handle, out);
}

result_t ProxyStubFastFactory::CreateStub(std::uint32_t index, const CreationContext* context, IObject* target,
                                          void** out) {
    if (!target || !out) return result::InvalidArgument;
    if (index >= table_.rows.size()) return result::NotFound;
    if (!IsValid(context)) return result::InvalidVersion;
    return CreateStubFrom(table_.rows[index], *context->record, target, out);
}

result_t ProxyStubFastFactory::GetEntries(vector_t<FactoryEntry>* entries) {
    // This factory already finds rows by index, so the entries refer to it and no new one is made.
    return FillEntries(entries, this, table_);
}

result_t ProxyStubFastFactory::CreateProxy(std::uint32_t iid, IConnection* connection, std::uint64_t handle,
                                           void** out) {
    if (!connection || !out) return result::InvalidArgument;
    // Here the key is an interface id again, not an index. An unknown id gives a null row, which
    // the callee answers with NotFound.
    return CreateProxyWithOwnServices(table_.Find(iid), connection, handle, out);
}

result_t ProxyStubFastFactory::CreateStub(std::uint32_t iid, IObject* target, void** out) {
    if (!target || !out) return result::InvalidArgument;
    return CreateStubWithOwnServices(table_.Find(iid), target, out);
}

}  // namespace yva::remoting
