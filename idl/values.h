#pragma once

#include <string>

#include "idl/faults.h"
#include "idl/model.h"

namespace idl {

// A type as C++ names it.
std::string CppName(const Type& type);

// Whether an in argument of this type goes by value, unless its definition says otherwise.
bool GoesByValue(const Type& type);

// A default in C++. Throws Error for one that the type cannot have.
std::string Expression(const Type& type, const Value& value);

// The type of what another default is for: a member of the record or of its bases, or something within one.
const Type& Find(const Record& record, const Override& other);

}  // namespace idl
