/*
 * Runs a style sheet that asks for a document from a local server and checks that the request is
 * not made. The listener takes a free port, the style sheet is written with that port in its
 * address, and after the run the listener is asked whether anyone connected. Without a usable
 * Saxon the test is skipped.
 */
#include "einvoice/zugferd/saxon.h"

#include "support/app_data.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

namespace orvedo::einvoice {

namespace {

// A server on this computer that only notices who comes.
class Listener {
public:
    Listener()
    {
        address_.sin_family = AF_INET;
        address_.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address_;
        auto* address = reinterpret_cast<sockaddr*>(&address_);
        // The port is still zero here, so the system picks a free one; getsockname then writes it
        // back into address_ for port() to return.
        EXPECT_EQ(::bind(socket_, address, size), 0);
        EXPECT_EQ(::listen(socket_, 1), 0);
        ::getsockname(socket_, address, &size);
    }
    ~Listener() { ::close(socket_); }
    // A copy would close the same descriptor a second time.
    Listener(const Listener&) = delete;
    Listener& operator=(const Listener&) = delete;

    int port() const { return ntohs(address_.sin_port); }
    // The socket does not block, so accept fails at once when nobody came. The system queues a
    // connection by itself, which is why asking after the run is enough.
    bool was_asked() const { return ::accept(socket_, nullptr, nullptr) >= 0; }

private:
    int socket_ = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    sockaddr_in address_{};
};

}

// It could read any file of the user, and send it away in an address.
TEST(StyleSheets, ReachNoServer)
{
    if (!saxon_problem().empty())
        GTEST_SKIP() << saxon_problem();
    const test::TemporaryAppData data;
    const Listener server;
    test::write_text(data.scratch() / "a.xml", "<a/>");
    test::write_text(data.scratch() / "a.xsl",
        fmt::format(R"x(<xsl:stylesheet version="2.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
<xsl:template match="/"><o><xsl:value-of select="doc-available('http://127.0.0.1:{}/')"/></o></xsl:template>
</xsl:stylesheet>)x",
            server.port()));
    // The listener does not answer, so a connection that did get through could wait; the limit
    // ends such a run.
    const auto run = run_xslt2({.xml = data.scratch() / "a.xml",
        .style_sheet = data.scratch() / "a.xsl",
        .output = data.scratch() / "o.xml",
        .time_limit = std::chrono::seconds(30)});
    EXPECT_TRUE(run.succeeded()) << run.stderr_text;
    EXPECT_TRUE(test::read_text(data.scratch() / "o.xml").ends_with("<o>false</o>"));
    // The false in the output could also come from a request that failed, so the listener has to
    // confirm that none arrived.
    EXPECT_FALSE(server.was_asked());
}

}
