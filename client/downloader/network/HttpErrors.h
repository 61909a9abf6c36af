#pragma once

#include <exception>
#include <string>

namespace tarvel::client {

struct HttpError {
    std::exception_ptr exception;  // says the status, ": " and the text, whose first line is the heading of a page
    std::string text;
};

// The exception for an error status. A long text is shortened, and written to the log instead.
HttpError ConvertStatusCodeAndDataIntoExceptionInfo(int status, std::string text, bool is_tarvel_service,
                                                    bool is_for_login = false);

}  // namespace tarvel::client
