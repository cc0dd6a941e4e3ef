// A web server on the loopback address, with or without TLS.
#pragma once

#include <arpa/inet.h>
#include <dlfcn.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <thread>

namespace web {

// ---- A certificate for 127.0.0.1, made for this test

struct Identity {
  EVP_PKEY* key = EVP_RSA_gen(2048);
  X509* certificate = X509_new();
  std::string file;

  Identity() {
    X509_set_version(certificate, 2);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
    X509_gmtime_adj(X509_getm_notBefore(certificate), -60);
    X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
    X509_set_pubkey(certificate, key);
    X509_NAME* name = X509_get_subject_name(certificate);
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("test"), -1,
                               -1, 0);
    X509_set_issuer_name(certificate, name);
    X509_EXTENSION* names = X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, "IP:127.0.0.1");
    X509_add_ext(certificate, names, -1);
    X509_EXTENSION_free(names);
    X509_sign(certificate, key, EVP_sha256());
    char path[] = "/tmp/zq-certificate-XXXXXX";
    FILE* stream = fdopen(mkstemp(path), "w");
    PEM_write_X509(stream, certificate);
    fclose(stream);
    file = path;
  }
  ~Identity() {
    X509_free(certificate);
    EVP_PKEY_free(key);
    std::filesystem::remove(file);
  }
};

// Looks up a function of the TLS library, with which the test programs are not linked.
template <class FunctionType>
FunctionType* FindTls(const char* name) {
  static void* library = dlopen("libssl.so.3", RTLD_NOW);
  return reinterpret_cast<FunctionType*>(dlsym(library, name));
}
#define TLS(function) FindTls<decltype(function)>(#function)

// ---- A server for one connection. It never waits longer than ten seconds.

struct Behaviour {
  const char* answer = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok";  // null when it never answers
  size_t reads = ~size_t{0};  // the number of bytes of the body that it reads before it answers or closes
  const Identity* identity = nullptr;
};

class Server {
 public:
  explicit Server(Behaviour behaviour) : behaviour_(behaviour) {
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    socklen_t size = sizeof address;
    if (bind(listener_, reinterpret_cast<sockaddr*>(&address), size) || listen(listener_, 1)) std::abort();
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
    thread_ = std::thread([this] { Serve(); });
  }
  ~Server() {
    Request();
    close(listener_);
  }

  // Waits for the end of the connection, and returns the request as it stood on the wire.
  const std::string& Request() {
    if (thread_.joinable()) thread_.join();
    return request_;
  }
  // Returns the request, too, but doesn't wait for a client that has not come yet.
  const std::string& StopListening() {
    shutdown(listener_, SHUT_RDWR);
    return Request();
  }
  std::string Body() { return Request().substr(Request().find("\r\n\r\n") + 4); }

  uint16_t port;

 private:
  static bool IsReadable(int socket) {
    pollfd wait{socket, POLLIN, 0};
    return poll(&wait, 1, 10'000) == 1;
  }

  void Serve() {
    // Blocked in this thread only, since the client must cope with a closed connection by itself.
    sigset_t pipe;
    sigemptyset(&pipe);
    sigaddset(&pipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &pipe, nullptr);
    int connection = IsReadable(listener_) ? accept(listener_, nullptr, nullptr) : -1;
    shutdown(listener_, SHUT_RDWR);
    if (connection < 0) return;
    timeval limit{10, 0};
    setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    if (behaviour_.identity)
      ServeSecurely(connection);
    else
      Exchange([&](char* buffer, size_t size) { return recv(connection, buffer, size, 0); },
               [&](const char* text, size_t size) { send(connection, text, size, MSG_NOSIGNAL); });
    close(connection);
  }

  template <class Read, class Write>
  void Exchange(Read read, Write write) {
    while (!IsComplete()) {
      char buffer[4096];
      auto count = read(buffer, sizeof buffer);
      if (count <= 0) return;
      request_.append(buffer, static_cast<size_t>(count));
    }
    if (behaviour_.answer)
      write(behaviour_.answer, strlen(behaviour_.answer));
    else if (behaviour_.reads == ~size_t{0})
      for (char rest; read(&rest, 1) > 0;) continue;  // until the client gives up
  }

  bool IsComplete() const {
    size_t head = request_.find("\r\n\r\n"), length = request_.find("Content-Length: ");
    if (head == request_.npos) return false;
    size_t announced = length < head ? std::strtoul(&request_[length + 16], nullptr, 10) : 0;
    return request_.size() - head - 4 >= std::min(announced, behaviour_.reads);
  }

  void ServeSecurely(int connection) {
    SSL_CTX* context = TLS(SSL_CTX_new)(TLS(TLS_server_method)());
    TLS(SSL_CTX_use_certificate)(context, behaviour_.identity->certificate);
    TLS(SSL_CTX_use_PrivateKey)(context, behaviour_.identity->key);
    SSL* session = TLS(SSL_new)(context);
    TLS(SSL_set_fd)(session, connection);
    if (TLS(SSL_accept)(session) == 1)
      Exchange(
          [&](char* buffer, size_t size) { return TLS(SSL_read)(session, buffer, static_cast<int>(size)); },
          [&](const char* text, size_t size) {
            TLS(SSL_write)
            (session, text, static_cast<int>(size));
          });
    TLS(SSL_free)(session);
    TLS(SSL_CTX_free)(context);
  }

  Behaviour behaviour_;
  int listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  std::string request_;
  std::thread thread_;
};

}  // namespace web
