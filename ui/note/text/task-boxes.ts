import { readLineStart } from "./line-start";

/** The text with the task of a line, counted from 0, done or open. A line without one leaves it as it is. */
export function setTaskDone(text: string, lineIndex: number, isDone: boolean): string {
  const lines = text.split("\n");
  const line = lines[lineIndex] ?? "";
  const { box } = readLineStart(line);
  if (!box) return text;
  return lines
    .with(lineIndex, `${line.slice(0, box.at + 1)}${isDone ? "x" : " "}${line.slice(box.at + 1 + box.sign.length)}`)
    .join("\n");
}

/** Whether a text has a task in it. */
export function hasTasks(text: string): boolean {
  return text.includes("[") && text.split("\n").some((line) => readLineStart(line).box !== null);
}

/** How many lines on each side tell a task from others with the same words. */
const NEIGHBOURS = 3;

/**
 * The same for a task that is seen in `shown`: the whole text or a part of it, as it was a while ago. Null when the text
 * has no such task any more.
 */
export function setShownTaskDone(text: string, shown: string, lineIndex: number, isDone: boolean): string | null {
  const [lines, seen] = [text, shown].map((whole) => whole.split("\n").map(wordsOf)) as [string[], string[]];
  const likeness = (at: number) => {
    let equal = 0;
    for (let by = -NEIGHBOURS; by <= NEIGHBOURS; by += 1) if (lines[at + by] === seen[lineIndex + by]) equal += 1;
    return equal;
  };
  const [found] = lines
    .flatMap((line, at) => (line === seen[lineIndex] ? [{ at, likeness: likeness(at) }] : []))
    .sort((a, b) => b.likeness - a.likeness || Math.abs(a.at - lineIndex) - Math.abs(b.at - lineIndex));
  return found ? setTaskDone(text, found.at, isDone) : null;
}

/** A line without what may differ where it is shown: its anchor, its line end, and whether its task is done. */
function wordsOf(line: string): string {
  const { box } = readLineStart(line);
  const open = box ? `${line.slice(0, box.at)}[ ]${line.slice(box.at + box.sign.length + 2)}` : line;
  return open.replace(/\s*(?:<!--\^=[\w-]{8,}-->|(?<=\s)\^[A-Za-z\d-]+)?\s*$/, "");
}
