// What a dialog shows at OK is what the database holds afterwards, whatever the user did before.

#include <random>
#include <ranges>

#include "client/gui/manage/tags/KnownURLsEditor.h"
#include "client/gui/manage/tags/MappingsEditor.h"
#include "client/gui/manage/tags/TagPairsEditor.h"
#include "tests/client/gui/manage/tags/TaggingTest.h"
#include "tests/support/Dice.h"

namespace tarvel::client {
namespace {

constexpr int NUM_DIALOGS = 40;
constexpr int MAX_EDITS = 8;

class RandomEditsTest : public TaggingTest, public TagPairsQuestions {
protected:
    void Tell(const std::string&) override {}
    bool Choose(const std::string&, const std::string&, EnterKey) override { return Pick(4) > 0; }
    std::optional<std::string> AskReason(const std::string&, const std::vector<std::string>&) override {
        return Pick(5) > 0 ? std::optional<std::string>("why") : std::nullopt;
    }

    size_t Pick(size_t count) { return random_() % count; }
    std::string PickTag() { return std::string(1, static_cast<char>('a' + Pick(6))); }

    std::mt19937 random_{test::GetRunSeed() + 1};
};

TEST_F(RandomEditsTest, Mappings) {
    AddSibling(client(), "a", "b");
    AddParent(client(), "b", "c");
    AddParent(client(), "c", "d");
    for (const KnownService& service : {my_tags_, AddRepository("remote")}) {
        for (int dialog = 0; dialog < NUM_DIALOGS; ++dialog) {
            // As a repository's update does.
            Write(service.key, {{CONTENT_TYPE_MAPPINGS, Pick(3) ? CONTENT_UPDATE_ADD : CONTENT_UPDATE_DELETE,
                                 MappingRow{PickTag(), {hashes_[Pick(3)], hashes_[Pick(3)]}}}});
            MappingsEditor editor(service, context().tag_siblings(), context().tag_parents());
            editor.SetFiles(DuplicateFiles(ReadFiles(1 + Pick(3))));
            std::vector<std::vector<ContentUpdate>> groups;
            for (size_t edits = Pick(MAX_EDITS); edits > 0; --edits) {
                const auto choices = editor.GetChoices({PickTag(), PickTag()}, static_cast<TagEntryMode>(Pick(3)));
                auto updates =
                    choices.empty() || Pick(8) == 0
                        ? editor.MakeReplacement(COMBINED_TAG_SERVICE_KEY).updates
                        : editor.MakeEntry(choices[Pick(choices.size())], {Pick(2) > 0, Pick(2) > 0}).updates;
                editor.Apply(updates);
                AppendChanges(groups, std::move(updates));
            }
            const std::vector<MediaPtr> before = DuplicateFiles(ReadFiles());
            std::vector<ContentUpdate> rescinded_petitions, others;
            for (const ContentUpdate& update : groups | std::views::join)
                (update.GetAction() == CONTENT_UPDATE_RESCIND_PETITION ? rescinded_petitions : others)
                    .push_back(update);
            Write(service.key, rescinded_petitions);
            Write(service.key, others);

            const std::vector<MediaPtr> after = ReadFiles();
            for (size_t i = 0; i < editor.GetFiles().size(); ++i) {
                SCOPED_TRACE(testing::Message() << service.name << ", dialog " << dialog);
                const auto get_tags = [&](const MediaPtr& file) {
                    return file->GetTagsManager()->GetStatusesToTags(service.key);
                };
                const StatusesToTags old = get_tags(before[i]), shown = get_tags(editor.GetFiles()[i]);
                StatusesToTags stored = get_tags(after[i]);
                for (const TagText& tag : stored[CONTENT_STATUS_DELETED])
                    ASSERT_TRUE(old[CONTENT_STATUS_DELETED].contains(tag) || old[CONTENT_STATUS_CURRENT].contains(tag));
                stored[CONTENT_STATUS_DELETED] = shown[CONTENT_STATUS_DELETED];
                ASSERT_TRUE(stored == shown);
            }
        }
    }
}

TEST_F(RandomEditsTest, SiblingsAndParents) {
    using enum TagPairsEditor::Authority;
    const ServiceKey remote = AddRepository("remote").key;
    for (ContentType type : {CONTENT_TYPE_TAG_SIBLINGS, CONTENT_TYPE_TAG_PARENTS}) {
        const bool siblings = type == CONTENT_TYPE_TAG_SIBLINGS;
        Write(remote, {{type, CONTENT_UPDATE_ADD, TagPairRow{"a", "b"}},
                       {type, CONTENT_UPDATE_ADD, TagPairRow{"b", "c"}},
                       {type, CONTENT_UPDATE_ADD, TagPairRow{"d", "c"}}});
        for (const auto& [key, authority] : {std::pair{my_tags_.key, LOCAL_SERVICE}, {remote, PETITION}}) {
            for (int dialog = 0; dialog < NUM_DIALOGS; ++dialog) {
                TagSiblingsEditor siblings_editor(authority, *this);
                TagParentsEditor parents_editor(authority, *this);
                TagPairsEditor& editor = siblings ? static_cast<TagPairsEditor&>(siblings_editor) : parents_editor;
                editor.pairs() = EditedTagPairs(ReadPairs(type, key));
                for (size_t edits = Pick(MAX_EDITS); edits > 0; --edits) {
                    if (const auto all = editor.pairs().GetAll(); !all.empty() && Pick(2)) {
                        editor.EnterPairs({all[Pick(all.size())], all[Pick(all.size())]});
                    } else {
                        editor.AddPairs({{PickTag(), PickTag()}, {PickTag(), PickTag()}}, Pick(4) == 0);
                    }
                }
                Write(key, editor.GetContentUpdates());

                const EditedTagPairs stored(ReadPairs(type, key));
                for (std::string left = "a"; left < "g"; ++left[0]) {
                    SCOPED_TRACE(testing::Message() << type << ", " << key.ToHex() << ", dialog " << dialog);
                    const std::vector<std::string> partners = stored.GetLivePartners(left);
                    ASSERT_THAT(partners, testing::UnorderedElementsAreArray(editor.pairs().GetLivePartners(left)));
                    ASSERT_TRUE(!siblings || partners.size() <= 1);
                    ASSERT_FALSE(LoopInSimpleChildrenToParents(stored, left, left));
                }
                if (authority == PETITION) ASSERT_EQ(stored.Find({}), editor.pairs().Find({}));
            }
        }
    }
}

TEST_F(RandomEditsTest, URLs) {
    for (int dialog = 0; dialog < NUM_DIALOGS; ++dialog) {
        const size_t num_files = 1 + Pick(3);
        KnownURLsEditor editor(ReadFiles(num_files));
        for (size_t edits = Pick(MAX_EDITS); edits > 0; --edits) {
            const std::string url = "https://example.com/" + PickTag();
            Pick(2) ? editor.AddURL(url) : editor.RemoveURL(url);
        }
        Write(COMBINED_LOCAL_FILE_SERVICE_KEY, editor.GetContentUpdates());

        const KnownURLsEditor stored(ReadFiles(num_files));
        ASSERT_EQ(stored.GetURLs(), editor.GetURLs());
        for (const std::string& url : stored.GetURLs()) ASSERT_EQ(stored.GetLabel(url), editor.GetLabel(url));
    }
}

}  // namespace
}  // namespace tarvel::client
