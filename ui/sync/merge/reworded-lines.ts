import { reconcileText } from "../../note/text/reconcile-text";

type Texts = readonly [base: string | null, ours: string, theirs: string];

/** To look for more lines takes long, and so many aren't small changes. */
const MAX_REWORDED = 100;

/**
 * The texts with the same words in each item and heading that either side has changed, wherever it stands now. A task
 * that is ticked here, and there gets another place and another word, is then one task that somebody has moved.
 */
export function withSameWords(texts: Texts): Texts {
  const [base, ours, theirs] = texts;
  if (base === null) return texts;
  const versions = [base, ours, theirs].map((text) => text.split("\n"));
  const [old, left, right] = versions.map((lines) => new Set(lines)) as [Set<string>, Set<string>, Set<string>];
  const changed = new Set([...old].filter((line) => !(left.has(line) && right.has(line)) && MARKER.test(line)));
  if (changed.size === 0 || changed.size > MAX_REWORDED) return texts;
  const places = versions.map((lines) => lines.filter((line) => changed.has(line) || !old.has(line)));
  const merged = versions.map(() => new Map<string, string>());
  for (const line of changed) {
    const isIt = (one: string) => one === line || (!changed.has(one) && hasWordsOf(one, line));
    const found = places.map((lines) => lines.filter(isIt));
    // Nobody could tell which of several it is.
    if (found.some(({ length }) => length !== 1)) continue;
    const [before, mine, other] = found.map(([one]) => `${one}\n`) as [string, string, string];
    const parts = reconcileText(before, mine, other);
    const [part] = parts;
    if (parts.length !== 1 || part?.kind !== "agreed" || part.text.indexOf("\n") !== part.text.length - 1) continue;
    for (const [side, [one]] of found.entries()) merged[side]!.set(one!, part.text.slice(0, -1));
  }
  const textOf = (lines: readonly string[], side: number) =>
    lines.map((line) => merged[side]!.get(line) ?? line).join("\n");
  return versions.map(textOf) as [string, string, string];
}

/** Items, tasks and headings. Other lines may have taken in the next one. */
const MARKER = /^\s*(?:[-*+]|\d+([.)])|(#)+)\s+(?:\[.\]\s+)?(?=.*[\p{L}\p{N}])/u;
const GOES_ON = /^[\p{L}\p{N}]/u;

/** Whether a line is of the same kind as another one, and begins with all that this says. */
function hasWordsOf(line: string, other: string): boolean {
  const [one, wanted] = [MARKER.exec(line), MARKER.exec(other)];
  if (!one || !wanted || one[1] !== wanted[1] || one[2] !== wanted[2]) return false;
  const [words, all] = [line.slice(one[0].length), other.slice(wanted[0].length).trimEnd()];
  return words.startsWith(all) && !GOES_ON.test(words.slice(all.length));
}
