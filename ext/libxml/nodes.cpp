/* Who owns the library's nodes and documents, and freeing what nobody owns any more.

   Trees are freed without recursion: their depth comes from documents. */
#include <libxml/entities.h>
#include <libxml/valid.h>

#include "Vorn/base/hash.h"
#include "ext/libxml/state.h"

namespace {

vorn_array export_registry; // names of root classes to xml_export

xml_node_handle* handle_of(const xmlNode* node) { return static_cast<xml_node_handle*>(node->_private); }

/// Before the node goes: whoever stands for it stands for nothing then.
void qel_libxml_unlink_node_handle(xmlNode* node)
{
    xml_node_handle* handle = handle_of(node);
    if (!handle) return;
    if (xml_wrapper_header* owner = handle->owner) {
        owner->properties = nullptr;
        qel_libxml_decrement_node_ptr(owner);
        qel_libxml_decrement_doc_ref(owner);
    } else {
        if (node->type != XML_DOCUMENT_NODE) node->_private = nullptr;
        handle->node = nullptr;
    }
}

void qel_libxml_free_node(xmlNode* node)
{
    if (xml_node_handle* handle = handle_of(node)) handle->node = nullptr;
    switch (node->type) {
    case XML_ATTRIBUTE_NODE: xmlFreeProp(reinterpret_cast<xmlAttr*>(node)); break;
    case XML_ELEMENT_DECL: // these belong to their document type
    case XML_ATTRIBUTE_DECL:
    case XML_ENTITY_DECL: break;
    case XML_NOTATION_NODE: { // made to look like an entity, so that it has a place in a tree
        auto* notation = reinterpret_cast<xmlEntity*>(node);
        for (const xmlChar* text : { notation->name, notation->ExternalID, notation->SystemID })
            if (text) free_library_memory(const_cast<xmlChar*>(text));
        free_library_memory(node);
        break;
    }
    case XML_NAMESPACE_DECL: // a node that stands for one of an element's namespaces
        if (node->ns) xmlFreeNs(node->ns);
        node->ns = nullptr;
        node->type = XML_ELEMENT_NODE;
        [[fallthrough]];
    default: xmlFreeNode(node);
    }
}

/// Something that has to go before this node does; null when nothing is left.
xmlNode* next_below(xmlNode* node)
{
    switch (node->type) {
    case XML_NOTATION_NODE:
    case XML_ELEMENT_DECL:
    case XML_ENTITY_DECL:
    case XML_ENTITY_REF_NODE: return nullptr; // the children of a reference are the entity's own
    case XML_ATTRIBUTE_NODE:
    case XML_TEXT_NODE:
    case XML_DOCUMENT_TYPE_NODE:
    case XML_DTD_NODE:
    case XML_ATTRIBUTE_DECL:
    case XML_NAMESPACE_DECL: return node->children;
    default: return node->children ? node->children : reinterpret_cast<xmlNode*>(node->properties);
    }
}

void free_trees(xmlNode* node, bool with_siblings)
{
    for (size_t depth = 0; node;) {
        auto* attribute = reinterpret_cast<xmlAttr*>(node);
        if (node->type == XML_ATTRIBUTE_NODE && attribute->atype == XML_ATTRIBUTE_ID && node->doc)
            xmlRemoveID(node->doc, attribute); // finds it by the text below
        if (xmlNode* below = next_below(node)) {
            node = below;
            depth++;
            continue;
        }
        xmlNode *next = depth || with_siblings ? node->next : nullptr, *parent = node->parent;
        xmlUnlinkNode(node);
        qel_libxml_unlink_node_handle(node);
        qel_libxml_free_node(node);
        if (!next && depth) {
            next = parent;
            depth--;
        }
        node = next;
    }
}

} // namespace

