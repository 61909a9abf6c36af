#include "client/downloader/parsing/DateDecoder.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <optional>
#include <span>

#include "foundation/base/Exceptions.h"

namespace tarvel::client {

namespace {

constexpr std::string_view MONTHS[] = {"january", "february", "march",     "april",   "may",      "june",
                                       "july",    "august",   "september", "october", "november", "december"};
constexpr std::string_view WEEKDAYS[] = {"monday", "tuesday", "wednesday", "thursday", "friday", "saturday", "sunday"};
constexpr std::string_view HALVES[] = {"am", "pm"};

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

bool IsSpace(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

char Lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}

// Consumes a string by a phrase and collects the date's fields.
class DateReader {
public:
    explicit DateReader(std::string_view text) : rest_(text) {}

    void Read(std::string_view phrase) {
        for (size_t i = 0; i < phrase.size(); ++i) {
            if (IsSpace(phrase[i])) {
                if (i > 0 && IsSpace(phrase[i - 1])) continue;
                if (SkipWhile(IsSpace) == 0) Fail();
            } else if (phrase[i] != '%') {
                if (!Skip(phrase.substr(i, 1))) Fail();
            } else {
                if (phrase.substr(i + 1).starts_with('-')) ++i;  // "%-d": padding is optional anyway
                if (++i == phrase.size()) throw ParseException("the date phrase ends in a stray %");
                ReadDirective(phrase[i]);
            }
        }
    }

    int64_t Finish(Timezone timezone, int64_t offset) const {
        using namespace std::chrono;
        if (!rest_.empty()) throw ParseException("unconverted text remains after the date");

        year_month_day date{year(year_), month(month_), day(day_)};
        if (day_of_year_) date = sys_days(year(year_) / January / 1) + days(*day_of_year_ - 1);
        if (!date.ok()) throw ParseException("the day is out of range for the month");
        const int hour = twelve_hour_clock_ ? hour_ % 12 + (afternoon_ ? 12 : 0) : hour_;

        if (timezone == TIMEZONE_LOCAL && !zone_offset_) {
            std::tm fields{};
            fields.tm_year = static_cast<int>(date.year()) - 1900;
            fields.tm_mon = static_cast<int>(static_cast<unsigned>(date.month())) - 1;
            fields.tm_mday = static_cast<int>(static_cast<unsigned>(date.day()));
            fields.tm_hour = hour;
            fields.tm_min = minute_;
            fields.tm_sec = second_;
            fields.tm_isdst = -1;
            return std::mktime(&fields);
        }
        const int64_t utc =
            sys_seconds(sys_days(date)).time_since_epoch().count() + hour * 3600 + minute_ * 60 + second_;
        int64_t result = 0;
        if (__builtin_sub_overflow(utc, zone_offset_.value_or(timezone == TIMEZONE_OFFSET ? offset : 0), &result)) {
            throw ParseException("the offset is out of range");
        }
        return result;
    }

private:
    void ReadDirective(char directive) {
        switch (directive) {
            case 'Y':
                year_ = ReadNumber(4, 4, 1, 9999);
                break;
            case 'y':
                year_ = ReadNumber(2, 2, 0, 99);
                year_ += year_ < 69 ? 2000 : 1900;
                break;
            case 'm':
                month_ = ReadNumber(1, 2, 1, 12);
                break;
            case 'b':
            case 'B':
            case 'h':
                month_ = ReadName(MONTHS) + 1;
                break;
            case 'd':
            case 'e':
                Skip(" ");
                day_ = ReadNumber(1, 2, 1, 31);
                break;
            case 'j':
                day_of_year_ = ReadNumber(1, 3, 1, 366);
                break;
            case 'a':
            case 'A':
                ReadName(WEEKDAYS);
                break;
            case 'u':
            case 'w':
                ReadNumber(1, 1, 0, 7);
                break;
            case 'H':
                hour_ = ReadNumber(1, 2, 0, 23);
                break;
            case 'I':
                hour_ = ReadNumber(1, 2, 1, 12);
                twelve_hour_clock_ = true;
                break;
            case 'p':
                afternoon_ = ReadName(HALVES) == 1;
                break;
            case 'M':
                minute_ = ReadNumber(1, 2, 0, 59);
                break;
            case 'S':
                second_ = ReadNumber(1, 2, 0, 61);
                break;
            case 'f':
                if (SkipWhile(IsDigit) == 0) Fail();
                break;
            case 'z':
                zone_offset_ = ReadZoneOffset();
                break;
            case 'Z':  // abbreviations are ambiguous, so the step's time zone decides
                if (SkipWhile([](char c) { return Lower(c) >= 'a' && Lower(c) <= 'z'; }) == 0) Fail();
                break;
            case 'c':
                return Read("%a %b %d %H:%M:%S %Y");
            case 'D':
            case 'x':
                return Read("%m/%d/%y");
            case 'F':
                return Read("%Y-%m-%d");
            case 'R':
                return Read("%H:%M");
            case 'T':
            case 'X':
                return Read("%H:%M:%S");
            case '%':
                if (!Skip("%")) Fail();
                break;
            default:
                throw ParseException("the date phrase holds an unknown directive");
        }
    }

    // Takes as many digits as keep the number in range, so that "%m%d" reads "915".
    int ReadNumber(size_t min_digits, size_t max_digits, int min, int max) {
        int number = 0;
        size_t count = 0;
        for (; count < std::min(max_digits, rest_.size()) && IsDigit(rest_[count]); ++count) {
            const int longer = number * 10 + (rest_[count] - '0');
            if (longer > max) break;
            number = longer;
        }
        if (count < min_digits || number < min) Fail();
        rest_.remove_prefix(count);
        return number;
    }

    // The index of a whole name or of its first three letters.
    int ReadName(std::span<const std::string_view> names) {
        for (size_t i = 0; i < names.size(); ++i) {
            if (Skip(names[i]) || Skip(names[i].substr(0, 3))) return static_cast<int>(i);
        }
        Fail();
    }

    int ReadZoneOffset() {
        if (Skip("z")) return 0;
        const bool is_west = Skip("-");
        if (!is_west && !Skip("+")) Fail();
        int seconds = ReadNumber(2, 2, 0, 23) * 3600;
        if (Skip(":") || (!rest_.empty() && IsDigit(rest_.front()))) seconds += ReadNumber(2, 2, 0, 59) * 60;
        return is_west ? -seconds : seconds;
    }

    // Ignores case.
    bool Skip(std::string_view word) {
        if (!std::ranges::equal(rest_.substr(0, word.size()), word, {}, Lower, Lower)) return false;
        rest_.remove_prefix(word.size());
        return true;
    }

    size_t SkipWhile(bool (*test)(char)) {
        const auto count = static_cast<size_t>(std::ranges::find_if_not(rest_, test) - rest_.begin());
        rest_.remove_prefix(count);
        return count;
    }

    [[noreturn]] static void Fail() { throw ParseException("the text does not match the date phrase"); }

    std::string_view rest_;
    int year_ = 1900, month_ = 1, day_ = 1, hour_ = 0, minute_ = 0, second_ = 0;
    bool twelve_hour_clock_ = false;
    bool afternoon_ = false;
    std::optional<int> day_of_year_;
    std::optional<int64_t> zone_offset_;
};

}  // namespace

int64_t DecodeDate(std::string_view text, std::string_view phrase, Timezone timezone, int64_t offset) {
    DateReader reader(text);
    reader.Read(phrase);
    return reader.Finish(timezone, offset);
}

}  // namespace tarvel::client
