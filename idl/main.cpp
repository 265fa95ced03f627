// The compiler of the definitions:
//   idl ROOT OUTPUT      compiles every ROOT/NAME/FILE.idl into OUTPUT/NAME/FILE.h and FILE.cpp, and writes
//                        OUTPUT/components.h and components.cpp for all components together
//   idl ROOT show NAME   shows the records and interfaces with this name or id
// It doesn't touch files that are up to date.
#include <exception>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <string>

#include "idl/check.h"
#include "idl/show.h"
#include "idl/writer.h"

namespace {

void Write(const std::filesystem::path& path, const std::string& text) {
    std::ifstream old(path);
    if (old && std::string(std::istreambuf_iterator<char>(old), {}) == text) return;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream stream(path);
    stream << text;
    if (!stream.flush()) throw std::runtime_error(path.string() + ": error: cannot be written");
}

}  // namespace

int main(int count, char** words) try {
    const bool show = count == 4 && words[2] == std::string("show");
    if (!show && (count != 3 || words[2] == std::string("show")))
        throw std::runtime_error("usage: idl ROOT OUTPUT, or idl ROOT show NAME");

    idl::Faults faults;
    const idl::Program program(words[1], faults);
    idl::Check(program, faults);
    if (!faults.empty()) {
        std::cerr << faults.Text();
        return 1;
    }
    if (show) {
        const std::string text = idl::Show(program, words[3]);
        if (text.empty())
            throw std::runtime_error(std::string("no record or interface has the name or id ") + words[3]);
        std::cout << text;
        return 0;
    }
    const std::filesystem::path output = words[2];
    for (const auto& file : program.files()) {
        const std::filesystem::path path = output / file->component / file->name;
        Write(path.string() + ".h", idl::WriteHeader(program, *file));
        Write(path.string() + ".cpp", idl::WriteSource(program, *file));
    }
    Write(output / "components.h", idl::WriteComponentsHeader(program));
    Write(output / "components.cpp", idl::WriteComponentsSource(program));
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
}
