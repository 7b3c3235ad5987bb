import type { IncomingMessage } from "node:http";
import { isIPv6 } from "node:net";

/**
 * Where a request comes from, for counting tries. Behind a proxy of ours that is what the proxy says. Whoever has one
 * IPv6 address has billions, so that their common half counts.
 */
export function callerAddress(request: IncomingMessage, proxies: readonly string[]): string {
  const peer = plainAddress(request.socket.remoteAddress ?? "");
  const forwarded = String(request.headers["x-forwarded-for"] ?? "").split(",");
  const isProxy = peer === "::1" || peer.startsWith("127.") || proxies.includes(peer);
  const address = isProxy ? plainAddress(forwarded.at(-1)!.trim()) || peer : peer;
  return isIPv6(address) ? networkOf(address) : address.slice(0, 64);
}

/** An IPv4 address may come dressed as an IPv6 one. */
function plainAddress(address: string): string {
  return address.replace(/^::ffff:(?=\d+\.)/i, "");
}

function networkOf(address: string): string {
  const [start = "", end] = address.toLowerCase().split("::");
  const [before, after] = [start, end ?? ""].map((part) => part.split(":").filter((group) => group !== ""));
  const gap = end === undefined ? 0 : 8 - before!.length - after!.length;
  const groups = [...before!, ...Array<string>(Math.max(0, gap)).fill("0"), ...after!];
  return `${groups
    .slice(0, 4)
    .map((group) => group.replace(/^0+(?=.)/, ""))
    .join(":")}::`;
}
