/*
 * Turns a transport's answer into the frozen result that a plug-in receives. Headers are filtered
 * first, a declared length is held against the transfer limit, the body is then gathered under a
 * running byte count, and the bytes end as raw bytes, text or JSON. An answer refused or finished
 * before its body is touched has that body discarded, so that the transport can let go of it.
 */
import { concatBytes } from "@noble/hashes/utils.js";
import { isPlainJsonValue, nestsDeeperThan } from "../../../../shared/json/bounds";
import { deepFreeze } from "../../../note/properties/plain-data";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import type { PluginNetworkRequestDto, PluginNetworkResponseDto } from "../../../records/plugin-api/method-values";
import { filterResponseHeaders } from "./headers";
import { PluginNetworkError } from "./network-error";
import type { TransportResponse } from "./transport";

const MAX_JSON_DEPTH = 64;
const WITHOUT_BODY = new Set([204, 205, 304]);
const { networkTransferBytes, networkDecodedResponseBytes } = PLUGIN_LIMITS;
const MAX_BYTES = Math.min(networkTransferBytes, networkDecodedResponseBytes);

/** Reads an answer within its limits, in the form that the plug-in has asked for. */
export async function readNetworkResponse(
  response: TransportResponse,
  method: string,
  responseType: PluginNetworkRequestDto["responseType"],
): Promise<PluginNetworkResponseDto> {
  const { status } = response;
  const headers = filterResponseHeaders(response.headers);
  if (method === "HEAD") {
    response.discard?.();
    return Object.freeze({ status, headers, body: null });
  }
  // A missing or malformed length becomes NaN, which compares false, so such an answer goes on to
  // the real count in readBoundedBody. This test spares reading a body that already declares too
  // much.
  if (Number(headers["content-length"]) > networkTransferBytes) {
    response.discard?.();
    const message = "The plugin network response exceeds the 10 MiB transfer limit.";
    throw new PluginNetworkError("size-limit", "transfer-limit", message);
  }
  const bytes = await readBoundedBody(response.body);
  // A 204 has its body read too, but answers null. Otherwise a JSON request would fail here, since
  // an empty string doesn't parse.
  const body = WITHOUT_BODY.has(status) ? null : decodeResponseBody(bytes, responseType);
  return Object.freeze({ status, headers, body });
}

async function readBoundedBody(body: TransportResponse["body"]): Promise<Uint8Array> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of body) {
    length += chunk.byteLength;
    // Counted before the chunk is kept, so the held bytes never pass the limit. Throwing inside
    // the loop also calls the iterator's return method, if it has one, which ends a half-read
    // body.
    if (length > MAX_BYTES) {
      const message = "The plugin network response exceeds a 10 MiB limit.";
      throw new PluginNetworkError("size-limit", "decoded-response-limit", message);
    }
    chunks.push(chunk);
  }
  return concatBytes(...chunks);
}

function decodeResponseBody(
  bytes: Uint8Array,
  responseType: PluginNetworkRequestDto["responseType"],
): PluginNetworkResponseDto["body"] {
  if (responseType === "bytes") return bytes;
  let text: string;
  try {
    // Without fatal, broken bytes would silently become replacement characters instead of an
    // error.
    text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    throw invalid("invalid-response-encoding", "The plugin network response is not valid UTF-8.");
  }
  return responseType === "text" ? text : parseJson(text);
}

function parseJson(text: string): PluginNetworkResponseDto["body"] {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw invalid("invalid-json-response", "The plugin network response is not valid JSON.");
  }
  if (nestsDeeperThan(value, MAX_JSON_DEPTH)) {
    throw invalid("invalid-json-response", "The plugin network response has invalid JSON structure.");
  }
  // A number can be too large to be one.
  if (!isPlainJsonValue(value)) {
    // JSON.parse reads 1e999 as Infinity without complaint, so a successful parse doesn't settle
    // this.
    throw invalid("invalid-json-response", "The plugin network response is not finite JSON.");
  }
  return deepFreeze(value) as PluginNetworkResponseDto["body"];
}

function invalid(reason: string, message: string): PluginNetworkError {
  return new PluginNetworkError("invalid-input", reason, message);
}
