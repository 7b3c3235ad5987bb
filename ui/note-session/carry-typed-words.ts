import * as Y from "yjs";
import { lastUpTo, type MovedLetters, type MovedPassage } from "./moved-text";
import { cut, newestCopy, type Passage, textOf, WrittenSince } from "./written-since";

type Step = Y.UndoManager["undoStack"][number];

/** What is known of a step from when it was made. */
export interface StepOrigin {
  readonly moved: readonly MovedPassage[];
  /** How far the document went before: whatever has later ids was written since. */
  readonly since: ReadonlyMap<number, number>;
}

/**
 * To undo a step that has moved text takes the new text away and brings the old one back: words that were typed into it since
 * would stay behind, in the midst of something else. So they are carried over to the old text, before it returns. To be
 * called in the transaction that undoes the step.
 */
export function carryTypedWords(transaction: Y.Transaction, text: Y.Text, step: Step, origin: StepOrigin): void {
  letGoOfCopies(transaction, step);
  const passages = origin.moved.map((letters) => letters.flatMap((one) => [...presentLetters(transaction, one)]));
  const written = new WrittenSince(transaction, text, step, origin.since);
  const moved = new Set(passages.flat().map(({ item }) => item));
  if (written.hasOthers()) {
    takeAlong(transaction, written, step, moved);
    leaveWhatIsBack(text, written, step);
  }
  // All are found before the first is carried: its copy is new, too.
  const found: CarriedWords[] = [];
  for (const letters of passages) {
    // A passage that somebody has deleted returns: nobody would miss it in time.
    if (letters.every(({ item }) => item.deleted)) continue;
    const typed = findTypedWords(written, letters);
    keepDeletions(step, letters, new Set(typed.map(({ beside }) => beside)));
    for (const { beside, isBefore, items } of typed) {
      const { client, clock } = beside.from;
      const letter = Y.createID(client, isBefore ? clock : clock + beside.words.length - 1);
      found.push({ items, letter, isBefore });
    }
  }
  found.push(...findLineEnds(transaction, written, step), ...findLinesAbove(transaction, written, step));
  keepSharedWords(transaction, written, step, moved);
  for (const words of found) carry(transaction, text, words);
  keepLineBreaks(transaction, written, step, moved);
}

/** Words that were carried over point to their copies, which go now. Without that they would count as being there. */
function letGoOfCopies(transaction: Y.Transaction, { insertions, deletions }: Step): void {
  Y.iterateDeletedStructs(transaction, deletions, (struct) => {
    if (struct instanceof Y.Item && struct.redone && Y.isDeleted(insertions, struct.redone)) struct.redone = null;
  });
}

/** Moved letters as they stand in the text now, and where they came from. */
interface PresentLetters {
  readonly item: Y.Item;
  readonly from: Y.ID;
  readonly words: string;
}

/**
 * Undo may have deleted the letters and written them anew, in other pieces. What is cut is cut in all copies: undo finds the
 * copy of a text by the text itself.
 */
function* presentLetters(transaction: Y.Transaction, { to, from, length }: MovedLetters): Generator<PresentLetters> {
  for (let done = 0; done < length; ) {
    const copies = [Y.getItemCleanStart(transaction, Y.createID(to.client, to.clock + done))];
    for (let next = copies[0]!.redone; next; next = copies.at(-1)!.redone)
      copies.push(Y.getItemCleanStart(transaction, next));
    const size = Math.min(length - done, ...copies.map((item) => item.length));
    for (const item of copies) cut(transaction, item, size);
    const old = Y.createID(from.client, from.clock + done);
    yield { item: copies.at(-1)!, from: old, words: oldWords(transaction, old, size) };
    done += size;
  }
}

