#include "foundation/base/Exceptions.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cxxabi.h>
#include <typeinfo>

#include <fmt/format.h>

namespace tarvel {

struct TarvelException::State {
    std::vector<std::string> arguments;
    std::string text;
    std::source_location where;
};

TarvelException::TarvelException(std::source_location where)
    : state_(std::make_shared<const State>(State{{}, {}, where})) {}

TarvelException::TarvelException(std::string text, std::source_location where)
    : state_(std::make_shared<const State>(State{{text}, text, where})) {}

TarvelException::TarvelException(std::string summary, std::string details, std::source_location where)
    : state_(std::make_shared<const State>(State{{summary, details}, fmt::format("{}\n{}", summary, details), where})) {
}

const char* TarvelException::what() const noexcept {
    return state_->text.c_str();
}

const char* TarvelException::GetKind() const noexcept {
    return "TarvelException";
}

const std::vector<std::string>& TarvelException::GetArguments() const noexcept {
    return state_->arguments;
}

const std::source_location& TarvelException::GetWhere() const noexcept {
    return state_->where;
}

std::exception_ptr TarvelException::WithText(std::string text) const {
    return std::make_exception_ptr(TarvelException(std::move(text), GetWhere()));
}

namespace {

std::string Demangle(const char* name) {
    int status = 0;
    std::unique_ptr<char, decltype(&std::free)> plain(abi::__cxa_demangle(name, nullptr, nullptr, &status), std::free);
    return status == 0 && plain ? plain.get() : name;
}

// "filesystem error" for "std::filesystem::__cxx11::filesystem_error".
std::string MakeReadable(std::string_view type_name) {
    const auto is_in_name = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; };
    while (!type_name.empty() && !is_in_name(type_name.back())) type_name.remove_suffix(1);  // of a template
    const auto begin = std::find_if_not(type_name.rbegin(), type_name.rend(), is_in_name).base();
    std::string name(begin, type_name.end());
    std::ranges::replace(name, '_', ' ');
    return name;
}

}  // namespace

ErrorDescription DescribeError(std::exception_ptr error) {
    if (!error) return {"no error", "", "No error trace"};
    try {
        std::rethrow_exception(error);
    } catch (const TarvelException& e) {
        ErrorDescription result{e.GetKind(), e.what(), {}};
        const auto& where = e.GetWhere();
        result.trace = fmt::format("{}: {}\n  thrown at {}:{} in {}", result.kind, result.text, where.file_name(),
                                   where.line(), where.function_name());
        return result;
    } catch (const std::exception& e) {
        const std::string type_name = Demangle(typeid(e).name());
        return {MakeReadable(type_name), e.what(), fmt::format("{}: {}", type_name, e.what())};
    } catch (...) {
        return {"unknown error", "", "unknown error"};
    }
}

}  // namespace tarvel
