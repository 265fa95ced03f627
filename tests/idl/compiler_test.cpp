#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "idl/check.h"
#include "idl/writer.h"

namespace {

class CompilerTest : public testing::Test {
protected:
    void SetUp() override { std::filesystem::create_directories(root_ + "/test"); }
    void TearDown() override { std::filesystem::remove_all(root_); }

    // The fault that the compiler finds in a component with this definition; empty for none.
    std::string ErrorOf(const std::string& definition) {
        const std::string path = root_ + "/test/test.idl";
        std::ofstream(path) << "component test;\n" << definition;
        try {
            const idl::Program program(root_, "test");
            idl::Ids ids;
            idl::Check(program, ids);
            header_ = idl::WriteHeader(program);
            source_ = idl::WriteSources(program, 1).front();
            return {};
        } catch (const std::exception& error) {
            std::string text = error.what();
            EXPECT_EQ(text.find(path + ":"), 0u) << text;
            for (const std::string& known : {path + ":", root_ + "/"}) {
                for (std::size_t at; (at = text.find(known)) != text.npos;) text.erase(at, known.size());
            }
            return text;
        }
    }

    const std::string root_ = testing::TempDir() + "idl_compiler_test";
    std::string header_;
    std::string source_;
};

TEST_F(CompilerTest, NamesTheFaultAndWhereItIs) {
    struct Case {
        const char* definition;
        const char* error;
    };
    const Case cases[] = {
        {"record A 1 { u32 }", "2:18: error: expected the name of a field, or _, not '}'"},
        {"record A 1 { u32 a }", "2:20: error: expected ';', not '}'"},
        {"record A 1 {\n    u33 a;\n}", "3:5: error: 'u33' is not defined here or in an import"},
        {"record A 1 {}\nrecord A 2 {}", "3:8: error: 'test::A' is defined twice"},
        {"record A { }", "2:10: error: expected the type id, not '{'"},
        {"record A 1 { u32 a = ; }", "2:22: error: expected a value, not ';'"},
        {"record A 1 { u32 a = \"text; }", "2:22: error: this text has no end"},
        {"record A 256 : B { }", "2:16: error: 'B' is not defined here or in an import"},
        {"record A 256 : B { }\ninterface B 2;", "2:16: error: 'B' is no record"},
        {"record A 256 { B b; }\nrecord B 257 { A a; }", "3:16: error: 'A' contains itself"},
        {"interface A 1 { a(u32); }", "2:19: error: expected in, out or inout, not 'u32'"},
        {"interface A 1 { a(in u32) }", "2:27: error: expected ';', not '}'"},
        {"interface A 1 : B {}\nrecord B 256 {}", "2:17: error: 'B' is no interface"},
        {"row A;", "2:1: error: there is no table for this row"},
        {"registry 1;\nrow A;", "3:5: error: 'A' is not defined here or in an import"},
        {"import test;", "2:8: error: 'test' imports this file"},
        {"immovable interface A 1;", "2:11: error: expected a definition, not 'interface'"},
        {"interface A 1 { a(in any); }", "2:22: error: 'any' cannot be an argument"},
        {"interface A 1 { a(in optional<u8[16]>); }", "2:22: error: 'optional' cannot be an argument"},
        {"import other;", "2:8: error: there is no component 'other': other/other.idl cannot be read"},
        {"enum E;\nenum E;", "3:6: error: 'test::E' is defined twice"},
        {"enum u32;", "2:6: error: 'u32' is a type that every definition knows"},
        {"record A 0xzz {}", "2:10: error: expected the type id, not '0xzz'"},
        {"record A 99999999999999999999 {}", "2:10: error: expected the type id, not '99999999999999999999'"},
        {"record A 0xff {}", "2:8: error: a type id is above 0xff"},
        {"record A 0xfff {}\nrecord B 4095 {}", "3:8: error: this id is taken by 2"},
        {"record A 1 { u32 a; u8 a; }", "2:21: error: 'A' has a member 'a' already"},
        {"record A 256 { optional<A> a; }", "2:25: error: 'A' contains itself"},
        {"record A 1 { I a; }\ninterface I 2;", "2:14: error: 'I' can only be an argument"},
        {"record A 1 { vector<vector<u8>> a; }", "2:21: error: 'vector' cannot stand in brackets"},
        {"record A 1 { string8[2] a; }", "2:14: error: 'string8' cannot be in an array"},
        {"registry 1;", "2:10: error: there is no record with a descriptor for this table"},
        {"interface A 1 { a(); a(in u32); }", "2:22: error: 'A' has a method 'a' already"},
        {"interface A 1 { a(in u32); }\ninterface B 2 : A { a(in bool); }",
         "3:21: error: 'B' has a method 'a' already"},
        {"interface A 1 subscription { impersonated a(in A); }", "2:43: error: a subscription cannot be impersonated"},
        {"record A 256 { u32 serid; }", "2:16: error: 'A' has a member 'serid' already"},
        {"interface A 1 : A { a(); }", "2:17: error: 'A' has to stand before what derives from it"},
        {"interface A 1 { a(out text8); }", "2:23: error: 'text8' can only be an in argument"},
        {"interface A 1 { a(in u32*); }", "2:22: error: 'u32' cannot be passed by pointer"},
        {"interface A 1 { a(in u32[4]); }", "2:22: error: 'u32' cannot be an argument"},
        {"interface A 1 subscription { a(in A); }",
         "2:30: error: a subscription has at least two methods, each with the subscriber as its argument"},
        {"interface A 1 {", "2:16: error: expected the name of a method, or _ before the end of the file"},
    };
    for (const Case& each : cases) {
        EXPECT_EQ(ErrorOf(each.definition), each.error) << each.definition;
    }
}

TEST_F(CompilerTest, PutsRecordsInTheOrderThatTheyNeed) {
    EXPECT_EQ(ErrorOf("record Outer 0x101 { vector<Inner> all; }\nrecord Inner 0x102 { u32 a; }\n"), "");
    EXPECT_LT(header_.find("struct Inner {"), header_.find("struct Outer {"));
}

}  // namespace
