#include "tests/client/db/ClientDatabase.h"

#include "client/core/RegisterCoreObjects.h"
#include "client/media/RegisterMediaObjects.h"
#include "foundation/base/Globals.h"
#include "foundation/base/Keys.h"
#include "foundation/base/RegisterBaseObjects.h"
#include "foundation/network/RegisterNetworkObjects.h"

namespace tarvel::client {

namespace {

constexpr WriteAction<void(std::function<void()>)> run{"run"};

}  // namespace

ClientDatabase::TestDB::TestDB(Publisher& publisher, Workers& workers, const std::filesystem::path& folder,
                               RunningClient* client)
    : DB(publisher, workers, folder, client) {
    Serve(run, [](const std::function<void()>& code) { code(); });
}

ClientDatabase::ClientDatabase() {
    TG::db_synchronous_override = 0;  // nobody pulls the plug here
    RegisterBaseObjects();
    RegisterNetworkObjects();
    RegisterCoreObjects();
    RegisterMediaObjects();
    Open();
}

ClientDatabase::~ClientDatabase() {
    Close();
    workers_.Shutdown();
    workers_.Join();
}

void ClientDatabase::Open() {
    Close();
    db_ = std::make_unique<TestDB>(publisher_, workers_, folder_.path(), &client_);
    db_->Start();
}

void ClientDatabase::Close() {
    db_.reset();
}

void ClientDatabase::Run(std::function<void(TestDB&)> code) {
    db_->WriteSynchronous(run, [&] { code(*db_); });
}

ServiceKey ClientDatabase::AddService(ServiceType service_type, const std::string& name) {
    ServiceKey service_key = GenerateKey();
    auto services = db_->Read(tarvel::client::services, {});
    services.push_back(GenerateService(service_key, service_type, name));
    db_->WriteSynchronous(update_services, services);
    return service_key;
}

Hash MakeHash(int number) {
    std::string text = std::to_string(number);
    return Hash(std::string(32 - text.size(), '0') + text);
}

}  // namespace tarvel::client
