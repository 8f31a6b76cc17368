#include <email/sendmaillike/tests/table_cases.h>

const mailkit::Server mailkit::server = mailkit::Sendmail;
