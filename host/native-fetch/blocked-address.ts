import { embeddedIpv4, isMapped, isTranslated, parseIpv4, parseIpv6 } from "../../shared/plugin-network/address";

/**
 * Whether the application must not connect to an address that a name resolved to: one of this machine, of the
 * network around it, or no public address at all. An IPv4 address counts also where an IPv6 one hides it.
 */
export function isBlockedNetworkAddress(address: string): boolean {
  const text = address.replace(/%.*$/s, "");
  const ipv4 = parseIpv4(text);
  if (ipv4) return isBlockedIpv4(ipv4);
  const groups = parseIpv6(text);
  return !groups || isBlockedIpv6(groups);
}

function isBlockedIpv4([a = 0, b = 0, c = 0]: readonly number[]): boolean {
  return (
    a === 0 ||
    a === 10 ||
    a === 127 ||
    (a === 100 && b >= 64 && b <= 127) ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && b === 0 && (c === 0 || c === 2)) ||
    (a === 192 && b === 168) ||
    (a === 192 && b === 88 && c === 99) ||
    (a === 198 && (b === 18 || b === 19)) ||
    (a === 198 && b === 51 && c === 100) ||
    (a === 203 && b === 0 && c === 113) ||
    a >= 224
  );
}

function isBlockedIpv6(groups: readonly number[]): boolean {
  const [first = 0, second = 0] = groups;
  if (isMapped(groups)) return true;
  // Networks without IPv4 give these to every site that has nothing else.
  if (isTranslated(groups)) return isBlockedIpv4(embeddedIpv4(groups));
  if ((first & 0xe000) !== 0x2000) return true;
  // 6to4 carries the address of its gateway; Teredo hides one, and no site stands behind it.
  if (first === 0x2002) return isBlockedIpv4(embeddedIpv4(groups, 1));
  return first === 0x2001 && second === 0;
}