/** Deleted text is kept as long as undo can bring it back. */
function oldWords({ doc }: Y.Transaction, { client, clock }: Y.ID, length: number): string {
  let words = "";
  while (words.length < length) {
    const at = clock + words.length;
    const item = Y.getItem(doc.store, Y.createID(client, at)) as Y.Item | Y.GC;
    const text = item instanceof Y.Item && textOf(item);
    words += (text || " ".repeat(item.length)).slice(at - item.id.clock);
  }
  return words.slice(0, length);
}

/** Cuts a text and all its copies at one place: undo finds the copy of a text by the text itself. */
function cutCopies(transaction: Y.Transaction, { client, clock }: Y.ID, offset: number): void {
  let next: Y.ID | null = Y.createID(client, clock + offset);
  while (next && next.clock < Y.getState(transaction.doc.store, next.client))
    next = Y.getItemCleanStart(transaction, next).redone;
}

/** Where a link leads, behind the signs that begin it. */
const LINK_TARGET = /(?<=\[\[)[^[\]|\n]+|(?<=\]\()[^()\n]+/g;
/** Hidden marks at the end of a line, by which links and maps find it. */
const LINE_MARKS = /(?:[ \t]{0,2}<!--(?:\^=|mm:)[\w-]+-->)+[ \t]*$/gm;

/**
 * A link of the step may lead to another name by now, as its note was renamed, and a line have got a mark. Both go with what the
 * step has written: alone, they would be left in the text as a bare name and as an empty line.
 */
function takeAlong(transaction: Y.Transaction, written: WrittenSince, step: Step, moved: ReadonlySet<Y.Item>): void {
  const isOfStep = (item: Y.Item) => written.isOwn(item) && !moved.has(item);
  const own: Y.Item[] = [];
  Y.iterateDeletedStructs(transaction, step.insertions, (struct) => {
    const item = struct instanceof Y.Item ? newestCopy(transaction, struct) : null;
    if (item && !item.deleted && isOfStep(item)) own.push(item);
  });
  const seen = new Set<Y.Item>();
  const passages: Passage[] = [];
  for (const item of own) {
    if (seen.has(item)) continue;
    const line = lineAround(item);
    for (const { item: next } of line) if (!textOf(next).includes("\n")) seen.add(next);
    const words = line.map(({ item: next }) => textOf(next)).join("");
    const isOwnAt = (at: number) => isOfStep(line[lastUpTo(line, at)]!.item);
    const targets = [...words.matchAll(LINK_TARGET)]
      .map(({ index, 0: { length } }) => ({ from: index, to: index + length }))
      .filter(({ from, to }) => isOwnAt(from - 1) || isOwnAt(to));
    const goes = (at: number) => isOwnAt(at) || targets.some(({ from, to }) => at >= from && at < to);
    const marks = [...words.matchAll(LINE_MARKS)]
      .map(({ index, 0: { length } }) => ({ from: index, to: index + length }))
      .filter(({ from }) => {
        const start = words.lastIndexOf("\n", from - 1) + 1;
        const letters = words
          .slice(start, from)
          .split("")
          .map((sign, at) => sign.trim() === "" || goes(start + at));
        return letters.length > 0 && letters.every(Boolean);
      });
    const ofOthers = line.filter(({ item: next }) => !written.isOwn(next));
    for (const { from, to } of [...targets, ...marks]) passages.push(...passagesIn(ofOthers, from, to));
  }
  const taken = passages.flatMap((passage) => written.takeOver(passage));
  const added = taken.map(({ id: { client, clock }, length }) => {
    const one = Y.createDeleteSet();
    one.clients.set(client, [{ clock, len: length }]);
    return one;
  });
  if (added.length > 0) step.insertions = Y.mergeDeleteSets([step.insertions, ...added]);
}

function passagesIn(line: ReturnType<typeof lineAround>, from: number, to: number): Passage[] {
  return line.flatMap(({ item, from: start }) => {
    const [first, end] = [Math.max(from - start, 0), Math.min(to - start, textOf(item).length)];
    const { client, clock } = item.id;
    return end > first ? { id: Y.createID(client, clock + first), length: end - first } : [];
  });
}

/** The items that show in the line of one, with where each begins. Those at the ends may reach into other lines. */
function lineAround(item: Y.Item): { readonly item: Y.Item; readonly from: number }[] {
  let first = item;
  do first = first.left ?? first;
  while (first.left && (first.deleted || !textOf(first).includes("\n")));
  const line: { item: Y.Item; from: number }[] = [];
  let from = 0;
  let isBehind = false;
  for (let next: Y.Item | null = first; next; next = next.right) {
    if (next.deleted) continue;
    line.push({ item: next, from });
    from += textOf(next).length;
    if (isBehind && textOf(next).includes("\n")) break;
    isBehind ||= next === item;
  }
  return line;
}

/** Words that others have put back already, as with an earlier state of the file, don't return once more. */
function leaveWhatIsBack(text: Y.Text, written: WrittenSince, step: Step): void {
  if (step.deletions.clients.size === 0) return;
  const back: Y.Item[] = [];
  let returning: Y.Item[] = [];
  const endPassage = () => {
    const [first, last] = [returning[0], returning.at(-1)];
    const words = returning.map(textOf).join("");
    const isBack =
      /[\p{L}\p{N}]/u.test(words) &&
      (standsBeside(written, first!, words, "left") || standsBeside(written, last!, words, "right"));
    if (isBack) back.push(...returning);
    returning = [];
  };
  for (let item = text._start; item; item = item.right) {
    if (returns(step, item)) returning.push(item);
    else if (!item.deleted && !written.isOwn(item) && returning.length > 0) endPassage();
  }
  if (returning.length > 0) endPassage();
  leaveDeleted(step, back);
}

/** Whether others have written words right there, or so near that the text reads as it would with them. */
function standsBeside(written: WrittenSince, item: Y.Item, words: string, side: "left" | "right"): boolean {
  let between = "";
  let beside = item;
  for (let next = item[side]; next && between.length <= words.length; next = beside[side]) {
    const kind = written.kindOf(next);
    // Its end is of another age, and stands between them now.
    if (side === "left" && next.right !== beside) continue;
    beside = next;
    if (kind === "gone" || kind === "own") continue;
    const found = textOf(next);
    if (kind === "typed")
      return side === "left" ? found + between === between + words : between + found === words + between;
    between = side === "left" ? found + between : between + found;
  }
  return false;
}

/** What was typed behind some moved letters or, at the beginning of a line, before them. */
interface TypedWords {
  readonly beside: PresentLetters;
  readonly isBefore: boolean;
  readonly items: readonly Y.Item[];
}

function findTypedWords(written: WrittenSince, letters: readonly PresentLetters[]): TypedWords[] {
  const places = new Map(letters.map((one) => [one.item, one]));
  const [first, last] = [letters[0]!, letters.at(-1)!];
  const typed: TypedWords[] = [{ beside: first, isBefore: true, items: typedBefore(written, first.item) }];
  let beside = first;
  let items: Y.Item[] = [];
  for (let item: Y.Item | null = first.item; item && places.size > 0; item = item.right) {
    const place = places.get(item);
    if (!place) {
      if (written.kindOf(item) === "typed") items.push(item);
      continue;
    }
    places.delete(item);
    typed.push({ beside, isBefore: false, items });
    items = [];
    beside = place;
  }
  if (!last.words.endsWith("\n"))
    typed.push({ beside: last, isBefore: false, items: restOfLine(written, last.item.right) });
  return typed.filter((words) => words.items.length > 0);
}

/** What was typed on to a line, from an item on. */
function restOfLine(written: WrittenSince, first: Y.Item | null): Y.Item[] {
  const items: Y.Item[] = [];
  for (let item = first; item; item = item.right) {
    const kind = written.kindOf(item);
    if (kind === "gone") continue;
    const lineBreak = textOf(item).indexOf("\n");
    if (kind === "typed" && lineBreak !== 0) {
      if (lineBreak > 0) written.cut(item, lineBreak);
      items.push(item);
    }
    if (lineBreak >= 0 || kind === "older") break;
  }
  return items;
}

/** What was typed at the beginning of a line. Before words within a line nobody knows what it belongs to. */
function typedBefore(written: WrittenSince, first: Y.Item): Y.Item[] {
  let start = first;
  while (start.left && (start.left.deleted || !textOf(start.left).includes("\n"))) start = start.left;
  const { left } = start;
  if (left && !written.isOwn(left)) {
    written.cut(left, textOf(left).lastIndexOf("\n") + 1);
    start = left.right!;
  }
  const items: Y.Item[] = [];
  for (let item = start; item !== first; item = item.right!) {
    const kind = written.kindOf(item);
    if (kind === "older") return [];
    if (kind === "typed") items.push(item);
  }
  return items;
}

/**
 * Where the lines below one were deleted, what is typed on to its end comes to stand behind them. It goes before them, or it
 * would end another line once they return.
 */
function findLineEnds(transaction: Y.Transaction, written: WrittenSince, step: Step): CarriedWords[] {
  const found: CarriedWords[] = [];
  Y.iterateDeletedStructs(transaction, step.deletions, (lines) => {
    if (!(lines instanceof Y.Item) || !returns(step, lines) || !textOf(lines).startsWith("\n")) return;
    let before = lines.left;
    while (before?.deleted && !returns(step, before)) before = before.left;
    if (!before || before.deleted || textOf(before).endsWith("\n")) return;
    const items = restOfLine(written, lines.right);
    if (items.length > 0) found.push({ items, letter: lines.id, isBefore: true });
  });
  return found;
}

/**
 * What was written in place of a line comes to stand behind it, and so do lines that others add above that. They go before
 * the old line, or the first of them would end it once it returns.
 */
function findLinesAbove(transaction: Y.Transaction, written: WrittenSince, step: Step): CarriedWords[] {
  const found: CarriedWords[] = [];
  Y.iterateDeletedStructs(transaction, step.deletions, (line) => {
    if (!(line instanceof Y.Item) || !returns(step, line)) return;
    let before = line.left;
    while (before && (before.deleted ? !returns(step, before) : written.isOwn(before))) before = before.left;
    if (before && (before.deleted || !textOf(before).endsWith("\n"))) return;
    let end = line;
    let next = line.right;
    for (; next?.deleted; next = next.right) if (returns(step, next)) end = next;
    if (textOf(end).endsWith("\n")) return;
    const items = wholeLines(written, next);
    if (items.length > 0) found.push({ items, letter: line.id, isBefore: true });
  });
  return found;
}

/** The lines that others have written among those of a step, from an item on that begins one. */
function wholeLines(written: WrittenSince, first: Y.Item | null): Y.Item[] {
  const items: Y.Item[] = [];
  let line: Y.Item[] = [];
  let isTyped = true;
  for (let item = first; item; item = item.right) {
    const kind = written.kindOf(item);
    if (kind === "gone") continue;
    if (kind === "older") break;
    if (kind === "own") {
      line = [];
      isTyped = textOf(item).endsWith("\n");
      continue;
    }
    const lineBreak = textOf(item).indexOf("\n");
    // It ends the line that returns: what follows stands below.
    if (lineBreak === 0 && line.length === 0) break;
    if (lineBreak > 0) written.cut(item, lineBreak + 1);
    if (isTyped) line.push(item);
    if (lineBreak < 0) continue;
    items.push(...line);
    line = [];
    isTyped = true;
  }
  return items;
}

/** Whether undoing a step brings back an item. */
function returns({ insertions, deletions }: Step, item: Y.Item): boolean {
  return !item.redone && Y.isDeleted(deletions, item.id) && !Y.isDeleted(insertions, item.id);
}

/** Scripts that part their words by blanks. In others every neighbour would belong to the same word. */
const LETTERS = /(?:(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}])[\p{L}\p{M}\p{N}_])+/u;
const WORD_START = new RegExp(`^${LETTERS.source}`, "u");
const WORD_END = new RegExp(`${LETTERS.source}$`, "u");
/** Whatever is longer is no word, and takes long to look through. */
const LONGEST_WORD = 100;

