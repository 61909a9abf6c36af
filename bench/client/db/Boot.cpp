// How long a library of a million files takes to open, and to count itself for the first time.

#include "bench/client/db/LargeLibrary.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

int main(int argc, char** argv) {
    OpenLibrary db(argc, argv);
    double inbox = Time([&] { db->Run([](BenchDB& on) { on.inbox_.GetHashIds(); }); });
    PrintFigure("boot, and reading the inbox", db.GetBootTime() + inbox);

    db->WriteSynchronous(action::delete_service_info);
    for (const ServiceKey& service_key : {COMBINED_LOCAL_FILE_SERVICE_KEY, DEFAULT_LOCAL_TAG_SERVICE_KEY}) {
        std::string name = service_key.str();
        PrintFigure(("first counts of " + name).c_str(), Time([&] { db->Read(action::service_info, service_key); }));
        PrintFigure(("next counts of " + name).c_str(),
                    TimeBest(5, [&] { db->Read(action::service_info, service_key); }));
    }
}
