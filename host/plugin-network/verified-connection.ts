import { type ConnectionOptions, connect, type TLSSocket } from "node:tls";
import { canonicalizeNetworkAddress, isPublicNetworkAddress } from "../../shared/plugin-network/address";
import { untilAborted } from "../../shared/until-aborted";
import { defaultResolveHost, type ResolvedAddress, type ResolveHost } from "../native-fetch/pinned-request";
import { openTunnel } from "../proxy/tunnel";
import { PluginNetworkTransportError } from "./transport-error";
import { PLUGIN_NETWORK_TRANSPORT_LIMITS, type ValidatedTransportRequest } from "./transport-request";

export interface ConnectionPorts {
  readonly resolveHost?: ResolveHost;
  readonly dial?: (options: ConnectionOptions) => TLSSocket;
  /** In place of the authorities that the system trusts. */
  readonly trustedCa?: string;
}

export interface VerifiedConnection {
  readonly socket: TLSSocket;
  readonly resolvedAddresses: readonly string[];
  readonly connectedAddress: string;
  /** A proxy found the host, so that no address proves anything. The host's certificate does. */
  readonly viaProxy: boolean;
}

const { resolvedAddresses: MAX_ADDRESSES, connectMilliseconds } = PLUGIN_NETWORK_TRANSPORT_LIMITS;
/** Failures of the way to one address; another one may be reached. */
const RETRYABLE = new Set([
  ...["ETIMEDOUT", "ECONNREFUSED", "ECONNRESET", "ECONNABORTED", "EPIPE"],
  ...["EHOSTUNREACH", "EHOSTDOWN", "ENETUNREACH", "ENETDOWN", "EADDRNOTAVAIL", "EAFNOSUPPORT"],
]);

/**
 * Opens a connection that has proven to lead to the named host at a public address. One inner address among those of
 * the name refuses the whole host.
 */
export async function openVerifiedConnection(
  request: Pick<ValidatedTransportRequest, "hostname" | "port">,
  signal: AbortSignal,
  ports: ConnectionPorts,
): Promise<VerifiedConnection> {
  const ways = await admittedAddresses(request.hostname, signal, ports.resolveHost ?? defaultResolveHost);
  const resolvedAddresses = Object.freeze(ways.map(({ address }) => address));
  for (const way of ways) {
    try {
      const socket = await connectVerified(way, request, signal, ports);
      const connectedAddress = socket.remoteAddress ?? way.address;
      return { socket, resolvedAddresses, connectedAddress, viaProxy: way.proxy !== undefined };
    } catch (error) {
      signal.throwIfAborted();
      if (error instanceof PluginNetworkTransportError) throw error;
      if (!RETRYABLE.has((error as NodeJS.ErrnoException).code ?? "")) throw unverified();
    }
  }
  throw unavailable("native-connect-failed", "The plugin network host could not be reached.");
}

async function admittedAddresses(
  hostname: string,
  signal: AbortSignal,
  resolveHost: ResolveHost,
): Promise<readonly ResolvedAddress[]> {
  const found = await untilAborted(
    resolveHost(hostname).catch(() => []),
    signal,
  );
  if (found.length === 0) {
    throw unavailable("native-resolution-failed", "The plugin network host could not be resolved.");
  }
  if (found.length > MAX_ADDRESSES || !found.every(({ address }) => isPublicNetworkAddress(address))) {
    throw unavailable("native-resolution-denied", "The plugin network host resolved to a non-public address.");
  }
  return found;
}

async function connectVerified(
  { address, proxy }: ResolvedAddress,
  { hostname, port }: Pick<ValidatedTransportRequest, "hostname" | "port">,
  signal: AbortSignal,
  { dial = connect, trustedCa }: ConnectionPorts,
): Promise<TLSSocket> {
  signal.throwIfAborted();
  const tunnel = proxy && (await openTunnel(proxy, { hostname, port }, signal));
  return new Promise((resolve, reject) => {
    const socket = dial({
      ...(tunnel ? { socket: tunnel } : { host: address, port }),
      servername: hostname,
      ALPNProtocols: ["http/1.1"],
      minVersion: "TLSv1.2",
      // Else an environment variable could turn it off.
      rejectUnauthorized: true,
      ...(trustedCa !== undefined && { ca: trustedCa }),
    });
    const settle = (error?: unknown) => {
      clearTimeout(timer);
      signal.removeEventListener("abort", onAbort);
      socket.off("secureConnect", onSecure);
      if (error === undefined) {
        socket.off("error", settle);
        return resolve(socket);
      }
      // A socket that is being destroyed may still fail, and nobody else listens.
      socket.destroy();
      reject(error);
    };
    const onAbort = () => settle(signal.reason);
    const onSecure = () => {
      const peer = canonicalizeNetworkAddress(socket.remoteAddress);
      if (!socket.authorized) return settle(unverified());
      if (tunnel || (peer !== null && peer === canonicalizeNetworkAddress(address))) return settle();
      settle(unavailable("native-peer-mismatch", "The plugin network connection reached an unexpected peer."));
    };
    const timer = setTimeout(
      () => settle(Object.assign(new Error("connect timeout"), { code: "ETIMEDOUT" })),
      connectMilliseconds,
    );
    signal.addEventListener("abort", onAbort, { once: true });
    socket.on("error", settle);
    socket.on("secureConnect", onSecure);
  });
}

function unverified(): PluginNetworkTransportError {
  return unavailable("native-tls-unverified", "The plugin network host failed TLS validation.");
}

function unavailable(reason: string, message: string): PluginNetworkTransportError {
  return new PluginNetworkTransportError("transport-unavailable", reason, message);
}
