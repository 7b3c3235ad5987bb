import { hashOf } from "../../../../shared/json/digest";
import { decodeUtf8 } from "../../../note/text/decode-utf8";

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
export function versionDigest(content: string | Uint8Array): Promise<string> {
  const text = typeof content === "string" ? content : decodeUtf8(content);
  // Not text: two such files must not become equal by their replacement characters.
  if (text === null) return hashOf(content as Uint8Array);
  return hashOf(new TextEncoder().encode(stripVolatileFrontmatter(text)));
}
