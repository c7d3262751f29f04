/* The XML library as modules use it: what scripts hear of its errors, where its documents come from, who owns its nodes. */
#include <gtest/gtest.h>
#include <libxml/parserInternals.h>
#include <libxml/xmlsave.h>

#include <string>

#include "Vorn/objects/store.h"
#include "ext/libxml/libxml.h"
#include "tests/native/runtime.h"

namespace {

// Checks the XML library from both sides: C calls produce documents, errors and nodes, and script
// expressions show what a script sees of them. Each test body runs in a child process through
// run_scripts, which starts the runtime, defines the script helpers and turns this counter into
// the exit status. On the script side an error handler fills a log that heard() returns and
// empties, so each check sees the messages since the previous one.
int failures;

// Goes on after a mismatch, so that one run reports all of them. The parent process sees nothing
// but the exit status and the printed lines.
void expect(const char* what, const std::string& found, const std::string& expected)
{
    if (found == expected) return;
    failures++;
    fprintf(stderr, "%s: %s\n", what, found.c_str());
}

std::string value_of(const char* expression)
{
    qval result;
    // Only strings are accepted, which is why callers wrap other values in json_encode or join
    // them with a dot.
    if (vorn_eval_string(expression, &result, "script") != 0 || result.type != QVAL_TYPE_STRING) return "no text";
    std::string text(result.str->val, result.str->len);
    qval_release(&result);
    return text;
}

/// Reads a document, and gives what is in its root element.
std::string read(const char* name, int options = XML_PARSE_NOERROR | XML_PARSE_NOWARNING)
{
    // The default options silence the library's own parser messages, so that heard() shows what
    // comes from opening the file.
    xmlDoc* document = xmlReadFile(name, nullptr, options);
    if (!document) return "nothing";
    xmlChar* content = xmlNodeGetContent(xmlDocGetRootElement(document));
    std::string text = reinterpret_cast<char*>(content);
    xmlFree(content);
    xmlFreeDoc(document);
    return text;
}

/// The text of an entity that an external document type declares, and what was heard meanwhile.
std::string read_entity()
{
    constexpr char text[] = R"(<!DOCTYPE a PUBLIC "-//id" "types"><a>&e;</a>)";
    // The document type has to be loaded and its entity replaced by its text, or the root element
    // would lack what the checks look for.
    xmlDoc* document
        = xmlReadMemory(text, sizeof text - 1, "outer.xml", nullptr, XML_PARSE_NOENT | XML_PARSE_DTDLOAD | XML_PARSE_NOERROR | XML_PARSE_NOWARNING);
    xmlChar* content = xmlNodeGetContent(xmlDocGetRootElement(document));
    std::string result = reinterpret_cast<char*>(content);
    xmlFree(content);
    xmlFreeDoc(document);
    // Messages follow the entity's text, so a result of just "loaded" also says that nothing was
    // reported.
    return result + value_of("heard()");
}

void run_scripts(void (*body)())
{
    start_runtime();
    run_request([=] {
        // The handler returns true to keep the standard error output away. The folder's name has a
        // space in it, so that paths have to be escaped, and the process number keeps parallel
        // runs apart.
        vorn_eval_string(R"(
            $log = [];
            set_error_handler(function ($level, $text) { $GLOBALS['log'][] = "$level $text"; return true; });
            function heard() { [$log, $GLOBALS['log']] = [$GLOBALS['log'], []]; return implode(' | ', $log); }
            chdir(sys_get_temp_dir()); mkdir($folder = 'libxml ' . getmypid()); chdir($folder);
            function clean() { array_map('unlink', glob('*')); rmdir(getcwd()); }
        )",
            nullptr, "script");
        body();
        vorn_eval_string("clean();", nullptr, "script");
    });
    _exit(failures ? 2 : 0);
}

// --- Messages

