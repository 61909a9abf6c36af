#include <wx/checklst.h>
#include <wx/spinctrl.h>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/jobs/DaemonHold.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/downloader/seeds/GallerySeed.h"
#include "client/gui/editors/importing/EditSubscriptionPanel.h"
#include "client/gui/editors/importing/EditSubscriptionQueryPanel.h"
#include "client/gui/editors/importing/EditSubscriptionsPanel.h"
#include "client/gui/editors/importing/SubscriptionTexts.h"
#include "client/gui/widgets/windows/Clipboard.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/support/gui/PagesTest.h"
#include "tests/support/gui/ReportLists.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;

SubscriptionPtr MakeSubscription(std::string name, std::string source, const std::vector<std::string>& query_texts) {
    auto subscription =
        std::make_shared<Subscription>(std::move(name), GUGKeyAndName{GenerateKey(), std::move(source)});
    Subscription::Settings settings = subscription->ToTuple();
    for (const std::string& text : query_texts) settings.queries.push_back(std::make_shared<SubscriptionQuery>(text));
    subscription->SetTuple(std::move(settings));
    return subscription;
}

// "name[query,query] name[query]"
std::string Describe(const Subscriptions& subscriptions) {
    std::vector<std::string> parts;
    for (const SubscriptionPtr& subscription : subscriptions) {
        std::set<std::string> texts;
        for (const auto& query : subscription->GetQueries()) texts.insert(query->GetQueryText());
        parts.push_back(fmt::format("{}[{}]", subscription->GetName(), JoinTexts(texts, ",")));
    }
    return JoinTexts(parts, " ");
}

void EnterInNextDialog(std::string text, std::string button = "ok", size_t box = 0) {
    OnNextDialog([=](wxDialog& dialog) {
        Find<wxTextCtrl>(dialog, box).SetValue(text);
        Click(dialog, button);
    });
}

void ChooseInNextDialog(int row) {
    OnNextDialog([row](wxDialog& dialog) {
        Find<wxListBox>(dialog).SetSelection(row);
        Click(dialog, "apply");
    });
}

void TickInNextDialog(std::vector<unsigned> rows) {
    OnNextDialog([rows](wxDialog& dialog) {
        for (unsigned row : rows) Find<wxCheckListBox>(dialog).Check(row);
        Click(dialog, "apply");
    });
}

class SubscriptionEditorsTest : public PagesTest {
protected:
    EditSubscriptionsPanel& ShowList(const Subscriptions& subscriptions) {
        auto* panel = new EditSubscriptionsPanel(NewFrame(), context(), subscriptions, false);
        Show(panel);
        return *panel;
    }

    Subscriptions ReadStored() {
        Subscriptions stored;
        for (const auto& object : context().db().Read(action::serialisable_named, SERIALISABLE_TYPE_SUBSCRIPTION,
                                                      std::nullopt, std::nullopt)) {
            stored.push_back(ExpectSerialisable<Subscription>(object));
        }
        std::ranges::sort(stored, {}, &Subscription::GetName);
        return stored;
    }

    void Manage(std::function<void(wxDialog&)> steps) {
        OnNextDialog(std::move(steps));
        ChooseFromMenuBar(MenuName::NETWORK, {"downloaders", "manage subscriptions"});
        WaitForDialogs();
        ASSERT_TRUE(WaitFor([] { return !DaemonHold::IsHeld(DaemonHold::SUBSCRIPTIONS); }));
    }
};

