/* Signed and encrypted messages in files: PKCS#7 and its successor CMS, mostly as S/MIME mail.

   Both families work alike. CMS can also be written as DER or PEM, which holds no headers and, unless its content is streamed, wants the
   structure completed first. */
#include "ext/openssl/handles.h"

using namespace crypto;

namespace {

using pkcs7 = owned<PKCS7, PKCS7_free>;
using cms = owned<CMS_ContentInfo, CMS_ContentInfo_free>;

// Scripts pass these values as plain numbers. is_encoding() relies on their having no gap between
// DER and PEM.
enum encoding { ENCODING_DER = 0, ENCODING_SMIME = 1, ENCODING_PEM = 2 };
constexpr char no_detached_smime[] = "Detached signatures not possible with S/MIME encoding";

std::string_view name_of(path file) { return { file.string->val, file.string->len }; }

/// What holds zero bytes is no text: its line ends stay as they are. A pipe can be read only once, so nobody looks into it.
int64_t flags_for(BIO* input, int64_t flags)
{
    // Flags that already settle how line ends are treated are kept. The rewind doubles as the test
    // for a pipe: on a file it gives 0, and anything else leaves the flags as they are.
    if (flags & (CMS_TEXT | CMS_BINARY) || BIO_reset(input) != 0) return flags;
    char block[8192];
    int length;
    // Stops at the end of the file, at a read error or in the block with the first zero byte; only
    // the last leaves `length` above 0. In a file of 10000 bytes with a zero at 9000, the first
    // 8192 bytes pass and the next 1808 contain it.
    do length = BIO_read(input, block, sizeof block);
    while (length > 0 && !memchr(block, 0, size_t(length)));
    // The library reads the same input next and has to find it at its start.
    BIO_reset(input);
    return length > 0 ? flags | CMS_BINARY : flags;
}

/// The mail headers that stand before a message; false after throwing.
bool write_headers(BIO* output, vorn_array* headers)
{
    for (vorn_element header : elements(headers ? headers : VORN_EMPTY_ARRAY)) {
        // Turning a value into text can throw, which ends the call before the message itself is
        // written.
        const string_ref value = text_of(&header.val);
        if (!value) return false;
        // An entry with a string key, "To" => "someone", becomes "To: someone". One without is
        // written as a whole line of its own.
        const int result = header.key ? BIO_printf(output, "%s: %s\n", header.key->val, value.c_str()) : BIO_printf(output, "%s\n", value.c_str());
        // A line that could not be written does not end the loop; finish() later judges whether
        // the output is complete.
        if (result < 0) drain_errors();
    }
    return true;
}

/// Both files of a call that turns one into the other. Opening the output empties it, so that waits until the message is known.
struct file_pair {
    // Has to stay ahead of `input`, whose initialiser reads `from`. Giving the two paths is thus
    // enough to open the input, and callers have to test it.
    path from, to;
    bio input = open_file(name_of(from), 1, "r"), output = {};

