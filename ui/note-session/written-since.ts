import * as Y from "yjs";
import { lastUpTo } from "./moved-text";

type Step = Y.UndoManager["undoStack"][number];

/** Letters that follow each other in the document, by the first of them. */
export interface Passage {
  readonly id: Y.ID;
  readonly length: number;
}

/** Tells the words that others have written since a step was made from its own and from older ones. */
export class WrittenSince {
  private readonly own = new Set<Y.AbstractStruct>();
  private copies: Copies | null = null;

  constructor(
    private readonly transaction: Y.Transaction,
    private readonly text: Y.Text,
    { insertions }: Step,
    private readonly since: ReadonlyMap<number, number>,
  ) {
    Y.iterateDeletedStructs(transaction, insertions, (struct) => {
      if (struct instanceof Y.Item) this.own.add(newestCopy(transaction, struct));
    });
  }

  /** What shows of an item, and whose it is. Cuts off what is of another age: texts that follow each other become one. */
  kindOf(item: Y.Item): "gone" | "own" | "typed" | "older" {
    if (item.deleted) return "gone";
    if (this.isOwn(item)) return "own";
    this.copies ??= findCopies(this.text);
    let { client, clock } = item.id;
    let length = item.length;
    for (;;) {
      const known = this.copies.get(client) ?? [];
      const at = lastUpTo(known, clock);
      const copy = known[at];
      if (copy && clock < copy.to) {
        length = Math.min(length, copy.to - clock);
        ({ client, clock } = { client: copy.of.client, clock: copy.of.clock + clock - copy.from });
        continue;
      }
      length = Math.min(length, (known[at + 1]?.from ?? Number.POSITIVE_INFINITY) - clock);
      const border = this.since.get(client) ?? 0;
      if (clock < border) length = Math.min(length, border - clock);
      this.cut(item, length);
      return clock < border ? "older" : "typed";
    }
  }

  isOwn(item: Y.Item): boolean {
    return this.own.has(item);
  }

  /** Whether there can be words of others at all. */
  hasOthers(): boolean {
    for (let item = this.text._start; item; item = item.right) {
      const { client, clock } = item.id;
      if (!item.deleted && !this.isOwn(item) && clock + item.length > (this.since.get(client) ?? 0)) return true;
    }
    return false;
  }

  /** Gives to the step what others have typed in a passage. */
  takeOver({ id: { client, clock }, length }: Passage): readonly Y.Item[] {
    const taken: Y.Item[] = [];
    for (let done = 0; done < length; ) {
      const part = Y.getItemCleanStart(this.transaction, Y.createID(client, clock + done));
      this.cut(part, length - done);
      if (this.kindOf(part) === "typed") taken.push(part);
      done += part.length;
    }
    for (const part of taken) this.own.add(part);
    return taken;
  }

  cut(item: Y.Item, length: number): void {
    cut(this.transaction, item, length);
  }
}

/** Text that undo has brought back, by its author: it is as old as when it was first written. */
type Copies = ReadonlyMap<number, readonly { readonly from: number; readonly to: number; readonly of: Y.ID }[]>;

function findCopies(text: Y.Text): Copies {
  const copies = new Map<number, { from: number; to: number; of: Y.ID }[]>();
  for (let item = text._start; item; item = item.right) {
    if (!item.redone) continue;
    const { client, clock } = item.redone;
    const known = copies.get(client) ?? [];
    known.push({ from: clock, to: clock + item.length, of: item.id });
    copies.set(client, known);
  }
  for (const known of copies.values()) known.sort((a, b) => a.from - b.from);
  return copies;
}

export function cut(transaction: Y.Transaction, { id, length }: Y.Item, size: number): void {
  if (length > size) Y.getItemCleanStart(transaction, Y.createID(id.client, id.clock + size));
}

export function newestCopy(transaction: Y.Transaction, item: Y.Item): Y.Item {
  let newest = item;
  while (newest.redone) newest = Y.getItemCleanStart(transaction, newest.redone);
  return newest;
}

export function textOf({ content }: Y.Item): string {
  return content instanceof Y.ContentString ? content.str : "";
}
