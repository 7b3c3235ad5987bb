/*
 * Makes a plug-in's edits in one pass over the body. They are sorted by their ranges, and `at`
 * marks how much of the old body is used up, so no offset has to be shifted for earlier edits.
 * Ranges count UTF-16 units, while the size limits are measured with `utf8Length`.
 */
import { utf8Length } from "../../../../shared/fs/paths";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import type { PluginTextEdit } from "../operations/plugins";

const { textEditItems, textEditInsertedBytes, noteBodyBytes } = PLUGIN_LIMITS;

/** A text with all edits made, each in a range of the text as it was. */
export function withPluginTextEdits(body: string, edits: readonly PluginTextEdit[]): string {
  if (edits.length > textEditItems) throw new TypeError(`Text edits must contain at most ${textEditItems} ranges.`);
  const sorted = [...edits].sort((a, b) => a.from - b.from || a.to - b.to);
  let text = "";
  let at = 0;
  let inserted = 0;
  for (const [index, { from, to, insert }] of sorted.entries()) {
    const isRange = Number.isSafeInteger(from) && Number.isSafeInteger(to) && 0 <= from && from <= to;
    if (!isRange || to > body.length) throw new TypeError("Text edits require valid half-open UTF-16 body ranges.");
    const before = sorted[index - 1];
    // Two edits at one place have no clear order if one only inserts. After 2–2, an edit of 2–5
    // passes `from < at` but is refused here; 0–2 followed by 2–2 is fine.
    const isSamePlace = before?.from === from && (before.from === before.to || from === to);
    if (from < at || isSamePlace) throw new TypeError("Text edit ranges must not overlap.");
    inserted += utf8Length(insert);
    text += body.slice(at, from) + insert;
    at = to;
  }
  if (inserted > textEditInsertedBytes) {
    throw new RangeError("Inserted text exceeds the plugin structural-edit limit.");
  }
  text += body.slice(at);
  if (utf8Length(text) > noteBodyBytes)
    throw new RangeError("The edited note body exceeds the plugin note-body limit.");
  return text;
}
