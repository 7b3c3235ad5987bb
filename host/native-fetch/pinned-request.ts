import { lookup } from "node:dns/promises";
import type { IncomingHttpHeaders } from "node:http";
import { request } from "node:https";

export interface ResolvedAddress {
  readonly address: string;
  readonly family: 4 | 6;
}

export interface PinnedRequestOptions {
  /** The only address that the connection may go to. */
  readonly address: ResolvedAddress;
  readonly accept: string;
  readonly userAgent?: string;
  /** These may replace the two above. */
  readonly headers?: Readonly<Record<string, string>>;
  readonly signal?: AbortSignal;
}

export interface PinnedResponse {
  /** 0 when the answer has none. */
  readonly statusCode: number;
  readonly headers: IncomingHttpHeaders;
  readonly body: AsyncIterable<Uint8Array | string>;
  /** Ends the connection. */
  discard(): void;
}

export type ResolveHost = (hostname: string) => Promise<readonly ResolvedAddress[]>;
export type PinnedRequest = (url: URL, options: PinnedRequestOptions) => Promise<PinnedResponse>;

/** How long a connection may be silent before the system asks whether it still stands. */
const KEEP_ALIVE_MS = 30_000;

/** All addresses of a name, as the system orders them. */
export const defaultResolveHost: ResolveHost = async (hostname) => {
  const found = await lookup(hostname, { all: true, verbatim: true });
  return found.flatMap(({ address, family }) => (family === 4 || family === 6 ? [{ address, family }] : []));
};

/** The name that has to be resolved for a URL. */
export function lookupHostname(url: URL): string {
  return url.hostname.replace(/^\[(.*)\]$/, "$1");
}

/**
 * Sends a GET whose connection goes to one address, whatever the name resolves to by now. The certificate must be
 * the named host's all the same.
 */
export const defaultRequest: PinnedRequest = (url, { address: pinned, accept, userAgent, headers, signal }) =>
  new Promise((resolve, reject) => {
    const outgoing = request(url, {
      // A shared agent could hand over a connection that somebody else opened to another address.
      agent: false,
      headers: { Accept: accept, ...(userAgent !== undefined && { "User-Agent": userAgent }), ...headers },
      lookup: (_hostname, options, answer) => {
        if (options.all) answer(null, [pinned]);
        else answer(null, pinned.address, pinned.family);
      },
      ...(signal && { signal }),
    });
    // Who only receives never notices that the other side is gone, as after a night's sleep.
    outgoing.on("socket", (socket) => socket.setKeepAlive(true, KEEP_ALIVE_MS));
    outgoing.on("error", reject);
    outgoing.on("response", (response) => {
      resolve({
        statusCode: response.statusCode ?? 0,
        headers: { ...response.headers },
        body: response,
        discard: () => response.destroy(),
      });
    });
    outgoing.end();
  });