    // Called once the message has been made or read, so failures up to then leave an existing
    // output file as it was.
    bool open_output()
    {
        output = open_file(name_of(to), 2, "w");
        return bool(output);
    }
    /// Whether everything has got into the output. A folder can be opened, but not read.
    bool finish(bool is_written) const
    {
        // To the library a read error can look like the end of the input, and a message cut short
        // would then pass for written. The stream itself remembers the error. The writing has run
        // by now, as its result is the argument.
        FILE* source;
        BIO_get_fp(input, &source);
        return (is_written && !ferror(source) && is_complete(output)) || failed();
    }
};

/// False, with a warning unless something was thrown.
bool cannot_open(const char* kind, path file) { return !executor_globals.exception && warn("Error opening %s file %s!", kind, file.string->val); }

/// Who can read an encrypted message; null when one of them cannot be used.
certificate_list recipients_from(qval* value)
{
    // Tells a full list from one in which some certificates could not be loaded. A partial list is
    // dropped, since the message would otherwise go out unreadable for some of those it is meant
    // for.
    bool is_complete;
    certificate_list result = certificates_from(value, { 3 }, &is_complete);
    return is_complete ? std::move(result) : certificate_list();
}

const EVP_CIPHER* message_cipher(std::optional<int64_t> number)
{
    // No number means AES-128-CBC. A number that names no cipher gives null and a warning, not the
    // default.
    const EVP_CIPHER* cipher = number ? cipher_by_number(*number) : EVP_aes_128_cbc();
    if (!cipher) warn("Failed to get cipher");
    return cipher;
}

/// Loads the certificates that a message may leave out. False after a warning.
bool load_untrusted(const std::optional<path>& file, uint32_t argument, certificate_list* result)
{
    // Without a file the list stays null and the result is still true, so null after success means
    // that nothing was named.
    if (file) *result = certificates_in_file(name_of(*file), argument);
    return !file || *result;
}

/// Opens a file to be written that a call may name. False when that fails.
bool open_optional(const std::optional<path>& file, uint32_t argument, bio* result)
{
    // An unnamed file leaves `*result` null and counts as success. Callers use that null to skip
    // the writing.
    if (file) *result = open_file(name_of(*file), argument, "w");
    return !file || *result;
}

/// Who has signed: all their certificates into one file.
bool write_signers(BIO* output, const STACK_OF(X509) * signers)
{
    // A certificate that cannot be written does not end the loop, so further failures are reported
    // too, but the result stays false.
    bool is_whole = true;
    for (int i = 0; i < sk_X509_num(signers); i++)
        if (!PEM_write_bio_X509(output, sk_X509_value(signers, i))) is_whole = failed("Failed to write signer %d", i);
    return is_whole && (is_complete(output) || failed());
}

// What signing needs. load() fills it in the order others, key, certificate and stops at the first
// failure, so `owner` is set only when the rest is. The members own what the message is made from
// and have to live until it is written.
struct signer {
    // Null when the call names no file of further certificates.
    certificate_list others;
    key handle;
    certificate owner;

    /// False after a warning or throwing.
    bool load(qval* certificate_value, qval* key_value, const std::optional<path>& others_file, uint32_t others_argument)
    {
        if (!load_untrusted(others_file, others_argument, &others)) return false;
        // The certificate is argument 3 and the key argument 4 in both signing functions. The file
        // of further certificates is not at the same place in both, so its number is passed in.
        handle = need_private_key(key_value, 4, "Error getting private key");
        if (handle) owner = need_certificate(certificate_value, 3);
        return owner;
    }
};

// What decrypting needs: the certificate that the message was encrypted for, and its key. load()
// succeeds when both are there, and `handle` is filled last.
struct reader {
    certificate owner;
    key handle;