int qel_libxml_increment_node_ptr(xml_wrapper_header* wrapper, xmlNode* node, xml_wrapper_header* owner)
{
    if (!wrapper || !node) return -1;
    if (wrapper->node) {
        if (wrapper->node->node == node) return wrapper->node->refcount;
        qel_libxml_decrement_node_ptr(wrapper);
    }
    xml_node_handle* handle = handle_of(node);
    if (!handle) {
        handle = static_cast<xml_node_handle*>(_emalloc(sizeof *handle));
        *handle = { node, 0, nullptr };
        node->_private = handle;
    }
    if (!handle->owner) handle->owner = owner;
    wrapper->node = handle;
    return ++handle->refcount;
}

int qel_libxml_decrement_node_ptr(xml_wrapper_header* wrapper)
{
    if (!wrapper || !wrapper->node) return -1;
    xml_node_handle* handle = std::exchange(wrapper->node, nullptr);
    const int left = --handle->refcount;
    if (left == 0) {
        if (handle->node) handle->node->_private = nullptr;
        _efree(handle);
    }
    return left;
}

int qel_libxml_increment_doc_ref(xml_wrapper_header* wrapper, xmlDoc* document)
{
    if (wrapper->document) return ++wrapper->document->refcount;
    if (!document) return -1;
    wrapper->document = static_cast<xml_document_handle*>(_emalloc(sizeof *wrapper->document));
    *wrapper->document = { document, 1, nullptr };
    return 1;
}

int qel_libxml_decrement_doc_ref(xml_wrapper_header* wrapper)
{
    if (!wrapper || !wrapper->document) return -1;
    xml_document_handle* handle = std::exchange(wrapper->document, nullptr);
    const int left = --handle->refcount;
    if (left == 0) {
        if (handle->document) xmlFreeDoc(handle->document);
        if (xml_document_properties* properties = handle->properties) {
            if (properties->class_map) {
                vorn_hash_destroy(properties->class_map);
                _efree(properties->class_map);
            }
            _efree(properties);
        }
        _efree(handle);
    }
    return left;
}

void qel_libxml_node_free_list(xmlNode* node) { free_trees(node, true); }

void qel_libxml_node_free_resource(xmlNode* node)
{
    if (!node || node->type == XML_DOCUMENT_NODE || node->type == XML_HTML_DOCUMENT_NODE) return;
    if (node->parent && node->type != XML_NAMESPACE_DECL)
        qel_libxml_unlink_node_handle(node);
    else
        free_trees(node, false);
}

void qel_libxml_node_decrement_resource(xml_wrapper_header* wrapper)
{
    if (!wrapper) return;
    if (xml_node_handle* handle = wrapper->node) {
        xmlNode* node = handle->node;
        if (qel_libxml_decrement_node_ptr(wrapper) == 0)
            qel_libxml_node_free_resource(node);
        else if (handle->owner == wrapper)
            handle->owner = nullptr;
    }
    qel_libxml_decrement_doc_ref(wrapper);
}

// --- Nodes behind other modules' objects

void libxml_start_exports()
{
    _vorn_hash_init(
        &export_registry, 0, [](qval* entry) { vorn_pefree(entry->ptr, true); }, true);
}
void libxml_stop_exports() { vorn_hash_destroy(&export_registry); }

xml_export* qel_libxml_register_export(vorn_class_entry* ce, xmlNode* (*node_of)(qval* object))
{
    qel_libxml_initialize();
    if (vorn_hash_exists(&export_registry, ce->name)) return nullptr;
    auto* entry = static_cast<xml_export*>(__vorn_malloc(sizeof(xml_export)));
    entry->node_of = node_of;
    vorn_string* name = vorn_string_init(ce->name->val, ce->name->len, true);
    vorn_hash_add_ptr(&export_registry, name, entry);
    vorn_string_release(name);
    return entry;
}

xmlNode* qel_libxml_import_node(qval* object)
{
    if (object->type != QVAL_TYPE_OBJECT) return nullptr;
    const vorn_class_entry* root = object->obj->ce;
    while (root->parent) root = root->parent;
    auto* entry = static_cast<xml_export*>(vorn_hash_find_ptr(&export_registry, root->name));
    return entry ? entry->node_of(object) : nullptr;
}
