/*
 * Reads a document line by line into block entries, and after a change moves the untouched ones
 * along while the lines of each changed range are read anew.
 */
import type { EditorState, Text, Transaction } from "@codemirror/state";
import { documentReading } from "../kit/structure/read-ahead";
import type { Replacement } from "./block-replacements";

interface LineEntries<Entry> {
  find(state: EditorState): readonly Entry[];
  follow(entries: readonly Entry[], transaction: Pick<Transaction, "changes" | "state">): readonly Entry[];
}

/** Finds what is drawn in place of single lines. After a change, only the changed lines are looked at again. */
export function lineEntries<Details extends object>(read: (line: string) => Details | null) {
  type Entry = Replacement & Details;
  const scan = (doc: Text, first: number, last: number): Entry[] => {
    const entries: Entry[] = [];
    let from = doc.line(first).from;
    for (const text of doc.iterLines(first, last + 1)) {
      const details = read(text);
      if (details) entries.push({ from, to: from + text.length, block: true, ...details });
      from += text.length + 1;
    }
    return entries;
  };
  const ofDocument = documentReading((doc) => scan(doc, 1, doc.lines));
  return {
    find: ({ doc }) => ofDocument(doc),
    follow(entries, { changes, state: { doc } }) {
      const found: Entry[] = [];
      for (const entry of entries) {
        // A change at either edge counts as touching, so an entry whose line grows at its end is
        // dropped here and read again below.
        if (changes.touchesRange(entry.from, entry.to)) continue;
        const from = changes.mapPos(entry.from, 1);
        // Nothing inside it changed, so its length holds: 10 to 14, moved to 13, ends at 17.
        found.push({ ...entry, from, to: entry.to + from - entry.from });
      }
      changes.iterChangedRanges((_fromA, _toA, fromB, toB) => {
        found.push(...scan(doc, doc.lineAt(fromB).number, doc.lineAt(toB).number));
      });
      found.sort((a, b) => a.from - b.from);
      // Two changes in one line read it twice. Sorting puts such twins side by side, and the first
      // stays.
      return found.filter((entry, index) => index === 0 || entry.from !== found[index - 1]!.from);
    },
  } satisfies LineEntries<Entry>;
}
