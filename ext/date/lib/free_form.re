/* The formats of free-form dates, for re2c. The longest one that fits wins, and among equally long ones the first.

   Quotes: 'in any letter case', "exactly so". A meridian takes the byte behind it along, which may be the zero byte at the end of the text. */
#include "ext/date/lib/free_form.h"

using namespace horlo;

free_form::action* free_form::next(horlo_scanner* scanner)
{
    const char* behind_name;
    /*!re2c
    re2c:define:YYCTYPE = "unsigned char";
    re2c:define:YYCURSOR = "scanner->cursor";
    re2c:define:YYMARKER = "scanner->marker";
    re2c:define:YYCTXMARKER = "behind_name";
    re2c:yyfill:enable = 0;

    blanks = [ \t]+;
    fraction = "." [0-9]+;
    hour = [01]? [0-9] | "2" [0-4];
    hour2 = [01] [0-9] | "2" [0-4];
    hour12 = "0"? [1-9] | "1" [0-2];
    minute = [0-5]? [0-9];
    minute2 = [0-5] [0-9];
    second = minute | "60";
    second2 = minute2 | "60";
    meridian = [AaPp] "."? [Mm] "."? [\x00\t ];
    zone_name = "("? [A-Za-z]{1,6} ")"? | [A-Z] [a-z]+ ([_/-] [A-Za-z]+)+;
    utc_name = 'GMT' | 'UTC';
    offset = [+-] hour ":"? minute?;
    zone_offset = utc_name? offset;

    month = "0"? [0-9] | "1" [0-2];
    month2 = "0" [0-9] | "1" [0-2];
    day = ([0-2]? [0-9] | "3" [01]) ("st" | "nd" | "rd" | "th")?;
    day2 = "0" [0-9] | [12] [0-9] | "3" [01];
    any_year = [0-9]{1,4};
    year2 = [0-9]{2};
    year4 = [0-9]{4};
    day_of_year = "00" [1-9] | "0" [1-9] [0-9] | [12] [0-9] [0-9] | "3" [0-5] [0-9] | "36" [0-6];
    week_of_year = "0" [1-9] | [1-4] [0-9] | "5" [0-3];

    full_weekday = 'sunday' | 'monday' | 'tuesday' | 'wednesday' | 'thursday' | 'friday' | 'saturday';
    short_weekday = 'sun' | 'mon' | 'tue' | 'wed' | 'thu' | 'fri' | 'sat';
    day_word = full_weekday | short_weekday | 'weekday' | 'weekdays';
    full_month = 'january' | 'february' | 'march' | 'april' | 'may' | 'june' | 'july' | 'august' | 'september' | 'october' | 'november' | 'december';
    short_month = 'jan' | 'feb' | 'mar' | 'apr' | 'may' | 'jun' | 'jul' | 'aug' | 'sep' | 'sept' | 'oct' | 'nov' | 'dec';
    roman_month = "I" | "II" | "III" | "IV" | "V" | "VI" | "VII" | "VIII" | "IX" | "X" | "XI" | "XII";
    month_text = full_month | short_month | roman_month;

    ordinal = 'first' | 'second' | 'third' | 'fourth' | 'fifth' | 'sixth' | 'seventh' | 'eight' | 'eighth' | 'ninth' | 'tenth' | 'eleventh' | 'twelfth';
    relative = 'next' | 'last' | 'previous' | 'this';
    micro = "\xc2\xb5";
    unit = 'ms' | micro 's'
        | ('msec' | 'millisecond' | micro 'sec' | 'microsecond' | 'usec' | 'sec' | 'second' | 'min' | 'minute' | 'hour' | 'day' | 'fortnight'
            | 'forthnight' | 'month' | 'year') 's'?
        | 'weeks' | day_word;
    number = [+-]* [ \t]* [0-9]{1,13};

    between = [ \t.-]*;
    behind_day = [ \t,.stndrh]+;
    month_day = month_text between day behind_day;

    'yesterday' { return yesterday; }
    'now' { return now; }
    'noon' { return noon; }
    'midnight' | 'today' { return today; }
    'tomorrow' { return tomorrow; }
    "@" "-"? [0-9]+ ("." [0-9]{0,6})? { return timestamp; }
    ('first' | 'last') ' day of' { return first_last_day_of; }
    ('back' | 'front') ' of ' hour (blanks? meridian)? { return back_front_of; }
    (ordinal | relative) blanks (full_weekday | short_weekday) blanks 'of' { return nth_weekday_of; }

    hour12 ([:.] minute2 ([:.] second2)?)? blanks? meridian { return time_12h; }
    hour12 ":" minute2 ":" second2 [:.] [0-9]+ meridian { return time_12h; }
    't'? hour [:.] minute ([:.] second fraction?)? { return time_24h; }
    't'? hour2 minute2 { return hour_minute; }
    't'? hour2 minute2 second2 { return hour_minute_second; }

    month "/" day ("/" any_year)? { return date_mdy_slashes; }
    [+-]? year4 "-" month2 "-" day2 | year4 "/" month2 "/" day2 "/"? | year4 "/" month "/" day { return date_ymd; }
    year2 "-" month2 "-" day2 { return date_ymd_short; }
    [+-] [0-9]{5,19} "-" month2 "-" day2 { return date_long_year; }
    year4 "-" month { return date_ym; }
    any_year "-" month "-" day { return date_ymd_short; }
    day between month_text between any_year { return date_dmy_text; }
    day [\t.-] month [.-] year4 { return date_dmy; }
    day [\t.] month "." year2 { return date_dmy_short; }
    month_text between year4 { return date_my_text; }
    year4 between month_text { return date_ym_text; }
    month_text between day (behind_day any_year? | "\x00") { return date_mdy_text; }
    day between month_text { return date_dm_text; }
    year4 month2 day2 { return date_compact; }
    year4 month2 day2 "T" hour ":" minute2 ":" second2
        | year4 month2 day2 't' hour minute2 second2
        | year4 "-" month2 "-" day2 "T" hour2 ":" minute2 ":" second2 fraction zone_offset?
        | year4 "-" month "-" day "T" hour ":" minute ":" second
        | year4 ":" month2 ":" day2 " " hour2 ":" minute2 ":" second2 { return date_time; }
    year4 "."? day_of_year { return day_of_year; }
    year4 "-"? "W" week_of_year "-"? [0-7] { return iso_week_day; }
    year4 "-"? "W" week_of_year { return iso_week; }
    short_month "-" day2 "-" any_year { return date_mdy_text; }
    any_year "-" short_month "-" day2 { return date_ymd_text; }
    day "/" short_month "/" year4 ":" hour2 ":" minute2 ":" second2 blanks zone_offset { return log_time; }
    year4 { return year; }

    'ago' { return ago; }
    day_word { return weekday_name; }
    relative blanks 'week' { return relative_week; }
    (ordinal | relative) blanks unit { return relative_unit; }
    full_month | short_month { return month_name; }
    zone_offset | zone_name { return zone; }
    utc_name blanks offset { return spaced_zone_offset; }
    utc_name / (blanks? [+-] number blanks? (unit | 'week')) { return zone; }

    month_day hour12 [:.] minute2 ([:.] second2)? blanks? meridian { return month_day_time_12h; }
    month_day 't'? hour [:.] minute ([:.] second)? { return month_day_time_24h; }

    number blanks? (unit | 'week') { return relative_number; }
    [+-] [0-9]+ [.,] [0-9]+ blanks? (unit | 'week') { return unexpected; } // no zone with five hours behind it

    [ .,\t\x00\n] { return skipped; }
    * { return unexpected; }
    */
}
