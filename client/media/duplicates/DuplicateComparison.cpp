#include "client/media/duplicates/DuplicateComparison.h"

#include <cstdlib>
#include <optional>

#include <fmt/format.h>

#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

using Statement = DuplicateComparison::Statement;

constexpr int64_t MONTH = 2592000;

struct Comparison {
    const char* op;
    int score;
};

struct Name {
    double value;  // width by height
    const char* text;
};
constexpr Name NICE_RATIOS[] = {{1.0, "1:1"},       {4.0 / 3, "4:3"},   {5.0 / 4, "5:4"},
                                {16.0 / 9, "16:9"}, {21.0 / 9, "21:9"}, {2.35, "2.35:1"},
                                {9.0 / 16, "9:16"}, {2.0 / 3, "2:3"},   {4.0 / 5, "4:5"}};

std::optional<std::pair<int, int>> GetResolution(const MediaResult& file) {
    auto [width, height] = file.GetResolution();
    if (width.value_or(0) <= 0 || height.value_or(0) <= 0) return std::nullopt;
    return std::pair(*width, *height);
}

std::string GetResolutionText(std::pair<int, int> resolution) {
    if (resolution == std::pair(640, 480)) return "480p";
    if (resolution == std::pair(1280, 720)) return "720p";
    if (resolution == std::pair(1920, 1080)) return "1080p";
    if (resolution == std::pair(3840, 2160)) return "4k";
    bool odd = resolution.first % 2 == 1 || resolution.second % 2 == 1;
    return fmt::format("{}{}", ConvertResolutionToPrettyString(resolution), odd ? " (unusual)" : "");
}

const char* FindRatioName(std::pair<int, int> resolution) {
    double ratio = static_cast<double>(resolution.first) / resolution.second;
    for (const Name& name : NICE_RATIOS) {
        if (name.value == ratio) return name.text;
    }
    return nullptr;
}

std::string Join(const std::string& shown, const std::string& op, const std::string& comparison) {
    return fmt::format("{} {} {}", shown, op, comparison);
}

void CompareSizes(std::vector<Statement>& statements, const MediaResult& shown, const MediaResult& comparison,
                  const DuplicateScores& scores) {
    int64_t s = shown.GetSize().value_or(0);
    int64_t c = comparison.GetSize().value_or(0);
    if (s == c || s <= 0 || c <= 0) return;
    double ratio = static_cast<double>(s) / static_cast<double>(c);
    Comparison result = {"≈", 0};
    if (ratio > 2.0) {
        result = {">>", scores.much_higher_filesize};
    } else if (ratio > 1.05) {
        result = {">", scores.higher_filesize};
    } else if (ratio < 0.5) {
        result = {"<<", -scores.much_higher_filesize};
    } else if (ratio < 0.95) {
        result = {"<", -scores.higher_filesize};
    }
    statements.push_back({"filesize", Join(ToHumanBytes(s), result.op, ToHumanBytes(c)), result.score});
}

void CompareResolutions(std::vector<Statement>& statements, const MediaResult& shown, const MediaResult& comparison,
                        const DuplicateScores& scores) {
    auto s = GetResolution(shown);
    auto c = GetResolution(comparison);
    if (!s || !c || s == c) return;
    double ratio = (double{1} * s->first * s->second) / (double{1} * c->first * c->second);
    Comparison result = {"<", -scores.higher_resolution};
    if (ratio == 1.0) {
        result = {"!=", 0};
    } else if (ratio > 2.0) {
        result = {">>", scores.much_higher_resolution};
    } else if (ratio > 1.0) {
        result = {">", scores.higher_resolution};
    } else if (ratio < 0.5) {
        result = {"<<", -scores.much_higher_resolution};
    }
    statements.push_back({"resolution", Join(GetResolutionText(*s), result.op, GetResolutionText(*c)), result.score});

    const char* s_name = FindRatioName(*s);
    const char* c_name = FindRatioName(*c);
    if (!s_name && !c_name) return;
    if (s_name == c_name) {
        statements.push_back({"ratio", std::string("both ") + s_name, 0});
        return;
    }
    result = {"-", 0};
    if (!c_name) result = {">", 10};
    if (!s_name) result = {"<", -10};
    statements.push_back(
        {"ratio", Join(s_name ? s_name : "unusual", result.op, c_name ? c_name : "unusual"), result.score});
}

void CompareTags(std::vector<Statement>& statements, const MediaResult& shown, const MediaResult& comparison,
                 const DuplicateScores& scores) {
    auto count = [](const MediaResult& file) {
        return static_cast<int64_t>(file.GetTagsManager()->GetNumTags(COMBINED_TAG_SERVICE_KEY, true, true));
    };
    int64_t s = count(shown);
    int64_t c = count(comparison);
    if (s == c) return;
    bool both = s > 0 && c > 0;
    const char* op = s > c ? (both ? ">" : ">>") : (both ? "<" : "<<");
    statements.push_back({"num_tags", fmt::format("{} {} {}", ToHumanCount(s, "tag"), op, ToHumanCount(c, "tag")),
                          s > c ? scores.more_tags : -scores.more_tags});
}

