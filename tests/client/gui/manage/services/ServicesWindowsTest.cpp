#include <fstream>

#include <gmock/gmock.h>
#include <wx/checklst.h>
#include <wx/splitter.h>
#include <wx/uiaction.h>

#include "client/controller/Controller.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/jobs/DaemonHold.h"
#include "client/core/services/ServiceLocalRating.h"
#include "client/core/services/ServiceLocalServerService.h"
#include "client/core/services/ServiceRepository.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/services/UpdateFiles.h"
#include "client/gui/manage/services/ReviewServicePanel.h"
#include "client/gui/manage/services/ReviewServicesPanel.h"
#include "client/gui/pages/sidebars/ManagementPanel.h"
#include "client/gui/pages/thumbnails/MediaPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/ListCtrlBase.h"
#include "client/gui/widgets/presses/InView.h"
#include "client/http/api/APIManager.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/model/Keys.h"
#include "foundation/network/http/HttpServer.h"
#include "foundation/runtime/system/Processes.h"
#include "tests/support/FreePort.h"
#include "tests/support/gui/PagesTest.h"
#include "tests/support/server/TestServer.h"
#include "tests/support/web/WebServer.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;

void ClickWhenEnabled(wxWindow& root, const std::string& label) {
    WaitForText(root, label);
    ASSERT_TRUE(WaitFor([&] { return FindControl(root, label).IsEnabled(); })) << label;
    Click(root, label);
}

std::string AwaitMessageBox() {
    std::vector<std::string> texts;
    EXPECT_TRUE(WaitFor([&] { return !(texts = TakeMessageBoxes()).empty(); }));
    return texts.empty() ? "" : texts[0];
}

void SelectRow(wxWindow& root, int column, const std::string& text) {
    auto& list = Find<ListCtrlBase>(root);
    list.SelectNone();
    for (long row = 0; row < list.GetItemCount(); ++row) {
        if (FromWx(list.GetItemText(row, column)) == text)
            list.SetItemState(row, wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
    }
    RunPostedCalls();
    ASSERT_TRUE(list.HasSelected()) << text;
}

class ServicesWindows : public PagesTest {
protected:
    void ManageServices(std::function<void(wxDialog&)> steps) {
        OnNextDialog(std::move(steps));
        ChooseFromMenuBar(MenuName::SERVICES, {"manage services"});
        WaitForDialogs();
        Settle();
    }
    // `edit` gets the "edit service" dialog, which is then applied.
    static void AddService(wxDialog& manage, ServiceType type, std::function<void(wxDialog&)> edit = [](wxDialog&) {}) {
        OnNextDialog([=](wxDialog& dialog) {
            edit(dialog);
            Screenshot(dialog, fmt::format("edit_service_{}", int{type}));
            Click(dialog, "apply");
        });
        ChooseFromNextMenu({service_string_lookup[type]});
        Click(manage, "add");
    }
    ServicePtr GetService(ServiceType type) { return context().services().GetServices({type}, false).at(0); }

    wxWindow& Review(const ServiceKey& service_key) {
        if (!FindTopLevelWindow("review services")) ChooseFromMenuBar(MenuName::SERVICES, {"review services"});
        auto& panel = Find<ReviewServicesPanel>(*FindTopLevelWindow("review services"));
        panel.ShowService(service_key);
        WaitUntilPainted(panel);
        return *panel.GetCurrentPage();
    }
    void ScreenshotReview(const std::string& name) {
        Settle();
        Screenshot(*FindTopLevelWindow("review services"), name);
    }
};

TEST_F(ServicesWindows, AddsAndDeletesServicesWhileSynchronisationIsHeld) {
    ManageServices([&](wxDialog& dialog) {
        EXPECT_TRUE(DaemonHold::IsHeld(DaemonHold::REPOSITORY_SYNC));
        EXPECT_FALSE(context().legacy_options().Load()->pause_repo_sync);
        SelectRow(dialog, 0, "local tag service");
        Click(dialog, "delete");
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("at least one service")));
        SelectRow(dialog, 1, "my files");
        EXPECT_FALSE(FindControl(dialog, "delete").IsEnabled());

        AddService(dialog, LOCAL_RATING_LIKE);
        AddService(dialog, LOCAL_RATING_NUMERICAL, [](wxDialog& edit) {
            Find<SpinCtrl>(edit).SetValue(1);
            Find<CheckBox>(edit).SetValue(false);
        });
        Screenshot(dialog, "manage_services");
        Click(dialog, "apply");
    });
    EXPECT_FALSE(DaemonHold::IsHeld(DaemonHold::REPOSITORY_SYNC));
    const auto numerical = std::dynamic_pointer_cast<ServiceLocalRatingNumerical>(GetService(LOCAL_RATING_NUMERICAL));
    EXPECT_EQ(numerical->GetName(), "new service (1)");
    EXPECT_TRUE(numerical->AllowZero());
    WaitForText(Review(numerical->GetServiceKey()), "0 files are rated");

    ManageServices([&](wxDialog& dialog) {
        SelectRow(dialog, 1, "new service (1)");
        OnNextDialog([](wxDialog& question) {
            EXPECT_THAT(GetTexts(question), HasSubstr("new service (1) - 0 files are rated"));
            Screenshot(question, "question_delete_services");
            Click(question, "yes");
        });
        Click(dialog, "delete");
        WaitForDialogs();
        AnswerNextDialog("yes", "new service (1)");
        Click(dialog, "apply");
    });
    EXPECT_FALSE(context().services().ServiceExists(numerical->GetServiceKey()));
    for (const ServicePtr& service : context().services().GetServices({LOCAL_TAG, COMBINED_LOCAL_FILE})) {
        WaitForText(Review(service->GetServiceKey()), "0 ");
    }
    ScreenshotReview("review_local");
}

