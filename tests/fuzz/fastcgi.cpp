/* Whatever a web server may send: requests with their bodies, one after the other on the same connection. */
#include "sapi/ruk/fastcgi.cpp"

void ruk_msg_va(const char*, int, int, const char*, va_list) { }

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static fastcgi_request* request = fastcgi_request_new(-1, nullptr, nullptr, nullptr);
    fastcgi_layer_init();
    int ends[2];
    if (size > 100000 || socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) return 0;
    const bool sent = send(ends[1], data, size, 0) == ptrdiff_t(size) || !size;
    shutdown(ends[1], SHUT_WR);
    request->connection = ends[0];
    while (sent && fastcgi_accept(request) >= 0) {
        char body[100];
        while (fastcgi_read_stdin(request, body, sizeof body) > 0) { }
        const char* role = fastcgi_param_get(request, "FCGI_ROLE", 9);
        fastcgi_write(request, FASTCGI_STDOUT, role, int(strlen(role)));
        fastcgi_params_each(
            request,
            [](const char*, unsigned, const char* value, unsigned length, void*) {
                if (value[length]) abort();
            },
            nullptr);
        fastcgi_finish(request, false);
    }
    fastcgi_close(request, true, true);
    close(ends[1]);
    return 0;
}
