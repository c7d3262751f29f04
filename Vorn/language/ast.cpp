/* Making, copying and releasing syntax trees.

   Left-deep trees ("a" . $b . "c" …) can be as deep as the source is long, so whatever walks a whole tree goes on with the first
   child in a loop and calls itself only for the others; their depth is bounded by the parser's stack. */
#include "Vorn/language/ast.h"

#include "Vorn/base/services.h"
#include "Vorn/base/string.h"
#include "Vorn/language/scanner.h"

namespace {

constexpr size_t list_size(uint32_t capacity) { return offsetof(vorn_ast_list, child) + capacity * sizeof(vorn_ast*); }
constexpr size_t node_size(uint32_t kind) { return offsetof(vorn_ast, child) + (kind >> 8) * sizeof(vorn_ast*); }
constexpr uint32_t first_list_capacity = 4;
constexpr size_t znode_size = 24;

template <typename Node> Node* allocate(size_t size, uint32_t kind, uint32_t attr = 0)
{
    auto node = static_cast<Node*>(vorn_arena_alloc(&compiler_globals.ast_arena, size));
    node->kind = kind;
    node->attr = attr;
    return node;
}

template <typename... Children> vorn_ast* create(uint32_t kind, Children... children)
{
    auto node = allocate<vorn_ast>(node_size(kind), kind);
    vorn_ast* const all[] = { children..., nullptr };
    node->lineno = compiler_globals.compiled_lineno;
    for (size_t i = sizeof...(children); i-- > 0;) {
        node->child[i] = all[i];
        if (all[i]) node->lineno = vorn_ast_get_lineno(all[i]);
    }
    return node;
}

template <typename... Children> vorn_ast* create_list(uint32_t kind, Children... children)
{
    auto list = allocate<vorn_ast_list>(list_size(first_list_capacity), kind);
    vorn_ast* const all[] = { children..., nullptr };
    list->lineno = compiler_globals.compiled_lineno;
    list->children = 0;
    for (size_t i = sizeof...(children); i-- > 0;) {
        list->child[i] = all[i];
        if (!all[i]) continue;
        list->children = sizeof...(children);
        uint32_t line = vorn_ast_get_lineno(all[i]);
        list->lineno = line < compiler_globals.compiled_lineno ? line : compiler_globals.compiled_lineno;
    }
    return reinterpret_cast<vorn_ast*>(list);
}

vorn_ast* create_value(uint32_t kind, const qval* value, uint16_t attr, uint32_t lineno)
{
    auto node = allocate<vorn_ast_qval>(sizeof(vorn_ast_qval), kind, attr);
    qval_copy_value(&node->val, value);
    node->val.lineno = lineno;
    return reinterpret_cast<vorn_ast*>(node);
}

void release_string(vorn_string* string)
{
    if (string) vorn_string_release(string);
}

} // namespace

vorn_ast* vorn_ast_create_0(uint32_t kind) { return create(kind); }
vorn_ast* vorn_ast_create_1(uint32_t kind, vorn_ast* c0) { return create(kind, c0); }
vorn_ast* vorn_ast_create_2(uint32_t kind, vorn_ast* c0, vorn_ast* c1) { return create(kind, c0, c1); }
vorn_ast* vorn_ast_create_3(uint32_t kind, vorn_ast* c0, vorn_ast* c1, vorn_ast* c2) { return create(kind, c0, c1, c2); }
vorn_ast* vorn_ast_create_4(uint32_t kind, vorn_ast* c0, vorn_ast* c1, vorn_ast* c2, vorn_ast* c3) { return create(kind, c0, c1, c2, c3); }
vorn_ast* vorn_ast_create_5(uint32_t kind, vorn_ast* c0, vorn_ast* c1, vorn_ast* c2, vorn_ast* c3, vorn_ast* c4)
{
    return create(kind, c0, c1, c2, c3, c4);
}

