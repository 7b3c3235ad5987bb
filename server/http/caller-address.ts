import type { IncomingMessage } from "node:http";
import { isIPv6 } from "node:net";

export interface ProxySettings {
  /** Proxies on other machines that are believed to say where a request comes from. */
  readonly proxies: readonly string[];
  /** Told once of a proxy that leaves everybody to share one person's tries. */
  warn(text: string): void;
}

/**
 * Tells where requests come from, for counting tries. Behind a proxy of ours that is what the proxy says. Whoever has
 * one IPv6 address has billions, so that their common half counts.
 */
export function createCallerAddress({ proxies, warn }: ProxySettings): (request: IncomingMessage) => string {
  const warned = new Set<string>();
  const warnOnce = (text: string) => {
    if (warned.has(text)) return;
    warned.add(text);
    warn(text);
  };
  return (request) => {
    const peer = plainAddress(request.socket.remoteAddress ?? "");
    const header = request.headers["x-forwarded-for"];
    const isProxy = isOfThisMachine(peer) || proxies.includes(peer);
    if (isProxy && header === undefined) {
      warnOnce(
        "The proxy doesn't say where requests come from, so that all people share the tries of one. Have it send the header X-Forwarded-For.",
      );
    }
    // Nobody comes from such an address but by a machine nearby.
    if (!isProxy && header !== undefined && isPrivate(peer)) {
      warnOnce(
        `The proxy at ${peer} isn't believed, so that all people share the tries of one. Name it in QUIMBEL_SERVER_PROXIES.`,
      );
    }
    const forwarded = String(header ?? "").split(",");
    const address = isProxy ? plainAddress(forwarded.at(-1)!.trim()) || peer : peer;
    return isIPv6(address) ? networkOf(address) : address.slice(0, 64);
  };
}

function isOfThisMachine(address: string): boolean {
  return address === "::1" || address.startsWith("127.");
}

function isPrivate(address: string): boolean {
  return /^(?:10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.|^f[cd]/i.test(address);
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
