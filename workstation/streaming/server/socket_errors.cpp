#include "workstation/streaming/server/socket_errors.h"

#include <algorithm>
#include <cerrno>
#include <iterator>

namespace {

struct NamedSocketError {
  int code;
  const char* name;
  int system_error = 0;  // 0 when this system has no such error
};

constexpr NamedSocketError kNamedSocketErrors[] = {
    {10004, "WSAEINTR", EINTR},
    {10009, "WSAEBADF", EBADF},
    {10013, "WSAEACCES", EACCES},
    {10014, "WSAEFAULT", EFAULT},
    {10022, "WSAEINVAL", EINVAL},
    {10024, "WSAEMFILE", EMFILE},
    {10035, "WSAEWOULDBLOCK", EWOULDBLOCK},
    {10036, "WSAEINPROGRESS", EINPROGRESS},
    {10037, "WSAEALREADY", EALREADY},
    {10038, "WSAENOTSOCK", ENOTSOCK},
    {10039, "WSAEDESTADDRREQ", EDESTADDRREQ},
    {10040, "WSAEMSGSIZE", EMSGSIZE},
    {10041, "WSAEPROTOTYPE", EPROTOTYPE},
    {10042, "WSAENOPROTOOPT", ENOPROTOOPT},
    {10043, "WSAEPROTONOSUPPORT", EPROTONOSUPPORT},
    {10044, "WSAESOCKTNOSUPPORT", ESOCKTNOSUPPORT},
    {10045, "WSAEOPNOTSUPP", EOPNOTSUPP},
    {10046, "WSAEPFNOSUPPORT", EPFNOSUPPORT},
    {10047, "WSAEAFNOSUPPORT", EAFNOSUPPORT},
    {10048, "WSAEADDRINUSE", EADDRINUSE},
    {10049, "WSAEADDRNOTAVAIL", EADDRNOTAVAIL},
    {10050, "WSAENETDOWN", ENETDOWN},
    {10051, "WSAENETUNREACH", ENETUNREACH},
    {10052, "WSAENETRESET", ENETRESET},
    {10053, "WSAECONNABORTED", ECONNABORTED},
    {10054, "WSAECONNRESET", ECONNRESET},
    {10055, "WSAENOBUFS", ENOBUFS},
    {10056, "WSAEISCONN", EISCONN},
    {10057, "WSAENOTCONN", ENOTCONN},
    {10058, "WSAESHUTDOWN", ESHUTDOWN},
    {10059, "WSAETOOMANYREFS", ETOOMANYREFS},
    {10060, "WSAETIMEDOUT", ETIMEDOUT},
    {10061, "WSAECONNREFUSED", ECONNREFUSED},
    {10062, "WSAELOOP", ELOOP},
    {10063, "WSAENAMETOOLONG", ENAMETOOLONG},
    {10064, "WSAEHOSTDOWN", EHOSTDOWN},
    {10065, "WSAEHOSTUNREACH", EHOSTUNREACH},
    {10066, "WSAENOTEMPTY", ENOTEMPTY},
    {10067, "WSAEPROCLIM"},
    {10068, "WSAEUSERS", EUSERS},
    {10069, "WSAEDQUOT", EDQUOT},
    {10070, "WSAESTALE", ESTALE},
    {10071, "WSAEREMOTE", EREMOTE},
    {10091, "WSASYSNOTREADY"},
    {10092, "WSAVERNOTSUPPORTED"},
    {10093, "WSANOTINITIALISED"},
    {10101, "WSAEDISCON"},
    {10102, "WSAENOMORE"},
    {10103, "WSAECANCELLED"},
    {10104, "WSAEINVALIDPROCTABLE"},
    {10105, "WSAEINVALIDPROVIDER"},
    {10106, "WSAEPROVIDERFAILEDINIT"},
    {10107, "WSASYSCALLFAILURE"},
    {10108, "WSASERVICE_NOT_FOUND"},
    {10109, "WSATYPE_NOT_FOUND"},
    {10110, "WSA_E_NO_MORE"},
    {10111, "WSA_E_CANCELLED"},
    {10112, "WSAEREFUSED"},
};

}  // namespace

int SocketErrorFromSystem(int system_error) {
  switch (system_error) {
    case 0:
      return 0;
    case EPERM:  // what a firewall answers
      return kSocketAccessDenied;
    case ENFILE:
      return SocketErrorFromSystem(EMFILE);
    case ENOMEM:
      return SocketErrorFromSystem(ENOBUFS);
    case ENODEV:  // no interface has the address
      return kSocketAddressNotAvailable;
    case EPIPE:
      return SocketErrorFromSystem(ESHUTDOWN);
  }
  const auto found =
      std::ranges::find(kNamedSocketErrors, system_error, &NamedSocketError::system_error);
  return found != std::end(kNamedSocketErrors) ? found->code : kSocketSystemCallFailure;
}

const char* SocketErrorName(int code) {
  const auto found = std::ranges::find(kNamedSocketErrors, code, &NamedSocketError::code);
  return found != std::end(kNamedSocketErrors) ? found->name : "Unknown error";
}