void CompareTimes(std::vector<Statement>& statements, const MediaResult& shown, const MediaResult& comparison,
                  const DuplicateScores& scores) {
    auto s = shown.GetLocationsManager()->GetTimestamp(COMBINED_LOCAL_FILE_SERVICE_KEY);
    auto c = comparison.GetLocationsManager()->GetTimestamp(COMBINED_LOCAL_FILE_SERVICE_KEY);
    if (!s || !c || std::abs(*s - *c) <= MONTH) return;
    bool older = *s < *c;
    statements.push_back(
        {"time_imported",
         Join(TimestampToPrettyTimeDelta(s), older ? "older than" : "newer than", TimestampToPrettyTimeDelta(c)),
         older ? scores.older : -scores.older});
}

int GetQualityScore(const JPEGQuality& shown, const JPEGQuality& comparison, const DuplicateScores& scores) {
    if (!shown.value || !comparison.value || *shown.value <= 0) return 0;
    double ratio = static_cast<double>(*comparison.value) / static_cast<double>(*shown.value);  // less is better
    if (ratio > 2.0) return scores.much_higher_jpeg_quality;
    if (ratio > 1.0) return scores.higher_jpeg_quality;
    return ratio < 0.5 ? -scores.much_higher_jpeg_quality : -scores.higher_jpeg_quality;
}

}  // namespace

void DuplicateComparison::ClearCaches() {
    Lock lock(lock_);
    jpeg_qualities_.clear();
    pixel_hashes_.clear();
}

JPEGQuality DuplicateComparison::GetJPEGQuality(const MediaResult& file) {
    {
        Lock lock(lock_);
        if (auto known = jpeg_qualities_.find(file.GetHash()); known != jpeg_qualities_.end()) return known->second;
    }
    JPEGQuality quality = GetJPEGQuantizationQualityEstimate(get_path_(file));
    Lock lock(lock_);
    return jpeg_qualities_[file.GetHash()] = quality;
}

Bytes DuplicateComparison::GetPixelHash(const MediaResult& file) {
    {
        Lock lock(lock_);
        if (auto known = pixel_hashes_.find(file.GetHash()); known != pixel_hashes_.end()) return known->second;
    }
    Bytes hash = GetImagePixelHash(get_path_(file), file.GetMime());
    Lock lock(lock_);
    return pixel_hashes_[file.GetHash()] = hash;
}

std::vector<Statement> DuplicateComparison::GetDuplicateComparisonStatements(const MediaResult& shown,
                                                                             const MediaResult& comparison,
                                                                             const DuplicateScores& scores) {
    std::vector<Statement> statements;
    CompareSizes(statements, shown, comparison, scores);
    CompareResolutions(statements, shown, comparison, scores);
    if (shown.GetMime() != comparison.GetMime()) {
        statements.push_back(
            {"mime", Join(mime_string_lookup[shown.GetMime()], "vs", mime_string_lookup[comparison.GetMime()]), 0});
    }
    CompareTags(statements, shown, comparison, scores);
    CompareTimes(statements, shown, comparison, scores);
    if (shown.GetMime() == IMAGE_JPEG && comparison.GetMime() == IMAGE_JPEG) {
        JPEGQuality s = GetJPEGQuality(shown);
        JPEGQuality c = GetJPEGQuality(comparison);
        if (std::string_view(s.label) != c.label) {
            statements.push_back({"jpeg_quality", fmt::format("{} vs {} jpeg quality", s.label, c.label),
                                  GetQualityScore(s, c, scores)});
        }
    }
    auto resolution = GetResolution(shown);
    if (shown.IsStaticImage() && comparison.IsStaticImage() && resolution && resolution == GetResolution(comparison) &&
        GetPixelHash(shown) == GetPixelHash(comparison)) {
        bool shown_png = shown.GetMime() == IMAGE_PNG;
        bool comparison_png = comparison.GetMime() == IMAGE_PNG;
        if (shown_png == comparison_png) {
            statements.push_back({"pixel_duplicates", "images are pixel-for-pixel duplicates!", 0});
        } else if (shown_png) {
            statements.push_back({"pixel_duplicates", "this is a pixel-for-pixel duplicate png!", -100});
        } else {
            statements.push_back({"pixel_duplicates", "other file is a pixel-for-pixel duplicate png!", 100});
        }
    }
    return statements;
}

int DuplicateComparison::GetDuplicateComparisonScore(const MediaResult& shown, const MediaResult& comparison,
                                                     const DuplicateScores& scores) {
    int total = 0;
    for (const Statement& statement : GetDuplicateComparisonStatements(shown, comparison, scores)) {
        total += statement.score;
    }
    return total;
}

}  // namespace tarvel::client
