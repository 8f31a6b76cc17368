"""The rest of the world, for tests of signing. The servers end by themselves.

  dns                  says on 127.0.0.1 where far.example and gmx.de take their mail, that 198.51.100.1 and
                       192.0.2.1 are here.example, and that nothing else exists
  smtp                 takes mail, and keeps each message as /tmp/far.SUBJECT, with its sender's address as X-Peer, and
                       the name by which he greets behind it;
                       /tmp/far.letters gets a line with the subject for each recipient; "refused" it doesn't take
                       "again" is to come again later by IPv4, and is refused by IPv6
                       the answer to "endless" never ends
  smtp old             the same, but fails when TLS begins
  smtp heavy           the same, but whoever checks its certificate's key is busy for minutes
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


def der(tag, *parts):
    body = b"".join(parts)
    return bytes([tag, 0x82]) + struct.pack("!H", len(body)) + body


def heavy_tls():
    """An RSA key of 240,000 bits with an exponent as long, and what it is said to have signed."""
    number, kind = b"\x7f" + b"\xff" * 28000, b"\x30\x0d\6\x09\x2a\x86\x48\x86\xf7\x0d\1\1%c\5\0"
    key = der(0x30, kind % 1, der(3, b"\0", der(0x30, der(2, number), der(2, number))))
    times = der(0x30, der(0x17, b"200101000000Z"), der(0x17, b"400101000000Z"))
    facts = der(0x30, b"\xa0\3\2\1\2", b"\2\1\1", kind % 11, b"\x30\0", times, b"\x30\0", key)
    certificate = der(0x30, facts, kind % 11, der(3, bytes(257)))
    point = bytes.fromhex("046b17d1f2e12c4247f8bce6e563a440f277037d812deb33a0f4a13945d898c296"
                          "4fe342e2fe1a7f9b8ee7eb4a7c0f9e162bce33576b315ececbb6406837bf51f5")
    sizes = b"".join((len(certificate) + more).to_bytes(3, "big") for more in (3, 0))
    steps = {2: b"\3\3" + bytes(33) + b"\xc0\x2f\0\0\5\xff\1\0\1\0", 11: sizes + certificate,
             12: b"\3\0\x17\x41" + point + b"\4\1" + struct.pack("!H", len(number)) + b"\x55" * len(number), 14: b""}
    text = b"".join(bytes([step]) + len(said).to_bytes(3, "big") + said for step, said in steps.items())
    pieces = [text[at:at + 16000] for at in range(0, len(text), 16000)]
    return b"".join(b"\x16\3\3" + struct.pack("!H", len(piece)) + piece for piece in pieces)


class Smtp(socketserver.StreamRequestHandler):
    def handle(self):
        self.wfile.write(b"220 far.example\r\n")
        for line in self.rfile:
            if line.startswith(b"EHLO") and sys.argv[2:]:
                self.wfile.write(b"250-far.example\r\n250-STARTTLS\r\n")
            if line.startswith((b"EHLO", b"HELO")):
                name = line.split()[1]
            if line.startswith(b"STARTTLS"):
                self.wfile.write(b"220 go on\r\n")
                if sys.argv[2] == "heavy":
                    self.connection.recv(4096)
                    self.connection.sendall(heavy_tls())
                    self.connection.recv(1)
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