TEST_F(SubscriptionEditorsTest, OnlyApplyStoresAndOnlyWhatWasChanged) {
    auto store = [this](const Subscription& subscription) {
        context().db().WriteSynchronous(action::write_serialisable, StoredObject::From(subscription));
    };
    for (const char* name : {"cats", "dogs", "owls", "rats"}) store(*MakeSubscription(name, "site", {name}));
    auto change_and = [&store](std::string button) {
        return [&store, button](wxDialog& dialog) {
            EXPECT_TRUE(DaemonHold::IsHeld(DaemonHold::SUBSCRIPTIONS));
            store(*MakeSubscription("rats", "site", {button}));
            SelectListRows(dialog, {"owls"});
            AnswerNextDialog("yes");
            Click(dialog, "delete");
            SelectListRows(dialog, {"cats"});
            Click(dialog, "pause/resume");
            SelectListRows(dialog, {"dogs"});
            Screenshot(dialog, "manage_subscriptions");
            EnterInNextDialog("cats", "apply");
            Click(dialog, "edit");
            if (button == "cancel") AnswerNextDialog("yes", "You have uncommitted changes");
            Click(dialog, button);
        };
    };

    Manage(change_and("cancel"));
    EXPECT_EQ(Describe(ReadStored()), "cats[cats] dogs[dogs] owls[owls] rats[cancel]");
    EXPECT_FALSE(ReadStored()[0]->ToTuple().paused);

    Manage(change_and("apply"));
    EXPECT_EQ(Describe(ReadStored()), "cats[cats] cats (1)[dogs] rats[apply]");
    EXPECT_TRUE(ReadStored()[0]->ToTuple().paused);
}

TEST_F(SubscriptionEditorsTest, EditorsThatAreAppliedWithoutAChangeLeaveNothingToAskAbout) {
    context().db().WriteSynchronous(action::write_serialisable,
                                    StoredObject::From(*MakeSubscription("cats", "site", {"kitten"})));
    Manage([](wxDialog& dialog) {
        SelectListRows(dialog, {"cats"});
        OnNextDialog([](wxDialog& subscription) {
            SelectListRows(subscription, {"kitten"});
            AnswerNextDialog("apply");
            Click(subscription, "edit");
            Click(subscription, "apply");
        });
        Click(dialog, "edit");
        Click(dialog, "cancel");
    });
}

TEST_F(SubscriptionEditorsTest, MergesThoseOfOneSourceOrNothing) {
    auto& list = ShowList({MakeSubscription("a", "one", {"1"}), MakeSubscription("b", "one", {"2", "3"}),
                           MakeSubscription("c", "two", {"4"}), MakeSubscription("d", "two", {"5"}),
                           MakeSubscription("e", "three", {})});
    SelectListRows(list, {"a", "e"});
    AnswerNextDialog("yes");
    Click(list, "merge");
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("none of those")));

    SelectListRows(list, {"a", "b", "c", "d"});
    AnswerNextDialog("yes");
    ChooseInNextDialog(0);
    EnterInNextDialog("renamed");
    CancelNextDialog("select the primary subscription");
    Click(list, "merge");
    EXPECT_EQ(Describe(list.GetValue()), "a[1] b[2,3] c[4] d[5] e[]");

    SelectListRows(list, {"a", "b", "c"});
    AnswerNextDialog("yes");
    ChooseInNextDialog(1);
    EnterInNextDialog("c");
    Click(list, "merge");
    EXPECT_EQ(Describe(list.GetValue()), "c[4] c (1)[1,2,3] d[5] e[]");
}

TEST_F(SubscriptionEditorsTest, SeparatesSomeOrAllQueries) {
    auto& list = ShowList({MakeSubscription("s", "site", {"1", "2", "3", "4", "5"})});
    auto separate = [&](const std::string& name, const std::string& new_name) {
        SelectListRows(list, {name});
        EnterInNextDialog(new_name);
        Click(list, "separate");
        return Describe(list.GetValue());
    };

    AnswerNextDialog("only extract some of the subscription");
    TickInNextDialog({0, 2});
    AnswerNextDialog("one new merged subscription");
    EXPECT_EQ(separate("s", "s"), "s[2,4,5] s (1)[1,3]");

    EXPECT_EQ(separate("s (1)", "t"), "s[2,4,5] t: 1[1] t: 3[3]");

    AnswerNextDialog("only extract some of the subscription");
    TickInNextDialog({0, 1, 2});
    EXPECT_EQ(separate("s", "u"), "t: 1[1] t: 3[3] u: 2[2] u: 4[4] u: 5[5]");

    EnterInNextDialog("4");
    Click(list, "select subscriptions");
    EXPECT_THAT(Describe(Find<BetterListCtrl<SubscriptionPtr>>(list).GetSelected()), "u: 4[4]");
}

