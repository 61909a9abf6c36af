#pragma once

#include <exception>
#include <memory>
#include <source_location>
#include <string>
#include <vector>

namespace tarvel {

// Root of every failure that the programs report. An exception knows the name of its kind, the texts it was
// made with, and the place where it was thrown; it is cheap to copy and may be copied whole into another thread
// (std::exception_ptr does so without losing the kind).
//
// Order of catch clauses, special kinds first: ValidationException, NotFoundException and
// InsufficientCredentialsException are NetworkExceptions; CancelledException, SizeException and MimeException are
// VetoExceptions; the URL class and string tool kinds are ParseExceptions; ShutdownException is none of them and is
// caught before the root. Nothing thrown may leave a thread function, a timer or a toolkit callback.
class TarvelException : public std::exception {
public:
    TarvelException(std::source_location where = std::source_location::current());
    TarvelException(std::string text, std::source_location where = std::source_location::current());
    // A summary and its details, such as a database's error and its trace; what() joins them by a line break.
    TarvelException(std::string summary, std::string details,
                    std::source_location where = std::source_location::current());

    // A move copies, so that a moved-from exception keeps its text.
    TarvelException(const TarvelException&) noexcept = default;
    TarvelException& operator=(const TarvelException&) noexcept = default;

    const char* what() const noexcept override;

    virtual const char* GetKind() const noexcept;
    const std::vector<std::string>& GetArguments() const noexcept;
    const std::source_location& GetWhere() const noexcept;

    // Returns an exception of the same kind and origin with another text.
    virtual std::exception_ptr WithText(std::string text) const;

private:
    struct State;
    std::shared_ptr<const State> state_;
};

#define TARVEL_EXCEPTION(Kind, Base)                                                        \
    class Kind : public Base {                                                              \
    public:                                                                                 \
        using Base::Base;                                                                   \
        Kind(std::source_location where = std::source_location::current()) : Base(where) {} \
        const char* GetKind() const noexcept override {                                     \
            return #Kind;                                                                   \
        }                                                                                   \
        std::exception_ptr WithText(std::string text) const override {                      \
            return std::make_exception_ptr(Kind(std::move(text), this->GetWhere()));        \
        }                                                                                   \
    }

TARVEL_EXCEPTION(CantRenderWithCVException, TarvelException);
TARVEL_EXCEPTION(DataMissing, TarvelException);
TARVEL_EXCEPTION(DBException, TarvelException);
TARVEL_EXCEPTION(DBAccessException, TarvelException);
TARVEL_EXCEPTION(FileMissingException, TarvelException);
TARVEL_EXCEPTION(DirectoryMissingException, TarvelException);
TARVEL_EXCEPTION(SerialisationException, TarvelException);
TARVEL_EXCEPTION(NameException, TarvelException);
TARVEL_EXCEPTION(ShutdownException, TarvelException);
TARVEL_EXCEPTION(WXDeadWindowException, TarvelException);

TARVEL_EXCEPTION(VetoException, TarvelException);
TARVEL_EXCEPTION(CancelledException, VetoException);
TARVEL_EXCEPTION(MimeException, VetoException);
TARVEL_EXCEPTION(SizeException, VetoException);
TARVEL_EXCEPTION(DecompressionBombException, SizeException);

TARVEL_EXCEPTION(ParseException, TarvelException);
TARVEL_EXCEPTION(StringConvertException, ParseException);
TARVEL_EXCEPTION(StringMatchException, ParseException);
TARVEL_EXCEPTION(URLClassException, ParseException);
TARVEL_EXCEPTION(GUGException, ParseException);

TARVEL_EXCEPTION(NetworkException, TarvelException);
TARVEL_EXCEPTION(NetworkInfrastructureException, NetworkException);
TARVEL_EXCEPTION(ConnectionException, NetworkInfrastructureException);
TARVEL_EXCEPTION(FirewallException, NetworkInfrastructureException);
TARVEL_EXCEPTION(ServerBusyException, NetworkInfrastructureException);
TARVEL_EXCEPTION(BandwidthException, NetworkException);
TARVEL_EXCEPTION(NetworkVersionException, NetworkException);
TARVEL_EXCEPTION(NotFoundException, NetworkException);
TARVEL_EXCEPTION(NotModifiedException, NetworkException);
TARVEL_EXCEPTION(BadRequestException, NetworkException);
TARVEL_EXCEPTION(MissingCredentialsException, NetworkException);
TARVEL_EXCEPTION(DoesNotSupportCORSException, NetworkException);
TARVEL_EXCEPTION(InsufficientCredentialsException, NetworkException);
TARVEL_EXCEPTION(ServerException, NetworkException);
TARVEL_EXCEPTION(SessionException, NetworkException);
TARVEL_EXCEPTION(WrongServiceTypeException, NetworkException);
TARVEL_EXCEPTION(ValidationException, NetworkException);
TARVEL_EXCEPTION(ShouldReattemptNetworkException, NetworkException);

// Whether an error was thrown because of another one of this kind, which it carries. That of a client's database action
// does:
//     catch (const DBException& e) { if (!WasCausedBy<DataMissing>(e)) throw; …
template <class Kind>
bool WasCausedBy(const std::exception& error) {
    try {
        std::rethrow_if_nested(error);
    } catch (const Kind&) {
        return true;
    } catch (const std::exception& cause) {
        return WasCausedBy<Kind>(cause);
    } catch (...) {
    }
    return false;
}

// What is shown and logged of any error, the same in logs, popups and answers.
struct ErrorDescription {
    std::string kind;   // "DataMissing"; the plain type name for errors of libraries
    std::string text;   // what the error says
    std::string trace;  // kind, text and the place where it was thrown
};

// Describes an error caught as anything; by default the one being handled.
ErrorDescription DescribeError(std::exception_ptr error = std::current_exception());

}  // namespace tarvel
