// Writes the C++ of the module's definitions: idl ROOT OUTPUT NAME:COUNT...
//   reads ROOT/NAME/NAME.idl for every name and writes OUTPUT/NAME/NAME.h and NAME_1.cpp ... NAME_COUNT.cpp beside it,
//   then OUTPUT/components.h and components.cpp, which know them all, and OUTPUT/components.d with what was read.
// A file that would stay as it is, is not touched.
#include <algorithm>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <memory>
#include <set>

#include "idl/check.h"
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
    if (count < 4) throw std::runtime_error("usage: idl ROOT OUTPUT NAME:COUNT...");
    const std::string root = words[1];
    const std::filesystem::path output = words[2];

    std::vector<std::unique_ptr<idl::Program>> programs;
    std::vector<const idl::File*> files;
    std::set<std::string> read;
    idl::Ids ids;
    for (int i = 3; i < count; ++i) {
        const std::string word = words[i];
        const auto colon = word.find(':');
        const std::string name = word.substr(0, colon);
        const int sources = colon == std::string::npos ? 1 : std::atoi(word.c_str() + colon + 1);
        if (sources < 1) throw std::runtime_error(word + ": error: this is no number of sources");

        programs.push_back(std::make_unique<idl::Program>(root, name));
        const idl::Program& program = *programs.back();
        idl::Check(program, ids);
        files.push_back(&program.main());
        for (const auto& [path, file] : program.files()) read.insert(path);

        Write(output / name / (name + ".h"), idl::WriteHeader(program));
        std::size_t number = 0;
        for (const std::string& source : idl::WriteSources(program, sources)) {
            Write(output / name / (name + "_" + std::to_string(++number) + ".cpp"), source);
        }
    }
    for (const idl::File* file : files) {
        for (const idl::Type& import : file->imports) {
            if (std::ranges::find(files, import.name, &idl::File::path) != files.end()) continue;
            throw idl::Error(import.at, "'" + import.name + "' is not in the build's list of components");
        }
    }
    Write(output / "components.h", idl::WriteComponentsHeader(files));
    Write(output / "components.cpp", idl::WriteComponentsSource(files));

    std::string dependencies = (output / "components.cpp").string() + ":";
    for (const std::string& path : read) dependencies += " " + path;
    Write(output / "components.d", dependencies + "\n");
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
}