TEST_F(SubscriptionEditorsTest, AnExportTellsNothingOfItsOwner) {
    const SubscriptionPtr original = MakeSubscription("s", "site", {"cat"});
    const std::string secret = "192.0.2.7";
    const auto seed = std::make_shared<FileSeed>(FILE_SEED_TYPE_URL, "https://site.example/post/1");
    seed->SetReferralURL("https://site.example/posts?key=" + secret);
    seed->SetStatus(STATUS_ERROR, secret + " is blocked");
    original->GetQueries()[0]->GetFileSeedCache()->AddFileSeeds({seed});
    original->GetQueries()[0]->GetGallerySeedLog()->AddGallerySeeds(
        {std::make_shared<GallerySeed>("https://site.example/posts?key=" + secret)});
    Subscription::Settings settings = original->ToTuple();
    settings.no_work_until = GetNow() + 1000;
    settings.no_work_until_reason = secret + " is blocked";
    original->SetTuple(settings);

    auto& list = ShowList({original});
    SelectListRows(list, {"s"});
    Click(list, "duplicate");
    EXPECT_THAT(list.GetValue().back()->DumpToString(), HasSubstr(secret));
    ChooseFromNextMenu({"to clipboard"});
    Click(list, "export");
    EXPECT_THAT(GetClipboardText(), testing::AllOf(HasSubstr("site.example/post/1"), Not(HasSubstr(secret))));
}

TEST_F(SubscriptionEditorsTest, AQueryIsListedOnce) {
    const SubscriptionPtr original = MakeSubscription("s", "site", {"cat"});
    OnNextDialog([](wxDialog& dialog) {
        Screenshot(dialog, "edit_subscription");
        OnNextDialog([](wxDialog& query) {
            Screenshot(query, "edit_subscription_query");
            Find<wxTextCtrl>(query, 1).SetValue("cat");
            Click(query, "apply");
        });
        Click(dialog, "add");
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("\"cat\", so nothing new")));

        ToClipboard("owl\n cat \n\ndog\r\nowl");
        AnswerNextDialog("yes");
        Click(dialog, "paste queries");
        EXPECT_THAT(
            TakeMessageBoxes(),
            ElementsAre("The queries:\n\ncat\n\nWere already in the subscription, so they need not be added.\n\n"
                        "The queries:\n\ndog\nowl\n\nWere new and will be added."));

        SelectListRows(dialog, {"dog"});
        EnterInNextDialog("owl", "apply", 1);
        Click(dialog, "edit");
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("will not be saved")));
        EXPECT_EQ(Find<wxSpinCtrl>(dialog).GetMax(), 1000);
        Click(dialog, "apply");
    });
    const auto edited = EditInDialog<EditSubscriptionPanel>(main_frame(), "edit subscription", context(), *original);
    EXPECT_EQ(Describe({original, edited.value()}), "s[cat] s[cat,dog,owl]");
}

TEST_F(SubscriptionEditorsTest, ALimitFromAdvancedModeOutlivesOtherEdits) {
    const SubscriptionPtr original = MakeSubscription("s", "site", {"cat"});
    Subscription::Settings settings = original->ToTuple();
    settings.periodic_file_limit = 5000;
    original->SetTuple(settings);
    OnNextDialog([](wxDialog& dialog) {
        Find<wxSpinCtrl>(dialog).SetValue(200);
        Click(dialog, "apply");
    });
    const auto edited = EditInDialog<EditSubscriptionPanel>(main_frame(), "edit subscription", context(), *original);
    EXPECT_EQ(edited.value()->ToTuple().initial_file_limit, 200);
    EXPECT_EQ(edited.value()->ToTuple().periodic_file_limit, 5000);
}

