/* The "libxml" module for modules that read and write XML: they share libxml2's settings, its messages, and the owners of its trees.

   A script object that stands for a node begins its native part with an xml_wrapper_header. Several objects may stand for one node, and a
   document goes when the last object that uses it does. */
#pragma once

#include <libxml/tree.h>

#include "Vorn/api/module.h"

// --- Nodes and documents

typedef struct xml_wrapper_header xml_wrapper_header;

/// The node's _private points back here.
typedef struct xml_node_handle {
    xmlNode* node; // null: freed
    int32_t refcount; // wrappers
    xml_wrapper_header* owner;
} xml_node_handle;

typedef struct xml_document_properties {
    uint8_t settings[32]; // what the module that made the document keeps here
    vorn_array* class_map; // or null; goes with the document
} xml_document_properties;

typedef struct xml_document_handle {
    xmlDoc* document;
    int32_t refcount;
    xml_document_properties* properties; // request heap, or null
} xml_document_handle;

struct xml_wrapper_header {
    xml_node_handle* node;
    xml_document_handle* document;
    vorn_array* properties; // the wrapping module's
};

/// The new number of links; -1 when there is nothing to link.
VORN_API int qel_libxml_increment_node_ptr(xml_wrapper_header* wrapper, xmlNode* node, xml_wrapper_header* owner);
VORN_API int qel_libxml_decrement_node_ptr(xml_wrapper_header* wrapper);
VORN_API int qel_libxml_increment_doc_ref(xml_wrapper_header* wrapper, xmlDoc* document);
VORN_API int qel_libxml_decrement_doc_ref(xml_wrapper_header* wrapper);

/// Frees a chain of siblings with all that hangs below them. Wrappers of these nodes lose them.
VORN_API void qel_libxml_node_free_list(xmlNode* node);
/// Frees a node that is in no tree.
VORN_API void qel_libxml_node_free_resource(xmlNode* node);
/// For a wrapper that goes.
VORN_API void qel_libxml_node_decrement_resource(xml_wrapper_header* wrapper);

/// Nodes behind other modules' objects. A class speaks for all that are derived from it; only root classes can be registered.
typedef struct xml_export {
    xmlNode* (*node_of)(qval* object);
} xml_export;
VORN_API xml_export* qel_libxml_register_export(vorn_class_entry* ce, xmlNode* (*node_of)(qval* object));
VORN_API xmlNode* qel_libxml_import_node(qval* object);

/// --- The library. Starting it twice does nothing.
VORN_API void qel_libxml_initialize();
VORN_API void qel_libxml_shutdown();

/// --- Messages: collected for libxml_get_errors(), or reported. The first three are callbacks of the library; what they are given becomes a
/// message at its line feed.
VORN_API void qel_libxml_error_handler(void* context, const char* message, ...);
VORN_API void qel_libxml_ctx_error(void* context, const char* message, ...);
VORN_API void qel_libxml_ctx_warning(void* context, const char* message, ...);
VORN_API void qel_libxml_structured_error_handler(void* user_data, xmlErrorPtr error);
VORN_API void qel_libxml_issue_error(int level, const char* message);

// --- Input and output

/// Stores a stream context (no reference is counted) and gives the one before. Both may be null.
VORN_API void qel_libxml_switch_context(qval* context, qval* old_context);
/// Returns the setting before.
VORN_API bool qel_libxml_disable_entity_loader(bool disable);
/// 1: the lead and continuation bytes fit together.
VORN_API int qel_libxml_xmlCheckUTF8(const unsigned char* text);