TEST_F(ServicesWindows, OnlyAStoredEditForgetsTheCertificateOfAServer) {
    SerialisableDictionary settings;
    settings.Set("credentials", std::make_shared<repository::Credentials>("127.0.0.1", 1, Bytes("access key")));
    settings.Set("paused", true);
    std::vector<ServicePtr> services = context().services().GetServices();
    const ServiceKey key = GenerateKey();
    services.push_back(GenerateService(key, TAG_REPOSITORY, "repository", settings));
    const ServiceKey without_key = GenerateKey();
    services.push_back(
        GenerateService(without_key, TAG_REPOSITORY, "new", GenerateDefaultServiceDictionary(TAG_REPOSITORY)));
    context().SetServices(services);
    WaitForText(Review(without_key), "the client cannot upload content");
    context().session_manager().CheckOrPinCertificate(key, Bytes("certificate"));

    const auto has_certificate_after = [&](const std::string& edit_button, const std::string& button) {
        ManageServices([&](wxDialog& dialog) {
            OnNextDialog([=](wxDialog& edit) {
                Find<TextCtrl>(edit, 1).SetText("elsewhere");
                if (edit_button == "cancel") AnswerNextDialog("yes");
                Click(edit, edit_button);
            });
            SelectRow(dialog, 1, "repository");
            Click(dialog, "edit");
            if (edit_button == "apply" && button == "cancel") AnswerNextDialog("yes");
            Click(dialog, button);
        });
        return context().session_manager().GetPinnedCertificate(key).has_value();
    };
    EXPECT_TRUE(has_certificate_after("cancel", "apply"));
    EXPECT_TRUE(has_certificate_after("apply", "cancel"));
    EXPECT_FALSE(has_certificate_after("apply", "apply"));
}

