/* Hashing passwords for storage: a registry of algorithms behind password_hash() and its family.

   A stored hash names its algorithm: the text between its first character and the next "$". */
#pragma once

#include "Vorn/api/module.h"

/* Whoever registers a record keeps it alive. */
typedef struct qel_password_algo {
    const char* name; /* for people */
    vorn_string* (*hash)(const vorn_string* password, vorn_array* options); /* null: failed, perhaps with an exception */
    bool (*verify)(const vorn_string* password, const vorn_string* hash);
    bool (*needs_rehash)(const vorn_string* hash, vorn_array* options);
    int (*get_info)(qval* array, const vorn_string* hash); /* 0, or -1 */
    bool (*valid)(const vorn_string* hash); /* null: every hash that names the algorithm */
} qel_password_algo;

/* 0, or -1 when the identifier is taken. */
VORN_API int qel_password_algo_register(const char* identifier, const qel_password_algo* algo);
VORN_API void qel_password_algo_unregister(const char* identifier);
VORN_API const qel_password_algo* qel_password_algo_default(void);
VORN_API const qel_password_algo* qel_password_algo_find(const vorn_string* identifier);
/* A new string, or null. */
VORN_API vorn_string* qel_password_algo_extract_ident(const vorn_string* hash);
VORN_API const qel_password_algo* qel_password_algo_identify_ex(const vorn_string* hash, const qel_password_algo* otherwise);

#ifdef __cplusplus

/// An option as an integer. Converting one can run script code.
int64_t password_option(vorn_array* options, const char* name, int64_t otherwise);
/// `length` random characters out of "A-Za-z0-9./"; null after throwing.
vorn_string* password_make_salt(size_t length, vorn_array* options);

/// The parameters that an Argon2 hash was made with. Those that cannot be read stay as they are; false when it is no such hash.
struct argon2_parameters {
    int64_t memory_cost, time_cost, threads;
    bool read(const vorn_string* hash);
    void add_to(qval* array) const;
};
constexpr argon2_parameters argon2_defaults = { 65536, 4, 1 };
extern const qel_password_algo argon2i_algo, argon2id_algo;

int password_minit(int type, int module_number);
int password_mshutdown(int type, int module_number);

#endif
