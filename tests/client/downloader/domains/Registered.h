#pragma once

#include <gmock/gmock.h>

#include "client/core/RegisterCoreObjects.h"
#include "client/downloader/domains/RegisterDomainObjects.h"
#include "client/downloader/parsing/RegisterParsingObjects.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/network/RegisterNetworkObjects.h"

namespace tarvel::client {

// A fixture in which the stored objects of this folder can be read.
class Registered : public testing::Test {
protected:
    Registered() {
        RegisterBaseObjects();
        RegisterNetworkObjects();
        RegisterCoreObjects();
        RegisterParsingObjects();
        RegisterDomainObjects();
    }
};

}  // namespace tarvel::client