TEST_F(SubscriptionEditorsTest, CheckNowEndsTheDelayAndLeavesTheOriginalAlone) {
    const SubscriptionPtr original = MakeSubscription("s", "site", {"cat"});
    Subscription::Settings settings = original->ToTuple();
    settings.no_work_until = GetNow() + 7200;
    settings.no_work_until_reason = "network error";
    settings.queries[0]->SetPaused(true);
    original->SetTuple(settings);
    EXPECT_THAT(GetSubscriptionRow(*original)[5].GetText(), HasSubstr(" - because: network error"));
    EXPECT_EQ(GetSubscriptionRow(*original)[2].GetText(), "0 working, 1 paused");

    OnNextDialog([&](wxDialog& dialog) {
        auto& panel = Find<EditSubscriptionPanel>(dialog);
        EXPECT_EQ(panel.GetValue()->ToTuple().no_work_until, settings.no_work_until);
        EXPECT_EQ(panel.GetValue()->ToTuple().no_work_until_reason, "");

        SelectListRows(dialog, {"cat"});
        Click(dialog, "check now");
        EXPECT_THAT(GetListColumn(dialog, 5), ElementsAre("checking on dialog ok"));
        EXPECT_THAT(GetTexts(dialog), HasSubstr("no recent errors"));
        EXPECT_FALSE(panel.GetValue()->GetQueries()[0]->IsPaused());
        AnswerNextDialog("yes", "You have uncommitted changes");
        Click(dialog, "cancel");
    });
    EditInDialog<EditSubscriptionPanel>(main_frame(), "edit subscription", context(), *original);
    EXPECT_TRUE(original->GetQueries()[0]->IsPaused());
}

TEST_F(SubscriptionEditorsTest, ACorrectedTypoIsChecked) {
    SubscriptionQuery query("glof");
    query.RegisterSyncComplete();
    query.UpdateNextCheckTime(CheckerOptions());
    ASSERT_TRUE(query.IsDead());
    EnterInNextDialog("golf ", "apply", 1);
    const auto corrected =
        EditInDialog<EditSubscriptionQueryPanel>(main_frame(), "edit subscription query", context(), "", query);
    ASSERT_TRUE(corrected);
    EXPECT_EQ((*corrected)->GetQueryText(), "golf");
    EXPECT_TRUE((*corrected)->CanSync());
}

TEST_F(SubscriptionEditorsTest, TheListSaysWhatTheSiteAnswered) {
    const SubscriptionPtr subscription = MakeSubscription("s", "site", {"cat", "dog"});
    for (const auto& query : subscription->GetQueries()) {
        const auto page = std::make_shared<GallerySeed>("https://a.localhost/" + query->GetQueryText());
        query->GetGallerySeedLog()->AddGallerySeeds({page});
        page->SetStatus(STATUS_VETOED, "403");
        query->RegisterSyncFailure(page);
    }
    auto& list = ShowList({subscription});
    EXPECT_THAT(GetListColumn(list, 5), ElementsAre("2 checks failed - cat: 403"));
    Screenshot(list, "failed_checks");
}

TEST_F(SubscriptionEditorsTest, QualityCountsWhatBecameOfTheFiles) {
    FileSeedCache cache;
    int number = 0;
    for (const Hash& hash : {client().ImportPicture(1), client().ImportPicture(2), client().ImportPicture(3)}) {
        auto seed = std::make_shared<FileSeed>(FILE_SEED_TYPE_URL, fmt::format("https://a.localhost/{}", ++number));
        seed->SetHash(hash);
        cache.AddFileSeeds({seed});
    }
    context().WriteContentUpdates({{COMBINED_LOCAL_FILE_SERVICE_KEY,
                                    {{CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE, Hashes{cache.GetHashes()[0]}}}}});
    context().WriteContentUpdates(
        {{LOCAL_FILE_SERVICE_KEY, {{CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{cache.GetHashes()[1]}}}}});
    Settle();
    EXPECT_EQ(ReadQueryQualityInfo(context().db(), "cat", cache), "cat: inbox 1 | archive 1 | deleted 1 | good 50.0%");
}

// As after the user has made another dialog small.
TEST_F(SubscriptionEditorsTest, ASmallRememberedSizeStillHasRoomForScrollbars) {
    context().options().SetFrameLocation("regular_dialog", {.remember_size = true, .last_size = {{40, 40}}});
    Manage([](wxDialog& dialog) {
        OnNextDialog([](wxDialog& editor) {
            WaitUntilPainted(editor);
            Click(editor, "cancel");
        });
        Click(dialog, "add");
        Click(dialog, "cancel");
    });
    OnNextDialog([](wxDialog& dialog) {
        WaitUntilPainted(dialog);
        Click(dialog, "cancel");
    });
    ChooseFromMenuBar(MenuName::SERVICES, {"manage tag censorship"});
    WaitForDialogs();
}

}  // namespace
}  // namespace tarvel::client
