import * as Y from "yjs";

type Step = Pick<Y.UndoManager["undoStack"][number], "insertions" | "deletions">;

/**
 * What a step has moved was deleted in one place and written anew in another. To undo it takes the new text away and brings
 * the old one back: words that were typed into it since would stay behind, in the midst of something else. So they are
 * carried over to the old text, before it returns. To be called in the transaction that undoes the step.
 */
export function carryTypedWords(transaction: Y.Transaction, text: Y.Text, step: Step): void {
  letGoOfCopies(transaction, step);
  const { moved, old } = readTexts(transaction, text, step);
  for (const { text: words, typed, deleted } of moved) {
    for (const { at, item } of deleted) {
      const place = findPlace(words, at, old);
      if (place) keepDeleted(transaction, item, place);
    }
    for (const { at, items } of typed) {
      const place = findPlace(words, at, old);
      if (place) carry(transaction, text, items, place);
    }
  }
}

/** Words that were carried over point to their copies, which go now. Without that they would count as being there. */
function letGoOfCopies(transaction: Y.Transaction, { insertions, deletions }: Step): void {
  Y.iterateDeletedStructs(transaction, deletions, (struct) => {
    if (struct instanceof Y.Item && struct.redone && Y.isDeleted(insertions, struct.redone)) struct.redone = null;
  });
}

/** Text that the step has written in one go, and goes now. */
interface MovedText {
  text: string;
  readonly typed: { readonly at: number; readonly items: readonly Y.Item[] }[];
  readonly deleted: { readonly at: number; readonly item: Y.Item }[];
}

/** Text that the step has deleted, and that returns now. */
interface OldText {
  text: string;
  readonly items: { readonly from: number; readonly id: Y.ID }[];
}

function readTexts(transaction: Y.Transaction, text: Y.Text, step: Step) {
  const going = new Set<Y.Item>();
  Y.iterateDeletedStructs(transaction, step.insertions, (struct) => {
    if (struct instanceof Y.Item) going.add(newestCopy(transaction, struct));
  });
  const returning = new Set<Y.Item>();
  Y.iterateDeletedStructs(transaction, step.deletions, (struct) => {
    if (struct instanceof Y.Item && !struct.redone && !Y.isDeleted(step.insertions, struct.id)) returning.add(struct);
  });
  const moved: MovedText[] = [];
  const old: OldText[] = [];
  if (going.size === 0 || returning.size === 0) return { moved, old };

  const copied: Y.Item[] = [];
  for (let item = text._start; item; item = item.right) if (item.redone) copied.push(item);
  let last: Y.Item | null = null;
  /** What stands behind the last item of a moved text, and may have been typed into it. */
  let between: Y.Item[] = [];
  let isOldOpen = false;
  const endMoved = () => {
    const run = moved.at(-1);
    if (!last || !run || run.text.endsWith("\n")) return;
    // At its end only what is newer was typed into it.
    const { client, clock } = last.id;
    const older = between.findIndex(({ id }) => {
      const first = firstId(copied, id);
      return first.client !== client || first.clock < clock;
    });
    const items = older < 0 ? between : between.slice(0, older);
    if (items.length > 0) run.typed.push({ at: run.text.length, items });
  };
  for (let item = text._start; item; item = item.right) {
    if (going.has(item)) {
      const goesOn = between.length === 0 || (last !== null && isWrittenBehind(transaction, copied, item, last));
      if (!last || !goesOn) {
        endMoved();
        moved.push({ text: "", typed: [], deleted: [] });
      }
      const run = moved.at(-1)!;
      if (between.length > 0 && goesOn) run.typed.push({ at: run.text.length, items: between });
      between = [];
      last = item;
      if (item.deleted) run.deleted.push({ at: run.text.length, item });
      run.text += textOf(item);
    } else if (returning.has(item)) {
      if (!isOldOpen) old.push({ text: "", items: [] });
      isOldOpen = true;
      const run = old.at(-1)!;
      run.items.push({ from: run.text.length, id: item.id });
      run.text += textOf(item);
    } else if (!item.deleted) {
      isOldOpen = false;
      if (last) between.push(item);
    }
  }
  endMoved();
  return { moved, old };
}

/** The id under which a letter was first written. What undo brings back is a copy, and as old as that. */
function firstId(copied: readonly Y.Item[], { client, clock }: Y.ID): Y.ID {
  for (const { id, redone, length } of copied) {
    const offset = clock - redone!.clock;
    if (redone!.client === client && offset >= 0 && offset < length)
      return firstId(copied, Y.createID(id.client, id.clock + offset));
  }
  return Y.createID(client, clock);
}

/** Whether one item was written right behind another. Of a copy the first text tells: it stands behind what was typed since. */
function isWrittenBehind({ doc }: Y.Transaction, copied: readonly Y.Item[], item: Y.Item, other: Y.Item): boolean {
  if (item.origin && Y.compareIDs(item.origin, other.lastId)) return true;
  const first = Y.getItem(doc.store, firstId(copied, item.id)) as Y.Item | Y.GC;
  return first instanceof Y.Item && Y.compareIDs(first.origin, firstId(copied, other.lastId));
}

