#pragma once

#include <string>

#include "idl/faults.h"
#include "idl/model.h"

namespace idl {

// A type as C++ names it.
std::string CppName(const Type& type);

// Whether an in argument of this type goes by value, unless its definition says otherwise.
bool GoesByValue(const Type& type);

// A default in C++. Throws an Error if the type can't have it.
std::string Expression(const Type& type, const Value& value);

// The type of the member that gets another default.
const Type& Find(const Record& record, const Override& other);

}  // namespace idl