TEST_F(ServicesWindows, AProgramGetsAnAccessKeyToTheClientAPI) {
    const int port = FindFreePort();
    ManageServices([&](wxDialog& dialog) {
        SelectRow(dialog, 0, "client api");
        OnNextDialog([&](wxDialog& edit) {
            EXPECT_FALSE(Find<NoneableSpinCtrl>(edit, 1).IsEnabled()) << "no UPnP for local callers";
            Find<NoneableSpinCtrl>(edit).SetValue(port);
            Screenshot(edit, "edit_client_api");
            Click(edit, "apply");
        });
        Click(dialog, "edit");
        Click(dialog, "apply");
    });
    ASSERT_TRUE(WaitFor([&] { return LocalPortInUse(port); }));
    auto curl = [&](const std::string& path) {
        return RunProcess({"curl", "-s", "--noproxy", "*", fmt::format("http://127.0.0.1:{}/{}", port, path)}).output;
    };

    wxWindow& page = Review(GetService(CLIENT_API_SERVICE)->GetServiceKey());
    std::string key;
    OnNextDialog([&](wxDialog&) {
        key =
            AsText(At(ParseJson(curl("request_new_permissions?name=tagger&basic_permissions=%5B2%5D")), "access_key"));
    });
    OnNextDialog([&](wxDialog& dialog) {
        EXPECT_EQ(Find<TextCtrl>(dialog, 1).GetText(), "tagger");
        Screenshot(dialog, "edit_api_permissions");
        Click(dialog, "apply");
    });
    ChooseFromNextMenu({"from api request"});
    Click(page, "add");
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre("Got request!"));
    EXPECT_THAT(curl("verify_access_key?Tarvel-Client-API-Access-Key=" + key), HasSubstr("add tags to files"));

    ClickWhenEnabled(page, "duplicate");
    ScreenshotReview("review_client_api");
    SelectRow(page, 0, "tagger");
    AnswerNextDialog("yes", "Remove ");
    Click(page, "delete");
    EXPECT_EQ(context().api_manager().GetAllPermissions().at(0)->GetName(), "tagger (1)");
    EXPECT_THROW(context().api_manager().GetPermissions(Bytes::FromHex(key)), DataMissing);
}

TEST_F(ServicesWindows, ADamagedShareOfTheBooruCanBeDeleted) {
    context().db().WriteSynchronous(action::write_local_booru_share, GenerateKey(), YamlValue("no record"));
    wxWindow& page = Review(LOCAL_BOORU_SERVICE_KEY);
    ASSERT_TRUE(WaitFor([&] { return Find<ListCtrlBase>(page).GetCount() == 1; }));
    SelectRow(page, 0, "(damaged share)");
    ScreenshotReview("review_booru");
    AnswerNextDialog("yes", "Remove ");
    Click(page, "delete");
    Settle();
    EXPECT_TRUE(context().db().Read(action::local_booru_share_keys).empty());
}

TEST_F(ServicesWindows, ChecksAnIPFSDaemon) {
    WebServer daemon;
    daemon.Serve("/api/v0/version", {.body = R"({"Version": "0.4.22"})"});
    daemon.Serve("/api/v0/config", {.body = R"({"Value": false})"});
    ManageServices([&](wxDialog& dialog) {
        AddService(dialog, IPFS, [&](wxDialog& edit) {
            Find<SpinCtrl>(edit).SetValue(daemon.GetPort());
            ClickWhenEnabled(edit, "check daemon");
            WaitForText(edit, "Nocopy is not enabled.");
        });
        Click(dialog, "apply");
    });
    wxWindow& page = Review(GetService(IPFS)->GetServiceKey());
    WaitForText(page, "Nocopy is not enabled.");
    daemon.Serve("/api/v0/config", {.body = R"({"Value": true})"});
    ClickWhenEnabled(page, "enable nocopy");
    WaitForText(page, "Nocopy is enabled.");
    ScreenshotReview("review_ipfs");
}

TEST_F(ServicesWindows, EditingAnotherMachinesUPnPMappingKeepsItsAddress) {
    TemporaryFolder router;
    std::ofstream(router / "upnpc") << fmt::format(R"(#!/bin/sh
cd '{}'
echo "$*" >> calls
case "$1" in
-d) touch removed ;;
-e) echo 'external 1.2.3.4:81 TCP is redirected to internal 192.168.0.9:80 (duration=0)' ;;
-l) echo 'ExternalIPAddress = 1.2.3.4'
    echo ' i protocol exPort->inAddr:inPort description remoteHost leaseTime'
    [ -e removed ] || echo " 0 TCP  8080->192.168.0.9:80 'printer' '' 0" ;;
