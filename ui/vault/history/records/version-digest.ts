import { digestOfText, hashOf } from "../../../../shared/json/digest";
import { decodeUtf8 } from "../../../note/text/decode-utf8";
import { locateHeader } from "../../../note/text/header-layout";

/**
 * The text without its `updated` and `id` lines in the header. They change without the person having written
 * anything, so two texts that differ only in them are one version.
 */
export function stripVolatileFrontmatter(text: string): string {
  const layout = locateHeader(text);
  if (!layout) return text;
  const lines = text.slice(layout.linesStart, layout.closingStart).split(/(?<=\n)/);
  const kept = lines.filter((line) => !/^(updated|id)\s*:/.test(line));
  return text.slice(0, layout.linesStart) + kept.join("") + text.slice(layout.closingStart);
}

/** Equal for two contents that count as one version of a note. */
export async function versionDigest(content: string | Uint8Array): Promise<string> {
  const text = typeof content === "string" ? content : decodeUtf8(content);
  // Not text: two such files must not become equal by their replacement characters.
  if (text === null) return hashOf(content as Uint8Array);
  return (await digestOfText(stripVolatileFrontmatter(text))).sha256;
}
