import { noteTitleProblem } from "../../../shared/fs/note-title";
import { suggestPortableName, utf8Length } from "../../../shared/fs/paths";

const EXTENSION = ".md";
const NAME_WITHOUT_TITLE = "Untitled";
/** File systems take 255 bytes. The rest is for a number behind an equal name and for temporary names. */
const MAX_NAME_BYTES = 200;

/** The file name of a note with this title: the title itself wherever it can be one. */
export function noteFilenameForTitle(title: string): string {
  // Half a character, as a title has that was cut within an emoji, would be stored under another name than it was given.
  const whole = title.replace(/\p{Surrogate}/gu, "");
  const name = noteTitleProblem(whole) === null ? whole : portableTitle(whole);
  return (cutToBytes(name, MAX_NAME_BYTES) || NAME_WITHOUT_TITLE) + EXTENSION;
}

/** Whether a file has the name that the note's title gives it, or that with the number of a namesake. */
export function isNamedAfterTitle(filename: string, title: string): boolean {
  const nameOf = (file: string) => file.replace(/\.[^.]+$/, "").normalize("NFC");
  const [name, wanted] = [nameOf(filename), nameOf(noteFilenameForTitle(title))];
  return name === wanted || (name.startsWith(wanted) && /^-\d+$/.test(name.slice(wanted.length)));
}

function portableTitle(title: string): string {
  const flat = title
    .replace(/\s+/g, " ")
    .replace(/[/\\\u007f]/g, "-")
    .replace(/^[ .]+/, "");
  return flat === "" ? "" : suggestPortableName(flat).replace(/(?<![ .])[ .]+$/, "");
}

/** Cuts between characters as people see them, never inside one. */
function cutToBytes(text: string, limit: number): string {
  if (utf8Length(text) <= limit) return text;
  let cut = "";
  let length = 0;
  for (const { segment } of new Intl.Segmenter(undefined, { granularity: "grapheme" }).segment(text)) {
    length += utf8Length(segment);
    if (length > limit) break;
    cut += segment;
  }
  return cut.replace(/(?<![ .])[ .]+$/, "");
}