/** How many letters of the word at one end of a text stand in it. */
function wordAt(text: string, end: "left" | "right"): number {
  const word = end === "left" ? WORD_START.exec(text.slice(0, LONGEST_WORD)) : WORD_END.exec(text.slice(-LONGEST_WORD));
  return word?.[0].length ?? 0;
}

/**
 * Others may have mended a word of the step, or written it on. Without its own letters a piece of it would be left, so that the
 * word stays as a whole. What has moved goes back with its words instead.
 */
function keepSharedWords(
  transaction: Y.Transaction,
  written: WrittenSince,
  step: Step,
  moved: ReadonlySet<Y.Item>,
): void {
  const kept: Passage[] = [];
  Y.iterateDeletedStructs(transaction, step.insertions, (struct) => {
    if (!(struct instanceof Y.Item)) return;
    const item = newestCopy(transaction, struct);
    if (item.deleted || moved.has(item)) return;
    const words = textOf(item);
    const [start, end] = [wordAt(words, "left"), wordAt(words, "right")];
    if (start > 0 && isSharedWord(written, item, "left")) kept.push({ id: struct.id, length: start });
    if (end > 0 && isSharedWord(written, item, "right")) {
      const { client, clock } = struct.id;
      kept.push({ id: Y.createID(client, clock + words.length - end), length: end });
    }
  });
  keep(transaction, step, kept);
}