function newestCopy(transaction: Y.Transaction, item: Y.Item): Y.Item {
  let newest = item;
  while (newest.redone) newest = Y.getItemCleanStart(transaction, newest.redone);
  return newest;
}

/** A letter that was deleted since, and that nobody knows any more. */
const GONE = "\0";

function textOf({ content, length }: Y.Item): string {
  return content instanceof Y.ContentString ? content.str : GONE.repeat(length);
}

interface Place {
  readonly old: OldText;
  readonly at: number;
}

/** As far as this around a place two texts are compared. */
const MOST_COMPARED = 500;

/** The same place in the old texts: in the same line, and with the most in common around it. */
function findPlace(words: string, at: number, olds: readonly OldText[]): Place | null {
  const lineStart = at === 0 ? 0 : words.lastIndexOf("\n", at - 1) + 1;
  const lineFeed = words.indexOf("\n", at);
  const before = words.slice(lineStart, at);
  // A move may give a heading another level, and a text another indentation.
  const leastBefore = Math.min(before.length - /^[\s#>]*/.exec(before)![0].length, MOST_COMPARED);
  const leastAfter = Math.min((lineFeed < 0 ? words.length : lineFeed) - at, MOST_COMPARED);
  // Letters that nobody knows any more fit everywhere. They were moved only if they fill a line, among more that are known.
  const isUnsure = words.slice(at - leastBefore, at + leastAfter).includes(GONE);
  let most = 0;
  let place: Place | null = null;
  for (const old of olds) {
    for (const there of placesWith(old.text, words.slice(at - leastBefore, at), words.slice(at, at + leastAfter))) {
      const left = countShared(words, at - 1, old.text, there - 1, -1);
      const right = countShared(words, at, old.text, there, 1);
      if (left < leastBefore || right < leastAfter || left + right <= most) continue;
      const isLikely = () => isMostlyKnown(words.slice(at - left, at + right));
      if (isUnsure && !(fillsLine(old.text, there - leastBefore, there + leastAfter) && isLikely())) continue;
      most = left + right;
      place = { old, at: there };
      // No other can have more.
      if (most === 2 * MOST_COMPARED) return place;
    }
  }
  return place;
}

function isMostlyKnown(words: string): boolean {
  const letters = words.replace(/\s/g, "");
  return letters.replaceAll(GONE, "").length > letters.length / 2;
}

function fillsLine(text: string, from: number, to: number): boolean {
  const lineStart = from === 0 ? 0 : text.lastIndexOf("\n", from - 1) + 1;
  return /^[\s#>]*$/.test(text.slice(lineStart, from)) && (to === text.length || text[to] === "\n");
}

/** The places in a text that may have these words before and behind them. To compare all of a long text takes too long. */
function* placesWith(text: string, before: string, after: string): Generator<number> {
  const line = before + after;
  const known = line.split(GONE).reduce((longest, part) => (part.length > longest.length ? part : longest));
  const offset = before.length - line.indexOf(known);
  for (let from = 0; from <= text.length; from += 1) {
    from = text.indexOf(known, from);
    if (from < 0) return;
    yield from + offset;
  }
}

function countShared(a: string, fromA: number, b: string, fromB: number, step: 1 | -1): number {
  let count = 0;
  while (count < MOST_COMPARED) {
    const [one, other] = [a[fromA + count * step], b[fromB + count * step]];
    if (one === undefined || other === undefined || (one !== other && one !== GONE)) break;
    count += 1;
  }
  return count;
}

/** Words that were deleted from a moved line don't return with it. Whole lines do: nobody would miss them in time. */
function keepDeleted(transaction: Y.Transaction, item: Y.Item, { old, at }: Place): void {
  const { from, id } = old.items.findLast((one) => one.from <= at)!;
  const { length } = item;
  if (old.text.slice(at, at + length).includes("\n") || at + length > old.text.length) return;
  const start = Y.getItemCleanStart(transaction, Y.createID(id.client, id.clock + at - from));
  if (start.length > length)
    Y.getItemCleanEnd(transaction, transaction.doc.store, Y.createID(start.id.client, start.id.clock + length - 1));
  if (start.length === length) start.redone = item.id;
}

/** Writes copies of typed words at a place that returns, and points them to these: whoever undoes the typing finds them. */
function carry(transaction: Y.Transaction, text: Y.Text, items: readonly Y.Item[], { old, at }: Place): void {
  const { store, clientID } = transaction.doc;
  const { from, id } = old.items.findLast((one) => one.from <= at)!;
  const isEnd = at === old.text.length;
  const there = Y.createID(id.client, id.clock + at - from - (isEnd ? 1 : 0));
  let left = isEnd ? Y.getItemCleanEnd(transaction, store, there) : Y.getItemCleanStart(transaction, there).left;
  for (const item of items) {
    const right = left ? left.right : text._start;
    const copyId = Y.createID(clientID, Y.getState(store, clientID));
    const content = item.content.copy();
    const copy = new Y.Item(copyId, left, left?.lastId ?? null, right, right?.id ?? null, text, null, content);
    copy.integrate(transaction, 0);
    item.redone = copyId;
    item.delete(transaction);
    left = copy;
  }
}
