// Compares the framework's containers with those of the standard library.
#include <algorithm>
#include <string>
#include <type_traits>
#include <vector>

#include "benchmarks/benchmarks.h"
#include "yva/rtl/string.h"
#include "yva/rtl/vector.h"

namespace {

// Starts from an empty container and reserves nothing, so the time includes the growth of its
// memory. As a generic lambda in an object, it can be passed to Compare as a value and used there
// with several types of containers.
constexpr auto append = []<class Container>(benchmark::State& state, const Container& content) {
    for (auto _ : state) {
        Container made;
        for (const auto& element : content) {
            // Units of a string are appended by pointer and length, in the same way for both
            // string types.
            if constexpr (std::is_same_v<decltype(element), const char16_t&>) {
                made.append(&element, 1);
            } else {
                made.push_back(element);
            }
        }
        benchmark::DoNotOptimize(made);
    }
};
constexpr auto copy = []<class Container>(benchmark::State& state, const Container& content) {
    for (auto _ : state) {
        Container made(content);
        benchmark::DoNotOptimize(made);
    }
};
constexpr auto move = []<class Container>(benchmark::State& state, const Container& content) {
    // A round moves 100 containers. The swap afterwards makes the filled ones the source again;
    // without it, later rounds would move containers that are already emptied.
    std::vector<Container> from(100, content), to(100);
    for (auto _ : state) {
        std::ranges::move(from, to.begin());
        from.swap(to);
        benchmark::ClobberMemory();
    }
};

// The content is made once, at registration, and the lambda keeps its own copy of it.
template <class Container>
void Register(const std::string& name, std::size_t size, auto element, auto work) {
    Container content;
    content.resize(size);
    std::ranges::fill(content, element);
    AddBenchmark(name, [=](benchmark::State& state) { work(state, content); });
}

void Compare(const std::string& action, auto work) {
    const auto string = [&](const std::string& name, std::size_t size) {
        Register<std::u16string>(action + name + "/std::u16string", size, u'x', work);
        Register<yva::string16_t>(action + name + "/string16_t", size, u'x', work);
    };
    // In common standard libraries 5 units fit into the string object itself, while 100 need
    // memory from the heap.
    string("a string of 5 units", 5);
    string("a string of 100 units", 100);
    const auto vector = [&]<class Standard, class Ours>(const std::string& name, Standard standard, Ours ours) {
        Register<std::vector<Standard>>(action + name + "/std::vector", 100, standard, work);
        Register<yva::vector_t<Ours>>(action + name + "/vector_t", 100, ours, work);
    };
    vector("a vector of 100 numbers", 7, 7);
    vector("a vector of 100 strings", std::u16string(u"text"), yva::string16_t(u"text"));
}

[[maybe_unused]] const bool registered = [] {
    Compare("append to ", append);
    Compare("copy ", copy);
    Compare("move 100 times ", move);
    return true;
}();

}  // namespace