void errors()
{
    // The text has two errors, the wrong end tag with code 76 and the missing end of a with code
    // 77. Recovery still yields a document, which is freed at once.
    const auto make_errors = [] { xmlFreeDoc(xmlReadMemory("<a>\n<b></a>", 11, "x.xml", nullptr, XML_PARSE_RECOVER)); };
    constexpr const char* collected
        = "implode(' | ', array_map(fn($e) => get_class($e) . \" $e->level $e->code $e->file:$e->line:$e->column \" . trim($e->message), "
          "libxml_get_errors()))";
    make_errors();
    expect("reported", value_of("strstr(heard(), ' b', true)"), "2 Unknown: x.xml:2: parser error : Opening and ending tag mismatch:");
    // The list is empty, giving 0, but the last error is kept even so, giving 77.
    expect("not collected", value_of("count(libxml_get_errors()) . libxml_get_last_error()->code"), "077");
    // Each call returns the state before it: false, then true. Without an argument it changes
    // nothing and tells the current state.
    expect("switched on", value_of("json_encode([libxml_use_internal_errors(true), libxml_use_internal_errors(true), libxml_use_internal_errors()])"),
        "[false,true,true]");
    make_errors();
    qel_libxml_issue_error(E_NOTICE, "of a module");
    expect("collected", value_of(collected),
        "LibXMLError 3 76 x.xml:2:8 Opening and ending tag mismatch: b line 2 and a | LibXMLError 3 77 x.xml:2:8 Premature end of data in tag a "
        "line 1 | LibXMLError 2 1 :0:0 of a module");
    expect("cleared", value_of("libxml_clear_errors() . json_encode([libxml_get_errors(), libxml_get_last_error(), heard()])"), "[[],false,\"\"]");
    expect("switched off", value_of("json_encode([libxml_use_internal_errors(false), libxml_use_internal_errors()])"), "[true,false]");

    // Pieces are gathered until one ends in a newline, and then reported as a single message
    // without the newlines at its end.
    for (const char* piece : { "one %s", "message%s", " in pieces%s\n\n" }) qel_libxml_error_handler(nullptr, piece, ",");
    expect("pieces", value_of("heard()"), "2 Unknown: one ,message, in pieces,");
    xmlParserCtxt* parser = xmlCreateMemoryParserCtxt("<a/>", 4);
    qel_libxml_ctx_warning(parser, "somewhere\n");
    parser->input->filename = "y.xml";
    qel_libxml_ctx_error(parser, "there\n");
    // The name is a literal, and freeing the parser would free it as if the library had allocated
    // it.
    parser->input->filename = nullptr;
    // Without a parser there is no position, and the text does not appear among the messages
    // expected below.
    qel_libxml_ctx_error(nullptr, "nowhere\n");
    xmlFreeParserCtxt(parser);
    expect("positions", value_of("heard()"), "8 Unknown: somewhere in Entity, line: 1 | 2 Unknown: there in y.xml, line: 1");
}

// --- Streams and entities

