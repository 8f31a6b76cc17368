// sbin/getport: prints a free TCP port. The front server of another node asks so before it opens a terminal here.
#include <launcher/tvomain.h>
#include <libaxo/axoerr.h>
#include <libaxo/axonet_host.h>
#include <libaxo/reshandle.h>
#include <sys/socket.h>

#include <iostream>

extern "C" int tvomain(int, char**) {
  const axo_net::SockAddr address("0.0.0.0", 0);
  socklen_t size = address.addrsize();
  const ResHandle probe(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  if (!probe || bind(probe, address.addr(), size) || getsockname(probe, address.addr(), &size))
    throw axo_err::System("bind", errno);
  std::cout << address.port() << "\n";
  return 0;
}
