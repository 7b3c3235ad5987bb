import { gunzipSync } from "fflate";
import { Slices } from "../../../shared/slices";

/** A stream takes much longer to begin than a note to be unpacked. */
const SHORT_PACKED_BYTES = 16 * 1024;

/** No byte of gzip holds more. */
const MOST_PACKED = 1032;

export function gzipStreamsAvailable(): boolean {
  return typeof CompressionStream === "function" && typeof DecompressionStream === "function";
}

export function gzipBytes(bytes: Uint8Array): Promise<Uint8Array> {
  return throughStream(bytes, new CompressionStream("gzip"));
}

/**
 * Fails as soon as more comes out than `limit` bytes: little packed data can hold a great deal. Whether they are the bytes
 * that were packed, the caller finds out.
 */
export async function gunzipWithLimit(bytes: Uint8Array, limit = Number.MAX_SAFE_INTEGER): Promise<Uint8Array> {
  if (!Number.isSafeInteger(limit) || limit < 0) {
    throw new RangeError("gzip output limit must be a non-negative safe integer");
  }
  if (bytes.length <= SHORT_PACKED_BYTES) {
    // Room is taken for as much as the last four bytes say, and more than fits there doesn't come out.
    const [size = 0] = new Uint32Array(bytes.slice(-4).buffer);
    if (size > Math.min(limit, bytes.length * MOST_PACKED)) throw tooMuch();
    return gunzipSync(bytes);
  }
  return throughStream(bytes, new DecompressionStream("gzip"), limit);
}

async function throughStream(
  bytes: Uint8Array,
  stream: CompressionStream | DecompressionStream,
  limit = Number.POSITIVE_INFINITY,
): Promise<Uint8Array> {
  const writer = stream.writable.getWriter();
  // What goes wrong shows where the result is read.
  writeInSlices(writer, bytes).catch(() => {});
  const reader = stream.readable.getReader();
  const chunks: Uint8Array[] = [];
  let length = 0;
  for (let read = await reader.read(); !read.done; read = await reader.read()) {
    length += read.value.length;
    if (length > limit) {
      await reader.cancel();
      throw tooMuch();
    }
    chunks.push(read.value);
  }
  const result = new Uint8Array(length);
  let at = 0;
  for (const chunk of chunks) {
    result.set(chunk, at);
    at += chunk.length;
  }
  return result;
}

function tooMuch(): RangeError {
  return new RangeError("gzip output exceeds limit");
}

const PART_BYTES = 256 * 1024;

/** The stream works on each part at once, in this thread. */
async function writeInSlices(writer: WritableStreamDefaultWriter<BufferSource>, bytes: Uint8Array): Promise<void> {
  const slices = new Slices();
  for (let at = 0; at < bytes.length; at += PART_BYTES) {
    if (at > 0 && slices.due()) await slices.rest();
    await writer.write(bytes.subarray(at, at + PART_BYTES) as Uint8Array<ArrayBuffer>);
  }
  await writer.close();
}
