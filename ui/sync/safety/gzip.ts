export function gzipStreamsAvailable(): boolean {
  return typeof CompressionStream === "function" && typeof DecompressionStream === "function";
}

export function gzipBytes(bytes: Uint8Array): Promise<Uint8Array> {
  return throughStream(bytes, new CompressionStream("gzip"));
}

/** Fails as soon as more comes out than `limit` bytes: little packed data can hold a great deal. */
export function gunzipWithLimit(bytes: Uint8Array, limit = Number.MAX_SAFE_INTEGER): Promise<Uint8Array> {
  if (!Number.isSafeInteger(limit) || limit < 0) {
    throw new RangeError("gzip output limit must be a non-negative safe integer");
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
  writer.write(bytes as Uint8Array<ArrayBuffer>).catch(() => {});
  writer.close().catch(() => {});
  const reader = stream.readable.getReader();
  const chunks: Uint8Array[] = [];
  let length = 0;
  for (let read = await reader.read(); !read.done; read = await reader.read()) {
    length += read.value.length;
    if (length > limit) {
      await reader.cancel();
      throw new RangeError("gzip output exceeds limit");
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
