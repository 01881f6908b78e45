#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <curl/curl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <thread>

#include "client/link/ConnectorTcp.h"
#include "client/link/HttpClient.h"
#include "client/link/ScriptedServer.h"

namespace {

using namespace ORV;

const std::string kBody(320, 'a');

/// A server that answers each request of a connection with a short message.
class Relay {
public:
    Relay() {
        listener_ = ::socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        auto* const a = reinterpret_cast<sockaddr*>(&address);
        if (::bind(listener_, a, size) || ::listen(listener_, 1) ||
            ::getsockname(listener_, a, &size))
            std::abort();
        port = ntohs(address.sin_port);
        thread_ = std::thread([this] { serve(); });
    }
    ~Relay() {
        ::shutdown(listener_, SHUT_RDWR);
        thread_.join();
        ::close(listener_);
    }
    unsigned short port;

private:
    void serve() {
        const int connection = ::accept(listener_, nullptr, nullptr);
        if (connection < 0) return;
        const int on = 1;
        ::setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        const std::string response = "HTTP/1.1 200 OK\r\nContent-Length: 7\r\n\r\nU text\n";
        std::string request;
        char buffer[4096];
        for (ssize_t n; (n = ::recv(connection, buffer, sizeof buffer, 0)) > 0;) {
            request.append(buffer, static_cast<std::size_t>(n));
            const std::size_t end = request.find("\r\n\r\n");
            if (end == request.npos || request.size() < end + 4 + kBody.size()) continue;
            request.clear();
            (void)!::send(connection, response.data(), response.size(), MSG_NOSIGNAL);
        }
        ::close(connection);
    }
    int listener_;
    std::thread thread_;
};

void postRequests(benchmark::State& state) {
    Relay relay;
    const Ref<HttpClient> client = new HttpClient(false, nullptr);
    client->setTimeout(5000);
    HttpClient::Route route;
    route.relayHost = "127.0.0.1";
    route.relayPort = relay.port;
    for (auto _ : state) {
        if (!client->post("", route, false, "session", kBody, nullptr))
            state.SkipWithError("no answer");
    }
    client->disconnect();
}
BENCHMARK(postRequests)->UseRealTime();

std::size_t discard(char*, std::size_t size, std::size_t count, void*) { return size * count; }

void postRequestsWithCurl(benchmark::State& state) {
    Relay relay;
    CURL* const curl = curl_easy_init();
    const std::string url = "http://127.0.0.1:" + std::to_string(relay.port) + "/";
    curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
    curl_easy_setopt(curl, CURLOPT_POSTFIELDS, kBody.c_str());
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, discard);
    for (auto _ : state) {
        if (curl_easy_perform(curl) != CURLE_OK) state.SkipWithError("no answer");
    }
    curl_easy_cleanup(curl);
}
BENCHMARK(postRequestsWithCurl)->UseRealTime();

/// Measures the time from the call until the server has answered the first frame.
void connectToServer(benchmark::State& state) {
    ScriptedServer server([](ScriptedServer::Connection& c) {
        c.receiveFrame();
        c.send(message('I', "0"));
        c.receive(1);
    });
    const std::string hello = frame(9, "hello");
    for (auto _ : state) {
        ConnectorTcp connector(false, nullptr);
        if (connector.connect(server.name().c_str(), nullptr, nullptr, hello.data(),
                              static_cast<int>(hello.size())) != Connector::SERVER_CONNECT) {
            state.SkipWithError("no link");
        }
    }
}
BENCHMARK(connectToServer)->UseRealTime();

}  // namespace
