#include "client/downloader/network/DefaultScripts.h"
#include "client/downloader/network/ParseNodeContentLink.h"
#include "client/downloader/network/ParseRootFileLookup.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "foundation/runtime/system/FileCopies.h"
#include "tests/client/downloader/network/ScriptFixture.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class FileLookup : public ScriptFixture {
protected:
    FileLookup() {
        const auto bold =
            std::make_shared<ParseFormulaHTML>(std::vector{ParseRuleHTML({.tag_name = "b"})}, HTML_CONTENT_STRING);
        const ContentParser tags("tags", TagContent{}, bold);
        const ContentParser veto("veto", VetoContent{true, StringMatch::Fixed("bad")}, bold);
        fields_.children = {tags, std::make_shared<const ParseNodeContentLink>("links", MakeDefaultParseFormula(),
                                                                               LookupNodes{tags, veto})};
        server_.Serve("/find", {.body = "<b>root</b>"});
        WriteFile(path_, Bytes("content"));
    }

    std::set<std::string> LookUp(const FileIdentifier& identifier) {
        const auto script = ParseRootFileLookup("script", fields_).Duplicate();
        return GetTagsFromParseResults(RunScript([&] { return script->DoQuery(*engine_, job_key_, identifier); }));
    }

    const std::string path_ = folder_ / "picture.png";
    JobKey job_key_{{.cancellable = true}};
    ParseRootFileLookup::Fields fields_{
        .url = server_.GetURL("/find"),
        .file_identifier_string_converter = StringConverter({{STRING_TRANSFORMATION_ENCODE, "base64"}}),
        .file_identifier_arg_name = "id",
        .static_args = {{"mode", "a+b"}}};
};

TEST_F(FileLookup, FollowsLinksPastDeadAndVetoedOnes) {
    server_.Serve("/find",
                  {.body = "<b>root</b><a href=1></a><a href=dead></a><a href=mailto:x></a><a href=2></a><a href=3>"});
    server_.Serve("/1", {.body = "<b>one</b>"});
    server_.Serve("/2", {.body = "<b>two</b><b>bad</b>"});
    server_.Serve("/3", {.body = "<b>three</b>"});
    EXPECT_THAT(LookUp(Bytes("\xfb\xff")), ElementsAre("one", "root", "three"));
    EXPECT_EQ(job_key_.GetURLs().at(0), server_.GetURL("/find?id=%2B%2F8%3D&mode=a+b"));
    EXPECT_EQ(server_.GetRequests("/3").at(0).GetHeader("referer"), fields_.url);
    EXPECT_EQ(job_key_.GetIfHasVariable(script_status), "Found 3 rows.");
    EXPECT_EQ(job_key_.GetIfHasVariable(script_gauge), (PopupGauge{5, 5}));
    EXPECT_TRUE(job_key_.IsDone());
}

TEST_F(FileLookup, SendsAFileAsAFormFieldOrAnUpload) {
    fields_.file_identifier_type = FILE_IDENTIFIER_TYPE_FILE;
    EXPECT_THAT([&] { LookUp(path_); },
                testing::ThrowsMessage<TarvelException>("Cannot have a file as an argument on a GET query!"));

    fields_.query_type = POST;
    EXPECT_THAT(LookUp(path_), ElementsAre("root"));
    fields_.file_identifier_string_converter = {};
    EXPECT_THAT(LookUp(path_), ElementsAre("root"));
    const auto requests = server_.GetRequests();
    EXPECT_EQ(requests.at(0).body, "id=Y29udGVudA%3D%3D&mode=a%2Bb");
    EXPECT_EQ(requests.at(0).GetHeader("content-type"), "application/x-www-form-urlencoded");
    EXPECT_THAT(requests.at(1).body, testing::AllOf(HasSubstr("name=\"id\"; filename=\"picture.png\""),
                                                    HasSubstr("\r\ncontent\r\n"), HasSubstr("\r\na+b\r\n")));
}

TEST_F(FileLookup, ErrorsAndCancelsOnlySetTheStatus) {
    for (const auto& [status, text] : {std::pair(404, "404 - nothing found"), {500, "Network error!"}}) {
        server_.Serve("/find", {.status = status, .body = "<b>root</b>"});
        EXPECT_THAT(LookUp("typed"), IsEmpty());
        EXPECT_EQ(job_key_.GetIfHasVariable(script_status), text);
    }
    // A site that never answers.
    server_.Serve("/find", {.body = "x", .stall_after = 0});
    server_.ClearRequests();
    const std::jthread user([&] {
        EXPECT_TRUE(test::WaitFor([&] { return server_.CountRequests("/find*") > 0; }));
        job_key_.Cancel();
    });
    EXPECT_THAT(LookUp("typed"), IsEmpty());
    EXPECT_EQ(job_key_.GetIfHasVariable(script_status), "Cancelled!");
    EXPECT_EQ(shown_.Get().size(), 1u);
}

TEST_F(FileLookup, TheExampleScriptUploadsAndFollowsTheBestMatch) {
    const StoredObject row = GetDefaultScriptRows().at(1);
    fields_ = CreateFromSerialisableTuple<ParseRootFileLookup>(ToJsonList(row.type, row.name, row.version, row.info))
                  ->ToTuple();
    fields_.url = server_.GetURL("/find");
    server_.Serve("/find", {.body = "<a class=match href=1></a><a class=match href=2></a>"});
    server_.Serve("/1", {.body = "<li class=tag>cat"});
    EXPECT_THAT(LookUp(path_), ElementsAre("cat"));
}

}  // namespace
}  // namespace tarvel::client
