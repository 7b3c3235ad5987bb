import type { PinnedResponse } from "./pinned-request";

/** The first value of a header, by its lower-case name; "" when there is none. */
export function headerValue(headers: Readonly<Record<string, unknown>>, name: string): string {
  const value = Object.entries(headers).find(([key]) => key.toLowerCase() === name)?.[1];
  const first = Array.isArray(value) ? value[0] : value;
  return typeof first === "string" ? first : "";
}

/** A content type without its parameters. */
export function mediaType(contentType: string): string {
  return (contentType.split(";", 1)[0] ?? "").trim().toLowerCase();
}

/** Whether a content type is one of those accepted; "image/*" accepts every image. */
export function contentTypeMatches(contentType: string, accept: string | readonly string[]): boolean {
  const actual = mediaType(contentType);
  if (actual === "") return false;
  return [accept].flat().some((entry) => {
    const accepted = mediaType(entry);
    return accepted.endsWith("/*") ? actual.startsWith(accepted.slice(0, -1)) : actual === accepted;
  });
}

/** The whole body, unless it is longer than it may be. */
export async function readBody(response: PinnedResponse, maxBytes: number, signal: AbortSignal): Promise<Uint8Array> {
  const tooLong = () => new Error(`Native response exceeds the ${maxBytes}-byte limit.`);
  try {
    if (Number.parseFloat(headerValue(response.headers, "content-length")) > maxBytes) throw tooLong();
    const chunks: Uint8Array[] = [];
    let length = 0;
    for await (const chunk of response.body) {
      signal.throwIfAborted();
      const bytes = typeof chunk === "string" ? Buffer.from(chunk) : chunk;
      length += bytes.byteLength;
      if (length > maxBytes) throw tooLong();
      chunks.push(bytes);
    }
    return new Uint8Array(Buffer.concat(chunks, length));
  } catch (error) {
    response.discard();
    throw error;
  }
}

/** Where a page says early on how it is written. */
const DECLARED_WITHIN_BYTES = 2048;

/** The text of a page, in the encoding that its own head declares. */
export function decodeHtml(bytes: Uint8Array): string {
  const head = new TextDecoder("latin1").decode(bytes.subarray(0, DECLARED_WITHIN_BYTES));
  const label = /<meta[^<>]+charset\s*=\s*["']?([\w-]+)/i.exec(head)?.[1] ?? "utf-8";
  try {
    return new TextDecoder(label).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes);
  }
}
