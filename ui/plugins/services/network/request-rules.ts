/*
 * Turns a plug-in's request into a frozen one with defaults filled in, canonical header names and
 * the body as bytes, or throws an error naming the broken rule. The checks run in the order
 * headers, body, path, query, credential, so a request that breaks several rules is refused for
 * the first of them. They look at the request alone and keep no state between calls.
 */
import { utf8Length } from "../../../../shared/fs/paths";
import { nestsDeeperThan } from "../../../../shared/json/bounds";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import type { PluginNetworkRequestDto } from "../../../records/plugin-api/method-values";
import { CREDENTIAL_HEADERS, REQUEST_HEADERS } from "./headers";
import { PluginNetworkError } from "./network-error";

export type NetworkCredential = NonNullable<PluginNetworkRequestDto["credential"]>;

export interface ValidatedNetworkRequest {
  readonly connection: string;
  readonly path: string;
  readonly method: PluginNetworkRequestDto["method"];
  /**
   * One pair for each value, so a name with two values appears twice, in order.
   */
  readonly query: readonly (readonly [name: string, value: string])[];
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array<ArrayBuffer> | null;
  readonly responseType: PluginNetworkRequestDto["responseType"];
  readonly timeoutMs: number;
  readonly credential: NetworkCredential;
}

const MAX_JSON_DEPTH = 64;
const MAX_QUERY_NAME_BYTES = 256;
/**
 * Line breaks fall in this range, so a header value that passes can't begin another header.
 */
export const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;

/** Checks what the shape of a request can't tell. The gate has asked for that, and for what the manifest declares. */
export function validatePluginNetworkRequest(request: PluginNetworkRequestDto): ValidatedNetworkRequest {
  const { connection, path, method, query = {}, headers = {}, body, responseType } = request;
  const { timeoutMs = PLUGIN_LIMITS.networkTimeoutDefaultMilliseconds, credential = { type: "none" } } = request;
  const checkedHeaders = checkHeaders(headers);
  const encoded = encodeBody(body, method);
  checkPath(path);
  // The plug-in's headers are spread last, so its own Content-Type wins over the one derived from
  // the body.
  return Object.freeze({
    ...{ connection, path, method, responseType, timeoutMs },
    query: checkQuery(query),
    headers: Object.freeze({ ...(encoded && { "Content-Type": encoded.contentType }), ...checkedHeaders }),
    body: encoded?.bytes ?? null,
    credential: checkCredential(credential),
  });
}

function checkHeaders(headers: Readonly<Record<string, string>>): Readonly<Record<string, string>> {
  const entries = Object.entries(headers);
  // Names count as well as values: accept with 16,384 letters comes to 6 + 16,384 = 16,390 bytes.
  const bytes = entries.reduce((sum, [name, value]) => sum + utf8Length(name) + utf8Length(value), 0);
  if (entries.length > PLUGIN_LIMITS.networkHeaderItems || bytes > PLUGIN_LIMITS.networkHeaderBytes) {
    throw invalid("invalid-headers", "The request has too many headers.");
  }
  const checked = new Map<string, string>();
  for (const [name, value] of entries) {
    // Duplicates are found by canonical name, so accept and Accept in one request are refused
    // instead of one overwriting the other.
    const canonical = REQUEST_HEADERS.get(name.toLowerCase());
    if (canonical === undefined || checked.has(canonical) || CONTROL_CHARACTER.test(value)) {
      throw invalid("forbidden-header", "The request has a header that plugins may not send.");
    }
    checked.set(canonical, value);
  }
  return Object.fromEntries(checked);
}

