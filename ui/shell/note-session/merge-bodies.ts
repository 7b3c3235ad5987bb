import { diff3Merge } from "node-diff3";

/**
 * Joins what was typed here and what another program wrote, both made from `base`. Where the two changed the same
 * words the typed ones stay; where both only added, both stay, the other program's first.
 */
export function mergeBodies(base: string, typed: string, written: string): string {
  if (typed === written || written === base) return typed;
  if (typed === base) return written;
  return mergeParts(base, typed, written, LINES, (o, a, b) => mergeParts(o, a, b, WORDS, keepTyped));
}

const LINES = /[^\n]*\n|[^\n]+/g;
const WORDS = /[\p{L}\p{M}\p{N}_]+|\s+|./gsu;

/** Words of longer passages aren't compared: it would take too long, and such passages have little in common. */
const MAX_COMPARED_LENGTH = 20_000;

type MergeConflict = (base: string, typed: string, written: string, before: string) => string;

function mergeParts(
  base: string,
  typed: string,
  written: string,
  parts: RegExp,
  mergeConflict: MergeConflict,
  before = "",
): string {
  if (parts === WORDS && typed.length + written.length + base.length > MAX_COMPARED_LENGTH) {
    return keepTyped(base, typed, written, before);
  }
  const split = (text: string): string[] => text.match(parts) ?? [];
  let merged = "";
  for (const { ok, conflict } of diff3Merge(split(typed), split(base), split(written), {
    excludeFalseConflicts: true,
  })) {
    merged += ok
      ? ok.join("")
      : mergeConflict(conflict.o.join(""), conflict.a.join(""), conflict.b.join(""), before + merged);
  }
  return merged;
}

function keepTyped(base: string, typed: string, written: string, before: string): string {
  if (base.trim() !== "" || written.trim() === "") return typed;
  // One of them may be on the way to the other, as when a text is read back while it is being typed.
  if (written.startsWith(typed)) return written;
  if (typed.startsWith(written)) return typed;
  if (/\s$/.test(written) || /^\s/.test(typed)) return written + typed;
  const startsLine = before === "" || before.endsWith("\n");
  return `${written}${startsLine ? "\n" : " "}${typed}`;
}
