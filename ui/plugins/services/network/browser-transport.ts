/*
 * Carries plug-in requests through fetch in two stages: the outer function accepts or refuses an
 * origin by exact string comparison, and the function it returns sends requests. A refusal is
 * thrown before any request exists. An accepted answer is passed on with its body unread, together
 * with a way to give that body up.
 */
import { PluginNetworkError } from "./network-error";
import type { ChooseTransport } from "./transport";

/** Sites that a page in a browser may ask for plug-ins. Each is reviewed before it comes here. */
const REVIEWED_ORIGINS: readonly string[] = [];

export interface BrowserTransportPorts {
  readonly fetchFn?: typeof fetch;
  readonly allowedOrigins?: readonly string[];
}

/** Carries requests where no host does: a browser proves nothing of the addresses behind a name. */
export function createBrowserPluginNetworkTransport(ports: BrowserTransportPorts = {}): ChooseTransport {
  const { fetchFn = fetch, allowedOrigins = REVIEWED_ORIGINS } = ports;
  return (origin) => {
    if (!allowedOrigins.includes(origin)) {
      const message = "This approved origin is not available in the browser build.";
      throw unavailable("browser-origin-not-allowlisted", message);
    }
    return async ({ url, method, headers, body, signal }) => {
      let response: Response;
      try {
        response = await fetchFn(url, {
          ...{ method, headers, body: body ? Uint8Array.from(body) : null, signal: signal ?? null },
          ...{ credentials: "omit", redirect: "manual", referrerPolicy: "no-referrer", cache: "no-store" },
        });
      } catch (error) {
        // If the signal ended the fetch, its own reason is thrown, so that a timeout or
        // cancellation doesn't pass for a failed transport.
        signal?.throwIfAborted();
        throw unavailable("transport-failed", "The plugin network request failed.", error);
      }
      const discard = () => void response.body?.cancel().catch(() => undefined);
      // Fetch hands over decoded bytes, so the size of a compressed transfer can't be counted
      // here. A missing header counts as "identity", while " GZIP " becomes "gzip" and is refused.
      const encoding = response.headers.get("content-encoding")?.trim().toLowerCase() ?? "";
      if (encoding !== "" && encoding !== "identity") {
        discard();
        const message = "The browser cannot independently enforce this compressed transfer limit.";
        throw unavailable("browser-compressed-transfer-unobservable", message);
      }
      const { status } = response;
      return { status, headers: Object.fromEntries(response.headers), body: response.body ?? [], discard };
    };
  };
}

function unavailable(reason: string, message: string, cause?: unknown): PluginNetworkError {
  return new PluginNetworkError("transport-unavailable", reason, message, cause);
}
