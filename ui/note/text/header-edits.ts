import type { Stretch } from "./header-reader";

export interface Edit extends Stretch {
  readonly insert: string;
}

/** A text after edits that don't overlap. Those in the same place are made in their order. */
export function applyEdits(source: string, edits: readonly Edit[]): string {
  let at = 0;
  const parts = [...edits]
    .sort((a, b) => a.from - b.from || a.to - b.to)
    .map(({ from, to, insert }) => {
      const before = source.slice(at, from);
      at = Math.max(at, to);
      return before + insert;
    });
  return parts.join("") + source.slice(at);
}
