/*
 * Writes a header and a source for each definition file into a folder per component, then two
 * files that cover all components, and last deletes generated files whose definition no longer
 * exists. Output goes through Write, which compares before it writes. Deletion asks IsGenerated
 * first, so a file without the matching first line stays.
 */
#include "idl/output.h"

#include <fstream>
#include <iterator>

#include "idl/writer.h"

namespace idl {
namespace {

void Write(const std::filesystem::path& path, const std::string& text) {
    std::ifstream old(path);
    if (old && std::string(std::istreambuf_iterator<char>(old), {}) == text) return;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream stream(path);
    stream << text;
    // Flushing here brings out a failed open or a full disk, which the destructor of the stream
    // would pass over in silence.
    if (!stream.flush()) throw std::runtime_error(path.string() + ": error: cannot be written");
}

// Whether an earlier run has made the file from this definition: its first line says so.
bool IsGenerated(const std::filesystem::path& path, const std::string& definition) {
    std::ifstream stream(path);
    std::string line;
    return (path.extension() == ".h" || path.extension() == ".cpp") && std::getline(stream, line) &&
           line + "\n" == OriginLine(definition);
}

}  // namespace

void WriteFiles(const Program& program, const std::filesystem::path& output) {
    for (const auto& file : program.files()) {
        const std::filesystem::path path = output / file->component / file->name;
        Write(path.string() + ".h", WriteHeader(program, *file));
        Write(path.string() + ".cpp", WriteSource(program, *file));
    }
    Write(output / "components.h", WriteComponentsHeader(program));
    Write(output / "components.cpp", WriteComponentsSource(program));

    // A forgotten #include of a header whose definitions are gone shouldn't compile.
    for (const auto& component : std::filesystem::directory_iterator(output)) {
        if (!component.is_directory()) continue;
        for (const auto& file : std::filesystem::directory_iterator(component)) {
            // Maps output back to its source: net/socket.h and net/socket.cpp both come from
            // net/socket.idl below the root.
            const std::string definition = program.root() + "/" + component.path().filename().string() + "/" +
                                           file.path().stem().string() + ".idl";
            if (!std::filesystem::exists(definition) && IsGenerated(file, definition)) std::filesystem::remove(file);
        }
    }
}

}  // namespace idl
