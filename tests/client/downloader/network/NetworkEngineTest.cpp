#include "client/core/jobs/JobKey.h"
#include "foundation/base/Globals.h"
#include "tests/client/downloader/network/EngineFixture.h"
#include "tests/support/ShownErrors.h"

namespace tarvel::client {
namespace {

using testing::HasSubstr;

class Engine : public EngineFixture {
protected:
    Engine() { server_.Serve("/page", {.body = "page"}); }
    NetworkJobPtr AddPage(std::string_view host = "127.0.0.1") { return Add(Make(server_.GetURL("/page", host))); }
    std::string GetStatusAfterPass(const NetworkJobPtr& job) {
        engine_->ProcessJobs();
        return job->GetStatus().text;
    }
};

TEST_F(Engine, LimitsRunningJobsPerSiteAndInAll) {
    server_.Alter("/page", [](test::WebAnswer& answer) { answer.stall_after = 1; });
    options_.SetInteger("max_network_jobs", 4);
    engine_->RefreshOptions();
    auto first = AddPage("a.localhost");
    AddPage("x.a.localhost");
    AddPage("y.a.localhost");
    auto fourth = AddPage("z.a.localhost");
    EXPECT_EQ(GetStatusAfterPass(fourth), "waiting for a slot on this domain");
    AddPage("b.localhost");
    auto last = AddPage("c.localhost");
    EXPECT_EQ(GetStatusAfterPass(last), "waiting for a slot…");

    first->Cancel();
    EXPECT_TRUE(RunUntil([&] { return fourth->GetStatus().bytes_read == 1; }));
    server_.Release();
    EXPECT_EQ(Finish(last), "page");
}

TEST_F(Engine, HoldsNewJobsWhilePaused) {
    engine_->PausePlayNewJobs();
    auto job = AddPage();
    EXPECT_EQ(GetStatusAfterPass(job), "all new network traffic is paused…");
    for (int i = 0; i < 49; ++i) AddPage();
    EXPECT_FALSE(engine_->IsBusy());
    AddPage();
    EXPECT_TRUE(engine_->IsBusy());

    engine_->PausePlayNewJobs();
    clock_.Advance(3);
    EXPECT_EQ(Finish(job), "page");
}

TEST_F(Engine, WhatWaitsForItsOwnSiteKeepsNoOtherBusy) {
    server_.Alter("/page", [](test::WebAnswer& answer) { answer.stall_after = 1; });
    engine_->domain_manager().AutoAddDomainMetadatas({std::make_shared<DomainMetadataPackage>(
        server_.GetDomain("asks.localhost"), ShareableHeaders{{"X-New", "1", "needed"}})});
    for (int i = 0; i < 60; ++i) {
        AddPage("asks.localhost");
        AddPage("slow.localhost");
        const auto search = Make(server_.GetURL("/page", "searched.localhost"));
        search->SetGalleryToken("watcher");
        Add(search);
    }
    engine_->ProcessJobs();
    EXPECT_FALSE(engine_->IsBusy());
    for (int i = 0; i < 60; ++i) AddPage(fmt::format("site{}.localhost", i));
    engine_->ProcessJobs();
    EXPECT_TRUE(engine_->IsBusy());
}

TEST_F(Engine, ObeysBandwidthRulesUntilOverridden) {
    engine_->bandwidth_manager().SetRules(GLOBAL_NETWORK_CONTEXT, BandwidthRules({{BANDWIDTH_TYPE_REQUESTS, 200, 1}}));
    EXPECT_EQ(Get("/page"), "page");
    auto cancelled = AddPage();
    EXPECT_THAT(GetStatusAfterPass(cancelled), testing::MatchesRegex("bandwidth free in 3 minutes.*… \\(global\\)"));
    cancelled->Cancel();
    EXPECT_EQ(Finish(cancelled), "CancelledException: Download cancelled: cancelled!");

    auto job = AddPage();
    job->OverrideBandwidth(30);
    EXPECT_EQ(GetStatusAfterPass(job), "overriding bandwidth in 30 seconds… (global)");
    EXPECT_EQ(Finish(Make(server_.GetURL("/page"), "POST")), "page");
    clock_.Advance(31);
    EXPECT_EQ(Finish(job), "page");
}

TEST_F(Engine, SlowsADownloadToItsSpeedLimit) {
    engine_->bandwidth_manager().SetRules(GLOBAL_NETWORK_CONTEXT, BandwidthRules({{BANDWIDTH_TYPE_DATA, 1, 1}}));
    server_.Serve("/big", {.body = std::string(1 << 20, 'x')});
    auto job = Add(Make(server_.GetURL("/big")));
    ASSERT_TRUE(RunUntil([&] { return job->GetStatus().bytes_read > 0; }));
    int64_t read = job->GetStatus().bytes_read;
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(job->GetStatus().bytes_read, read);

    engine_->bandwidth_manager().SetRules(GLOBAL_NETWORK_CONTEXT, BandwidthRules());
    clock_.Advance(1);
    EXPECT_EQ(Finish(job).size(), 1 << 20);
}

TEST_F(Engine, AJobThatThrowsAtAGateFailsAlone) {
    auto bad = AddPage(), first = AddPage(), second = AddPage();
    bad->SetGalleryToken("no such token");
    first->SetGalleryToken("watcher");
    second->SetGalleryToken("watcher");
    EXPECT_THAT(Finish(bad), HasSubstr("no such token"));
    EXPECT_EQ(Finish(first), "page");
    EXPECT_EQ(second->GetStatus().text, "waiting for a watcher slot: next in 5 seconds");
    second->OverrideToken();
    EXPECT_EQ(Finish(second), "page");
}

TEST_F(Engine, AsksBeforeSendingASharedHeader) {
    engine_->domain_manager().AutoAddDomainMetadatas({std::make_shared<DomainMetadataPackage>(
        server_.GetDomain(), ShareableHeaders{{"X-Good", "1", "needed"}, {"X-Bad", "2", "tracks you"}})});
    publisher_.sub(topic::message, std::weak_ptr(engine_), [&](const JobKeyPtr& popup) {
        EXPECT_EQ(server_.CountRequests(), 0);
        popup->SetVariable(popup_yes_no_answer, popup->GetIfHasVariable(popup_yes_no_question)->ends_with("needed"));
        popup->Delete();
    });
    EXPECT_EQ(Get("/page"), "page");
    EXPECT_EQ(server_.GetRequests().at(0).GetHeader("X-Good"), "1");
    EXPECT_EQ(server_.GetRequests().at(0).GetHeader("X-Bad"), std::nullopt);
}

TEST_F(Engine, ADismissedQuestionComesBackAMinuteLater) {
    engine_->domain_manager().AutoAddDomainMetadatas(
        {std::make_shared<DomainMetadataPackage>(server_.GetDomain(), ShareableHeaders{{"X-Good", "1", "needed"}})});
    std::atomic<int> num_questions = 0;
    publisher_.sub(topic::message, std::weak_ptr(engine_), [&](const JobKeyPtr& popup) {
        if (++num_questions == 2) popup->SetVariable(popup_yes_no_answer, true);
        popup->Delete();
    });
    const auto first = AddPage(), second = AddPage();
    ASSERT_TRUE(RunUntil([&] { return first->GetStatus().text == "waiting in user validation queue…"; }));
    for (int i = 0; i < 5; ++i) {
        clock_.Advance(10);
        engine_->ProcessJobs();
    }
    EXPECT_EQ(num_questions, 1);
    clock_.Advance(10);
    EXPECT_EQ(Finish(first), "page");
    clock_.Advance(10);
    EXPECT_EQ(Finish(second), "page");
    EXPECT_EQ(num_questions, 2);
}

TEST_F(Engine, ReportsNoPasswordsAndSurvivesABadForcedLogin) {
    test::ShownErrors shown;
    TG::network_report_mode = true;
    engine_->ForceLogins({"unknown.com", "unknown.com"});
    auto job = Make(server_.GetURL("/page?password=secret", "me:secret@127.0.0.1"));
    job->SetForLogin(true);
    EXPECT_EQ(Finish(job), "page");
    engine_->ProcessJobs();
    TG::network_report_mode = false;
    EXPECT_THAT(shown.Get(), testing::Each(testing::Not(HasSubstr("secret"))));
    EXPECT_THAT(shown.Get(), testing::Contains(HasSubstr("unknown.com")).Times(1));
    EXPECT_THAT(shown.Get(), testing::Contains("Network Job Done: GET " + server_.GetURL("/page")));
}

TEST_F(Engine, ShutdownEndsEveryWait) {
    server_.Serve("/stall", {.body = "abc", .stall_after = 1});
    engine_->Start();
    auto job = Add(Make(server_.GetURL("/stall")));
    ASSERT_TRUE(test::WaitFor([&] { return server_.CountRequests("/stall") > 0; }));
    engine_->Shutdown();
    EXPECT_THROW(job->WaitUntilDone(), ShutdownException);
    EXPECT_THROW(AddPage()->WaitUntilDone(), ShutdownException);
    EXPECT_TRUE(engine_->IsShutdown());
}

}  // namespace
}  // namespace tarvel::client
