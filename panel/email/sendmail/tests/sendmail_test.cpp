#include <email/tests/mail_cases.h>

const char* const Debs = "sendmail-bin sensible-mda sasl2-bin libsasl2-modules";
const mailkit::Server mailkit::server = {"sendmail", Debs, Debs};
