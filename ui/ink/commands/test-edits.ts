/*
 * Turns arbitrary numbers into sheets that have been through a series of edits, for property
 * tests. The generator yields pairs of a command kind and four numbers, and these are resolved to
 * real ids only when the edits are made, against the sheet that the earlier edits left. So a pair
 * has no fixed meaning: dropping an edit from a series can make later ones hit other records. Each
 * command goes through `applyInkCommands`, and its sheet is the input of the next step.
 */
import fc from "fast-check";
import { InkCommandError, InkFormatError } from "../../records/ink/errors";
import { spreadOrderKeys } from "../../records/ink/order-keys";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkSheet, InkWord } from "../../records/ink/types";
import type { InkChange } from "../contracts/change";
import type { InkCommand, InkCommandFields, InkCommandKind } from "../contracts/command";
import { testPlacement, testSheet, testStroke } from "../layout/test-sheet";
import { keysBefore } from "../settlement/new-word";
import { applyInkCommands } from "./apply-commands";

const hard = { kind: "rowBreak", blankRowsAfter: 2 } as const;
const soft = { kind: "rowBreak", inferred: true, wrap: 900 } as const;
const space = { kind: "space", width: 120 } as const;
/**
 * New drawings from `makeDrawing` get the key "W", which sorts behind this "V".
 */
const figure = {
  id: "f",
  orderKey: "V",
  anchor: { kind: "flow", target: { kind: "item", id: "a1" }, dx: 5, dy: 5 },
} as const;
/** A page with everything that a page can hold. */
export const TEST_PAGE = testSheet(
  { a: [300, 300, 300, soft, 200, space, 200, hard, 100], b: [100, hard], c: [400, 400, 400] },
  { figures: [figure] },
);

/**
 * `anyEdits` draws each from 0 to 100. Most uses reduce them by a remainder, but some take them as
 * they are, such as `c` for an amount or an indent.
 */
type Picks = readonly [number, number, number, number];

/** Makes a command of a kind that has a good chance to be possible. The picks choose among what the sheet holds. */
function commandFor(sheet: InkSheet, kind: InkCommandKind, [a, b, c, d]: Picks, fresh: string): InkCommand | null {
  const order = inkSheetOrder(sheet);
  // Wraps around the list: 7 picks index 1 of three entries. An empty list gives undefined, which
  // callers must handle.
  const pick = <Item>(list: readonly Item[], at: number) => list[at % Math.max(1, list.length)];
  const words = order.allItems.filter((item): item is InkWord => item.kind === "word");
  const breaks = order.allItems.filter((item) => item.kind === "rowBreak");
  // Both picks can land on the same stroke, so the set drops the repeat, and `flatMap` drops a
  // missing stroke. The result has two, one or no ids.
  const strokeIds = [...new Set([pick(order.allStrokes, a), pick(order.allStrokes, b)])].flatMap((s) => s?.id ?? []);
  // Relies on the sheet having at least one paragraph, since its id is read without a check.
  const paragraph = pick(order.paragraphs, a)!;
  const items = order.items(paragraph.id);
  // Null, for no item to stand before, comes up when `b` is a multiple of 3 or the paragraph is
  // empty.
  const before = b % 3 === 0 ? null : (pick(items, c)?.id ?? null);
  // Without room for new keys a command is still made, with stand-by keys, and may then be
  // refused.
  const keys = keysBefore(items, before, 3) ?? ["1", "2", "3"];
  const allocate = (at: number) => ({ id: `${fresh}-${at}`, orderKey: keys[at]! });
  const word = (at: number, width = 60): InkWord => {
    const fields = { kind: "word", gapBefore: 20, box: { start: 0, end: width }, baselineOffset: 0 } as const;
    return { ...allocate(at), ...fields, paragraphId: paragraph.id };
  };
  const target = {
    kind: d % 2 ? "paragraph" : "rowBreak",
    id: d % 2 ? paragraph.id : (pick(breaks, b)?.id ?? ""),
  } as const;
  // Covers every word, because it isn't worked out here which words lose all their strokes.
  const ids = (prefix: string) => Object.fromEntries(words.map(({ id }) => [id, `${fresh}-${prefix}${id}`]));
  // After the last paragraph comes the first again, so on a page with a single paragraph this is
  // that same one.
  const next = pick(order.paragraphs, order.paragraphs.indexOf(paragraph) + 1)!;
  // The fields of all these kinds are built on each call, though one entry is read. An expression
  // that throws here would therefore break every kind, not just its own.
  const made: { readonly [Kind in InkCommandKind]?: InkCommandFields[Kind] | null } = {
    addInk: {
      words: [{ word: word(0), beforeId: before }],
      strokes: [testStroke(fresh, 40)],
      placements: [testPlacement(fresh, `${fresh}-0`)],
    },
    eraseStrokes: { strokeIds, closeGap: d % 2 === 0, spaceIds: ids("s") },
    joinWords: { leftId: pick(words, a)?.id ?? "", rightId: pick(words, a + 1)?.id ?? "" },
    makeDrawing: {
      strokeIds,
      figure: {
        id: fresh,
        orderKey: "W",
        anchor: { kind: "flow", target: { kind: "paragraph", id: next.id }, dx: c, dy: d },
      },
      spaceIds: ids("s"),
    },
    makeWriting: { strokeIds, word: word(0), beforeId: before },
    moveWords: {
      wordIds: words.slice(d % 3, (d % 3) + 1).map(({ id }) => id),
      paragraphId: paragraph.id,
      beforeId: before,
      orderKeys: Object.fromEntries(words.map(({ id }) => [id, keys[0]!])),
    },
    splitParagraph: {
      paragraphId: paragraph.id,
      beforeId: before,
      paragraph: { id: fresh, orderKey: `${paragraph.orderKey}V` },
    },
    joinParagraphs: {
      firstId: paragraph.id,
      secondId: next.id,
      orderKeys: Object.fromEntries(
        order.items(next.id).map(({ id }, at) => [id, keysBefore(items, null, at + 1)?.[at] ?? ""]),
      ),
    },
    rekey: {
      scope: { kind: "items", paragraphId: paragraph.id },
      keys: items.map(({ id }, at) => ({ id, orderKey: spreadOrderKeys(items.length)[at]! })),
    },
    insertSpace: {
      paragraphId: paragraph.id,
      beforeId: before,
      amount: c,
      allocation: allocate(1),
      leadingBreak: allocate(0),
    },
    deleteSpace: { itemIds: items.slice(b % 4, (b % 4) + 3).map(({ id }) => id), amount: c },
    insertLine: { paragraphId: paragraph.id, beforeId: before, allocation: allocate(0) },
    removeLine: { row: c % 14 },
    insertBreak: {
      paragraphId: paragraph.id,
      beforeId: before,
      allocation: allocate(0),
      blankRowsAfter: d % 3,
      inferred: d % 2 === 0,
    },
    removeBreak: { id: pick(breaks, a)?.id ?? "" },
    setIndent: { target, indent: c },
    setHang: { target, hang: c % 50 },
    writeBlankRow: { row: c % 14, words: [word(0)], trailingBreak: allocate(1) },
    setPage: { page: { ...sheet.page, width: 700 + 10 * c } },
    placeFigures: { figures: order.figures.map(({ id }) => ({ id, x: c, y: d })) },
    addLink: { id: fresh, strokeIds, target: { kind: "url", url: "example.com" } },
    addBookmark: { id: fresh, name: "Here", orderKey: "V", strokeIds },
  };
  const fields = made[kind];
  // The cast holds because the fields were looked up by this same `kind`.
  return fields ? ({ kind, ...fields } as InkCommand) : null;
}

