#pragma once

// Everything that the generated definition of a record needs.
#include <array>
#include <cstdint>

#include "serialization/any_struct.h"
#include "serialization/optional.h"
#include "serialization/policy_value.h"
#include "serialization/type_descriptor.h"
#include "serialization/values.h"
#include "serialization/variant_value.h"
#include "yva/rtl/string.h"
#include "yva/rtl/vector.h"
