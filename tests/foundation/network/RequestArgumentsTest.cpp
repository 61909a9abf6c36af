#include <gmock/gmock.h>

#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/base/serialisation/SerialisableList.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/http/RequestArguments.h"
#include "foundation/network/repository/Account.h"
#include "foundation/network/repository/AccountIdentifier.h"
#include "foundation/network/repository/RepositoryProtocol.h"

namespace tarvel {
namespace {

using namespace repository;

const Hash HASH = Bytes::FromHex("0aff");

// The text of the BadRequestException that the call throws.
std::string GetRefusal(const std::function<void()>& call) {
    try {
        call();
    } catch (const BadRequestException& error) {
        return error.what();
    }
    return "none";
}

class RequestArguments : public testing::Test {
protected:
    RequestArguments() {
        RegisterBaseObjects();
        RegisterNetworkObjects();
    }
};

const ParameterTypes TYPES = {
    {"id", ParameterType::INTEGER},
    {"key", ParameterType::BYTES},
    {"name", ParameterType::STRING},
    {"tags", ParameterType::JSON},
    {"hashes", ParameterType::JSON_BYTE_LIST},
};

TEST_F(RequestArguments, ReadsAQuery) {
    auto arguments = ParseRequestGETArgs(
        "id=+12&id=x&unknown=1&key=0AFF&name=50%2525+a%20b%26c&&tags=%5B%22caf%C3%A9%22%5D&hashes=[%220aff%22,%22%22]",
        TYPES);
    EXPECT_EQ(arguments.Get<int64_t>("id"), 12) << "the first of several";
    EXPECT_EQ(arguments.Get<Bytes>("key"), HASH);
    EXPECT_EQ(arguments.Get<std::string>("name"), "50%25 a b&c") << "decoded once";
    EXPECT_THAT(arguments.Get<std::vector<std::string>>("tags"), testing::ElementsAre("caf\u00e9"));
    EXPECT_THAT(arguments.Get<std::vector<Bytes>>("hashes"), testing::ElementsAre(HASH, Bytes()));
    EXPECT_FALSE(arguments.Has("unknown"));

    EXPECT_THAT(ParseRequestGETArgs("tags=%255B1%252C2%255D", TYPES).Get<std::vector<int>>("tags"),
                testing::ElementsAre(1, 2))
        << "JSON that was escaped twice";
    EXPECT_EQ(ParseRequestGETArgs("name", TYPES).Get<std::string>("name"), "");
    EXPECT_FALSE(ParseRequestGETArgs("name=%ff", TYPES).Has("name")) << "not UTF-8";
}

TEST_F(RequestArguments, RefusesWhatDoesNotRead) {
    const char* cases[][2] = {
        {"id=five", "I was expecting to parse 'id' as an integer, but it failed."},
        {"id=", "I was expecting to parse 'id' as an integer, but it failed."},
        {"id=9223372036854775808", "I was expecting to parse 'id' as an integer, but it failed."},
        {"key=abc", "I was expecting to parse 'key' as a hex string, but it failed."},
        {"tags=%5B", "I was expecting to parse 'tags' as a json-encoded string, but it failed."},
        {"hashes=[5]", "I was expecting to parse 'hashes' as a json-encoded hex strings, but it failed."},
    };
    for (const auto& [query, refusal] : cases) {
        EXPECT_EQ(GetRefusal([&] { ParseRequestGETArgs(query, TYPES); }), refusal) << query;
    }
    EXPECT_THROW(ParseRequestGETArgs("tags=" + std::string(100000, '['), TYPES), BadRequestException);
}

TEST_F(RequestArguments, GettersCheckPresenceAndType) {
    ParsedRequestArguments arguments;
    arguments.Set("number", 1);
    arguments.Set("text", "xyz");
    arguments.Set("flag", true);
    arguments.Set("none", std::optional<int>());

    EXPECT_EQ(GetRefusal([&] { arguments.Get<int>("x"); }), "It looks like the parameter \"x\" was missing!");
    EXPECT_EQ(GetRefusal([&] { arguments.GetValue<int>("x"); }), "The required parameter \"x\" was missing!");
    EXPECT_EQ(arguments.GetValue<int>("x", 7), 7);
    EXPECT_EQ(arguments.GetValue<int>("number", 7), 1);
    EXPECT_EQ(arguments.GetOptional<int>("x"), std::nullopt);
    EXPECT_EQ(arguments.GetOptional<int>("none"), std::nullopt);
    EXPECT_EQ(arguments.GetOptional<int>("number"), 1);
    EXPECT_TRUE(arguments.GetValue<bool>("flag"));

    std::pair<std::function<void()>, const char*> cases[] = {
        {[&] { arguments.GetValue<int>("text"); }, "integer"},
        {[&] { arguments.GetValue<std::string>("number"); }, "string"},
        {[&] { arguments.GetValue<Bytes>("text"); }, "hex-encoded bytestring"},
        {[&] { arguments.GetValue<bool>("number", true); }, "boolean"},
        {[&] { arguments.GetValue<std::vector<int>>("text"); }, "list"},
        {[&] { arguments.GetValue<std::map<std::string, int>>("text"); }, "object/dict"},
        {[&] { arguments.GetValue<Content>("text"); }, "unknown!"},
    };
    for (const auto& [call, label] : cases) {
        EXPECT_THAT(GetRefusal(call), testing::EndsWith("\" was not the expected type: " + std::string(label) + "!"));
    }
}

TEST_F(RequestArguments, RepositoryQueryNamesAnAccount) {
    struct {
        std::shared_ptr<AccountIdentifier> subject;
        const char* query;
    } cases[] = {
        {std::make_shared<AccountIdentifier>(HASH), "num=5&subject_account_key=0aff"},
        {std::make_shared<AccountIdentifier>(std::make_shared<Content>(CONTENT_TYPE_FILES, Content::Files{HASH})),
         "num=5&subject_hash=0aff"},
        {std::make_shared<AccountIdentifier>(
             std::make_shared<Content>(CONTENT_TYPE_MAPPING, Content::Mapping("caf\u00e9 50%25+/&=", HASH))),
         "num=5&subject_hash=0aff&subject_tag=caf%C3%A9%2050%2525%2B/%26%3D"},
    };
    for (const auto& [subject, query] : cases) {
        SerialisableDictionary arguments;
        arguments.Set("subject_identifier", subject);
        arguments.Set("num", 5);
        EXPECT_EQ(DumpToGETQuery(arguments), query);
        auto parsed = ParseTarvelNetworkGETArgs(query);
        EXPECT_EQ(parsed.Get<int>("num"), 5);
        EXPECT_EQ(*parsed.Get<AccountIdentifier>("subject_identifier"), *subject);
    }
    EXPECT_EQ(DumpToGETQuery({}), "");
}

TEST_F(RequestArguments, BodiesComeBackAsTheyWere) {
    auto account = std::make_shared<Account>(HASH, AccountType::GenerateAdminAccountType(SERVER_ADMIN), 5, 6);
    SerialisableDictionary sent;
    sent.Set("access_key", HASH);
    sent.Set("account", account);
    sent.Set("account_types", std::vector<AccountTypePtr>{account->GetAccountType()});
    sent.Set("registration_keys", std::vector<Bytes>{HASH, HASH});
    sent.Set("service_keys_to_access_keys", std::map<Bytes, Bytes>{{HASH, HASH}});
    sent.Set("skip_vacuum", true);

    auto received = ParseNetworkBytesToParsedTarvelArgs(DumpTarvelArgsToNetworkBytes(sent));
    EXPECT_EQ(received.Get<Bytes>("access_key"), HASH);
    EXPECT_EQ(ToJson(received.Get<AccountPtr>("account")), ToJson(account));
    EXPECT_EQ(ToJson(received.Get<std::vector<AccountTypePtr>>("account_types").at(0)),
              ToJson(account->GetAccountType()));
    EXPECT_EQ((received.Get<std::map<Bytes, Bytes>>("service_keys_to_access_keys")), (std::map{std::pair(HASH, HASH)}));
    EXPECT_EQ(received.Get<bool>("skip_vacuum"), true);

    sent.Clear();
    sent.Set("service_keys_to_access_keys", std::map<Bytes, Bytes>{{HASH, HASH}});
    sent.Set("access_key", HASH);
    EXPECT_EQ(
        DecompressText(DumpTarvelArgsToNetworkBytes(sent)),
        R"([21, 1, [[["service_keys_to_access_keys", [["0aff", "0aff"]]], ["access_key", "0aff"]], [], [], []]])");
}

TEST_F(RequestArguments, BadBodies) {
    EXPECT_FALSE(ParseNetworkBytesToParsedTarvelArgs(Bytes()).Has("access_key"));
    EXPECT_EQ(GetRefusal([] { ParseNetworkBytesToParsedTarvelArgs(SerialisableList().DumpToNetworkBytes()); }),
              "The given parameter did not seem to be a JSON Object!");
    const std::string deep = std::string(1000, '[') + std::string(1000, ']');
    const std::string bomb = "[21, 1, [[], [], [], [\"" + std::string(70 << 20, 'a') + "\"]]]";
    for (const Bytes& bad : {Bytes("{}"), CompressText("[]"), CompressText(deep), CompressText(bomb)}) {
        EXPECT_THROW(ParseNetworkBytesToParsedTarvelArgs(bad), SerialisationException);
    }
}

}  // namespace
}  // namespace tarvel