/** Undo leaves these letters of the step. */
function keep(transaction: Y.Transaction, step: Step, passages: readonly Passage[]): void {
  for (const { id, length } of passages) for (const end of [0, length]) cutCopies(transaction, id, end);
  if (passages.length > 0) step.insertions = without(step.insertions, passages);
}

/**
 * Others may have written into a line that the step has made. Without its line break, their words would come to stand in the
 * line beside it.
 */
function keepLineBreaks(
  transaction: Y.Transaction,
  written: WrittenSince,
  step: Step,
  moved: ReadonlySet<Y.Item>,
): void {
  const kept: Passage[] = [];
  Y.iterateDeletedStructs(transaction, step.insertions, (struct) => {
    if (!(struct instanceof Y.Item)) return;
    const item = newestCopy(transaction, struct);
    if (item.deleted || moved.has(item)) return;
    const text = textOf(item);
    const { client, clock } = struct.id;
    for (const [side, other, at] of [
      ["right", "left", text.lastIndexOf("\n")],
      ["left", "right", text.indexOf("\n")],
    ] as const) {
      const parts = at >= 0 && hasTypedWords(written, item, side) && !meetsLineBreak(written, step, item, other);
      if (parts) kept.push({ id: Y.createID(client, clock + at), length: 1 });
    }
  });
  keep(transaction, step, kept);
}

