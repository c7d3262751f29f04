/* What the files of this module share. */
#pragma once

#include <libxml/parser.h>
#include <libxml/xmlIO.h>
#include <libxml/xmlmemory.h>

#include "Vorn/api/function.h"
#include "Vorn/base/containers.h"
#include "Vorn/base/smart_str.h"
#include "ext/libxml/libxml.h"

struct xml_module_state {
    qval streams_context; // undefined: none
    smart_str message_buffer; // pieces of a message whose line feed has not come yet
    vorn_llist* collected_errors; // xmlError; null: messages are reported
    qval entity_loader; // undefined: the library's own
    bool loader_disabled;
};
extern xml_module_state xml_state;

extern const vorn_function_entry libxml_error_functions[], libxml_stream_functions[];

void libxml_register_error_class();
void libxml_forget_collected_errors();

xmlParserInputBufferPtr qel_libxml_input_buffer_factory(const char* name, xmlCharEncoding encoding);
xmlOutputBufferPtr qel_libxml_output_buffer_factory(const char* name, xmlCharEncodingHandlerPtr encoder, int compression);
xmlParserInputPtr qel_libxml_entity_loader(const char* url, const char* public_id, xmlParserCtxtPtr parser);
/// The library's own.
extern xmlExternalEntityLoader libxml_default_entity_loader;

/// Makes the registry of exports, or drops it.
void libxml_start_exports();
void libxml_stop_exports();

/// Gives back memory of the library's. (The program binds the library's functions at their first call, and xmlFree is a variable.)
inline void free_library_memory(void* memory)
{
    xmlFreeFunc release;
    xmlMemGet(&release, nullptr, nullptr, nullptr);
    release(memory);
}