/**
 * `satisfies` catches a wrong name but not a missing one. A further kind needs an entry here to be
 * drawn and one in `made` to have an effect.
 */
const KINDS = [
  "addInk",
  "eraseStrokes",
  "joinWords",
  "makeDrawing",
  "makeWriting",
  "moveWords",
  "splitParagraph",
  "joinParagraphs",
  "rekey",
  "insertSpace",
  "deleteSpace",
  "insertLine",
  "removeLine",
  "insertBreak",
  "removeBreak",
  "setIndent",
  "setHang",
  "writeBlankRow",
  "setPage",
  "placeFigures",
  "addLink",
  "addBookmark",
] as const satisfies readonly InkCommandKind[];

const number = fc.nat(100);
const edit = fc.tuple(fc.constantFrom(...KINDS), fc.tuple(number, number, number, number));
/** Any edits of the test page. */
export const anyEdits = fc.array(edit, { maxLength: 25 });

/** Makes those of the edits that are possible. */
export function makeEdits(
  edits: readonly (readonly [InkCommandKind, Picks])[],
  name = "n",
  onChange: (change: InkChange | null) => void = () => {},
): InkSheet {
  let sheet = TEST_PAGE;
  edits.forEach(([kind, picks], at) => {
    // The position counts skipped and refused edits too, so ids of one run don't repeat: the
    // fourth edit gets "n3". Runs whose ids must differ need different names.
    const action = commandFor(sheet, kind, picks, `${name}${at}`);
    if (!action) return;
    try {
      const result = applyInkCommands(sheet, { expected: sheet, actions: [action] });
      // Runs before the new sheet is taken over and inside the `try`: a callback that throws one
      // of the two ink errors drops the edit silently, while other errors reach the test.
      onChange(result.change);
      sheet = result.sheet;
    } catch (error) {
      // One that is refused changes nothing.
      if (!(error instanceof InkCommandError || error instanceof InkFormatError)) throw error;
    }
  });
  // `TEST_PAGE` itself if no edit was possible.
  return sheet;
}
