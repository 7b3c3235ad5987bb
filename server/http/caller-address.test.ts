/*
 * Checks which address a request is counted under, and when a warning about a proxy is due. No
 * proxy is named here, so only the machine's own address is believed about the forwarded header.
 */
import type { IncomingMessage } from "node:http";
import { expect, it } from "vitest";
import { createCallerAddress } from "./caller-address";

const [HERE, NEAR, FAR] = ["127.0.0.1", "::ffff:172.18.0.2", "203.0.113.9"];

it.each([
  ["a proxy that says where they come from", HERE, "198.51.100.1, 203.0.113.9", FAR, null],
  ["a proxy that doesn't, so that one of them uses up the tries of all", HERE, undefined, HERE, "X-Forwarded-For"],
  ["a proxy that nobody has named", NEAR, FAR, "172.18.0.2", "172.18.0.2 isn't believed"],
  ["a stranger who claims to be a proxy", FAR, "198.51.100.1", FAR, null],
])("tells requests apart by where they come from: %s", (_, remoteAddress, forwarded, expected, warning) => {
  const warnings: string[] = [];
  const callerAddress = createCallerAddress({ proxies: [], warn: (text) => warnings.push(text) });
  const request = {
    socket: { remoteAddress },
    headers: { "x-forwarded-for": forwarded },
  } as unknown as IncomingMessage;
  // Asked twice on purpose: the address must stay the same, while the comparison below allows one
  // warning at most.
  expect([callerAddress(request), callerAddress(request)]).toEqual([expected, expected]);
  expect(warnings).toEqual(warning === null ? [] : [expect.stringContaining(warning)]);
});
