#pragma once

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <string>

// Every benchmark is named CASE/SUBJECT. main.cpp compares the subjects of a case with its first one.
template <class Function>
benchmark::internal::Benchmark* AddBenchmark(const std::string& name, Function function) {
    return benchmark::RegisterBenchmark(name.c_str(), function)->MinTime(0.05)->Repetitions(9);
}

[[noreturn]] inline void Fail(const char* why) {
    std::fprintf(stderr, "%s\n", why);
    std::exit(1);
}
