// bin/keepport FIRST[-LAST] [ACCOUNT]
//
// Keeps these ports of this server for ACCOUNT and the system's own accounts until the next boot; without ACCOUNT
// anybody may have them again. A customer's program that waits for the port of a database server would have it as soon
// as that restarts, and the server would stay down, for all customers.
//
// The kernel asks a program of ours at each bind(). Some containers may not have one, nor may a kernel before 5.14.
#include <fcntl.h>
#include <linux/bpf.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

namespace {

constexpr int FirstCustomer = 500;  // the panel counts its users from here on
constexpr int NetnsCookie = 71;     // SO_NETNS_COOKIE, which older headers lack

long Bpf(bpf_cmd command, bpf_attr& attr) {
  return syscall(SYS_bpf, command, &attr, sizeof attr);
}

template <class Pointer>
std::uint64_t Address(Pointer* pointer) {
  return reinterpret_cast<std::uint64_t>(pointer);
}

struct Rule {
  std::string name;
  int first, last, account;
  std::uint64_t network;  // containers have ports of their own
};

int Load(const Rule& rule, bpf_attach_type when) {
  constexpr std::uint8_t copy = BPF_ALU64 | BPF_MOV | BPF_X, set = BPF_ALU64 | BPF_MOV | BPF_K;
  constexpr std::uint8_t call = BPF_JMP | BPF_CALL;
  const auto low = static_cast<std::int32_t>(rule.network), high = static_cast<std::int32_t>(rule.network >> 32);
  const std::array<bpf_insn, 18> program{{
      {copy, 6, 1, 0, 0},
      {BPF_LDX | BPF_MEM | BPF_W, 7, 6, offsetof(bpf_sock_addr, user_port), 0},
      {BPF_ALU | BPF_END | BPF_TO_BE, 7, 0, 0, 16},
      {BPF_JMP | BPF_JLT | BPF_K, 7, 0, 12, rule.first},
      {BPF_JMP | BPF_JGT | BPF_K, 7, 0, 11, rule.last},
      {call, 0, 0, 0, BPF_FUNC_get_current_uid_gid},
      {BPF_ALU | BPF_MOV | BPF_X, 0, 0, 0, 0},  // the lower half is the user
      {BPF_JMP | BPF_JLT | BPF_K, 0, 0, 8, FirstCustomer},
      {BPF_JMP | BPF_JEQ | BPF_K, 0, 0, 7, rule.account},
      {copy, 1, 6, 0, 0},
      {call, 0, 0, 0, BPF_FUNC_get_netns_cookie},
      {BPF_LD | BPF_DW | BPF_IMM, 1, 0, 0, low},
      {0, 0, 0, 0, high},
      {BPF_JMP | BPF_JNE | BPF_X, 0, 1, 2, 0},
      {set, 0, 0, 0, 0},
      {BPF_JMP | BPF_EXIT, 0, 0, 0, 0},
      {set, 0, 0, 0, 1},
      {BPF_JMP | BPF_EXIT, 0, 0, 0, 0},
  }};
  bpf_attr attr{};
  attr.prog_type = BPF_PROG_TYPE_CGROUP_SOCK_ADDR;
  attr.expected_attach_type = when;
  attr.insns = Address(program.data());
  attr.insn_cnt = program.size();
  attr.license = Address("GPL");
  rule.name.copy(attr.prog_name, sizeof attr.prog_name - 1);
  return static_cast<int>(Bpf(BPF_PROG_LOAD, attr));
}

/// Takes away what earlier calls have attached for these ports.
void Detach(int group, bpf_attach_type when, const std::string& name) {
  std::array<std::uint32_t, 64> ids{};
  bpf_attr query{};
  query.query.target_fd = static_cast<std::uint32_t>(group);
  query.query.attach_type = when;
  query.query.prog_ids = Address(ids.data());
  query.query.prog_cnt = ids.size();
  if (Bpf(BPF_PROG_QUERY, query)) return;
  for (std::uint32_t i = 0; i < query.query.prog_cnt; ++i) {
    bpf_attr open{};
    open.prog_id = ids[i];
    const int program = static_cast<int>(Bpf(BPF_PROG_GET_FD_BY_ID, open));
    if (program < 0) continue;
    bpf_prog_info info{};
    bpf_attr ask{};
    ask.info.bpf_fd = static_cast<std::uint32_t>(program);
    ask.info.info_len = sizeof info;
    ask.info.info = Address(&info);
    if (!Bpf(BPF_OBJ_GET_INFO_BY_FD, ask) && name == info.name) {
      bpf_attr detach{};
      detach.target_fd = static_cast<std::uint32_t>(group);
      detach.attach_bpf_fd = static_cast<std::uint32_t>(program);
      detach.attach_type = when;
      Bpf(BPF_PROG_DETACH, detach);
    }
    close(program);
  }
}

int Fail(const char* what) {
  std::perror(what);
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) return 2;
  Rule rule{};
  const int count = std::sscanf(argv[1], "%d-%d", &rule.first, &rule.last);
  if (count < 1) return 2;
  if (count < 2) rule.last = rule.first;
  rule.name = "keepport_" + std::to_string(rule.first);
  int group = open("/sys/fs/cgroup/unified", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (group < 0) group = open("/sys/fs/cgroup", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (argc > 2) {
    const passwd* const account = getpwnam(argv[2]);
    if (!account) return Fail(argv[2]);
    rule.account = static_cast<int>(account->pw_uid);
    socklen_t size = sizeof rule.network;
    if (getsockopt(socket(AF_INET, SOCK_STREAM, 0), SOL_SOCKET, NetnsCookie, &rule.network, &size))
      return Fail("network");
  }
  for (const bpf_attach_type when : {BPF_CGROUP_INET4_BIND, BPF_CGROUP_INET6_BIND}) {
    const int program = argc > 2 ? Load(rule, when) : -1;
    if (argc > 2 && program < 0) return Fail("load");
    Detach(group, when, rule.name);
    if (program < 0) continue;
    bpf_attr attach{};
    attach.target_fd = static_cast<std::uint32_t>(group);
    attach.attach_bpf_fd = static_cast<std::uint32_t>(program);
    attach.attach_type = when;
    attach.attach_flags = BPF_F_ALLOW_MULTI;
    if (Bpf(BPF_PROG_ATTACH, attach)) return Fail("attach");
  }
  return 0;
}