void streams()
{
    value_of("file_put_contents('a b.xml', '<a>plain</a>') . file_put_contents('types', '<!ENTITY e \"loaded\">') . file_put_contents('other types', "
             "'<!ENTITY e \"other\">')");
    expect("an escaped name", read("a%20b.xml"), "plain");
    expect("a file", read(value_of("'file://' . str_replace(' ', '%20', getcwd()) . '/a%20b.xml'").c_str()), "plain");
    expect("another scheme", read("data:text/xml,<a>data%20</a>"), "data ");
    // The script forks: the parent returns the address to read from, and the child answers twice.
    // The redirection names UTF-8 and the final response ISO-8859-1. Only the latter makes the
    // byte E9 an é, so the charset of the first response must not stick. The child ends by
    // becoming another program, so it never runs the rest of this test.
    expect("the encoding that a response names, behind a redirection",
        read(value_of(R"((function () {
            $server = stream_socket_server('tcp://127.0.0.1:0');
            if (pcntl_fork()) return 'http://' . stream_socket_get_name($server, false);
            foreach (["302 Found\r\nLocation: /there\r\nContent-Type: text/html; charset=UTF-8\r\n\r\n",
                      "200 OK\r\nContent-Type: text/xml; charset=\"ISO-8859-1\" ; x=y\r\n\r\n<a>\xe9</a>"] as $answer) {
                $client = stream_socket_accept($server, 5);
                fread($client, 1000);
                fwrite($client, "HTTP/1.0 $answer");
                fclose($client);
            }
            pcntl_exec('/bin/true');
        })())")
                 .c_str()),
        "\u00e9");
    expect("silent so far", value_of("heard()"), "");
    // Decoded, %00 would end the name early for C functions, and the file "a" would be meant
    // instead.
    expect("a zero byte", read("a%00b"), "nothing");
    expect("a zero byte's warning", value_of("heard()"), "2 Unknown: URI must not contain percent-encoded NUL bytes");
    expect("missing", read("missing.xml"), "nothing");

    xmlDoc* document = xmlReadMemory("<a>saved</a>", 12, nullptr, nullptr, 0);
    xmlSaveFile("new%20one.xml", document);
    xmlFreeDoc(document);
    // The second line is taken because the first holds the XML declaration.
    expect("written", value_of("trim(file('new one.xml')[1])"), "<a>saved</a>");

    // Nothing follows the entity's text, so the missing file and the saved one have left no
    // message either.
    expect("entities", read_entity(), "loaded");
    // The loader keeps its arguments and the stream in globals, because the check after the parse
    // needs both.
    value_of("json_encode(libxml_set_external_entity_loader(function (...$about) {"
             "    $GLOBALS['asked'] = $about; $stream = fopen('data:,<!ENTITY e \"from a stream\">', 'r'); $GLOBALS['stream'] = $stream; return "
             "$stream; }))");
    expect("from a stream", read_entity(), "from a stream");
    // The stream is closed once it has been read, although the script still holds a variable with
    // it.
    expect("asked", value_of("json_encode([$asked, gettype($stream)])"),
        R"x([["-\/\/id","types",{"directory":null,"intSubName":"a","extSubURI":"types","extSubSystem":"-\/\/id"}],"resource (closed)"])x");
    // A string is taken as the name of what to open, here the second file with another text for
    // the same entity.
    value_of("json_encode(libxml_set_external_entity_loader(fn() => 'other types'))");
    expect("from a name", read_entity(), "other");
    // Null refuses the entity. Its text is then empty, and the result is the warning alone.
    value_of("json_encode(libxml_set_external_entity_loader(fn() => null)) . heard()");
    expect("from nowhere", read_entity(), "2 Unknown: Failed to load external entity &quot;-//id&quot; in outer.xml, line: 1");
    value_of("json_encode(libxml_set_external_entity_loader(null))");
    expect("the library's own again", read_entity(), "loaded");

    // Each call returns the previous setting, and the first has already forbidden loading. Nothing
    // permits it again, so this comes after the other reads.
    expect("refused", value_of("json_encode([@libxml_disable_entity_loader(), @libxml_disable_entity_loader(true)])"), "[false,true]");
    expect("nothing is read", read("a%20b.xml"), "nothing");
    // The first text has characters of one, two, three and four bytes. The other two are a leading
    // byte without its continuation and a continuation without a leading byte.
    expect("UTF-8",
        std::to_string(qel_libxml_xmlCheckUTF8(reinterpret_cast<const unsigned char*>("a\xc3\xa9\xe2\x82\xac\xf0\x9f\x98\x80")))
            + std::to_string(qel_libxml_xmlCheckUTF8(reinterpret_cast<const unsigned char*>("\xc3")))
            + std::to_string(qel_libxml_xmlCheckUTF8(reinterpret_cast<const unsigned char*>("\xa9"))),
        "100");
}

// --- Owners

int freed;

