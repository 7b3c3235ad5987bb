/** Tells public addresses of the internet from all others. It imports nothing, so that both processes can load it. */

export interface NetworkAddressClassification {
  /** An IPv4 address written as IPv6 (`::ffff:…`) counts as what it is. Null when the text is no address. */
  readonly family: "ipv4" | "ipv6" | null;
  readonly public: boolean;
  readonly reason: "public" | "non-public-address" | "invalid-address";
}

/** Each with the length of its prefix. */
const NON_PUBLIC_IPV4: readonly (readonly [range: string, prefix: number])[] = [
  ["0.0.0.0", 8], // this network
  ["10.0.0.0", 8], // private
  ["100.64.0.0", 10], // shared behind one provider
  ["127.0.0.0", 8], // this machine
  ["169.254.0.0", 16], // this link
  ["172.16.0.0", 12], // private
  ["192.0.0.0", 24], // protocol assignments
  ["192.0.2.0", 24], // documentation
  ["192.31.196.0", 24], // AS112
  ["192.52.193.0", 24], // multicast tunnels
  ["192.88.99.0", 24], // former 6to4 relays
  ["192.168.0.0", 16], // private
  ["192.175.48.0", 24], // AS112
  ["198.18.0.0", 15], // measurements
  ["198.51.100.0", 24], // documentation
  ["203.0.113.0", 24], // documentation
  ["224.0.0.0", 4], // multicast
  ["240.0.0.0", 4], // reserved
];

const BLOCKS = NON_PUBLIC_IPV4.map(([range, prefix]) => {
  const mask = (0xffffffff << (32 - prefix)) >>> 0;
  return { base: toNumber(parseIpv4(range)!), mask };
});

/** The four numbers of a dotted address. Leading zeros never mean octal. */
export function parseIpv4(value: unknown): readonly number[] | null {
  if (typeof value !== "string" || !/^\d{1,3}(?:\.\d{1,3}){3}$/.test(value)) return null;
  const parts = value.split(".").map(Number);
  return parts.every((part) => part <= 255) ? parts : null;
}

/** The eight groups of an address, in brackets or without. Addresses with a zone are none. */
export function parseIpv6(value: unknown): readonly number[] | null {
  if (typeof value !== "string") return null;
  let text = value.toLowerCase();
  if (text.startsWith("[") && text.endsWith("]")) text = text.slice(1, -1);
  if (!text.includes(":") || !/^[0-9a-f:.]+$/.test(text)) return null;

  const lastColon = text.lastIndexOf(":");
  const tail = text.slice(lastColon + 1);
  if (tail.includes(".")) {
    const ipv4 = parseIpv4(tail);
    if (!ipv4) return null;
    const [a = 0, b = 0, c = 0, d = 0] = ipv4;
    text = `${text.slice(0, lastColon + 1)}${((a << 8) | b).toString(16)}:${((c << 8) | d).toString(16)}`;
  }

  const sides = text.split("::").map((side) => (side === "" ? [] : side.split(":")));
  const [left = [], right = []] = sides;
  const given = [...left, ...right];
  if (sides.length > 2 || !given.every((group) => /^[0-9a-f]{1,4}$/.test(group))) return null;
  if (sides.length === 1 ? given.length !== 8 : given.length > 7) return null;
  const gap = Array<string>(8 - given.length).fill("0");
  return [...left, ...gap, ...right].map((group) => Number.parseInt(group, 16));
}

export function classifyNetworkAddress(value: unknown): NetworkAddressClassification {
  const ipv4 = parseIpv4(value);
  if (ipv4) return classified("ipv4", isPublicIpv4(ipv4));
  const groups = parseIpv6(value);
  if (!groups) return Object.freeze({ family: null, public: false, reason: "invalid-address" });
  if (isMapped(groups)) return classified("ipv4", isPublicIpv4(embeddedIpv4(groups)));
  if (isTranslated(groups)) return classified("ipv6", isPublicIpv4(embeddedIpv4(groups)));
  return classified("ipv6", isPublicIpv6(groups));
}

export function isPublicNetworkAddress(value: unknown): boolean {
  return classifyNetworkAddress(value).public;
}

/** One spelling for each endpoint, or null when the value is no address. */
export function canonicalizeNetworkAddress(value: unknown): string | null {
  const ipv4 = parseIpv4(value);
  if (ipv4) return ipv4.join(".");
  const groups = parseIpv6(value);
  if (!groups) return null;
  if (isMapped(groups)) return embeddedIpv4(groups).join(".");
  return groups.map((group) => group.toString(16).padStart(4, "0")).join(":");
}

/** `::ffff:0:0/96`, an IPv4 address in the form of IPv6. */
export function isMapped(groups: readonly number[]): boolean {
  return groups.slice(0, 5).every((group) => group === 0) && groups[5] === 0xffff;
}

/** `64:ff9b::/96`, by which networks without IPv4 reach its addresses. */
export function isTranslated(groups: readonly number[]): boolean {
  return groups[0] === 0x64 && groups[1] === 0xff9b && groups.slice(2, 6).every((group) => group === 0);
}

/** The IPv4 address in two groups; the last two unless told otherwise. */
export function embeddedIpv4(groups: readonly number[], at = 6): readonly number[] {
  const [high = 0, low = 0] = groups.slice(at, at + 2);
  return [high >> 8, high & 0xff, low >> 8, low & 0xff];
}

function classified(family: "ipv4" | "ipv6", isPublic: boolean): NetworkAddressClassification {
  return Object.freeze({ family, public: isPublic, reason: isPublic ? "public" : "non-public-address" });
}

function isPublicIpv4(parts: readonly number[]): boolean {
  const address = toNumber(parts);
  return !BLOCKS.some(({ base, mask }) => (address & mask) >>> 0 === base);
}

function toNumber([a = 0, b = 0, c = 0, d = 0]: readonly number[]): number {
  return ((a << 24) | (b << 16) | (c << 8) | d) >>> 0;
}

/** Within the block of global addresses, and in none of its parts that are set aside. */
function isPublicIpv6([first = 0, second = 0]: readonly number[]): boolean {
  if ((first & 0xe000) !== 0x2000) return false;
  if (first === 0x2001 && (second <= 0x01ff || second === 0x0db8)) return false; // protocols (Teredo), documentation
  if (first === 0x2002) return false; // 6to4
  return (first & 0xfff0) !== 0x3ff0; // former test network, documentation
}