esac
)",
                                                   router.path().string());
    std::filesystem::permissions(router / "upnpc", std::filesystem::perms::owner_all);
    const std::string path = getenv("PATH");
    setenv("PATH", fmt::format("{}:{}", router.path().string(), path).c_str(), 1);
    ScopeExit restore([&] { setenv("PATH", path.c_str(), 1); });

    OnNextDialog([&](wxDialog& dialog) {
        WaitForText(dialog, "External IP: 1.2.3.4");
        SelectRow(dialog, 0, "printer");
        Screenshot(dialog, "manage_upnp");
        OnNextDialog([](wxDialog& edit) {
            Find<SpinCtrl>(edit).SetValue(81);
            Click(edit, "OK");
        });
        Click(dialog, "edit mapping");
        ASSERT_TRUE(WaitFor(
            [&] { return Find<ListCtrlBase>(dialog).GetCount() == 0 && Find<ListCtrlBase>(dialog).IsEnabled(); }));
        Click(dialog, "ok");
    });
    ChooseFromMenuBar(MenuName::NETWORK, {"data", "manage upnp"});
    const std::string calls = ReadFileBytes(router / "calls").str();
    EXPECT_THAT(calls, HasSubstr("-d 8080 TCP"));
    EXPECT_THAT(calls, HasSubstr("192.168.0.9 80 81 TCP"));
}

// The server's process is forked before the client starts its threads.
struct RunningServer {
    RunningServer() { server.Start(); }
    TemporaryFolder server_folder;
    TestServer server{server_folder.path()};
};
class ServerThroughWindows : protected RunningServer, public ServicesWindows {
protected:
    void Administrate(const std::string& service_name, const std::string& item, std::function<void(wxDialog&)> steps) {
        OnNextDialog(std::move(steps));
        ChooseFromMenuBar(MenuName::SERVICES, {"administrate services", service_name, item});
        WaitForDialogs();
    }
    // Adds a service, and fetches its access key.
    void Register(ServiceType type, const std::string& name, int port, const std::string& registration_key) {
        ManageServices([&](wxDialog& dialog) {
            AddService(dialog, type, [&](wxDialog& edit) {
                Find<TextCtrl>(edit).SetText(name);
                Find<TextCtrl>(edit, 1).SetText("127.0.0.1");
                Find<SpinCtrl>(edit).SetValue(port);
                Click(edit, "test address");
                EXPECT_EQ(AwaitMessageBox(), "Looks good!");
                OnNextDialog([&](wxDialog& entry) {
                    Find<wxTextCtrl>(entry).SetValue(registration_key);
                    Click(entry, "ok");
                });
                Click(edit, "fetch an access key with a registration key");
                EXPECT_EQ(AwaitMessageBox(), "Looks good!");
                Click(edit, "test access key");
                EXPECT_EQ(AwaitMessageBox(), "Everything looks ok!");
            });
            Click(dialog, "apply");
        });
    }
    ServiceKey AwaitAccount(const std::string& name) {
        const ServiceKey key = context().services().GetServiceKeyFromName({TAG_REPOSITORY}, name);
        EXPECT_TRUE(WaitFor([&] { return context().services().GetService(key)->IsFunctional(); }));
        return key;
    }
    void Commit(const std::string& submenu) {
        ChooseFromMenuBar(MenuName::PENDING, {submenu, "commit"});
        ASSERT_TRUE(WaitFor([&] { return !frame().menu_bar().GetMenu(MenuName::PENDING); }));
    }
};

TEST_F(ServerThroughWindows, OnlyTheKnownServerIsSentAnAccessKey) {
    Register(SERVER_ADMIN, "admin", server.GetAdminPort(), "open");
    const ServicePtr service = GetService(SERVER_ADMIN);
    ASSERT_TRUE(WaitFor([&] { return service->IsFunctional(); }));
    NetworkSessionManager& sessions = context().session_manager();
    sessions.ClearPinnedCertificate(service->GetServiceKey());
    sessions.CheckOrPinCertificate(service->GetServiceKey(), Bytes("of the real server"));

    ManageServices([](wxDialog& dialog) {
        SelectRow(dialog, 1, "admin");
        OnNextDialog([](wxDialog& edit) {
            const auto test_access_key = [&] {
                ClickWhenEnabled(edit, "test access key");
                return AwaitMessageBox();
            };
            EXPECT_THAT(test_access_key(), HasSubstr("different certificate"));
            OnNextDialog([](wxDialog& entry) {
                Find<wxTextCtrl>(entry).SetValue("open");
                Click(entry, "ok");
            });
            Click(edit, "fetch an access key with a registration key");
            EXPECT_THAT(AwaitMessageBox(), HasSubstr("different certificate"));

            Find<TextCtrl>(edit, 1).SetText("localhost");  // may be another server
            EXPECT_EQ(test_access_key(), "Everything looks ok!");
            Find<TextCtrl>(edit, 1).SetText("127.0.0.1");
            AnswerNextDialog("forget the certificate");
            Click(edit, "forget pinned certificate");
            EXPECT_EQ(test_access_key(), "Everything looks ok!");
            Click(edit, "apply");
        });
        Click(dialog, "edit");
        Click(dialog, "apply");
    });
}

