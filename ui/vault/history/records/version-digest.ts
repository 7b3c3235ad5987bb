import { bytesToHex } from "@noble/hashes/utils.js";

/**
 * The text without its `updated` and `id` lines in the header. They change without the person having written
 * anything, so two texts that differ only in them are one version.
 */
export function stripVolatileFrontmatter(text: string): string {
  if (!/^---\r?\n/.test(text)) return text;
  const lines = text.split("\n");
  const end = lines.findIndex((line, index) => index > 0 && line.trim() === "---");
  if (end < 0) return text;
  return lines.filter((line, index) => index === 0 || index >= end || !/^(updated|id)\s*:/.test(line)).join("\n");
}

/** Equal for two contents that count as one version of a note. */
export async function versionDigest(content: string | Uint8Array): Promise<string> {
  const digest = await crypto.subtle.digest("SHA-256", comparedBytes(content) as Uint8Array<ArrayBuffer>);
  return bytesToHex(new Uint8Array(digest));
}

function comparedBytes(content: string | Uint8Array): Uint8Array {
  const bytesOf = (text: string) => new TextEncoder().encode(stripVolatileFrontmatter(text));
  if (typeof content === "string") return bytesOf(content);
  try {
    return bytesOf(strictUtf8.decode(content));
  } catch {
    // Not text: two such files must not become equal by their replacement characters.
    return content;
  }
}

const strictUtf8 = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
