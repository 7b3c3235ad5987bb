/*
 * Holds the address functions to tables of spellings. Valid ones are sorted by family and reach,
 * while invalid ones must be turned down by both parsers, the classifier and the canonical form. A
 * last test pins that form.
 */
import { expect, it } from "vitest";
import { canonicalizeNetworkAddress, classifyNetworkAddress, parseIpv4, parseIpv6 } from "./address";

it.each([
  ["5.6.7.8", "ipv4", true],
  ["010.001.000.001", "ipv4", false],
  ["172.31.255.255", "ipv4", false],
  ["172.32.0.0", "ipv4", true],
  ["192.31.196.1", "ipv4", false],
  ["255.255.255.255", "ipv4", false],
  ["[::1]", "ipv6", false],
  ["::ffff:10.0.0.1", "ipv4", false],
  ["::ffff:5.6.7.8", "ipv4", true],
  ["64:ff9b::a00:1", "ipv6", false],
  ["64:ff9b::506:708", "ipv6", true],
  ["64:ff9b:1::1", "ipv6", false],
  ["2001:db8::1", "ipv6", false],
  ["2001:0:1::1", "ipv6", false],
  ["2002::1", "ipv6", false],
  ["3fff::1", "ipv6", false],
  ["2001:200::1", "ipv6", true],
  ["2A00:1::1", "ipv6", true],
])("sorts %s", (address, family, isPublic) => {
  expect(classifyNetworkAddress(address)).toEqual({
    family,
    public: isPublic,
    reason: isPublic ? "public" : "non-public-address",
  });
});

it.each([
  "256.1.1.1",
  " 5.6.7.8",
  "1.2.3.4.5",
  "[::1",
  "fe80::1%eth0",
  "1::2::3",
  "1:2:3:4:5:6:7:8:9",
  "1:2:3:4:5:6:7::8",
  "12345::",
  ":::",
  "::ffff:1.2.3",
  "example.com",
  42,
])("takes %s for no address", (value) => {
  expect([parseIpv4(value), parseIpv6(value), canonicalizeNetworkAddress(value)]).toEqual([null, null, null]);
  expect(classifyNetworkAddress(value)).toEqual({ family: null, public: false, reason: "invalid-address" });
});

it("spells each endpoint in one way", () => {
  expect(canonicalizeNetworkAddress("2001:DB8::1")).toBe("2001:0db8:0000:0000:0000:0000:0000:0001");
  // 7f00 and 1 split into the bytes 127, 0, 0 and 1.
  expect(canonicalizeNetworkAddress("::FFFF:7F00:1")).toBe("127.0.0.1");
  // Read as decimal; octal would give 8.
  expect(canonicalizeNetworkAddress("010.1.0.1")).toBe("10.1.0.1");
});
