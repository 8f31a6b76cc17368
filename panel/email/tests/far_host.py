"""The rest of the world, for tests of signing. The servers end by themselves.

  dns                  says on 127.0.0.1 where far.example and gmx.de take their mail, that 198.51.100.1 and
                       192.0.2.1 are here.example, and that nothing else exists
  smtp                 takes mail, and keeps each message as /tmp/far.SUBJECT, with its sender's address as X-Peer, and
                       the name by which he greets behind it;
                       /tmp/far.letters gets a line with the subject for each recipient; "refused" it doesn't take
                       "again" is to come again later by IPv4, and is refused by IPv6
                       the answer to "endless" never ends
  smtp old             the same, but fails when TLS begins
  verify SUBJECT NAME RECORD   succeeds when that message's signature fits the URL-encoded record of that name, also
                       after a mailing list has added its lines
"""
import re
import signal
import socket
import socketserver
import struct
import sys
import time
import urllib.parse


class Dns(socketserver.BaseRequestHandler):
    def handle(self):
        query, reply = self.request
        end = query.index(b"\0", 12) + 1
        kind = struct.unpack("!H", query[end:end + 2])[0]
        own = [part + b"\7in-addr\4arpa\0" for part in (b"\0011\003100\00251\003198", b"\0011\0012\0010\003192")]
        known = query[12:end].lower() in (b"\3far\7example\0", b"\3gmx\2de\0", *own)
        addresses = {1: socket.inet_aton("198.51.100.2"), 28: socket.inet_pton(socket.AF_INET6, "2001:db8::2")}
        data = known and {**addresses, 12: b"\4here\7example\0", 15: b"\0\1\xc0\x0c"}.get(kind)
        answer = b"\xc0\x0c" + struct.pack("!HHIH", kind, 1, 60, len(data)) + data if data else b""
        head = struct.pack("!5H", 0x8580 if known else 0x8583, 1, bool(data), 0, 0)
        reply.sendto(query[:2] + head + query[12:end + 4] + answer, self.client_address)


class Smtp(socketserver.StreamRequestHandler):
    def handle(self):
        self.wfile.write(b"220 far.example\r\n")
        for line in self.rfile:
            if line.startswith(b"EHLO") and sys.argv[2:]:
                self.wfile.write(b"250-STARTTLS\r\n")
            if line.startswith((b"EHLO", b"HELO")):
                name = line.split()[1]
            if line.startswith(b"STARTTLS"):
                self.wfile.write(b"220 go on\r\n")
                return
            if line.startswith(b"MAIL"):
                recipients = []
            if line.startswith(b"RCPT"):
                recipients.append(re.search(rb"<(.*?)>", line)[1])
            if line.startswith(b"DATA"):
                self.wfile.write(b"354 go on\r\n")
                sender = b"X-Peer: %s %s\r\n" % (self.client_address[0].encode(), name)
                message = sender + b"".join(iter(self.rfile.readline, b".\r\n"))
                subject = re.search(rb"\nSubject: (\w*)", message)[1]
                if subject == b"refused":
                    self.wfile.write(b"550 spam\r\n")
                    continue
                with open(b"/tmp/far." + subject, "wb") as file:
                    file.write(message)
                if subject == b"again":
                    self.wfile.write(b"451 later\r\n" if b"." in sender.split()[1] else b"550 no name\r\n")
                    continue
                while subject == b"endless":
                    self.wfile.write(b"250-taken\r\n")
                    time.sleep(1)
                with open("/tmp/far.letters", "ab") as file:
                    file.writelines(b"%s %s\n" % (subject, recipient) for recipient in recipients)
            self.wfile.write(b"221 bye\r\n" if line.startswith(b"QUIT") else b"250 ok\r\n")


class Mail(socketserver.ThreadingTCPServer):
    address_family = socket.AF_INET6  # takes IPv4 too


signal.alarm(1200)
if sys.argv[1] == "dns":
    socketserver.UDPServer(("127.0.0.1", 53), Dns).serve_forever()
elif sys.argv[1] == "smtp":
    Mail(("::", 25), Smtp).serve_forever()
else:
    import dkim
    subject, name, record = sys.argv[2:]
    records = {name.encode() + b".": urllib.parse.unquote(record).strip().encode()}
    with open("/tmp/far." + subject, "rb") as file:
        letter = b"Sender: all@far.example\r\nList-Id: <all.far.example>\r\n" + file.read()
    sys.exit(not dkim.verify(letter, dnsfunc=lambda asked, timeout=0: records.get(asked)))
