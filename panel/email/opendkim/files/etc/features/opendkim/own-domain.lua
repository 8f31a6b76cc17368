-- By Panvera: a message is signed only for the domain of the box that has logged in, or for the one as which it sends: the
-- mail server has seen that this is no other account's. Others go on unsigned. The same for an address that the two could
-- read apart: with a backslash before its last "@", that is a part of the name to Sendmail.
local function domain(address)
  return (address or ""):lower():match('^<?[^%s@\\"(),:;<>]+@([%w.-]+)>?$') or ""
end
local from = (odkim.get_fromdomain(ctx) or ""):lower()
local login = domain(odkim.get_mtasymbol(ctx, "{auth_authen}"))
local own = login ~= "" and (login == from or domain(odkim.get_envfrom(ctx)) == from)

-- What stands behind a name in a table.
local function found(path, name)
  local file = io.open(path)
  local text = "\n" .. (file and file:read("a") or "")
  if file then file:close() end
  return text:match("\n" .. name:gsub("%p", "%%%0") .. "%s+(%S+)")
end

-- What a site or a job has sent, for the domains of its account, and for those below them, as for a shop at
-- shop.example.com. Only Postfix tells that account; see panvera_account in its main.cf. A mailbox's rule that sends on a
-- stranger's letter runs as its owner, too. 8 is "mail", who sends the mailboxes' automatic answers, and what programs in
-- /etc/aliases send on. The letter's number is one that nobody can have written into it.
if odkim.get_mtasymbol(ctx, "{daemon_name}") == "sites" and not odkim.get_header(ctx, "X-Sieve-Redirected-From", 0) then
  local sender, id = (odkim.get_header(ctx, "Received", 0) or ""):match(
    "^ ?by %S+ %([^()]*, from userid (%d+)%)%s+id (%w+)")
  if id ~= odkim.get_mtasymbol(ctx, "i") then sender = nil end
  local signer = found("/etc/mail/owners", from) and from or from:gsub("^[^.]*%.", "")
  own = sender and (sender == found("/etc/mail/owners", signer) or
    (sender == "8" and not odkim.get_header(ctx, "Received", 1)))
  local key = found("/etc/opendkim/SigningTable", signer)
  if own and key and signer ~= from then odkim.sign(ctx, key) end
end

if not own then odkim.set_result(ctx, SMFIS_ACCEPT) end
return nil
