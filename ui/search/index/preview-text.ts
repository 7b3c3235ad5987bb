/*
 * Makes one line of plain words from the start of a Markdown note. The text is walked line by
 * line, with the open fence, the math block and the start of a block remembered from one line to
 * the next. Lines that pass are stripped of their markup and joined until there is enough, and the
 * result is cut at a word where possible.
 */
import { closesFence, type Fence, isInFence, openFence, openItemFence } from "../../note/text/fences";
import { readLineStart } from "../../note/text/line-start";
import { EMBED, MARKDOWN_LINK } from "../../note/text/plain-links";
import { PREVIEW_LENGTH, PREVIEW_SCAN_CHARS } from "./limits";

/** Lines without prose: rules, tables, addresses of links, and marks of columns. */
const SKIPPED_LINE = /^\s*(?:(?:[-*_]\s*){3,}|=+|\|.*|\[[^\]]+\]:\s.*|:{3,}.*)$/;

/** The prose at the beginning of a note in one line, for lists and cards. */
export function buildPreviewText(body: string, maxChars: number = PREVIEW_LENGTH): string {
  // A comment whose end lies beyond the cut is matched up to the end of the text, so its words
  // don't show.
  const text = body.slice(0, PREVIEW_SCAN_CHARS).replace(/<!--[\s\S]*?(?:-->|$)/g, " ");
  let output = "";
  let fence: Fence | null = null;
  let inMath = false;
  let startsBlock = true;
  for (const line of text.split(/\r?\n/)) {
    if (fence && isInFence(line, fence)) {
      if (closesFence(line, fence)) fence = null;
      continue;
    }
    // A line that no longer belongs to the open fence gets here too. It ends that fence and is
    // read like any other.
    fence = openFence(line) ?? openItemFence(line);
    const togglesMath = !fence && line.trim() === "$$";
    if (togglesMath) inMath = !inMath;
    if (fence || togglesMath || (!inMath && (line.trim() === "" || SKIPPED_LINE.test(line)))) {
      startsBlock = true;
      continue;
    }
    if (inMath) continue;
    const { quote, marker, level, textFrom } = readLineStart(line);
    const cleaned = cleanPreviewLine(line.slice(textFrom)).replace(/\s+/g, " ").trim();
    // Blocks are parted by a dot, unless the words before end in punctuation.
    const isNewBlock = startsBlock || quote !== "" || marker !== "" || level > 0;
    startsBlock = false;
    if (cleaned === "") continue;
    if (output === "") output = cleaned;
    else output += (isNewBlock && !/[.!?:;…,]$/.test(output) ? " · " : " ") + cleaned;
    if (output.length >= maxChars) break;
  }
  if (output.length <= maxChars) return output;
  const cut = output.slice(0, maxChars);
  // With 240 characters, a last space at 144 or before is ignored, and the word is cut.
  const space = cut.lastIndexOf(" ");
  return (space > maxChars * 0.6 ? cut.slice(0, space) : cut).trimEnd();
}

function cleanPreviewLine(words: string): string {
  return words
    .replace(EMBED, " ")
    .replace(/\[\[([^[\]|]*)(?:\|([^[\]]*))?\]\]/g, (_, target: string, alias?: string) => linkText(target, alias))
    .replace(MARKDOWN_LINK, "$1")
    .replace(/<\/?[A-Za-z][^<>]*>/g, " ")
    .replace(/(?:^|\s)\^[A-Za-z0-9-]+\s*$/, "")
    .replace(/`([^`]*)`/g, "$1")
    .replace(/\*\*|__|~~|==/g, "")
    .replace(/(^|[\s(])([*_])([^*_]+)\2(?=[\s).,;:!?]|$)/g, "$1$3");
}

function linkText(target: string, alias = ""): string {
  if (alias.trim() !== "") return alias;
  // "Note#Part" gives "Note", "#Part" gives "Part", and "#^abc" gives nothing.
  const [note = "", fragment = ""] = target.replace(/\\$/, "").split("#", 2);
  return note.trim() || (fragment.startsWith("^") ? "" : fragment);
}
