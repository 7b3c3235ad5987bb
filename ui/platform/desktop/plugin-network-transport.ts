/*
 * Hands a plug-in's request to the host through the bridge and accepts the reply only after
 * checking its shape and size. A request gets its own id, under which an abort signal can cancel
 * it while the host is working. Replies pass through `checkedResponse`, which either throws or
 * builds a frozen answer. Failures that the host describes and replies that can't be accepted
 * surface as `PluginTransportError`, whereas a caller's own abort surfaces as an `AbortError`.
 */
import type {
  PluginNetworkBridge,
  PluginNetworkErrorCode,
  PluginNetworkReply,
  PluginNetworkTransportResponse,
} from "../../../shared/bridge/plugin-network";
import { PLUGIN_NETWORK_LIMITS as LIMITS } from "../../../shared/plugin-network/limits";

const TIMEOUT_MS = 60_000;
/**
 * Bounds the number of pieces by itself, since empty ones add nothing to the count of bytes.
 */
const MAX_CHUNKS = 16_384;

/**
 * Its keys also decide which codes from the host are recognised, in `checkedResponse`.
 */
const MESSAGES: Readonly<Record<PluginNetworkErrorCode, string>> = {
  "invalid-input": "The plugin network request is invalid.",
  "transport-unavailable": "The plugin network transport cannot reach this approved origin.",
  "size-limit": "The plugin network request exceeded a size limit.",
  timeout: "The plugin network request timed out.",
  cancelled: "The plugin network request was cancelled.",
};

/** A plug-in's request that failed on its way. */
export class PluginTransportError extends Error {
  /**
   * Differs from the class name, so code that compares `name` has to look for this text.
   */
  override readonly name = "PluginNetworkError";

  constructor(
    readonly code: PluginNetworkErrorCode,
    readonly reason: string,
    message = MESSAGES[code],
  ) {
    super(message);
  }
}

export interface DesktopNetworkRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: Uint8Array | null;
  readonly signal?: AbortSignal | null;
}

/** The answer with the proof of where it came from, which the caller checks before it uses the body. */
export interface DesktopNetworkResponse
  extends Pick<PluginNetworkTransportResponse, "status" | "headers" | "transferBytes" | "security"> {
  readonly body: readonly Uint8Array[];
  /**
   * The same array as `body`.
   */
  readonly transferBody: readonly Uint8Array[];
  readonly nativeLimits: typeof LIMITS;
}

export interface DesktopPluginNetworkTransport {
  readonly kind: "native";
  readonly capabilities: Readonly<Record<string, boolean>>;
  request(request: DesktopNetworkRequest): Promise<DesktopNetworkResponse>;
}

/** Carries the requests of plug-ins to the host, which resolves, connects and counts. */
export function createDesktopPluginNetworkTransport(bridge: PluginNetworkBridge): DesktopPluginNetworkTransport {
  // Counts per transport. Requests whose signal was aborted beforehand don't raise it.
  let requests = 0;
  return Object.freeze<DesktopPluginNetworkTransport>({
    kind: "native",
    capabilities: Object.freeze({
      publicAddressesOnly: true,
      tlsValidation: true,
      manualRedirects: true,
      cookieIsolation: true,
    }),
    async request({ url, method, headers, body, signal }) {
      if (signal?.aborted) throw abortError();
      const requestId = `plugin-network-${++requests}-${crypto.randomUUID()}`;
      const cancel = () => {
        // A failed cancellation is ignored, because the outcome is settled by the pending request
        // and the signal.
        bridge.cancel(requestId).catch(() => {});
      };
      signal?.addEventListener("abort", cancel, { once: true });
      let reply: PluginNetworkReply;
      try {
        // Headers and body are copied, so the caller can reuse its own objects meanwhile. An empty
        // array is still sent as a body; only a missing one becomes null.
        reply = await bridge.request({
          requestId,
          url,
          method,
          headers: { ...headers },
          body: body ? body.slice() : null,
          timeoutMs: TIMEOUT_MS,
        });
      } catch (error) {
        // After an abort, whatever the host threw is reported as the abort. Other errors pass
        // unchanged.
        throw signal?.aborted ? abortError() : error;
      } finally {
        // A signal may outlive this request, and a later abort must not cancel what has already
        // ended.
        signal?.removeEventListener("abort", cancel);
      }
      // The host may have answered although the abort came first.
      if (signal?.aborted) throw abortError();
      return checkedResponse(reply);
    },
  });
}

