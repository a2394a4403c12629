// Makes the process write and read numbers with a comma, in C and in C++, as a host may.

#pragma once

#include <clocale>
#include <cstdlib>
#include <locale>
#include <stdexcept>
#include <string>

namespace zelk::test {

class GermanLocale {
public:
    GermanLocale()
    {
        setenv("LOCPATH", ZELK_LOCALES, 1);
        const bool isSet = std::setlocale(LC_ALL, "de_DE.UTF-8") && *std::localeconv()->decimal_point == ',';
        unsetenv("LOCPATH");
        if (!isSet) throw std::runtime_error("no German locale in " ZELK_LOCALES);
        std::locale::global(std::locale(std::locale::classic(), new Punctuation));
    }
    GermanLocale(const GermanLocale&) = delete;
    GermanLocale& operator=(const GermanLocale&) = delete;
    ~GermanLocale() { std::locale::global(std::locale::classic()); } // this resets the locale of C, too

private:
    // Separates all digits, so that a mistake shows in small numbers, too.
    struct Punctuation : std::numpunct<char> {
        char do_decimal_point() const override { return ','; }
        char do_thousands_sep() const override { return '.'; }
        std::string do_grouping() const override { return "\1"; }
    };
};

} // namespace zelk::test
