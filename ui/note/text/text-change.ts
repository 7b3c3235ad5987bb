import { diffTextToEdits, type TextEdit } from "./diff-text";
import { needsQuotes } from "./frontmatter-writer";
import type { Edit } from "./header-edits";
import type { WrittenText } from "./header-reader";
import type { TextPiece } from "./header-texts";
import type { FrontmatterValue } from "./records";

interface TextPlace {
  readonly lineEnd: string;
  /** Amid the items of a list in brackets, some signs need quotes. */
  readonly isInBrackets?: boolean;
}

/** Changes some words of a text in its header. Null when its present form can't hold the new text. */
export function changeText(
  source: string,
  written: WrittenText,
  next: FrontmatterValue,
  { lineEnd, isInBrackets = false }: TextPlace,
): readonly Edit[] | null {
  const { form, value, from, to } = written;
  if (typeof value !== "string" || typeof next !== "string" || value === "" || next === "") return null;
  if (form === "plain" && !staysPlain(value, next, isInBrackets)) return null;
  const inner = form === "quoted" ? 1 : 0;
  const { pieces = [{ text: value, from: from + inner, to: to - inner }] } = written;
  const edits = diffTextToEdits(value, next).map((edit) => {
    const { inserted, ...place } = placeIn(pieces, edit);
    const insert = encode(inserted, source, written, pieces, lineEnd);
    return insert === null ? null : { ...place, insert };
  });
  return edits.includes(null) ? null : (edits as Edit[]);
}

/** Words as they stand in a text of this form, or null where they can't. */
function encode(
  text: string,
  source: string,
  { form, from }: WrittenText,
  pieces: readonly TextPiece[],
  lineEnd: string,
): string | null {
  if (form === "quoted" && source[from] === '"') return JSON.stringify(text).slice(1, -1);
  if (form === "literal") {
    const start = pieces[0]!.from;
    const indent = start - source.lastIndexOf("\n", start - 1) - 1;
    return text.replaceAll("\n", lineEnd + " ".repeat(indent));
  }
  if (text.includes("\n")) return null;
  return form === "quoted" ? text.replaceAll("'", "''") : text;
}

/** Whether a text can be written without quotes where another one is. */
function staysPlain(old: string, next: string, isInBrackets: boolean): boolean {
  const isPlain = (text: string) => !needsQuotes(text) && !(isInBrackets && /[,[\]{}]/.test(text));
  if (isPlain(next.replaceAll("\n", " "))) return true;
  const link = /^\[\[([^[\]{},]+)\]\]$/;
  if (link.test(old)) return !needsQuotes(link.exec(next)?.[1] ?? "");
  // A map reads as one text. With other quotes in it, it would be none any more.
  const quotesOf = (text: string) => text.replace(old.includes("'") ? /[^"'\\]/g : /[^"\\]/g, "");
  return old[0] === "{" && /^\{.*\}$/s.test(next) && quotesOf(old) === quotesOf(next);
}

/** Where a change of a text stands in the header. A piece that isn't written as it reads goes as a whole. */
function placeIn(pieces: readonly TextPiece[], { position, removed, inserted }: TextEdit) {
  const end = position + removed.length;
  let [from, to, insert] = [-1, -1, inserted];
  let at = 0;
  for (const piece of pieces) {
    const { text } = piece;
    const isVerbatim = text.length === piece.to - piece.from;
    const [start, stop] = [position - at, end - at];
    at += text.length;
    // Words are added behind what stands before them, and not behind the break of a line.
    if (
      from < 0 &&
      start >= 0 &&
      (start < text.length || (start === text.length && (isVerbatim || piece === pieces.at(-1))))
    ) {
      from = isVerbatim ? piece.from + start : start === text.length ? piece.to : piece.from;
      if (!isVerbatim && start < text.length) insert = text.slice(0, start) + insert;
    }
    if (from >= 0 && stop <= text.length) {
      to = isVerbatim ? piece.from + stop : stop === 0 ? piece.from : piece.to;
      if (!isVerbatim && stop > 0) insert += text.slice(stop);
      break;
    }
  }
  return { from, to: Math.max(from, to), inserted: insert };
}