/**
 * Malformed replies end as "transport-unavailable" and excessive ones as "size-limit". The
 * declared transfer size is judged before the pieces are looked at.
 */
function checkedResponse(reply: PluginNetworkReply | null): DesktopNetworkResponse {
  if (typeof reply !== "object" || reply === null) throw invalidResponse();
  if (reply.ok !== true) {
    const { code, reason } = reply.error ?? {};
    // `Object.hasOwn` keeps inherited names such as "constructor" from passing as codes. The
    // reason must be 1 to 64 lower-case letters, digits or hyphens: "transfer-limit" passes, "Not
    // plain" doesn't.
    const isKnown = Object.hasOwn(MESSAGES, code) && typeof reason === "string" && /^[a-z0-9-]{1,64}$/.test(reason);
    throw isKnown ? new PluginTransportError(code, reason) : invalidResponse();
  }
  const { response } = reply;
  const { transferBytes, security, bodyChunks } = response ?? {};
  // Missing values, fractions and NaN fail here, before the comparison with the limit, which NaN
  // would slip past.
  if (response?.limitsEnforced !== true || !Number.isSafeInteger(transferBytes) || transferBytes < 0) {
    throw invalidResponse();
  }
  if (transferBytes > LIMITS.transferBytes) {
    throw new PluginTransportError(
      "size-limit",
      "transfer-limit",
      "The native plugin network bridge exceeded the 10 MiB transfer limit.",
    );
  }
  if (!Array.isArray(security?.resolvedAddresses)) throw invalidResponse();
  if (!Array.isArray(bodyChunks) || bodyChunks.length > MAX_CHUNKS) throw invalidResponse();
  let decodedBytes = 0;
  for (const chunk of bodyChunks) {
    if (!(chunk instanceof Uint8Array)) throw invalidResponse();
    decodedBytes += chunk.byteLength;
  }
  // Measures the pieces themselves: a reply may declare 3 transferred bytes and still carry a body
  // that is too long.
  if (decodedBytes > LIMITS.decodedResponseBytes) {
    throw new PluginTransportError(
      "size-limit",
      "decoded-response-limit",
      "The native plugin network bridge exceeded a 10 MiB response limit.",
    );
  }

  // Freezes the list, not the bytes in its pieces, which stay the host's own arrays.
  const body = Object.freeze([...bodyChunks]);
  // `viaProxy` may be absent and then becomes false below; the other values are passed on as they
  // came.
  const { connectedAddress, viaProxy, tlsHostname, tlsValidated } = security;
  return Object.freeze({
    status: response.status,
    headers: Object.freeze({ ...response.headers }),
    body,
    transferBody: body,
    transferBytes,
    security: Object.freeze({
      resolvedAddresses: Object.freeze([...security.resolvedAddresses]),
      connectedAddress,
      viaProxy: viaProxy === true,
      tlsHostname,
      tlsValidated,
    }),
    nativeLimits: LIMITS,
  });
}

function invalidResponse(): PluginTransportError {
  return new PluginTransportError(
    "transport-unavailable",
    "invalid-transport-response",
    "The plugin network transport returned an invalid response.",
  );
}

/**
 * Named like the platform's own aborts, which sets it apart from a "cancelled" refusal by the
 * host.
 */
function abortError(): DOMException {
  return new DOMException("Plugin network request cancelled.", "AbortError");
}
