import { sha256Hex } from "../../../../shared/json/digest";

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
export function versionDigest(content: string | Uint8Array): string {
  if (typeof content === "string") return sha256Hex(stripVolatileFrontmatter(content));
  try {
    return sha256Hex(stripVolatileFrontmatter(strictUtf8.decode(content)));
  } catch {
    // Not text: two such files must not become equal by their replacement characters.
    return sha256Hex(content);
  }
}

const strictUtf8 = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
