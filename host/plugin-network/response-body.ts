import type { IncomingMessage } from "node:http";
import { PassThrough, Transform, Writable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { createBrotliDecompress, createGunzip, createInflate } from "node:zlib";
import { PluginNetworkTransportError, transportFailed } from "./transport-error";
import { PLUGIN_NETWORK_TRANSPORT_LIMITS } from "./transport-request";

const { transferBytes: MAX_TRANSFER, decodedResponseBytes: MAX_DECODED } = PLUGIN_NETWORK_TRANSPORT_LIMITS;
/** A body that comes in more pieces is handed on in one. */
const MAX_CHUNKS = 1_024;

export interface ResponseBody {
  readonly bodyChunks: readonly Uint8Array[];
  readonly transferBytes: number;
}

/** Reads and decodes an answer, and stops at the first byte too many. */
export async function readBody(message: IncomingMessage, signal: AbortSignal): Promise<ResponseBody> {
  if (Number(message.headers["content-length"]) > MAX_TRANSFER) throw tooLarge("transfer-limit");
  const decoder = decoderFor(message.headers["content-encoding"]);
  let transferBytes = 0;
  let decodedBytes = 0;
  const chunks: Buffer[] = [];
  const counter = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      transferBytes += chunk.length;
      if (transferBytes > MAX_TRANSFER) done(tooLarge("transfer-limit"));
      else done(null, chunk);
    },
  });
  const collector = new Writable({
    write(chunk: Buffer, _encoding, done) {
      decodedBytes += chunk.length;
      if (decodedBytes > MAX_DECODED) return done(tooLarge("decoded-response-limit"));
      chunks.push(chunk);
      done();
    },
  });
  try {
    await pipeline(message, counter, decoder ?? new PassThrough(), collector, { signal });
  } catch (error) {
    if (error instanceof PluginNetworkTransportError) throw error;
    signal.throwIfAborted();
    throw decoder ? undecodable("The plugin network response could not be decoded.") : transportFailed();
  }
  return { bodyChunks: Object.freeze(chunks.length > MAX_CHUNKS ? [Buffer.concat(chunks)] : chunks), transferBytes };
}

/** Servers were asked to send bodies as they are. Some compress them all the same. */
function decoderFor(encoding: string | undefined): Transform | null {
  switch (encoding?.trim().toLowerCase() ?? "") {
    case "":
    case "identity":
      return null;
    case "gzip":
    case "x-gzip":
      return createGunzip();
    case "deflate":
      return createInflate();
    case "br":
      return createBrotliDecompress();
    default:
      throw undecodable("The plugin network response used an unsupported content encoding.");
  }
}

function undecodable(message: string): PluginNetworkTransportError {
  return new PluginNetworkTransportError("transport-unavailable", "invalid-response-encoding", message);
}

function tooLarge(reason: "transfer-limit" | "decoded-response-limit"): PluginNetworkTransportError {
  return new PluginNetworkTransportError("size-limit", reason, "The plugin network response exceeds its limit.");
}
