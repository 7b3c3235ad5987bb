import { isPlainObject } from "../../shared/json/values";
import { parseIpv4, parseIpv6 } from "../../shared/plugin-network/address";
import { PLUGIN_NETWORK_LIMITS } from "../../shared/plugin-network/limits";
import { PluginNetworkTransportError } from "./transport-error";

export const PLUGIN_NETWORK_TRANSPORT_LIMITS = Object.freeze({
  ...PLUGIN_NETWORK_LIMITS,
  timeoutMinMilliseconds: 1_000,
  timeoutMaxMilliseconds: 60_000,
  /** No name of an ordinary service leads to more. */
  resolvedAddresses: 32,
  connectMilliseconds: 10_000,
});

export interface ValidatedTransportRequest {
  readonly requestId: string;
  readonly url: URL;
  readonly hostname: string;
  readonly port: number;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array | null;
  readonly timeoutMs: number;
}

const MEMBERS = "body,headers,method,requestId,timeoutMs,url";
const MAX_URL_CHARACTERS = 8_192;
/** What the channel that cancels requests takes, too. */
export const REQUEST_ID = /^[\w-]{1,128}$/;
const METHODS: readonly unknown[] = ["GET", "HEAD", "POST", "PUT", "PATCH", "DELETE"];
const HEADER_NAME = /^[A-Za-z0-9!#$%&'*+.^_`|~-]+$/;
const UNSAFE_IN_HEADER = /[^\t\u0020-\u007e\u0080-\u00ff]/;
/** What the transport says itself, what would change where a message ends, and what other requests left behind. */
const FORBIDDEN_HEADERS = new Set([
  ...["host", "accept-encoding", "connection", "content-length", "keep-alive"],
  ...["transfer-encoding", "te", "trailer", "upgrade", "expect", "http2-settings"],
  ...["cookie", "cookie2"],
]);

/** Checks a request as if nobody had before: the interface runs the code that asks for it. */
export function validatePluginNetworkTransportRequest(value: unknown): ValidatedTransportRequest {
  if (!isPlainObject(value) || Object.keys(value).sort().join(",") !== MEMBERS) throw refusal("invalid-request");
  const { requestId, method, timeoutMs } = value;
  if (typeof requestId !== "string" || !REQUEST_ID.test(requestId)) throw refusal("invalid-request-id");
  const url = checkUrl(value["url"]);
  const hostname = url.hostname.toLowerCase();
  if (hostname === "" || parseIpv4(hostname) || parseIpv6(hostname)) throw refusal("ip-literal-denied");
  if (typeof method !== "string" || !METHODS.includes(method)) throw refusal("invalid-method");
  const headers = checkHeaders(value["headers"]);
  const body = checkBody(value["body"], method);
  const { timeoutMinMilliseconds: min, timeoutMaxMilliseconds: max } = PLUGIN_NETWORK_TRANSPORT_LIMITS;
  const isInTime = Number.isSafeInteger(timeoutMs) && Number(timeoutMs) >= min && Number(timeoutMs) <= max;
  if (!isInTime) throw refusal("invalid-timeout");
  const port = url.port === "" ? 443 : Number(url.port);
  return Object.freeze({ requestId, url, hostname, port, method, headers, body, timeoutMs: Number(timeoutMs) });
}

function checkUrl(value: unknown): URL {
  const isAddress = typeof value === "string" && value.length <= MAX_URL_CHARACTERS && URL.canParse(value);
  const url = isAddress ? new URL(value) : null;
  if (url?.protocol !== "https:" || url.username !== "" || url.password !== "" || url.hash !== "") {
    throw refusal("invalid-url");
  }
  return url;
}

function checkHeaders(value: unknown): Readonly<Record<string, string>> {
  if (!isPlainObject(value)) throw refusal("invalid-headers");
  const entries = Object.entries(value);
  const { headerItems, headerBytes } = PLUGIN_NETWORK_TRANSPORT_LIMITS;
  if (entries.length > headerItems) throw refusal("request-header-limit");
  const seen = new Set<string>();
  let bytes = 0;
  const headers = entries.map(([name, text]) => {
    const known = name.toLowerCase();
    if (!HEADER_NAME.test(name) || seen.has(known)) throw refusal("invalid-header-name");
    if (FORBIDDEN_HEADERS.has(known) || known.startsWith("proxy-")) throw refusal("forbidden-header");
    if (typeof text !== "string" || UNSAFE_IN_HEADER.test(text)) throw refusal("invalid-header-value");
    seen.add(known);
    bytes += Buffer.byteLength(name) + Buffer.byteLength(text);
    if (bytes > headerBytes) throw refusal("request-header-limit");
    return [name, text] as const;
  });
  return Object.freeze(Object.fromEntries(headers));
}

function checkBody(value: unknown, method: string): Uint8Array | null {
  if (value === null) return null;
  if (!(value instanceof Uint8Array) || method === "GET" || method === "HEAD") throw refusal("invalid-body");
  if (value.byteLength > PLUGIN_NETWORK_TRANSPORT_LIMITS.requestBodyBytes) {
    const message = "The plugin network request body exceeds its limit.";
    throw new PluginNetworkTransportError("size-limit", "request-body-limit", message);
  }
  return Uint8Array.from(value);
}

function refusal(reason: string): PluginNetworkTransportError {
  return new PluginNetworkTransportError("invalid-input", reason);
}