    bool load(qval* certificate_value, qval* key_value, uint32_t certificate_argument)
    {
        // Comes ahead of the loading, so that it is in force for the certificate and the key as
        // well as for the message decrypted afterwards.
        allow_old_algorithms();
        owner = need_certificate(certificate_value, 3);
        // With the key left out or null, the value given as the certificate has to yield the key
        // too. Errors then name `certificate_argument` instead of 4.
        const bool has_key = key_value && key_value->type != QVAL_TYPE_NULL;
        if (owner)
            handle = need_private_key(has_key ? key_value : certificate_value, has_key ? 4 : certificate_argument, "Unable to get private key");
        return handle;
    }
};

// --- PKCS#7

bool openssl_pkcs7_encrypt(
    path input_filename, path output_filename, qval* certificate, vorn_array* headers, int64_t flags, std::optional<int64_t> cipher_algo)
{
    file_pair files = { input_filename, output_filename };
    // Input, recipients and cipher depend on each other in turn, so a null cipher below stands for
    // a failure in whichever came first.
    const certificate_list recipients = files.input ? recipients_from(certificate) : certificate_list();
    const EVP_CIPHER* cipher = recipients ? message_cipher(cipher_algo) : nullptr;
    if (!cipher) return false;
    // Looks for zero bytes before the message is made, since making it and writing it must treat
    // line ends alike. The CMS flags it tests and sets have the same values as their PKCS#7
    // namesakes.
    flags = flags_for(files.input, flags);
    const pkcs7 message = PKCS7_encrypt(recipients, files.input, cipher, int(flags));
    if (!message) return failed();
    // The headers go out before the message, as mail wants it, and so the output has to be opened
    // between making the message and writing it.
    if (!files.open_output() || !write_headers(files.output, headers)) return false;
    // Making the message may have read the input to its end. A streamed message takes its content
    // during the writing, and that has to start at the first byte.
    BIO_reset(files.input);
    return files.finish(SMIME_write_PKCS7(files.output, message, files.input, int(flags)));
}

bool openssl_pkcs7_decrypt(path input_filename, path output_filename, qval* certificate, qval* private_key)
{
    reader who;
    // Certificate and key come before the files, so a wrong key leaves the output alone.
    if (!who.load(certificate, private_key, 4)) return false;
    file_pair files = { input_filename, output_filename };
    if (!files.input) return false;
    // An encrypted message has no separate part with content, so none is asked for.
    const pkcs7 message = SMIME_read_PKCS7(files.input, nullptr);
    if (!message) return failed();
    // The message has been read in full by now. Decryption writes straight into the output, and
    // finish() turns its result and the state of both files into one answer.
    return files.open_output() && files.finish(PKCS7_decrypt(message, who.handle, who.owner, files.output, PKCS7_DETACHED));
}

bool openssl_pkcs7_sign(path input_filename, path output_filename, qval* certificate, qval* private_key, vorn_array* headers,
    std::optional<int64_t> given_flags, std::optional<path> untrusted_certificates_filename)
{
    // Leaving the flags out and passing null both mean a signature beside the text.
    int flags = int(given_flags.value_or(PKCS7_DETACHED));
    signer who;
    // The 7 is the position of the file with further certificates; openssl_cms_sign() has it at 8.
    if (!who.load(certificate, private_key, untrusted_certificates_filename, 7)) return false;
    file_pair files = { input_filename, output_filename };
    if (!files.input) return cannot_open("input", input_filename);
    if (!(flags & PKCS7_DETACHED)) flags = int(flags_for(files.input, flags)); // text beside its signature is read by lines
    const pkcs7 message = PKCS7_sign(who.owner, who.handle, who.others, files.input, flags);
    if (!message) return failed("Error creating PKCS7 structure!");
    // Signing may have read the input to compute the digest. The writer needs it again from the
    // start to put the content into the mail.
    BIO_reset(files.input);
    if (!files.open_output()) return cannot_open("output", output_filename);
    return write_headers(files.output, headers) && files.finish(SMIME_write_PKCS7(files.output, message, files.input, flags));
}

void openssl_pkcs7_verify(path input_filename, int64_t given_flags, std::optional<path> signers_certificates_filename, vorn_array* ca_info,
    std::optional<path> untrusted_certificates_filename, std::optional<path> content, std::optional<path> output_filename, qval* return_value)
{
    // Scripts get three answers: true for a good signature with everything written; false when the
    // message cannot be read, does not verify or its content cannot be written; and -1 for other
    // failures. Setting -1 first lets those simply return.
    qval_set_int(return_value, -1);
    // Whether the content stands beside the signature is found out from the message itself,
    // through `detached_content`, so the flag is taken out.
    const int flags = int(given_flags) & ~PKCS7_DETACHED;
    certificate_list untrusted;
    if (!load_untrusted(untrusted_certificates_filename, 5, &untrusted)) return;
    const certificate_store store = trusted_certificates(ca_info, 4);
    const bio input = store ? open_file(name_of(input_filename), 1, "r") : bio();
    if (!input) return;
    BIO* detached_content = nullptr;
    // For mail in several parts the library also returns the signed content as a new BIO, which
    // belongs to the caller; `detached` frees it. It stays null when the content is inside the
    // structure.
    const pkcs7 message = SMIME_read_PKCS7(input, &detached_content);
    const bio detached = detached_content;
    if (!message) return qval_set_bool(return_value, failed());
    bio content_file, structure_file;
    // Both files are opened, and so emptied, before the outcome is known, because PKCS7_verify
    // writes the content while it checks.
    if (!open_optional(content, 6, &content_file) || !open_optional(output_filename, 7, &structure_file)) return;
    if (!PKCS7_verify(message, untrusted, store, detached, content_file, flags) || (content_file && !is_complete(content_file)))
        return qval_set_bool(return_value, failed());
    // The signature has held at this point, but the answer stays -1, as the structure that was
    // asked for is not there.
    if (structure_file && !(PEM_write_bio_PKCS7(structure_file, message) && is_complete(structure_file))) return drain_errors();
    if (signers_certificates_filename) {
        const bio signers_file = open_file(name_of(*signers_certificates_filename), 3, "w");
        if (!signers_file) {
            warn("Signature OK, but cannot open %s for writing", signers_certificates_filename->string->val);
            return;
        }
        // The list belongs to the caller, but the certificates in it still belong to the message
        // or to `untrusted`. So the list alone is freed; freeing its entries too would release
        // them twice.
        const owned<STACK_OF(X509), [](STACK_OF(X509) * list) { sk_X509_free(list); }> signers = PKCS7_get0_signers(message, untrusted, flags);
        if (!signers) return drain_errors();
        if (!write_signers(signers_file, signers)) return;
    }
    qval_set_bool(return_value, true);
}

// --- CMS

bool write_cms(const file_pair& files, CMS_ContentInfo* message, int64_t encoding, unsigned flags)
{
    // A partial message still lacks its content. CMS_PARTIAL with PEM therefore completes it
    // first; with CMS_STREAM added that is left out, since the streaming writer completes the
    // message as it goes.
    const bool needs_completion = encoding != ENCODING_SMIME && flags & CMS_PARTIAL && !(flags & CMS_STREAM);
    // Reads the content from the input, which callers have rewound before.
    if (needs_completion && CMS_final(message, files.input, nullptr, flags) != 1) return failed();
    switch (encoding) {
    case ENCODING_DER: return files.finish(i2d_CMS_bio(files.output, message) == 1);
    case ENCODING_SMIME: return files.finish(SMIME_write_CMS(files.output, message, files.input, int(flags)));
    case ENCODING_PEM:
        // The streaming writer takes the content from the input while it writes; the other one
        // writes what the structure already holds.
        return files.finish(
            flags & CMS_STREAM ? PEM_write_bio_CMS_stream(files.output, message, files.input, int(flags)) : PEM_write_bio_CMS(files.output, message));
    // openssl_cms_encrypt() and openssl_cms_sign() pass the script's number on without
    // is_encoding(), so an unknown one is reported here.
    default: return warn("Unknown OPENSSL encoding");
    }
}

/// Null after drain_errors(). The content of a message in several parts becomes `*detached`.
cms read_cms(BIO* input, int64_t encoding, BIO** detached)
{
    // Only S/MIME can set `*detached`, so callers that pass a pointer start it at null. A number
    // that is neither DER nor S/MIME is read as PEM, which is why callers taking one from a script
    // test it with is_encoding() first.
    cms result = encoding == ENCODING_DER ? d2i_CMS_bio(input, nullptr)
        : encoding == ENCODING_SMIME      ? SMIME_read_CMS(input, detached)
                                          : PEM_read_bio_CMS(input, nullptr, give_no_passphrase, nullptr);
    if (!result) drain_errors();
    return result;
}
bool is_encoding(int64_t number) { return number >= ENCODING_DER && number <= ENCODING_PEM; }

bool openssl_cms_encrypt(path input_filename, path output_filename, qval* certificate, vorn_array* headers, int64_t flags,
    std::optional<int64_t> encoding, std::optional<int64_t> cipher_algo)
{
    file_pair files = { input_filename, output_filename };
    // The same chain as in openssl_pkcs7_encrypt(): a null cipher stands for a failed input,
    // recipient or cipher.
    const certificate_list recipients = files.input ? recipients_from(certificate) : certificate_list();
    const EVP_CIPHER* cipher = recipients ? message_cipher(cipher_algo) : nullptr;
    if (!cipher) return false;
    flags = flags_for(files.input, flags);
    const cms message = CMS_encrypt(recipients, files.input, cipher, unsigned(flags));
    if (!message) return failed();
    const int64_t form = encoding.value_or(ENCODING_SMIME);
    // Headers belong to mail, so with DER and PEM the given ones are passed over without a word.
    if (!files.open_output() || (form == ENCODING_SMIME && !write_headers(files.output, headers))) return false;
    // From here write_cms() may read the content again, to complete, stream or write the message.
    BIO_reset(files.input);
    return write_cms(files, message, form, unsigned(flags));
}

bool openssl_cms_decrypt(path input_filename, path output_filename, qval* certificate, qval* private_key, std::optional<int64_t> encoding)
{
    const int64_t form = encoding.value_or(ENCODING_SMIME);
    // Tested before keys and files are looked at, because read_cms() would take an unknown number
    // for PEM.
    if (!is_encoding(form)) return vorn_argument_value_error(5, "must be an OPENSSL_ENCODING_* constant"), false;
    reader who;
    // Here a missing key makes argument 3, the certificate, answer for it in errors;
    // openssl_pkcs7_decrypt() passes 4.
    if (!who.load(certificate, private_key, 3)) return false;
    file_pair files = { input_filename, output_filename };
    const cms message = files.input ? read_cms(files.input, form, nullptr) : cms();
    // The null stands for encrypted content kept outside the message, which this call does not
    // offer.
    return message && files.open_output() && files.finish(CMS_decrypt(message, who.handle, who.owner, nullptr, files.output, 0));
}

bool openssl_cms_sign(path input_filename, path output_filename, qval* certificate, qval* private_key, vorn_array* headers, int64_t flags,
    std::optional<int64_t> encoding, std::optional<path> untrusted_certificates_filename)
{
    const int64_t form = encoding.value_or(ENCODING_SMIME);
    signer who;
    if (!who.load(certificate, private_key, untrusted_certificates_filename, 8)) return false;
    // Refused before a file is opened, so the output keeps what it had.
    if (form & ENCODING_SMIME && flags & CMS_DETACHED) return warn(no_detached_smime);
    file_pair files = { input_filename, output_filename };
    if (!files.input) return cannot_open("input", input_filename);
    // Done for detached signatures as well, unlike in openssl_pkcs7_sign(). openssl_cms_verify()
    // makes the same test on detached content, so both sides treat the line ends alike.
    flags = flags_for(files.input, flags);
    const cms message = CMS_sign(who.owner, who.handle, who.others, files.input, unsigned(flags));
    if (!message) return failed("Error creating CMS structure!");
    // The content is read a second time when the message is written or completed, so an input that
    // cannot be rewound, such as a pipe, ends the call here.
    if (BIO_reset(files.input) != 0) return failed();
    if (!files.open_output()) return cannot_open("output", output_filename);
    if (form == ENCODING_SMIME && !write_headers(files.output, headers)) return false;
    return write_cms(files, message, form, unsigned(flags));
}

bool openssl_cms_verify(path input_filename, int64_t flags, std::optional<path> certificates, vorn_array* ca_info,
    std::optional<path> untrusted_certificates_filename, std::optional<path> content, std::optional<path> pk7, std::optional<path> sigfile,
    std::optional<int64_t> encoding)
{
    const int64_t form = encoding.value_or(ENCODING_SMIME);
    const bio input = open_file(name_of(input_filename), 1, "r");
    if (!input) return false;
    bio signature;
    // With a signature file, `input` is the signed content and the message comes from that file.
    // Otherwise the message is read from `input`.
    if (sigfile && flags & CMS_DETACHED) {
        if (form == ENCODING_SMIME) return warn(no_detached_smime);
        signature = open_file(name_of(*sigfile), 8, "r");
        if (!signature) return false;
        // The digest depends on whether line ends are converted. Content with a zero byte was
        // signed as binary by openssl_cms_sign() and has to be checked as binary too. The test
        // also rewinds the input for CMS_verify.
        flags = flags_for(input, flags);
    }
    if (!is_encoding(form)) return warn("Unknown encoding");
    BIO* part_content = nullptr;
    const cms message = read_cms(signature ? signature : input, form, &part_content);
    // Frees the separate content that read_cms() may have returned; `part_content` goes on
    // pointing to it for the check below.
    const bio parted = part_content;
    if (!message) return false;
    // For S/MIME, the part that came with the mail, or null if the structure holds its content.
    // For DER and PEM, the input when the flags call for a detached signature, otherwise null.
    BIO* detached = form == ENCODING_SMIME ? part_content : flags & CMS_DETACHED ? static_cast<BIO*>(input) : nullptr;

    certificate_list untrusted;
    if (!load_untrusted(untrusted_certificates_filename, 5, &untrusted)) return false;
    const certificate_store store = trusted_certificates(ca_info, 4);
    bio content_file, structure_file;
    // CMS_verify writes the content while it checks, so the files are opened, and thereby emptied,
    // before the result is known.
    if (!store || !open_optional(content, 6, &content_file) || !open_optional(pk7, 7, &structure_file)) return false;
    if (!CMS_verify(message, untrusted, store, detached, content_file, unsigned(flags)) || (content_file && !is_complete(content_file)))
        return failed();
    // Unlike openssl_pkcs7_verify(), which answers -1 here, this function has one answer for
    // failure, so a good signature with an unwritten structure gives false.
    if (structure_file && !(PEM_write_bio_CMS(structure_file, message) && is_complete(structure_file))) return failed();
    if (!certificates) return true;
    const bio signers_file = open_file(name_of(*certificates), 3, "w");
    if (!signers_file) return warn("Signature OK, but cannot open %s for writing", certificates->string->val);
    // Stands after CMS_verify, which is what matches the signers to their certificates. As with
    // PKCS#7, the list is freed without its entries, which others still own.
    const owned<STACK_OF(X509), [](STACK_OF(X509) * list) { sk_X509_free(list); }> signers = CMS_get0_signers(message);
    return signers ? write_signers(signers_file, signers) : failed();
}

// --- What a structure carries along

/// A list of PEM texts: the certificates, then the revocation lists.
bool deliver(reference target, const STACK_OF(X509) * certificates, const STACK_OF(X509_CRL) * revoked)
{
    qval result;
    qval_set_array(&result, vorn_new_array(0));
    // Takes the writing function as an argument, so that certificates and revocation lists share
    // it. An item that yields no PEM text is left out, and the rest still gets delivered.
    const auto add = [&](auto write, auto* item) {
        const bio memory = new_memory();
        if (vorn_string* pem = memory ? written(memory, write(memory, item)) : nullptr) add_next_index_str(&result, pem);
    };
    // The library counts -1 entries in a null list, so neither loop runs for one. Passing two
    // nulls thus delivers an empty array.
    for (int i = 0; i < sk_X509_num(certificates); i++) add(PEM_write_bio_X509, sk_X509_value(certificates, i));
    for (int i = 0; i < sk_X509_CRL_num(revoked); i++) add(PEM_write_bio_X509_CRL, sk_X509_CRL_value(revoked, i));
    return target.set(result.arr);
}

bool openssl_pkcs7_read(std::string_view data, reference certificates)
{
    if (is_too_long(data.size(), 1, "p7b")) return false;
    const bio input = read_from(data);
    const pkcs7 message = input ? PEM_read_bio_PKCS7(input, nullptr, give_no_passphrase, nullptr) : nullptr;
    if (!message) return failed();
    // Generic because the two kinds of content are different types that both have `cert` and
    // `crl`. The lists stay the message's property and are read while it is still alive.
    const auto deliver_from = [&](const auto* content) { // which a message may lack
        return content ? deliver(certificates, content->cert, content->crl) : deliver(certificates, nullptr, nullptr);
    };
    // `d` is a union, so the type has to be known before one of its members is read.
    if (PKCS7_type_is_signed(message)) return deliver_from(message->d.sign);
    if (PKCS7_type_is_signedAndEnveloped(message)) return deliver_from(message->d.signed_and_enveloped);
    // Other kinds carry no certificates. That is no failure: the script gets an empty array and
    // true.
    return deliver(certificates, nullptr, nullptr);
}

bool openssl_cms_read(std::string_view input_filename, reference certificates)
{
    if (is_too_long(input_filename.size(), 1, "p7b")) return false;
    // Despite its name the argument is handled like the data of openssl_pkcs7_read(): it goes to
    // read_from(), not to open_file(), and is parsed as PEM.
    const bio input = read_from(input_filename);
    const cms message = input ? read_cms(input, ENCODING_PEM, nullptr) : cms();
    if (!message) return false;
    const int type = OBJ_obj2nid(CMS_get0_type(message));
    // Kinds other than these two answer with an empty array and true, as openssl_pkcs7_read()
    // does.
    if (type != NID_pkcs7_signed && type != NID_pkcs7_signedAndEnveloped) return deliver(certificates, nullptr, nullptr);
    const certificate_list list = CMS_get1_certs(message);
    // The "get1" calls return lists whose entries the caller owns a share in, so the entries are
    // freed together with the list. The signers above come from a "get0" call and must not be
    // freed that way.
    const owned<STACK_OF(X509_CRL), [](STACK_OF(X509_CRL) * crls) { sk_X509_CRL_pop_free(crls, X509_CRL_free); }> revoked = CMS_get1_crls(message);
    return deliver(certificates, list, revoked);
}

} // namespace