vorn_ast* vorn_ast_create_list_0(uint32_t kind) { return create_list(kind); }
vorn_ast* vorn_ast_create_list_1(uint32_t kind, vorn_ast* c0)
{
    vorn_ast* list = create_list(kind, c0);
    vorn_ast_get_list(list)->children = 1; // a null child is an element, too: [, $a] = …
    return list;
}
vorn_ast* vorn_ast_create_list_2(uint32_t kind, vorn_ast* c0, vorn_ast* c1) { return create_list(kind, c0, c1); }

vorn_ast* vorn_ast_list_add(vorn_ast* ast, vorn_ast* child)
{
    vorn_ast_list* list = vorn_ast_get_list(ast);
    uint32_t count = list->children;
    if (count >= first_list_capacity && (count & (count - 1)) == 0) {
        auto larger = static_cast<vorn_ast_list*>(vorn_arena_alloc(&compiler_globals.ast_arena, list_size(2 * count)));
        memcpy(larger, list, list_size(count));
        list = larger;
    }
    list->child[list->children++] = child;
    return reinterpret_cast<vorn_ast*>(list);
}

vorn_ast* vorn_ast_create_qval(const qval* value) { return vorn_ast_create_qval_ex(value, 0); }
vorn_ast* vorn_ast_create_qval_ex(const qval* value, uint16_t attr)
{
    return create_value(VORN_AST_QVAL, value, attr, compiler_globals.compiled_lineno);
}
vorn_ast* vorn_ast_create_qval_with_lineno(const qval* value, uint32_t lineno) { return create_value(VORN_AST_QVAL, value, 0, lineno); }
vorn_ast* vorn_ast_create_qval_from_str(vorn_string* string)
{
    qval value;
    qval_set_string(&value, string);
    return vorn_ast_create_qval(&value);
}
vorn_ast* vorn_ast_create_qval_from_long(int64_t number)
{
    qval value;
    qval_set_int(&value, number);
    return vorn_ast_create_qval(&value);
}
vorn_ast* vorn_ast_create_constant(vorn_string* name, uint16_t attr)
{
    qval value;
    qval_set_string(&value, name);
    return create_value(VORN_AST_CONSTANT, &value, attr, compiler_globals.compiled_lineno);
}

vorn_ast* vorn_ast_create_class_const_or_name(vorn_ast* class_name, vorn_ast* name)
{
    if (name->kind == VORN_AST_QVAL && vorn_ast_get_qval(name)->type == QVAL_TYPE_STRING) {
        vorn_string* text = vorn_ast_get_str(name);
        if (text->len == 5 && strncasecmp(text->val, "class", 5) == 0) {
            vorn_string_release(text);
            return create(VORN_AST_CLASS_NAME, class_name);
        }
    }
    return create(VORN_AST_CLASS_CONST, class_name, name);
}

vorn_ast* vorn_ast_create_znode(const void* operand)
{
    auto node = allocate<vorn_ast>(offsetof(vorn_ast, child) + znode_size, VORN_AST_ZNODE);
    node->lineno = compiler_globals.compiled_lineno;
    memcpy(vorn_ast_get_znode(node), operand, znode_size);
    return node;
}

vorn_ast* vorn_ast_create_decl(uint32_t kind, uint32_t flags, uint32_t start_lineno, vorn_string* doc_comment, vorn_string* name, vorn_ast* c0,
    vorn_ast* c1, vorn_ast* c2, vorn_ast* c3, vorn_ast* c4)
{
    auto node = allocate<vorn_ast_decl>(sizeof(vorn_ast_decl), kind);
    node->start_lineno = start_lineno;
    node->end_lineno = compiler_globals.compiled_lineno;
    node->flags = flags;
    node->lex_pos = language_scanner_globals.cursor;
    node->doc_comment = doc_comment;
    node->name = name;
    vorn_ast* const children[] = { c0, c1, c2, c3, c4 };
    memcpy(node->child, children, sizeof children);
    return reinterpret_cast<vorn_ast*>(node);
}

vorn_ast* vorn_ast_with_attributes(vorn_ast* ast, vorn_ast* attributes)
{
    switch (ast->kind) {
    case VORN_AST_CLASS_CONST_GROUP: ast->child[1] = attributes; break;
    case VORN_AST_PROP_GROUP: ast->child[2] = attributes; break;
    case VORN_AST_PARAM: ast->child[3] = attributes; break;
    case VORN_AST_CLASS: vorn_ast_get_decl(ast)->child[3] = attributes; break;
    default: vorn_ast_get_decl(ast)->child[4] = attributes; break;
    }
    return ast;
}