void owners()
{
    // The library calls this for each node it frees, which makes the number of freed nodes
    // visible.
    xmlDeregisterNodeDefault([](xmlNode*) { freed++; });
    constexpr char text[] = "<!DOCTYPE a [<!ATTLIST b i ID #IMPLIED><!ENTITY e 'x'>]><a><b i='k'><c/>t&e;</b></a>";
    xmlDoc* document = xmlReadMemory(text, sizeof text - 1, nullptr, nullptr, 0);
    // Parsing may free nodes of its own, so counting starts after it.
    freed = 0;
    const auto count = [] { return std::to_string(std::exchange(freed, 0)); };
    xmlNode *root = xmlDocGetRootElement(document), *b = root->children;
    xml_wrapper_header first = {}, second = {}, of_c = {};
    for (xml_wrapper_header* wrapper : { &first, &second }) {
        expect("linked", std::to_string(qel_libxml_increment_node_ptr(wrapper, b, wrapper)), wrapper == &first ? "1" : "2");
        // Both wrappers must share one record of the document. For the first the pointer is still
        // null, and the next call creates the record; the second takes it over and adds to its
        // count.
        wrapper->document = first.document;
        qel_libxml_increment_doc_ref(wrapper, document);
    }
    // A wrapper that is already linked to the node is not counted a second time.
    expect("linked again", std::to_string(qel_libxml_increment_node_ptr(&second, b, &second)), "2");
    qel_libxml_increment_node_ptr(&of_c, b->children, &of_c);
    of_c.document = first.document;
    qel_libxml_increment_doc_ref(&of_c, nullptr);

    qel_libxml_node_decrement_resource(&first);
    expect("one is left", count(), "0");
    xmlUnlinkNode(b);
    expect("known by its ID", xmlGetID(document, BAD_CAST "k") ? "yes" : "no", "yes");
    qel_libxml_node_free_resource(nullptr);
    xmlDoc* still = second.document->document;
    // A third holder keeps the document alive when the last wrapper of b goes, so that the IDs and
    // entities can still be looked at through the pointer saved above.
    xml_wrapper_header keeper = { nullptr, second.document, nullptr };
    qel_libxml_increment_doc_ref(&keeper, nullptr);
    // With b unlinked from the tree, this last wrapper is its only owner. The node c goes along
    // although it has a wrapper, which therefore has to be emptied.
    qel_libxml_node_decrement_resource(&second);
    expect("freed with all below", count(), "6"); // b, its attribute and that one's text, c, t, the reference
    expect("its ID is gone", xmlGetID(still, BAD_CAST "k") ? "yes" : "no", "no");
    // The reference in b leads to the declaration, but that belongs to the document type, so
    // freeing what is below b must stop before it.
    expect("the entity is not", xmlGetDocEntity(still, BAD_CAST "e") && still->intSubset->last->type == XML_ENTITY_DECL ? "there" : "gone", "there");
    expect("a wrapper without a node", of_c.node || of_c.document ? "linked" : "free", "free");
    qel_libxml_node_decrement_resource(&keeper);
    expect("the document goes last", freed ? "freed" : "kept", "freed");

    // As deep as memory allows.
    xmlNode *top = xmlNewNode(nullptr, BAD_CAST "n"), *node = top;
    for (int i = 0; i < 300000; i++) node = xmlAddChild(node, xmlNewNode(nullptr, BAD_CAST "n"));
    freed = 0;
    // Freeing by a function that calls itself for each level would need 300,001 nested calls here
    // and could run out of stack.
    qel_libxml_node_free_resource(top);
    expect("a deep tree", count(), "300001");

    // The address 8 is no real node. It serves only to be told from null and must not be followed.
    const auto node_of = [](qval*) -> xmlNode* { return reinterpret_cast<xmlNode*>(8); };
    qval object, number;
    vorn_eval_string("new class extends ArrayObject {}", &object, "script");
    qval_set_int(&number, 1);
    expect("unknown", qel_libxml_import_node(&object) ? "node" : "none", "none");
    // The class registered is the parent, ArrayObject, so finding the object of the derived class
    // takes a walk up its ancestors. A second registration of the same class is refused.
    const bool added = qel_libxml_register_export(object.obj->ce->parent, node_of),
               again = qel_libxml_register_export(object.obj->ce->parent, node_of);
    expect("registered", std::to_string(added) + std::to_string(again), "10");
    expect("known", qel_libxml_import_node(&object) && !qel_libxml_import_node(&number) ? "node" : "none", "node");
    qval_release(&object);
}

// Each test has a process of its own, since the error mode, the entity loader and the callback for
// freed nodes are set for the whole process.
TEST(Libxml, ReportsAndCollectsErrors) { EXPECT_EXIT(run_scripts(errors), testing::ExitedWithCode(0), ""); }
TEST(Libxml, ReadsAndWritesStreams) { EXPECT_EXIT(run_scripts(streams), testing::ExitedWithCode(0), ""); }
TEST(Libxml, KnowsWhoOwnsNodes) { EXPECT_EXIT(run_scripts(owners), testing::ExitedWithCode(0), ""); }

} // namespace