// The argument numbers in errors above follow the order of parameters here. The signatures repeat
// defaults that the functions also apply to null, such as S/MIME for the encoding, so the two have
// to be changed together. The empty entry ends the table.
const vorn_function_entry crypto::message_functions[] = {
    fn<"openssl_pkcs7_verify(string $input_filename, int $flags, ?string $signers_certificates_filename = null, array $ca_info = [], "
       "?string $untrusted_certificates_filename = null, ?string $content = null, ?string $output_filename = null): int|bool",
        openssl_pkcs7_verify>,
    fn<"openssl_pkcs7_encrypt(string $input_filename, string $output_filename, $certificate, ?array $headers, int $flags = 0, "
       "int $cipher_algo = OPENSSL_CIPHER_AES_128_CBC): bool",
        openssl_pkcs7_encrypt>,
    fn<"openssl_pkcs7_decrypt(string $input_filename, string $output_filename, $certificate, $private_key = null): bool", openssl_pkcs7_decrypt>,
    fn<"openssl_pkcs7_sign(string $input_filename, string $output_filename, OpenSSLCertificate|string $certificate, $private_key, ?array $headers, "
       "int $flags = PKCS7_DETACHED, ?string $untrusted_certificates_filename = null): bool",
        openssl_pkcs7_sign>,
    fn<"openssl_pkcs7_read(string $data, &$certificates): bool", openssl_pkcs7_read>,
    fn<"openssl_cms_verify(string $input_filename, int $flags = 0, ?string $certificates = null, array $ca_info = [], "
       "?string $untrusted_certificates_filename = null, ?string $content = null, ?string $pk7 = null, ?string $sigfile = null, "
       "int $encoding = OPENSSL_ENCODING_SMIME): bool",
        openssl_cms_verify>,
    fn<"openssl_cms_encrypt(string $input_filename, string $output_filename, $certificate, ?array $headers, int $flags = 0, "
       "int $encoding = OPENSSL_ENCODING_SMIME, int $cipher_algo = OPENSSL_CIPHER_AES_128_CBC): bool",
        openssl_cms_encrypt>,
    fn<"openssl_cms_decrypt(string $input_filename, string $output_filename, $certificate, $private_key = null, "
       "int $encoding = OPENSSL_ENCODING_SMIME): bool",
        openssl_cms_decrypt>,
    fn<"openssl_cms_sign(string $input_filename, string $output_filename, OpenSSLCertificate|string $certificate, $private_key, ?array $headers, "
       "int $flags = 0, int $encoding = OPENSSL_ENCODING_SMIME, ?string $untrusted_certificates_filename = null): bool",
        openssl_cms_sign>,
    fn<"openssl_cms_read(string $input_filename, &$certificates): bool", openssl_cms_read>,
    {},
};
