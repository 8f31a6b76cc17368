#pragma once
#include <poll.h>
#include <sys/types.h>

/// What the library does in Apache's processes:
/// - apache_visitors: nobody takes all of them by what he sends, or doesn't send.
/// - apache_owner: with ITK one becomes the owner of the site that it serves, and what he loads into it must find
///   nothing of the others'.
/// - apache_scripts: CGI programs, and PHP as CGI or FastCGI, where nobody's scripts take all of them.
/// - apache_fcgid: what starts PHP as FastCGI, and goes on when Apache reads its files anew.
/// - htaccess: what customers write for Apache.
namespace homeguard {

/// Apache with ITK has become a site's owner for good, and the system itself judges what he opens: PHP opens hundreds
/// of files for a page.
extern bool is_owner;

/// Whether this process of Apache's takes visitors.
extern bool takes_visitors;

/// Apache has one file of WebDAV locks, and opens it as each user. He gets one in his home in its place: whoever spoils
/// that keeps only himself from uploading. The web server's own account has no place for one.
bool IsLocks(const char* path);
int OpenOwnLocks(const char* path, int flags);

/// With ITK, Apache follows a .htaccess before it becomes the site's owner. One that keeps it busy for hours would take
/// all processes, which no suspension ends: so that takes a place of his too, and has its time.
void BeginForOwner(const char* path);

/// The process that waits for a customer's keeps the visitor's place. With the same descriptor he could take those of
/// all visitors. By one with this mode he can't read, write or lock, only ask.
void LeavePlaces();

/// To be called before the first visitor. See LeaveSharedMemory.
void FindSharedMemory();

/// To be called for each request before it is answered. One for such a script takes one of the places that its site's
/// owner has for them, and is refused where there is none.
int BeginScript(void* request);

/// To be called when that is answered.
void LeaveScript();

/// The manager of PHP as FastCGI waits here for what the others ask. When nobody is left who could, it ends. And a
/// signal that ends it passes for silence: it would wait on for three seconds, and Apache for it.
int LookUp(int ready, const pollfd* question);

}  // namespace homeguard
