import { lookup } from "node:dns/promises";
import { type IncomingHttpHeaders, type RequestOptions, request as requestOver } from "node:http";
import { request } from "node:https";
import { connect } from "node:tls";
import type { ProxyServer } from "../proxy/proxy-settings";
import { findSystemProxy } from "../proxy/system-proxy";
import { openTunnel } from "../proxy/tunnel";

export interface ResolvedAddress {
  readonly address: string;
  readonly family: 4 | 6;
  /** It connects to the host by its name, wherever that leads there. */
  readonly proxy?: ProxyServer;
}

export interface PinnedRequestOptions {
  /** The only address that the connection may go to. */
  readonly address: ResolvedAddress;
  readonly accept: string;
  readonly userAgent?: string;
  /** These may replace the two above. */
  readonly headers?: Readonly<Record<string, string>>;
  readonly signal?: AbortSignal;
  /** "GET" unless given. */
  readonly method?: string;
  readonly body?: string | undefined;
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

/** Of a host that only the proxy can find. Nothing connects to it. */
export const UNKNOWN_ADDRESS = "1.1.1.1";

/**
 * All addresses of a name, as the system orders them. Behind a proxy there is one way, however many there are; a name
 * that leads into the network around this machine is told all the same.
 */
export const defaultResolveHost: ResolveHost = async (hostname) => {
  const proxy = await findSystemProxy(hostname);
  const looking = lookup(hostname, { all: true, verbatim: true });
  const found = await (proxy ? looking.catch(() => [{ address: UNKNOWN_ADDRESS, family: 4 }]) : looking);
  return found.flatMap(({ address, family }) =>
    family === 4 || family === 6 ? [{ address, family, ...(proxy && { proxy }) }] : [],
  );
};

/** The name that has to be resolved for a URL. */
export function lookupHostname(url: URL): string {
  return url.hostname.replace(/^\[(.*)\]$/, "$1");
}

/**
 * Sends a request whose connection goes to one address, whatever the name resolves to by now. The certificate must be
 * the named host's all the same.
 */
export const defaultRequest: PinnedRequest = async (
  url,
  { address: pinned, accept, userAgent, headers, signal, method = "GET", body },
) => {
  const { proxy } = pinned;
  const servername = url.hostname;
  const port = Number(url.port) || 443;
  const tunnel = proxy && (await openTunnel(proxy, { hostname: servername, port }, signal));
  return new Promise((resolve, reject) => {
    const options: RequestOptions = {
      method,
      headers: { Accept: accept, ...(userAgent !== undefined && { "User-Agent": userAgent }), ...headers },
      lookup: (_hostname, wanted, answer) => {
        if (wanted.all) answer(null, [pinned]);
        else answer(null, pinned.address, pinned.family);
      },
      ...(signal && { signal }),
    };
    // Any agent, also one of its own, would open another connection beside the tunnel.
    const outgoing = tunnel
      ? requestOver({
          ...options,
          ...{ path: `${url.pathname}${url.search}`, setHost: false },
          headers: { ...options.headers, Host: url.host },
          createConnection: () => connect({ socket: tunnel, servername, rejectUnauthorized: true }),
        })
      : // A shared agent could hand over a connection that somebody else opened to another address.
        request(url, { ...options, agent: false });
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
    outgoing.end(body);
  });
};
