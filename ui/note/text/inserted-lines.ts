import { diffTextToEdits } from "./diff-text";

/**
 * Tells of each later state of a text whether the lines that were put into it stand there as they did. Where somebody has
 * written on in them, taking them out would leave only that.
 */
export function followInsertedLines(before: string, after: string): (now: string) => boolean {
  let shift = 0;
  let [from, words] = [0, ""];
  for (const { position, removed, inserted } of diffTextToEdits(before, after)) {
    const lines = inserted.replace(/^\n+|\n+$/g, "");
    if (lines.length > words.length) [from, words] = [position + shift + inserted.indexOf(lines), lines];
    shift += inserted.length - removed.length;
  }
  const standsAlone = (text: string, at: number) =>
    text.startsWith(words, at) &&
    [text[at - 1] ?? "\n", text[at + words.length] ?? "\n"].every((sign) => sign === "\n" || sign === "\r");
  // A part of a line, such as the next number of a list, goes from it as it came.
  if (words === "" || !standsAlone(after, from)) return () => true;
  return (now) => {
    let at = from;
    for (const { position, removed, inserted } of diffTextToEdits(after, now)) {
      if (position >= from + words.length) break;
      if (position + removed.length > from) return false;
      at += inserted.length - removed.length;
    }
    return standsAlone(now, at);
  };
}
