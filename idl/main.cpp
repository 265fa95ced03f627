// The compiler of the definitions:
//   idl ROOT OUTPUT      compiles every ROOT/NAME/FILE.idl into OUTPUT/NAME/FILE.h and FILE.cpp, and writes
//                        OUTPUT/components.h and components.cpp for all components together
//   idl ROOT show NAME   shows the records and interfaces with this name or id
#include <exception>
#include <iostream>
#include <string>

#include "idl/check.h"
#include "idl/output.h"
#include "idl/show.h"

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
    idl::WriteFiles(program, words[2]);
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
}
