// Runs all benchmarks several times in turn, and prints the best time of each. They are named CASE/SUBJECT, and each is
// compared with the first one of its case.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <string>
#include <vector>

namespace {

class TableReporter final : public benchmark::BenchmarkReporter {
public:
    bool ReportContext(const Context&) override { return true; }
    void ReportRuns(const std::vector<Run>& runs) override {
        for (const Run& run : runs) {
            if (run.run_type != Run::RT_Iteration) continue;
            const std::string name = run.run_name.function_name;
            const auto slash = name.rfind('/');
            // The real time per iteration, for all threads together.
            const double time = run.real_accumulated_time / static_cast<double>(run.iterations) * 1e9;
            Best(run.family_index, name.substr(0, slash), name.substr(slash + 1), time);
        }
    }
    void Finalize() override {
        std::printf("| %-44s | %-26s | %12s | %7s |\n|%s|%s|%s:|%s:|\n", "", "", "best time", "ratio",
                    std::string(46, '-').c_str(), std::string(28, '-').c_str(), std::string(13, '-').c_str(),
                    std::string(8, '-').c_str());
        const Row* first = nullptr;
        for (const auto& [index, row] : rows_) {
            const bool isFirst = !first || first->name != row.name;
            if (isFirst) first = &row;
            std::printf("| %-44s | %-26s | %9.1f ns | %7.2f |\n", isFirst ? row.name.c_str() : "", row.subject.c_str(),
                        row.time, row.time / first->time);
        }
    }

private:
    struct Row {
        std::string name, subject;
        double time;
    };
    void Best(std::int64_t index, const std::string& name, const std::string& subject, double time) {
        const auto [row, isNew] = rows_.try_emplace(index, Row{name, subject, time});
        if (!isNew) row->second.time = std::min(row->second.time, time);
    }

    std::map<std::int64_t, Row> rows_;  // in the order of their registration
};

}  // namespace

int main(int count, char** words) {
    benchmark::Initialize(&count, words);
    if (benchmark::ReportUnrecognizedArguments(count, words)) return 1;
    TableReporter reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);
}