function encodeBody(
  body: PluginNetworkRequestDto["body"],
  method: string,
): { readonly bytes: Uint8Array<ArrayBuffer>; readonly contentType: string } | null {
  if (body === undefined) return null;
  if (method === "GET" || method === "HEAD") {
    throw invalid("method-body-incoherent", `A ${method} request has no body.`);
  }
  if (body instanceof Uint8Array) {
    assertBodyFits(body.byteLength);
    // The copy keeps later changes to the plug-in's array out of the request. The size is checked
    // first, so too large an array is never copied.
    return { bytes: Uint8Array.from(body), contentType: "application/octet-stream" };
  }
  if (typeof body === "string") {
    // TextEncoder would silently replace a lone surrogate with U+FFFD and so send a different
    // text.
    if (!body.isWellFormed()) throw invalid("invalid-body", "The request’s body is no valid text.");
    // Text has at least as many bytes as characters.
    assertBodyFits(body.length);
    return { bytes: encodeText(body), contentType: "text/plain;charset=UTF-8" };
  }
  // Depth is checked before JSON.stringify, which recurses into the value. The size is known only
  // afterwards, so encodeText checks it.
  if (nestsDeeperThan(body, MAX_JSON_DEPTH)) throw invalid("invalid-body", "The request’s body is nested too deeply.");
  return { bytes: encodeText(JSON.stringify(body)), contentType: "application/json" };
}

function encodeText(text: string): Uint8Array<ArrayBuffer> {
  const bytes = new TextEncoder().encode(text);
  // A text that passed by its length can still be too long here, since é is one character but two
  // bytes.
  assertBodyFits(bytes.byteLength);
  return bytes;
}

function assertBodyFits(bytes: number): void {
  if (bytes <= PLUGIN_LIMITS.networkRequestBodyBytes) return;
  const message = "The plugin request body exceeds the 10 MiB limit.";
  throw new PluginNetworkError("size-limit", "request-body-limit", message);
}

/** The path may name a place on the approved origin, and nothing that leads out of it or hides where it leads. */
function checkPath(path: string): void {
  // A second slash would make the next part a host, and URL parsers read a backslash as a slash.
  // Their escaped forms are refused too, in either case.
  const isPlain = /^\/(?!\/)[^\\?#]*$/.test(path) && !/%2f|%5c/i.test(path);
  if (!isPlain || utf8Length(path) > PLUGIN_LIMITS.pathBytes || !path.split("/").every(isSafeSegment)) {
    throw invalid("invalid-path", "The request’s path is invalid.");
  }
}

function isSafeSegment(segment: string): boolean {
  try {
    // Dots are compared after decoding, so %2e%2E is caught as two dots. A broken escape such as a
    // lone % throws, which also refuses the path.
    const name = decodeURIComponent(segment);
    return name !== "." && name !== ".." && !CONTROL_CHARACTER.test(name);
  } catch {
    return false;
  }
}

function checkQuery(query: NonNullable<PluginNetworkRequestDto["query"]>): ValidatedNetworkRequest["query"] {
  const pairs = Object.entries(query).flatMap(([name, value]) => {
    if (name === "" || utf8Length(name) > MAX_QUERY_NAME_BYTES || CONTROL_CHARACTER.test(name)) {
      throw invalid("unsafe-query", "The request’s query has an invalid name.");
    }
    const values = typeof value === "string" ? [value] : value;
    // flatMap would drop such a name without a word.
    if (values.length === 0) throw invalid("invalid-query", "The request’s query has a name without a value.");
    return values.map((each) => [name, each] as const);
  });
  const isShort = pairs.every(([, value]) => utf8Length(value) <= PLUGIN_LIMITS.pathBytes);
  // The limit counts pairs and not names, so a list of 101 values uses up 101 items.
  if (pairs.length > PLUGIN_LIMITS.networkQueryItems || !isShort) {
    throw invalid("invalid-query", "The request’s query is too long.");
  }
  return Object.freeze(pairs);
}

function checkCredential(credential: NetworkCredential): NetworkCredential {
  // Only this type lets the plug-in name the header, which must be in a list separate from that of
  // ordinary request headers.
  if (credential.type !== "header") return credential;
  const name = CREDENTIAL_HEADERS.get(credential.name.toLowerCase());
  if (name !== undefined) return { ...credential, name };
  throw invalid("invalid-credential-reference", "Secrets may not be sent in this header.");
}

function invalid(reason: string, message: string): PluginNetworkError {
  return new PluginNetworkError("invalid-input", reason, message);
}
