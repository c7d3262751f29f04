/* metaphone(): how an English word sounds. X stands for "sh", 0 for "th". */
#include <stdint.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/base/smart_str.h"
#include "ext/standard/strings/characters.h"

namespace {

enum : uint8_t { vowel = 1, as_written = 2, silences_h = 4, softens = 8, keeps_gh_silent = 16 };

constexpr auto classes = [] {
    struct {
        uint8_t of[256] = {};
    } table;
    const auto add = [&](const char* letters, uint8_t bits) {
        for (; *letters; letters++) table.of[int(*letters)] |= bits;
    };
    add("AEIOU", vowel);
    add("FJLMNR", as_written);
    add("CGPST", silences_h);
    add("EIY", softens);
    add("BDH", keeps_gh_silent);
    return table;
}();

bool is(char letter, uint8_t bits) { return classes.of[static_cast<unsigned char>(letter)] & bits; }

class listener {
public:
    listener(std::string_view word, size_t limit)
        : word(word)
        , limit(limit)
    {
    }

    vorn_string* listen()
    {
        while (at < word.size() && !characters::is(word[at], characters::letter)) at++;
        if (at < word.size()) hear_first();
        for (; at < word.size() && (!limit || smart_str_length(&sounds) < limit); at++) {
            if (!characters::is(word[at], characters::letter)) continue;
            const char letter = ahead(0);
            if (letter != back(1) || letter == 'C') hear(letter);
        }
        return smart_str_extract(&sounds);
    }

private:
    std::string_view word;
    size_t limit; // 0: none
    size_t at = 0;
    smart_str sounds = {};

    char ahead(size_t distance) const { return at + distance < word.size() ? characters::to_upper(word[at + distance]) : 0; }
    char back(size_t distance) const { return at >= distance ? characters::to_upper(word[at - distance]) : 0; }
    void add(char sound) { smart_str_appendc(&sounds, sound); }
    /// Together with the letters behind it.
    void take(char sound, size_t letters)
    {
        add(sound);
        at += letters;
    }

    void hear_first()
    {
        const char letter = ahead(0), next = ahead(1);
        switch (letter) {
        case 'A':
            if (next == 'E')
                take('E', 2);
            else
                take('A', 1);
            return;
        case 'G':
        case 'K':
        case 'P':
            if (next == 'N') take('N', 2);
            return;
        case 'W':
            if (next == 'R')
                take('R', 2);
            else if (next == 'H' || is(next, vowel))
                take('W', 2);
            return;
        case 'X': take('S', 1); return;
        case 'E':
        case 'I':
        case 'O':
        case 'U': take(letter, 1); return;
        }
    }

    void hear(char letter)
    {
        const char next = ahead(1), after_next = next ? ahead(2) : 0;
        const bool like_sh = next == 'I' && (after_next == 'O' || after_next == 'A');
        switch (letter) {
        case 'B':
            if (back(1) != 'M') add('B');
            return;
        case 'C':
            if (is(next, softens)) {
                if (next == 'I' && after_next == 'A')
                    add('X');
                else if (back(1) != 'S')
                    add('S');
            } else if (next == 'H')
                take('X', 1);
            else
                add('K');
            return;
        case 'D':
            if (next == 'G' && is(after_next, softens))
                take('J', 1);
            else
                add('T');
            return;
        case 'G': hear_g(next, after_next); return;
        case 'H':
            if (is(next, vowel) && !is(back(1), silences_h)) add('H');
            return;
        case 'K':
            if (back(1) != 'C') add('K');
            return;
        case 'P': add(next == 'H' ? 'F' : 'P'); return;
        case 'Q': add('K'); return;
        case 'S':
            if (like_sh)
                add('X');
            else if (next == 'H')
                take('X', 1);
            else
                add('S');
            return;
        case 'T':
            if (like_sh)
                add('X');
            else if (next == 'H')
                take('0', 1);
            else if (next != 'C' || after_next != 'H')
                add('T');
            return;
        case 'V': add('F'); return;
        case 'W':
        case 'Y':
            if (is(next, vowel)) add(letter);
            return;
        case 'X':
            add('K');
            add('S');
            return;
        case 'Z': add('S'); return;
        }
        if (is(letter, as_written)) add(letter);
    }

    void hear_g(char next, char after_next)
    {
        if (next == 'H') {
            if (!is(back(3), keeps_gh_silent) && back(4) != 'H') take('F', 1);
        } else if (next == 'N') {
            if (characters::is(after_next, characters::letter) && (after_next != 'E' || ahead(3) != 'D')) add('K');
        } else
            add(is(next, softens) && back(1) != 'G' ? 'J' : 'K');
    }
};

vorn_string* metaphone(std::string_view string, int64_t max_phonemes)
{
    if (max_phonemes >= 0) return listener(string, size_t(max_phonemes)).listen();
    vorn_argument_value_error(2, "must be greater than or equal to 0");
    return nullptr;
}

} // namespace

extern constexpr vorn_function_entry metaphone_functions[] = {
    fn<"metaphone(string $string, int $max_phonemes = 0): string", metaphone>,
    {},
};
