import { digestOfText } from "../../../shared/json/digest";
import { locateHeader } from "../../note/text/header-layout";
import { withoutUnlinedKeys } from "../../note/text/note-file";

/**
 * The text without `updated` and `id` in its header. They change without the person having written
 * anything, so two texts that differ only in them are one version.
 */
export function stripVolatileFrontmatter(text: string): string {
  const layout = locateHeader(text);
  if (!layout || layout.isBraced) return withoutUnlinedKeys(text, ["updated", "id"]);
  const lines = text.slice(layout.linesStart, layout.closingStart).split(/(?<=\n)/);
  const kept = lines.filter((line) => !/^(updated|id)\s*:/.test(line));
  return text.slice(0, layout.linesStart) + kept.join("") + text.slice(layout.closingStart);
}

/** Equal for two texts that count as one version of a note. */
export async function versionDigest(text: string): Promise<string> {
  return (await digestOfText(stripVolatileFrontmatter(text))).sha256;
}
