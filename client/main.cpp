#include "client/controller/Boot.h"
#include "client/controller/HeadlessGUI.h"

int main(int argc, char** argv) {
    return tarvel::client::RunClient(argc, argv, [] { return std::make_unique<tarvel::client::HeadlessGUI>(); });
}