TEST_F(ServerThroughWindows, IsClaimedSetUpAndModerated) {
    Register(SERVER_ADMIN, "admin", server.GetAdminPort(), "open");
    const int port = FindFreePort();
    Administrate("admin", "manage services", [&](wxDialog& dialog) {
        OnNextDialog([&](wxDialog& edit) {
            EXPECT_EQ(Find<SpinCtrl>(edit).GetValue(), server.GetAdminPort() + 1);
            Find<TextCtrl>(edit).SetText("tags");
            Find<SpinCtrl>(edit).SetValue(port);
            Screenshot(edit, "edit_serverside_service");
            Click(edit, "apply");
        });
        ChooseFromNextMenu({"tag repository"});
        Click(dialog, "add");
        Screenshot(dialog, "manage_server_services");
        Click(dialog, "apply");
    });
    const ServiceKey moderator = AwaitAccount("tags");

    Administrate("tags", "manage account types", [&](wxDialog& dialog) {
        OnNextDialog([](wxDialog& edit) {
            Find<TextCtrl>(edit).SetText("user");
            Choose(Find<wxChoice>(edit, 4), "can petition to add or remove tag siblings");
            Screenshot(edit, "edit_account_type");
            Click(edit, "apply");
        });
        Click(dialog, "add");
        OnNextDialog([](wxDialog& edit) {
            Find<TextCtrl>(edit).SetText("guest");
            Click(edit, "apply");
        });
        Click(dialog, "add");
        auto& types = Find<wxListCtrl>(dialog);
        const auto remove = [&](const char* type, const char* replacement, const char* button) {
            types.SetItemState(types.FindItem(-1, type), wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
            AnswerNextDialog("yes", "Remove the selected entry?");
            OnNextDialog([=](wxDialog& question) {
                EXPECT_EQ(question.GetTitle(), fmt::format("what should deleted {} accounts become?", type));
                EXPECT_EQ(Find<wxListBox>(question).GetStringSelection(), replacement);
                Click(question, button);
            });
            Click(dialog, "delete");
        };
        remove("guest", "user", "apply");
        remove("user", "administrator", "cancel");
        EXPECT_EQ(types.GetItemCount(), 2);
        Click(dialog, "apply");
    });
    Administrate("tags", "create new accounts", [&](wxDialog& dialog) {
        ASSERT_TRUE(WaitFor([&] { return Find<wxChoice>(dialog).GetCount() == 2; }));
        EXPECT_EQ("user", Find<wxChoice>(dialog).GetStringSelection());  // not the first, "administrator"
        Screenshot(dialog, "new_accounts");
        Activate(dialog);
        wxUIActionSimulator().Char(WXK_RETURN);
    });
    ASSERT_TRUE(WaitFor([] { return FindTopLevelWindow("registration keys"); }));
    auto& keys = dynamic_cast<wxTopLevelWindow&>(*FindTopLevelWindow("registration keys"));
    EXPECT_TRUE(WaitFor([&] { return keys.IsActive(); }));
    Settle();
    EXPECT_TRUE(keys.IsActive()) << "the window below took the focus back";
    const std::string registration_key = Find<TextCtrl>(keys).GetText();
    Screenshot(keys, "registration_keys");
    Click(keys, "done");

    // The same client also plays the user.
    Register(TAG_REPOSITORY, "as user", port, registration_key);
    const ServiceKey user = AwaitAccount("as user");
    std::vector<ContentUpdate> siblings;
    for (const char* tag : {"heaven", "skies"}) {
        siblings.emplace_back(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND, TagPairRow{tag, "sky"}, "the same thing");
    }
    WriteContentUpdatesSynchronous(context().db(), {{user, siblings}});
    Commit("as user: 2 tag data to upload");

    // This user may not add tags, and is asked before the one that stays pending goes with the repository.
    const MappingRow forbidden{"sky", {client().ImportPicture(1)}};
    WriteContentUpdatesSynchronous(context().db(), {{user, {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_PEND, forbidden}}}});
    ChooseFromMenuBar(MenuName::PENDING, {"as user: 1 tag data to upload", "commit"});
    EXPECT_THAT(AwaitMessageBox(), HasSubstr("Your account may not add tags to as user. They stay pending."));
    ManageServices([](wxDialog& dialog) {
        SelectRow(dialog, 1, "as user");
        OnNextDialog([](wxDialog& question) {
            EXPECT_THAT(GetTexts(question), HasSubstr("Your access key to \"as user\" will be lost."));
            EXPECT_THAT(GetTexts(question), HasSubstr("(1 pending)"));
            EXPECT_THAT(GetTexts(question), HasSubstr("until you choose another tag service in their options"));
            Screenshot(question, "leave_repository");
            Click(question, "no");
        });
        Click(dialog, "delete");
        WaitForDialogs();
        Click(dialog, "cancel");
    });

    // The moderator could use the keyboard alone.
    wxUIActionSimulator hand;
    OnNextDialog([&](wxDialog& dialog) {
        Activate(dialog);
        hand.Char(WXK_RIGHT);  // petitions
        hand.Char(WXK_UP);     // the only repository
    });
    Activate(frame());
    hand.Char('T', wxMOD_CONTROL);
    WaitForDialogs();
    wxWindow& page = *frame().GetCurrentPage();
    WaitForText(page, "ADD");
    wxCheckListBox& contents = *FindAll<wxCheckListBox>(page).back();
    ASSERT_EQ(contents.GetCount(), 2);
    ManagementPanel& sidebar = Find<ManagementPanel>(page);
    auto& split = dynamic_cast<wxSplitterWindow&>(*sidebar.GetParent());
    split.SetMinimumPaneSize(1);
    split.SetSashPosition(620);  // as on a screen that is 900 pixels high
    EXPECT_TRUE(
        WaitFor([&] { return sidebar.GetScreenRect().Contains(FindControl(page, "process").GetScreenRect()); }));
    // Another petition comes into view while the mouse button is down.
    Activate(frame());
    const wxRect process_rect = FindControl(page, "process").GetScreenRect();
    hand.MouseMove(process_rect.GetPosition() + process_rect.GetSize() / 2);
    const guint32 last_press = GetLastPressTime();
    hand.MouseDown();
    ASSERT_TRUE(WaitFor([&] { return GetLastPressTime() != last_press && GetServerTime() != GetLastPressTime(); }));
    context().publisher().pubimmediate(topic::refresh_query, frame().GetCurrentPage()->GetPageKey());
    hand.MouseUp();
    Settle();
    EXPECT_EQ(contents.GetCount(), 2);
    contents.Check(1, false);
    Screenshot(frame(), "petitions");
    OnNextDialog([](wxDialog& dialog) {
        EXPECT_TRUE(WaitFor([&] { return Find<TextCtrl>(dialog).GetText() != "loading…"; }));
        Screenshot(dialog, "modify_account");
        Click(dialog, "Exit");
    });
    Click(page, "modify petitioner");
    TakeMessageBoxes();
    Activate(frame());
    wxControl& process = FindControl(page, "process");
    for (int i = 0; i < 60 && !process.HasFocus(); ++i) {
        hand.Char(WXK_TAB);
        RunPostedCalls();
    }
    hand.Char(WXK_SPACE);
    ASSERT_TRUE(WaitFor([&] { return GetTexts(page).find("1 petition") == std::string::npos; }));
    context().tag_siblings().Refresh(context().db());  // which otherwise waits for more changes
    EXPECT_EQ(context().tag_siblings().CollapseTag(moderator, "heaven"), "sky");
    EXPECT_EQ(context().tag_siblings().CollapseTag(moderator, "skies"), "skies");
    EXPECT_TRUE(Find<MediaPanel>(page).HasFocus());  // there is nothing left to process
    hand.Char('W', wxMOD_CONTROL);
    EXPECT_TRUE(WaitFor([&] { return DescribeTabs() == "files*"; }));

    wxWindow& review = Review(moderator);
    WaitForText(review, "can upload content");
    ScreenshotReview("review_repository");
    Click(review, "working");
    WaitForText(review, "Repository is paused!");
}

}  // namespace
}  // namespace tarvel::client