/** Whether others have written words on the line that goes on beside an item. */
function hasTypedWords(written: WrittenSince, item: Y.Item, side: "left" | "right"): boolean {
  for (let next = item[side]; next; next = next[side]) {
    const kind = written.kindOf(next);
    if (kind === "gone") continue;
    if (kind === "older") return false;
    const lines = textOf(next).split("\n");
    if (kind === "typed" && lines.at(side === "left" ? -1 : 0)!.trim() !== "") return true;
    if (lines.length > 1) return false;
  }
  return false;
}

/** Whether a line begins or ends beside an item once the step is undone. */
function meetsLineBreak(written: WrittenSince, step: Step, item: Y.Item, side: "left" | "right"): boolean {
  for (let next = item[side]; next; next = next[side]) {
    if (next.deleted ? !returns(step, next) : written.isOwn(next)) continue;
    return side === "left" ? textOf(next).endsWith("\n") : textOf(next).startsWith("\n");
  }
  return true;
}

/** Whether the word at one end of an item goes on with letters that others have written since. */
function isSharedWord(written: WrittenSince, item: Y.Item, side: "left" | "right"): boolean {
  let beside = item;
  for (let next = item[side]; next; next = beside[side]) {
    const kind = written.kindOf(next);
    // Its end is of another age, and stands between them now.
    if (side === "left" && next.right !== beside) continue;
    beside = next;
    if (kind === "gone") continue;
    const length = wordAt(textOf(next), side === "left" ? "right" : "left");
    if (length === 0) return false;
    if (kind === "typed") return true;
    if (length < next.length) return false;
  }
  return false;
}

