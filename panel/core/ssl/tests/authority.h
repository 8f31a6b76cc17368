#pragma once
#include <string>

#include "web/tests/sites.h"

/// A panel with an authority beside it. Its root is /root/ca/root.crt; it issues with /root/ca/chain.crt.
class CertTest : public web::tests::SiteTest {
 protected:
  static void MakeAuthority() {
    Sh("mkdir /root/ca && cd /root/ca && "
       "openssl req -x509 -newkey rsa:2048 -nodes -keyout root.key -out root.crt -subj /CN=Root && "
       "openssl req -x509 -newkey rsa:2048 -nodes -keyout chain.key -out chain.crt -subj /CN=Issuer "
       "-CA root.crt -CAkey root.key && openssl genrsa -out a.key 2048 && openssl genrsa -out b.key 2048");
  }

  /// Makes /root/ca/FILE.crt for the key "a" or "b". The names are "DNS:example.com,DNS:www.example.com".
  static void Issue(const std::string& file, const std::string& key, const std::string& common,
                    const std::string& names) {
    Sh("cd /root/ca && openssl req -x509 -key " + key + ".key -out " + file + ".crt -subj '/CN=" + common +
       "' -addext 'subjectAltName=" + names + "' -addext basicConstraints=CA:false -CA chain.crt -CAkey chain.key");
  }

  /// A parameter with the text of one of the authority's files.
  static std::string Pem(const std::string& name, const std::string& file) {
    return " " + name + "=\"$(cat /root/ca/" + file + ")\"";
  }

  static std::string Import(const std::string& owner, const std::string& name, const std::string& file,
                            const std::string& key) {
    return "sslcert.add sok=ok crttype=existing username=" + owner + " crtname=" + name + Pem("crt", file + ".crt") +
           Pem("key", key + ".key");
  }

  static constexpr char Subject[] = " code=de state=Hessen city=Kassel org=Example department=Web ";

  static std::string SelfSigned(const std::string& owner, const std::string& name, const std::string& domains) {
    return "sslcert.add sok=ok crttype=selfsigned username=" + owner + " name=" + name + " domain='" + domains + "'" +
           Subject;
  }

  /// The error of a call as "TYPE OBJECT".
  static std::string Refusal(const std::string& request) {
    return Value(request, "normalize-space(concat(/doc/error/@type, ' ', /doc/error/@object))");
  }

  static std::string Value(const std::string& request, const std::string& xpath) {
    std::string text =
        InPanel("sbin/axoctl -m panvera -o xml " + request + " | xmllint --xpath \"" + xpath + "\" -").text;
    if (text.ends_with('\n')) text.pop_back();
    return text;
  }

  /// All that stands in the owner's folder, between blanks.
  static std::string Files(const std::string& owner) {
    return Sh("ls -A /var/www/httpd-cert/" + owner + " 2>/dev/null | xargs echo -n");
  }
};
