/* The credits, and who has packaged this build.

   A distribution can leave a word in the file "packaging" of QEL_LIBDIR that says where the build comes from: its package repository, or the firm
   that maintains the build, which then may name a sponsor. */
#include <fcntl.h>
#include <string.h>
#include <unistd.h>

#include "ext/standard/core/info.h"
#include "main/folders.h"
#include "main/output.h"
#include "main/sapi.h"

namespace {

bool as_text() { return sapi_module.info_as_text; }
void write(const char* text) { qel_output_write(text, strlen(text)); }

constexpr const char* everybody = "The Qel developers";

struct contribution {
    const char *area, *authors = everybody;
};

constexpr contribution core_parts[] = { { "Memory and Values" }, { "Language and Compiler" }, { "Virtual Machine" }, { "Objects and Classes" },
    { "Interface for Modules" }, { "Runtime Core" }, { "Output" }, { "Streams" }, { "Standard Library" } };
constexpr contribution front_ends[] = { { "Command Line" }, { "Development Web Server" }, { "FastCGI Process Manager" } };
constexpr contribution modules[] = { { "date" }, { "filter" }, { "hash" }, { "json" }, { "libxml" }, { "openssl" }, { "pcntl" }, { "pcre" },
    { "Reflection" }, { "session" }, { "sodium" }, { "standard" }, { "VIX" }, { "zlib" } };
constexpr contribution documentation[] = { { "Authors" }, { "Editor" }, { "User Note Maintainers" },
    { "Other Contributors", "Previously active authors, editors and other contributors are listed in the manual." } };
constexpr contribution web[] = { { "QEL Websites Team" }, { "Event Maintainers" }, { "Network Infrastructure" }, { "Windows Infrastructure" } };

/// A table of areas and names; the column names are left out when there are none.
template <size_t Count> void print_table(const char* heading, const char* column, const contribution (&rows)[Count])
{
    qel_info_print_table_start();
    qel_info_print_table_colspan_header(2, heading);
    if (column) qel_info_print_table_header(2, column, "Authors");
    for (const contribution& row : rows) qel_info_print_table_row(2, row.area, row.authors);
    qel_info_print_table_end();
}

void print_group(const char* heading)
{
    qel_info_print_table_start();
    qel_info_print_table_header(1, heading);
    qel_info_print_table_row(1, everybody);
    qel_info_print_table_end();
}

// --- Packaging

constexpr const char* repository_key = "packages.qel.example";
constexpr const char* maintainer_key = "drelvan";
constexpr const char* packaging_heading = "QEL Packaging";
constexpr size_t block_size = 4095;

/// The first line of the packaging file; empty when there is none.
void read_packaging_word(char (&word)[block_size + 1])
{
    const int file = open(QEL_LIBDIR "/packaging", O_RDONLY | O_CLOEXEC);
    const ssize_t length = file < 0 ? 0 : read(file, word, block_size);
    if (file >= 0) close(file);
    word[length > 0 ? length : 0] = 0;
    word[strcspn(word, "\n")] = 0;
}

int open_sponsor_file()
{
    const int file = as_text() ? open(QEL_SYSCONFDIR "/qel/drelvan-sponsor.txt", O_RDONLY | O_CLOEXEC) : -1;
    return file >= 0 ? file : open(QEL_SYSCONFDIR "/qel/drelvan-sponsor.html", O_RDONLY | O_CLOEXEC);
}

void print_vendor()
{
    write(as_text() ? "QEL Vendor\n" : "<h1>QEL Vendor</h1>\n");
    qel_info_print_table_start();
    qel_info_print_table_colspan_header(1, packaging_heading);
    if (!as_text()) write("<tr><td class=\"e\">");
    write(as_text() ? "This build is maintained by Drelvan <https://drelvan.example/>, with long-term support"
                    : "This build is maintained by <a href=\"https://drelvan.example/\">Drelvan</a>, with long-term support");
    const int file = open_sponsor_file();
    char block[block_size + 1];
    ssize_t length = file < 0 ? 0 : read(file, block, block_size);
    if (length > 0)
        write(" and is made available exclusively for ");
    else
        write(as_text() ? ". A subset of the maintained packages is freely available from <https://packages.qel.example/>."
                        : ". A subset of the maintained packages is freely available from "
                          "<a href=\"https://packages.qel.example/\">the public repository</a>.");
    for (; length > 0; length = read(file, block, block_size)) {
        block[length] = 0;
        write(block);
    }
    if (file >= 0) close(file);
    if (!as_text()) write("</td></tr>\n");
    qel_info_print_table_end();
}

} // namespace

void qel_print_packaging_credits(int sections, int on_info_page)
{
    if (!sections) return;
    char word[block_size + 1];
    read_packaging_word(word);
    if (!strcmp(word, maintainer_key)) {
        if (on_info_page) print_vendor();
        return;
    }
    if (on_info_page) return;
    qel_info_print_table_start();
    qel_info_print_table_colspan_header(1, packaging_heading);
    if (strcmp(word, repository_key))
        qel_info_print_table_row(1, everybody);
    else if (as_text())
        qel_info_print_table_row(1, "packages.qel.example, run by the Qel developers");
    else
        write("<tr><td class=\"e\"><a href=\"https://packages.qel.example/\">packages.qel.example</a>, run by the Qel developers</td></tr>\n");
    qel_info_print_table_end();
}

void qel_print_credits(int sections)
{
    const bool full_page = !as_text() && sections & CREDITS_FULLPAGE;
    if (full_page) qel_print_info_htmlhead();
    write(as_text() ? "QEL Credits\n" : "<h1>QEL Credits</h1>\n");
    if (sections & CREDITS_GROUP) print_group("QEL Group");
    if (sections & CREDITS_GENERAL) {
        print_group(as_text() ? "Language Design & Concept" : "Language Design &amp; Concept");
        print_table("QEL Authors", "Contribution", core_parts);
    }
    if (sections & CREDITS_SAPI) print_table("SAPI Modules", "Contribution", front_ends);
    if (sections & CREDITS_MODULES) print_table("Module Authors", "Module", modules);
    if (sections & CREDITS_DOCS) print_table("QEL Documentation", nullptr, documentation);
    if (sections & CREDITS_QA) print_group("QEL Quality Assurance Team");
    if (sections & CREDITS_WEB) print_table("Websites and Infrastructure team", nullptr, web);
    qel_print_packaging_credits(sections, 0);
    if (full_page) write("</div></body></html>\n");
}
