// What a stranger may write after the "?" of a URL.

#include "foundation/base/Exceptions.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/repository/RepositoryProtocol.h"

using namespace tarvel;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string_view query(reinterpret_cast<const char*>(data), size);
    try {
        repository::ParseTarvelNetworkGETArgs(query);
    } catch (const BadRequestException&) {
    }
    static const ParameterTypes types = {{"j", ParameterType::JSON}, {"l", ParameterType::JSON_BYTE_LIST}};
    try {
        ParseRequestGETArgs(query, types);
    } catch (const BadRequestException&) {
    }
    return 0;
}
