/*
 * Runs the definition compiler on files in a temporary folder and compares the faults, the
 * generated code or the listings with expected texts. Compile takes the usual path: it writes the
 * files, reads them into a Program, checks that and, if there are no faults, keeps the header and
 * source of each file in written_. The files stay in the folder until the next Compile or the end
 * of the test. Tests that need the Program itself therefore call Compile first and then read the
 * same folder again.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <set>

#include "idl/check.h"
#include "idl/output.h"
#include "idl/show.h"
#include "idl/values.h"
#include "idl/writer.h"

namespace {

class CompilerTest : public testing::Test {
protected:
    // Removing a folder that doesn't exist is no failure here, so this also works before anything
    // was written.
    void TearDown() override { std::filesystem::remove_all(root_); }

    // Compiles definition files, by their path without the ending, and returns the faults.
    std::string Compile(const std::map<std::string, std::string>& files) {
        // Takes away the files of an earlier Compile in the same test, which would otherwise be
        // read again along with the new ones.
        TearDown();
        for (const auto& [path, text] : files) {
            // The path may have no folder, as "loose" does, or more than one, as
            // "second/inner/deep" does. The first lands directly in root_.
            std::filesystem::create_directories(std::filesystem::path(root_ + "/" + path).parent_path());
            // The stream is a temporary that closes at the end of this statement, so the whole
            // text is on disk before Program reads it.
            std::ofstream(root_ + "/" + path + ".idl") << text;
        }
        idl::Faults faults;
        const idl::Program program(root_, faults);
        idl::Check(program, faults);
        // Cleared even if there are faults, so that written_ is empty then and doesn't show the
        // code of an earlier round.
        written_.clear();
        if (faults.empty()) {
            for (const auto& file : program.files()) {
                const std::string path = file->component + "/" + file->name;
                written_[path + ".h"] = idl::WriteHeader(program, *file);
                written_[path + ".cpp"] = idl::WriteSource(program, *file);
            }
        }
        // The faults name files by their full path. Without the root they are the same on every
        // machine and in every process.
        return WithoutRoot(faults.Text());
    }
    std::string WithoutRoot(std::string text) const {
        // Each round erases one occurrence, with the slash after it, and searches again from the
        // start, so "<root>/test/test.idl:1:1" becomes "test/test.idl:1:1". The loop ends because
        // the text gets shorter each time.
        for (std::size_t at; (at = text.find(root_ + "/")) != text.npos;) text.erase(at, root_.size() + 1);
        return text;
    }

    // The process id keeps test processes that run at the same time out of each other's folders.
    // Tests of one process share the folder, one after the other, which is why TearDown has to
    // empty it.
    const std::string root_ = testing::TempDir() + "idl_compiler_test" + std::to_string(getpid());
    // The generated code by component, file name and ending, such as "test/test.h". Reading a
    // missing key with [] adds an empty text, so a search in it finds nothing and the expectation
    // fails.
    std::map<std::string, std::string> written_;
};

// Each definition has to give exactly one fault: the whole text of the faults is compared, so a
// second one that merely follows from the first would fail the case, too.
TEST_F(CompilerTest, NamesTheFaultAndWhereItIs) {
    struct Case {
        // The whole text of test/test.idl. A fault has to lie in its first three lines, as the
        // loop below shortens the place for no others.
        const char* definition;
        // Line, column and message, without the path, the word "error:" and the final line break.
        // A path inside the message stays, as in "this id is taken by test/test.idl:1".
        const char* faults;
    };
    // Lines and columns count from 1. In "undescribed record A 0x101 { u32 }" the name stands at
    // 20, the id at 22, the first member at 30 and the closing brace at 34. Many cases sit right
    // at a limit: 256 is one more than a u8 holds, 0xff one less than the first type id, and ten
    // arguments one more than a method may have. The record with "size 9" has 4 bytes for u32 and
    // 1 for u8, which its alignment of 4 rounds up to 8.
    const Case cases[] = {
        {"undescribed record A 0x101 { u32 }", "1:34: expected the name of a member, or _, not '}'"},
        {"undescribed record A 0x101 { u32 a }", "1:36: expected ';', not '}'"},
        {"undescribed record A 0x101 {\n    u33 a = 1;\n}", "2:5: 'u33' is not defined"},
        {"undescribed record A 0x101 {}\nundescribed record A 0x102 {}", "2:20: 'A' is defined twice"},
        {"undescribed record A { }", "1:22: expected the type id, not '{'"},
        {"undescribed record A 92b7e05a { }", "1:22: expected the type id with 0x before it, not '92b7e05a'"},
        {"undescribed record A e05a92b7 { }", "1:22: expected the type id with 0x before it, not 'e05a92b7'"},
        {"undescribed record A_92b7e05a 0x92b7e05a { }", "1:31: the name ends in the id already"},
        {"registry 0x123456789 { A; }\nrecord A 0x101 {}", "1:10: '0x123456789' has more than 32 bits"},
        {"undescribed record A 0x101 { string8 a = \"b; }", "1:42: this text has no end"},
        {R"(undescribed record A 0x101 { string8 a = "C:\Temp"; })",
         R"(1:42: this text has a backslash that isn't one of \\ \" \n \r \t)"},
        {"undescribed record A 0x101 { u32 \u00e4; }", "1:34: expected the name of a member, or _, not '\u00e4'"},
        {"undescribed record A 0x101 { u32 a = ; }", "1:38: expected a value, not ';'"},
        {"undescribed record A 0x101 : B { }\ninterface B 0x2;", "1:30: 'B' is not a record"},
        {"undescribed record A 0x101 : B { }\nrecord B 0x102;", "1:30: 'B' is known only by its id"},
        {"undescribed record A 0x101 { B b; }\nundescribed record B 0x102 { A a; }", "2:30: 'A' contains itself"},
        {"undescribed record A 0x101 { optional<A> a; }", "1:39: 'A' contains itself"},
        {"undescribed record A 0x101 size 9 { u32 a; u8 b; }", "1:20: 'A' takes 8 bytes, not 9"},
        {"undescribed record A 0x101 { u32 class; }", "1:30: 'class' cannot be a name in C++"},
        {"enum class;", "1:6: 'class' cannot be a name in C++"},
        {"enum a::B;", "1:6: 'a::B' is defined in its namespace: write namespace a; before it"},
        {"undescribed record A 0x101 { u32 serid; }", "1:30: the name 'serid' is taken in 'A'"},
        {"undescribed record A 0x101 { u32 A; }", "1:30: the name 'A' is taken in 'A'"},
        {"undescribed record A 0x101 { u32 _; u32 member0; }", "1:37: the name 'member0' is taken in 'A'"},
        {"undescribed virtual record A 0x101 : B {}\nundescribed record B 0x102 {}",
         "1:28: only a record without a base can be virtual"},
        {"undescribed twin record A 0x101 {}", "1:25: no record before it has this id"},
        {"undescribed record A 0x101 { helperless u8 a; }", "1:41: 'u8' is no array, so it can't be helperless"},
        {"namespace test::class;\nenum A;", "2:6: 'class' cannot be a name in C++"},
        {"undescribed record test 0x101 {}", "1:20: 'test' is a namespace, too"},
        {"undescribed record A 0x101 { vector a; }", "1:30: 'vector' needs a type in brackets"},
        {"undescribed record A 0x101 { u8 a = 256; }", "1:37: '256' does not fit into u8"},
        {"undescribed record A 0x101 { char a = 200; }", "1:39: '200' does not fit into char"},
        {"undescribed record A 0x101 { u32 a = \"b\"; }", "1:38: expected a number, not 'b'"},
        {"undescribed record A 0x101 { string8 a = 1; }", "1:42: the default of 'string8' is a text in quotes"},
        {"undescribed record A 0x101 { bool a = 1; }", "1:39: the default of 'bool' is true or false"},
        {"undescribed record A 0x101 { vector<u8> a = 1; }", "1:45: the default of 'vector' is a list, { 1, 2 }"},
        {"undescribed record A 0x101 { any a = 1; }", "1:38: the default of 'any' is always zero or empty"},
        {"undescribed record A 0x101 { u8[2] a = 1; }",
         "1:40: the default of 'u8' is always zero, where it is an array"},
        {"undescribed record A 0x101 { u8 a; a = 256; }", "1:40: '256' does not fit into u8"},
        {"undescribed record A 0x101 { b.c = 1; }", "1:30: there is no member 'b' that could get another default"},
        {"undescribed handmade record A 0x101 : B { b = 1; }\nundescribed record B 0x102 { u8 b; }",
         "1:43: a handmade record sets this in its own constructor"},
        {"undescribed record A 0x101 { row b; }", "1:30: there is no member 'b' before this row"},
        {"undescribed record A 0x101 { I a; }\ninterface I 0x2;", "1:30: 'I' can only be an argument"},
        {"undescribed record A 0x101 { B b; }\nrecord B 0x102;", "1:30: 'B' is known only by its id"},
        {"undescribed record A 0x101 { vector<vector<u8>> a; }",
         "1:37: 'vector' cannot stand in the brackets of 'vector'"},
        {"undescribed record A 0x101 { string8[2] a; }", "1:30: 'string8' cannot be in an array"},
        {"undescribed record A 0x101 : B[2] {}\nundescribed record B 0x102 {}", "1:30: 'B' cannot be in an array"},
        {"undescribed record A 0xff {}", "1:20: type ids start at 0x100"},
        {"undescribed record A 0xfff {}\nundescribed record B 0xfff {}", "2:20: this id is taken by test/test.idl:1"},
        {"proxies 0x1 { A; }\ninterface A 0x1 { a(); }", "2:11: this id is taken by test/test.idl:1"},
        {"registry 0x1 { policy<u32>; }\npolicy u32 0x1;", "2:8: this id is taken by test/test.idl:1"},
        {"registry 0x1 { policy<u32>; }\npolicy u32 0xff;", "2:8: type ids start at 0x100"},
        {"record A 0x101 {}",
         "1:8: 'A' is in no table: add a row for it, or mark it unlisted if no host has to find it"},
        {"interface A 0x1 {}",
         "1:11: 'A' is in no table: add a row for it, or mark it unlisted if no host has to find it"},
        {"registry 0x1 { A; }\nunlisted record A 0x101 {}", "2:17: 'A' is marked unlisted, but is in a table"},
        {"registry 0x1;", "1:10: this table is empty"},
        {"registry 0x1 { I; }\ninterface I 0x2;",
         "1:16: 'I' is an interface: list it after 'proxies', or write 'row interface'"},
        {"registry 0x1 { A; }\nrecord A 0x101;", "1:16: 'A' is not a record with a descriptor"},
        {"proxies 0x1 { A; }\ninterface A 0x2;", "1:15: 'A' is not an interface with methods"},
        {"row A;", "1:5: there is no table without braces before this row"},
        {"enum u32;", "1:6: 'u32' is a built-in type"},
        {"undescribed record A 0x101 { policy<u32> a; }", "1:37: 'u32' has no policy value"},
        {"registry 0x1 { policy<u32>; }\npolicy u32 0x101;\npolicy u32 0x102;",
         "3:8: 'u32' has a policy value already"},
        {"policy u32 0x101;",
         "1:8: the policy value of 'u32' is in no registry: list it in one, or write 'row policy<T>;' after one "
         "without braces"},
        {"policy any_ref 0x101;", "1:8: 'any_ref' can only be an argument"},
        {"registry 0x1 { area; }\nnamespace test::area;\nrecord A 0x101 { u32 a; }",
         "3:18: 'u32' has no policy value, and this area lists it"},
        {"immovable interface A 0x1;", "1:11: expected a definition, not 'interface'"},
        {"unlisted interface A 0x1 { a(u32); }", "1:30: expected in, out or inout, not 'u32'"},
        {"unlisted interface A 0x1 { a(); 2(); }", "1:33: this is method 1, not 2"},
        {"unlisted interface A 0x1 { a(); a(in u32); }", "1:33: the name 'a' is taken in 'A'"},
        {"unlisted interface A 0x1 : B {}\nunlisted interface B 0x2 : A {}", "2:28: 'A' contains itself"},
        {"unlisted interface A 0x1 { Call(); }", "1:28: the name 'Call' is taken in 'A'"},
        {"unlisted interface A 0x1 { class(); }", "1:28: 'class' cannot be a name in C++"},
        {"unlisted interface A 0x1 subscribes B;", "1:37: 'B' is not defined"},
        {"unlisted interface A 0x1 { B(); }\nunlisted interface B 0x2 : A {}", "2:20: the name 'B' is taken in 'B'"},
        {"unlisted interface A 0x1 { Method1(); 1(); }", "1:39: the name 'Method1' is taken in 'A'"},
        {"unlisted interface A 0x1 subscribes B;\nrecord B 0x101;", "1:37: 'B' is not an interface"},
        {"unlisted interface A 0x1 { a(); }\nunlisted interface B 0x2 : A { a(); }",
         "2:32: the name 'a' is taken in 'B'"},
        {"unlisted interface A 0x1 subscription { impersonated a(in A); }",
         "1:54: a subscription cannot be impersonated"},
        {"unlisted interface A 0x1 subscription { a(in A); }",
         "1:41: a subscription has at least two methods, each with the subscriber as its argument"},
        {"unlisted interface A 0x1 { a(out text8); }", "1:34: 'text8' can only be an in argument"},
        {"unlisted interface A 0x1 { a(in A*); }", "1:33: 'A' is always a pointer"},
        {"unlisted interface A 0x1 { a(inout A); }", "1:36: 'A' can be in or out, not both"},
        {"unlisted interface A 0x1 { a(in owned<B>); }\nundescribed record B 0x101 {}",
         "1:33: 'owned' can only be out owned<T>*"},
        {"unlisted interface A 0x1 { a(in kept_optional<B>); }\nundescribed record B 0x101 {}",
         "1:33: 'kept_optional' cannot be an argument"},
        {"unlisted interface A 0x1 { a(in B); }\nunlisted record B 0x101 {}",
         "1:33: 'B' is unlisted, so hosts can't find it for an argument: list it in a registry"},
        {"unlisted interface A 0x1 { a(out owned<B>*); }\nunlisted record B 0x101 {}",
         "1:40: 'B' is unlisted, so hosts can't find it for an argument: list it in a registry"},
        {"unlisted interface A 0x1 { a(out u8&); }", "1:34: 'u8' can't have an &"},
        {"unlisted interface A 0x1 { a(in view<u8>); }", "1:38: 'u8' cannot stand in the brackets of 'view'"},
        {"unlisted interface A 0x1 { a(in any_ref*); }", "1:33: 'any_ref' can't have a *"},
        {"unlisted interface A 0x1 { a(in u32 number); }", "1:37: arguments have no names: 'number'"},
        {"unlisted interface A 0x1 { a(in copy u32); }", "1:38: 'u32' cannot be copied"},
        {"unlisted interface A 0x1 { a(in u8, in u8, in u8, in u8, in u8, in u8, in u8, in u8, in u8, in u8); }",
         "1:28: a method has nine arguments at most"},
        {"unlisted interface A 0x1 {", "1:27: expected '}' before the end of the file"},
        {"type A size 4 align 4;\nnamespace test::A;\nenum B;", "1:6: 'test::A' is a namespace, too"},
    };
    for (const Case& each : cases) {
        std::string faults = Compile({{"test/test", each.definition}});
        for (const std::string known : {"test/test.idl:1:", "test/test.idl:2:", "test/test.idl:3:"}) {
            // The last two characters, the line number and its colon, stay: of "test/test.idl:2:5:
            // " the first 14 of the 16 matched characters go, which leaves "2:5: ".
            if (faults.starts_with(known)) faults.erase(0, known.size() - 2);
        }
        // Takes out the first " error:", seven characters, so "2:5: error: 'u33'" becomes "2:5:
        // 'u33'". The check for npos matters if there was no fault at all: erase would throw, and
        // the case would end the test instead of failing on its own.
        if (const auto at = faults.find(" error:"); at != faults.npos) faults.erase(at, 7);
        EXPECT_EQ(faults, each.faults + std::string("\n")) << each.definition;
    }
}

// A fault doesn't stop the rest. After the unknown u33, its member still takes the name a, so the
// next line is reported for using it again, and the parser goes on behind the member without a
// name. Record B, which holds the faulty A, gets no fault of its own. The faults come in the order
// of their paths, and those about a whole file or component stand at 1:1. The folder "third" is at
// fault because it has a file, but none with its own name.
TEST_F(CompilerTest, ReportsAllFaultsOfAllFilesAtOnce) {
    EXPECT_EQ(
        Compile({{"first/first",
                  "registry 0x1;\nrecord A 0x101 {\n  u33 a;\n  u32 a\n  ;\n  u32;\n}\nrecord B 0x102 { A a; }"},
                 {"first/other", "unlisted record C 0x103 { second::D d; }\nunlisted interface I 0x2 { a(in D); }"},
                 {"second/second", "unlisted record D 0x104 {}"},
                 {"third/wrong", ""},
                 {"loose", ""},
                 {"second/inner/deep", ""},
                 {"two-words/two-words", ""}}),
        "first/first.idl:3:3: error: 'u33' is not defined\n"
        "first/first.idl:4:3: error: the name 'a' is taken in 'A'\n"
        "first/first.idl:6:6: error: expected the name of a member, or _, not ';'\n"
        "first/other.idl:2:33: error: 'D' isn't known here; is it 'second::D'?\n"
        "loose.idl:1:1: error: definitions belong directly into the folder of a component\n"
        "second/inner/deep.idl:1:1: error: definitions belong directly into the folder of a component\n"
        "third:1:1: error: this component has no file third.idl\n"
        "two-words:1:1: error: 'two-words' cannot be a name in C++\n");
}

TEST_F(CompilerTest, ReportsAFileThatCannotBeRead) {
    std::filesystem::create_directories(root_ + "/test");
    // The link leads to a file that doesn't exist, so the folder lists test.idl but opening it
    // fails, even for a user who may read everything. Compile can't set this up, as it writes real
    // files, so the test makes the folder and the Program itself.
    std::filesystem::create_symlink("missing", root_ + "/test/test.idl");
    idl::Faults faults;
    const idl::Program program(root_, faults);
    EXPECT_EQ(WithoutRoot(faults.Text()), "test/test.idl:1:1: error: this file cannot be read\n");
}

// The base of A is in the second file and the member of B in the first, so each header would have
// to include the other. The fault stands at the member, at column 27 of the second file, and names
// the file at the other end. The two records contain each other as well, but no second fault is
// expected for that.
TEST_F(CompilerTest, RefusesFilesThatNeedEachOther) {
    EXPECT_EQ(Compile({{"first/first", "unlisted record A 0x101 : second::B {}"},
                       {"second/second", "unlisted record B 0x102 { first::A a; }"}}),
              "second/second.idl:1:27: error: 'first::A' makes two files need each other: first/first.idl needs this "
              "one, too\n");
}

TEST_F(CompilerTest, ChangesTheCodeOnlyWithTheDefinition) {
    const std::string text = "registry 0x1;\nrecord A 0x101 { u32 a = 1; }";
    EXPECT_EQ(Compile({{"test/test", text}}), "");
    // A copy, because the next Compile clears written_.
    const auto before = written_;
    // The comment in front moves the definitions down by a line. As the code has to stay the same,
    // it may contain neither line numbers nor comments of the definition file.
    EXPECT_EQ(Compile({{"test/test", "// What it is.\n" + text + "  // The end.\n"}}), "");
    EXPECT_EQ(written_, before);
    EXPECT_EQ(Compile({{"test/test", "registry 0x1;\nrecord A 0x101 { u32 a = 2; }"}}), "");
    // The default is part of the header, so a change from 1 to 2 has to show there.
    EXPECT_NE(written_["test/test.h"], before.at("test/test.h"));
}

TEST_F(CompilerTest, RemovesTheCodeOfLostDefinitionsAndNothingElse) {
    // Only lays out the files; the code it keeps in written_ isn't used here. The output folder
    // lies inside root_, so TearDown removes it, too.
    ASSERT_EQ(Compile({{"test/test", ""}, {"test/old", ""}, {"gone/gone", ""}}), "");
    const std::filesystem::path output = root_ + "/output";
    // Reads the definitions anew each time, so the second run sees which ones are gone. Its faults
    // are not looked at.
    const auto write = [&] {
        idl::Faults faults;
        idl::WriteFiles(idl::Program(root_, faults), output);
    };
    write();
    // From here on the list in the output folder names neither old nor gone, yet their generated
    // code has to disappear in the second run.
    std::ofstream(output / "definitions.txt") << "test/test.idl";
    // This file has the text of generated code, but a name that no definition ever had, while
    // old.h below gets the name of generated code and another text. Both have to stay, so neither
    // the name nor the text alone is reason enough to remove a file.
    std::filesystem::copy(output / "gone/gone.h", output / "gone/copy.h");
    std::ofstream(output / "test/old.h") << "// Written by hand";
    std::filesystem::remove(root_ + "/test/old.idl");
    std::filesystem::remove_all(root_ + "/gone");
    write();
    std::set<std::string> left;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(output)) {
        if (entry.is_regular_file()) left.insert(entry.path().lexically_relative(output));
    }
    // Gone are gone/gone.h, gone/gone.cpp and test/old.cpp. Folders aren't counted, only the files
    // in them.
    EXPECT_EQ(left, (std::set<std::string>{"components.cpp", "components.h", "definitions.txt", "gone/copy.h",
                                           "test/old.h", "test/test.cpp", "test/test.h"}));
}

TEST_F(CompilerTest, ARegistryMayHoldPolicyValuesAlone) {
    // The registry has no braces, so the row after the policy value goes into it. There is no
    // record in the file, and that must be no fault.
    EXPECT_EQ(Compile({{"test/test", "registry 0x1;\npolicy u32 0x101;\nrow policy<u32>;"}}), "");
    EXPECT_NE(written_["test/test.cpp"].find("&yva::PolicyValue<std::uint32_t>::typeDescriptor"), std::string::npos);
}

// Two ways to need the code of another component without a record that holds it: a policy value in
// a registry, which is looked for in the source, and an element type in an argument, which is
// looked for in the header.
TEST_F(CompilerTest, IncludesWhatHasToBeDefined) {
    EXPECT_EQ(Compile({{"test/test", "registry 0x1 { policy<other::A>; }\npolicy other::A 0x101;"},
                       {"test/handmade", "unlisted interface I 0x2 { a(in vector<other::B>); }"},
                       {"other/other", "unlisted record A 0x102 {}\ntype B size 8;"}}),
              "");
    // Includes have the full path of the folder that was given to Program, and written_ keeps it:
    // only the faults go through WithoutRoot.
    const std::string include = "#include \"" + root_ + "/other/other.h\"";
    EXPECT_NE(written_["test/test.cpp"].find(include), std::string::npos);
    EXPECT_NE(written_["test/handmade.h"].find(include), std::string::npos);
}

// Records in their order, then the policy values of what they hold, each once in every area. Those of lists of any
// records repeat.
TEST_F(CompilerTest, AnAreaStandsForItsRecordsAndTheirPolicyValues) {
    // Plain is listed by its own name, so its u64 needs no policy value. An area is stricter: each
    // type that its records hold must have one, or there is a fault. The names first and second
    // stand for the namespaces test::first and test::second, which are defined in the other file,
    // in the opposite order.
    ASSERT_EQ(Compile({{"test/test",
                        "registry 0x1 { Plain; first; policy<u8>; second; }\n"
                        "record Plain 0x101 { u64 a; }\n"
                        "policy u8 0x201;\npolicy u32 0x202;\npolicy vector<any> 0x203;\n"},
                       {"test/areas",
                        "namespace test::second;\n"
                        "record C 0x102 { u32 a; vector<any> b; vector<any> c; policy<vector<any>> d; }\n"
                        "namespace test::first;\n"
                        "enum E policy 0x204;\n"
                        "record A 0x103 policy vector 0x205 { policy<u32> a; E b; u32 c; any d; }\n"
                        "record B 0x104 : A { policy<vector<any>> a; vector<A> b; policy<vector<any>> c; }\n"}}),
              "");
    idl::Faults faults;
    const idl::Program program(root_, faults);
    std::vector<std::string> rows;
    // The first file has to be test/test.idl, the only one with a table, although areas would come
    // before it by name.
    for (const idl::Table::Row& row : program.files()[0]->tables[0].rows) rows.push_back(idl::CppName(row.type));
    const std::string lists = "yva::PolicyValue<yva::vector_t<yva::any_struct_t>>";
    // The records of all rows come first, in the order of the table, so C of the second area
    // stands before the policy values of the first. Then follow the values, row by row: those of
    // first, the u8 listed by itself, and those of second. The one for u32 appears twice, once for
    // A and once for C, but A, which holds u32 in two members, adds it only once.
    EXPECT_EQ(rows, (std::vector<std::string>{"test::Plain", "test::first::A", "test::first::B", "test::second::C",
                                              "yva::PolicyValue<std::uint32_t>", "yva::PolicyValue<test::first::E>",
                                              lists, "yva::PolicyValue<yva::vector_t<test::first::A>>", lists,
                                              "yva::PolicyValue<std::uint8_t>", "yva::PolicyValue<std::uint32_t>",
                                              lists, lists}));
}

TEST_F(CompilerTest, ShowsWhatADefinitionLeavesToBeCounted) {
    ASSERT_EQ(Compile({{"test/test",
                        "unlisted record A_00000101 { bool a; }\n"
                        "unlisted record B 0x102 : A_00000101 { vector<u32> b = { 1, 2 }; }\n"
                        "unlisted interface I 0xced92584 { impersonated Find(in copy string8, out I); 1; }\n"
                        "policy vector<u8> 0x201;\nregistry 0x1 { policy<vector<u8>>; }\n"
                        "unlisted interface S 0x103 subscribes I;\n"
                        "unlisted interface T 0x104 : S { Stop(); }"}}),
              "");
    idl::Faults faults;
    const idl::Program program(root_, faults);
    // The listing of B includes the member of its base. The bool takes byte 0, the vector starts
    // at 8 rather than 1 to be aligned, and 8 and its 32 bytes make the size of 40. The base has
    // no id after its name because the name ends in it.
    EXPECT_EQ(WithoutRoot(Show(program, "B")),
              "// test/test.idl:2\n"
              "record test::B 0x00000102 size 40 : A_00000101 {\n"
              "     0     1  bool a;\n"
              "     8    32  vector<u32> b = { 1, 2 };\n"
              "}\n");
    // Method 1 is defined by its number alone, so it keeps its place in the count but is shown as
    // one that cannot be called.
    const std::string interface =
        "// test/test.idl:3\n"
        "interface test::I 0xced92584 {\n"
        "     0  impersonated Find(in copy string8, out I);\n"
        "     1  cannot be called\n"
        "}\n";
    // The same interface by its short name, its full name, and its id in hexadecimal with and
    // without 0x and in decimal: 0xced92584 is 3470337412.
    for (const char* name : {"I", "test::I", "0xced92584", "ced92584", "3470337412"}) {
        EXPECT_EQ(WithoutRoot(Show(program, name)), interface) << name;
    }
    // A policy value is found by its id as well, which is shown with eight digits however it was
    // written.
    EXPECT_EQ(WithoutRoot(Show(program, "0x201")), "// test/test.idl:4\npolicy vector<u8> 0x00000201;\n");
    // "subscribes I" is short for two methods that take an I. The listing spells them out with
    // their numbers.
    EXPECT_EQ(WithoutRoot(Show(program, "S")),
              "// test/test.idl:6\n"
              "interface test::S 0x00000103 subscription {\n"
              "     0  Subscribe(in I);\n"
              "     1  Unsubscribe(in I);\n"
              "}\n");
    // Inherited methods count first: S brings 0 and 1, so the only method that T adds itself gets
    // number 2.
    EXPECT_EQ(WithoutRoot(Show(program, "T")),
              "// test/test.idl:7\n"
              "interface test::T 0x00000104 : S {\n"
              "     0  Subscribe(in I);\n"
              "     1  Unsubscribe(in I);\n"
              "     2  Stop();\n"
              "}\n");
    // There is no definition called just A: the name without the id at its end is enough to find
    // A_00000101. A name that nothing has gives an empty text.
    EXPECT_NE(Show(program, "A"), "");
    EXPECT_EQ(Show(program, "C"), "");
}

}  // namespace
