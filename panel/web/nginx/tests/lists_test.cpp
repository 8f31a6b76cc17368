#include <web/tests/lists.h>

using Lists = web::tests::ListsOn<web::tests::Nginx>;

#include <web/tests/list_cases.h>
