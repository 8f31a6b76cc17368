#include <email/tests/mail_cases.h>

const mailkit::Server mailkit::server = mailkit::Postfix;
