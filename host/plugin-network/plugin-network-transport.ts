/*
 * Validates a request, opens a verified TLS connection for it, speaks HTTP over that socket and
 * returns the answer frozen. One abort signal guards the whole way, shared by the deadline,
 * `cancel` and `cancelAll`. `inFlight` keeps its controller under the request's ID until the
 * request has settled, and `dispatch` destroys the socket however the exchange ends.
 */
import { type IncomingMessage, request as sendRequest } from "node:http";
import type { TLSSocket } from "node:tls";
import type { PluginNetworkTransportResponse } from "../../shared/bridge/plugin-network";
import { readBody } from "./response-body";
import { PluginNetworkTransportError, transportFailed } from "./transport-error";
import { type ValidatedTransportRequest, validatePluginNetworkTransportRequest } from "./transport-request";
import { type ConnectionPorts, openVerifiedConnection } from "./verified-connection";

/**
 * Sends the requests of plug-ins, each over a connection of its own. It follows no redirect: whether one may be
 * followed is decided where the approvals are known.
 */
export class PluginNetworkTransport {
  private readonly inFlight = new Map<string, AbortController>();

  constructor(private readonly ports: ConnectionPorts = {}) {}

  async request(value: unknown): Promise<PluginNetworkTransportResponse> {
    const request = validatePluginNetworkTransportRequest(value);
    const { requestId, timeoutMs } = request;
    // Stands before the `try`, whose `finally` would otherwise remove the entry of the request
    // that holds this ID.
    if (this.inFlight.has(requestId)) throw new PluginNetworkTransportError("invalid-input", "duplicate-request-id");
    const controller = new AbortController();
    this.inFlight.set(requestId, controller);
    // The time covers the lookup, the connection and the reading of the body alike.
    const timer = setTimeout(() => {
      const message = "The plugin network request timed out.";
      controller.abort(new PluginNetworkTransportError("timeout", "deadline", message));
    }, timeoutMs);
    try {
      return await this.dispatch(request, controller.signal);
    } catch (error) {
      // An abort may surface as any error of the socket or the reader. Throwing the signal's own
      // reason first keeps "timeout" and "cancelled" apart from a failed transport.
      controller.signal.throwIfAborted();
      throw error instanceof PluginNetworkTransportError ? error : transportFailed();
    } finally {
      clearTimeout(timer);
      this.inFlight.delete(requestId);
    }
  }

  cancel(requestId: string): void {
    const message = "The plugin network request was cancelled.";
    // An unknown ID is ignored. The entry stays until `request` has settled, so the ID isn't free
    // at once.
    this.inFlight.get(requestId)?.abort(new PluginNetworkTransportError("cancelled", "cancelled", message));
  }

  cancelAll(): void {
    for (const requestId of [...this.inFlight.keys()]) this.cancel(requestId);
  }

  private async dispatch(
    request: ValidatedTransportRequest,
    signal: AbortSignal,
  ): Promise<PluginNetworkTransportResponse> {
    const { socket, ...proof } = await openVerifiedConnection(request, signal, this.ports);
    try {
      const message = await exchange(request, socket, signal);
      // An answer to HEAD has no body, so none is read.
      const hasBody = request.method !== "HEAD";
      const { bodyChunks, transferBytes } = hasBody
        ? await readBody(message, signal)
        : { bodyChunks: Object.freeze([]), transferBytes: 0 };
      return Object.freeze<PluginNetworkTransportResponse>({
        status: message.statusCode ?? 0,
        headers: responseHeaders(message),
        bodyChunks,
        transferBytes,
        limitsEnforced: true,
        security: Object.freeze({
          ...proof,
          tlsHostname: request.hostname,
          tlsValidated: socket.authorized,
        }),
      });
    } finally {
      socket.destroy();
    }
  }
}

function exchange(
  { url, hostname, port, method, headers, body }: ValidatedTransportRequest,
  socket: TLSSocket,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    // Node gets the verified socket and neither looks up the name nor connects again, so the proof
    // describes the very connection in use. The transport's headers come after the plug-in's and
    // win over the same names. The port is left out of `host` when it is 443; with 8443 it reads
    // "api.example.com:8443".
    const outgoing = sendRequest({
      createConnection: () => socket,
      method,
      path: `${url.pathname}${url.search}`,
      setHost: false,
      signal,
      headers: {
        ...headers,
        host: port === 443 ? hostname : `${hostname}:${port}`,
        "accept-encoding": "identity",
        connection: "close",
        ...(body && { "content-length": String(body.byteLength) }),
      },
    });
    outgoing.on("error", reject);
    // Resolves once the headers are there; the body is still to be read.
    outgoing.on("response", resolve);
    outgoing.end(body);
  });
}

/** By their lower-case names. Cookies stay here: no request takes any along. */
function responseHeaders(message: IncomingMessage): Readonly<Record<string, string>> {
  const { "set-cookie": _cookies, ...headers } = message.headers;
  // Single values and lists are treated alike: ["a", "b"] becomes "a, b".
  const entries = Object.entries(headers).flatMap(([name, value]) =>
    value === undefined ? [] : [[name, [value].flat().join(", ")] as const],
  );
  return Object.freeze(Object.fromEntries(entries));
}