/** Letters that somebody has deleted since from a moved line don't return with it. All of a line does, if nothing took its place. */
function keepDeletions(step: Step, letters: readonly PresentLetters[], typedBeside: ReadonlySet<PresentLetters>): void {
  let deleted: { readonly id: Y.ID; readonly length: number }[] = [];
  let hasWords = false;
  const endLine = () => {
    if (hasWords) leaveDeleted(step, deleted);
    deleted = [];
    hasWords = false;
  };
  for (const one of letters) {
    let { client, clock } = one.from;
    for (const [index, line] of one.words.split("\n").entries()) {
      if (index > 0) endLine();
      if (line !== "" && one.item.deleted) deleted.push({ id: Y.createID(client, clock), length: line.length });
      hasWords ||= line !== "" && !one.item.deleted;
      clock += line.length + 1;
    }
    hasWords ||= typedBeside.has(one);
  }
  endLine();
}

function leaveDeleted(step: Step, passages: readonly Passage[]): void {
  if (passages.length > 0) step.deletions = without(step.deletions, passages);
}

type IdRanges = Step["deletions"];

function without(ranges: IdRanges, passages: readonly Passage[]): IdRanges {
  // The transaction that made the step holds the same set.
  const left = Y.mergeDeleteSets([ranges]);
  const sorted = [...passages].sort((a, b) => a.id.clock - b.id.clock);
  for (const client of new Set(passages.map(({ id }) => id.client))) {
    const gone = sorted.filter(({ id }) => id.client === client).map(({ id, length }) => [id.clock, id.clock + length]);
    const parts: { readonly clock: number; readonly len: number }[] = [];
    let at = 0;
    for (const { clock, len } of left.clients.get(client) ?? []) {
      let from = clock;
      while (at < gone.length && gone[at]![1]! <= from) at += 1;
      for (let next = at; next < gone.length && gone[next]![0]! < clock + len; next += 1) {
        const [start, end] = gone[next] as [number, number];
        if (start > from) parts.push({ clock: from, len: start - from });
        from = Math.max(from, end);
      }
      if (from < clock + len) parts.push({ clock: from, len: clock + len - from });
    }
    left.clients.set(client, parts);
  }
  return left;
}

/** Typed words, and the letter of deleted text before or behind which they belong. */
interface CarriedWords {
  readonly items: readonly Y.Item[];
  readonly letter: Y.ID;
  readonly isBefore: boolean;
}

/** Writes copies of the words in their new place, and points them to these: whoever undoes the typing finds them. */
function carry(transaction: Y.Transaction, text: Y.Text, { items, letter, isBefore }: CarriedWords): void {
  const { store, clientID } = transaction.doc;
  let left = isBefore ? Y.getItemCleanStart(transaction, letter).left : Y.getItemCleanEnd(transaction, store, letter);
  for (const item of items) {
    if (item.deleted) continue;
    const right = left ? left.right : text._start;
    const id = Y.createID(clientID, Y.getState(store, clientID));
    const copy = new Y.Item(id, left, left?.lastId ?? null, right, right?.id ?? null, text, null, item.content.copy());
    copy.integrate(transaction, 0);
    item.redone = id;
    item.delete(transaction);
    left = copy;
  }
}