namespace {

struct child_range {
    vorn_ast** first;
    uint32_t count;
};
/// The children of the forms that occur in constant expressions.
child_range children_of(vorn_ast* node)
{
    if (node->kind == VORN_AST_QVAL || node->kind == VORN_AST_CONSTANT) return { nullptr, 0 };
    if (vorn_ast_is_list(node)) return { vorn_ast_get_list(node)->child, vorn_ast_get_list(node)->children };
    return { node->child, vorn_ast_num_children(node) };
}

size_t size_of_one(vorn_ast* node)
{
    if (node->kind == VORN_AST_QVAL || node->kind == VORN_AST_CONSTANT) return sizeof(vorn_ast_qval);
    return vorn_ast_is_list(node) ? list_size(vorn_ast_get_list(node)->children) : node_size(node->kind);
}

size_t size_of_tree(vorn_ast* node)
{
    size_t size = 0;
    while (node) {
        size += size_of_one(node);
        child_range children = children_of(node);
        for (uint32_t i = 1; i < children.count; i++) size += size_of_tree(children.first[i]);
        node = children.count ? children.first[0] : nullptr;
    }
    return size;
}

/// Copies the tree to `place`, stores its address in `slot` and returns the place behind it.
char* copy_tree(vorn_ast* node, vorn_ast** slot, char* place)
{
    for (;;) {
        *slot = node ? reinterpret_cast<vorn_ast*>(place) : nullptr;
        if (!node) return place;
        auto copy = reinterpret_cast<vorn_ast*>(place);
        size_t size = size_of_one(node);
        memcpy(place, node, size);
        place += size;
        if (node->kind == VORN_AST_QVAL || node->kind == VORN_AST_CONSTANT) {
            qval_hold(vorn_ast_get_qval(copy));
            return place;
        }
        child_range from = children_of(node), to = children_of(copy);
        for (uint32_t i = 1; i < from.count; i++) place = copy_tree(from.first[i], &to.first[i], place);
        if (from.count == 0) return place;
        slot = &to.first[0];
        node = from.first[0];
    }
}

} // namespace

vorn_ast_ref* vorn_ast_copy(vorn_ast* ast)
{
    auto reference = static_cast<vorn_ast_ref*>(_emalloc(sizeof(vorn_ast_ref) + size_of_tree(ast)));
    reference->header.refcount = 1;
    reference->header.type_info = VORN_CONSTANT_AST_INFO;
    vorn_ast* root;
    copy_tree(ast, &root, reinterpret_cast<char*>(vorn_ast_ref_tree(reference)));
    return reference;
}

void vorn_ast_ref_destroy(vorn_ast_ref* reference)
{
    vorn_ast_destroy(vorn_ast_ref_tree(reference));
    _efree(reference);
}

void vorn_ast_destroy(vorn_ast* ast)
{
    while (ast) {
        if (ast->kind == VORN_AST_QVAL || ast->kind == VORN_AST_CONSTANT) {
            qval_release_plain(vorn_ast_get_qval(ast));
            return;
        }
        if (ast->kind == VORN_AST_ZNODE) return;
        if (vorn_ast_is_declaration(ast)) {
            vorn_ast_decl* declaration = vorn_ast_get_decl(ast);
            release_string(declaration->name);
            release_string(declaration->doc_comment);
            for (int i = 0; i < 4; i++) vorn_ast_destroy(declaration->child[i]);
            ast = declaration->child[4];
            continue;
        }
        child_range children = children_of(ast);
        for (uint32_t i = 1; i < children.count; i++) vorn_ast_destroy(children.first[i]);
        ast = children.count ? children.first[0] : nullptr;
    }
}

void vorn_ast_apply(vorn_ast* ast, vorn_ast_apply_func apply)
{
    child_range children = children_of(ast);
    for (uint32_t i = 0; i < children.count; i++) apply(&children.first[i]);
}
