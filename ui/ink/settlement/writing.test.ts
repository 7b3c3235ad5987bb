/*
 * Writes on pages with TestPen and checks which word or drawing each stroke joins, how rows break
 * at several widths and whether strokes stay where they were put. Most tests write, settle the
 * last word and then read rows and moved. Others go on to erase strokes, undo and redo them, or
 * restore a run from stored JSON. The last one compares the layout after random strokes with one
 * built from a copy of the sheet. Coordinates take rows to be 100 units high.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { validateInkSheet } from "../../records/ink/validate";
import { createInkHistory } from "../changes/history";
import { applyInkCommands } from "../commands/apply-commands";
import type { InkCommand } from "../contracts/command";
import { layoutInkSheet } from "../layout/layout-cache";
import { buildInkLayout } from "../layout/layout-sheet";
import { copySheet, plainLayout } from "../layout/test-sheet";
import { buildSettlementContext } from "./context";
import { restoreInkRun } from "./runs";
import { TestPen } from "./test-pen";

describe("writing", () => {
  it("groups strokes into words and leaves them where the pen put them", () => {
    const pen = new TestPen();
    const [a, b, c] = [pen.word(0, 62), pen.word(0, 240), pen.word(1, 55)];
    // A dot, the bar of a letter, and a comma below the line.
    expect(pen.stroke(100, 20, 4, { height: 4 })).toBe(a);
    // The bar runs from 300 to 330, within the second word, which spans 240 to 390.
    expect(pen.stroke(300, 60, 30, { height: 0 })).toBe(b);
    // The comma starts at 208, 3 past the end of its word at 205, and still belongs to it.
    expect(pen.stroke(208, 195, 6, { height: 14 })).toBe(c);
    expect(pen.rows()).toEqual([`${a} ${b}`, c]);
    pen.settle();
    expect(pen.rows()).toEqual([`${a} ${b}`, c]);
    expect(pen.moved()).toEqual([]);
  });

  it("moves no word for a line below several of them", () => {
    const pen = new TestPen();
    for (const x of [62, 240, 420, 600]) pen.word(0, x);
    pen.settle();
    // Without the old state the line can't count as more of the last word.
    pen.state = null;
    // Runs from 235 to 585, so it lies under the second word and the third, 240 to 390 and 420 to
    // 570.
    pen.stroke(235, 90, 350, { height: 0 });
    pen.settle();
    expect(pen.moved()).toEqual([]);
  });

  it.each([
    ["one word", 180],
    ["two words", 360],
  ])("leaves a row as it is for a loop around %s, also once that is gone again", (_, width) => {
    const pen = new TestPen();
    for (const x of [62, 240, 420, 600]) pen.word(0, x);
    pen.settle();
    pen.state = null;
    const { items } = pen.sheet;
    // The loop starts at 225. A width of 180 ends it at 405, around the second word; 360 ends it
    // at 585, around the third as well.
    pen.stroke(225, 95, width, { height: 70, isLoop: true });
    expect(pen.moved()).toEqual([]);
    // Four words of three strokes used g0 to g11, so the loop is g12.
    const erase: InkCommand = { kind: "eraseStrokes", strokeIds: ["g12:s"], closeGap: false };
    expect(applyInkCommands(pen.sheet, { expected: pen.sheet, actions: [erase] }).sheet.items).toEqual(items);
  });

  it("makes room for a longer word in the place of one that was erased", () => {
    const pen = new TestPen();
    const [, old, next] = [62, 240, 420].map((x) => pen.word(0, x));
    pen.settle();
    pen.state = null;
    // The strokes of the second word, as each word takes three.
    const strokeIds = ["g3:s", "g4:s", "g5:s"];
    const erase: InkCommand = { kind: "eraseStrokes", strokeIds, closeGap: false, spaceIds: { [old!]: "space" } };
    pen.sheet = applyInkCommands(pen.sheet, { expected: pen.sheet, actions: [erase] }).sheet;
    // Six letters reach from 240 to 538, over the place where the next word began at 420. They
    // must form one word, and the next one has to give way.
    const letters = [240, 290, 340, 390, 440, 490].map((x) => pen.stroke(x, 80, 48));
    expect(new Set(letters).size).toBe(1);
    expect(layoutInkSheet(pen.sheet).items.get(next!)!.bounds.minX).toBeGreaterThan(538);
  });

  it("lets full rows flow on at other widths, and keeps lines that the person began", () => {
    const pen = new TestPen();
    // The remainder shifts the rows by 0, 7, 1 and 8, so their left edges differ a little, as in
    // handwriting, but by less than the indent tolerance.
    const fill = (row: number, count: number) =>
      Array.from({ length: count }, (_, at) => pen.word(row, 53 + at * 175 + ((row * 7) % 13), 150)).join(" ");
    const [first, second, third, last] = [fill(0, 5), fill(1, 5), fill(2, 2), fill(3, 3)];
    pen.settle();
    expect(pen.moved()).toEqual([]);
    expect(pen.rows()).toEqual([first, second, third, last]);
    // The third row ends at 379, where another word would have fitted, so the fourth row is a line
    // of its own even at 2500. The first two rows were full and flow on.
    expect(pen.rows(2500)).toEqual([`${first} ${second} ${third}`, last]);
    const narrow = pen.rows(500);
    expect(narrow.join(" ")).toBe([first, second, third, last].join(" "));
    // The first three rows hold 12 words, which make six pairs. The last row's 3 words start anew
    // and give 2 and 1.
    expect(narrow.map((row) => row.split(" ").length)).toEqual([2, 2, 2, 2, 2, 2, 2, 1]);
  });

  it("doesn't take a pause within a word for the end of it", () => {
    const pen = new TestPen();
    pen.word(0, 50, 700);
    // Flat and 20 wide, this bar is small enough to pass for a list mark if it is settled alone.
    const word = pen.stroke(55, 150, 20, { height: 0 });
    // The page is saved meanwhile.
    pen.settle();
    // The stroke starts 10 past the end of the bar and must join it although the run was settled.
    // A hard boundary left from that settling would split the single row expected at 2000.
    expect(pen.stroke(85, 180, 300)).toBe(word);
    const next = pen.word(1, 430);
    pen.settle();
    expect(pen.moved()).toEqual([]);
    expect(pen.rows(2000)).toHaveLength(1);
    expect(pen.rows(2000)[0]).toMatch(`${word} ${next}`);
  });

  it("starts anywhere on the page, and writes between and before what is there", () => {
    const pen = new TestPen();
    const below = pen.word(5, 300);
    const between = pen.word(2, 20);
    const last = pen.word(7, 900, 90);
    const before = pen.word(5, 60);
    const after = pen.word(5, 600);
    // Fits between neighbours that end at 450 and start at 600: it takes 480 to 570.
    const middle = pen.word(5, 480, 90);
    const top = pen.word(0, 120);
    pen.settle();
    // Rows without writing still count, so they show up as empty strings.
    expect(pen.rows()).toEqual([top, "", between, "", "", `${before} ${below} ${middle} ${after}`, "", last]);
    expect(pen.moved()).toEqual([]);
  });

  it("keeps the lines of a list apart, however wide the page gets", () => {
    const pen = new TestPen();
    // Each line ends at 220 or before, so the next word would have fitted behind it. That makes
    // the boundaries hard at any width.
    const lines = [150, 170, 140, 160, 150, 165].map((width, row) => pen.word(row, 50, width));
    pen.settle();
    expect(pen.rows()).toEqual(lines);
    expect(pen.rows(3000)).toEqual(lines);
  });

  it("takes writing further left than all the rows of a long paragraph", () => {
    const pen = new TestPen();
    const lines = Array.from({ length: 300 }, (_, row) => pen.stroke(300, (row + 0.8) * 100, 90));
    // Starts 240 further left than the 300 rows above, and none of them may shift for it.
    const last = pen.word(300, 60);
    pen.settle();
    expect(pen.rows()).toEqual([...lines, last]);
    expect(pen.moved()).toEqual([]);
  });

  it("wraps the lines of a list behind their marks", () => {
    const pen = new TestPen();
    pen.word(0, 50);
    // At 25 wide and 0 high this is within the limits for a mark.
    const mark = pen.stroke(52, 150, 25, { height: 0 });
    const words = [110, 285, 460, 635].map((x) => pen.word(1, x));
    // Starts close to the 110 where the words behind the mark start, not at the mark itself.
    pen.word(2, 105);
    pen.settle();
    expect(pen.moved()).toEqual([]);
    // Row 0 holds the first word, so index 1 is the marked line and index 2 is what wraps from it.
    expect(pen.rows(500)[1]).toBe(`${mark} ${words[0]} ${words[1]}`);
    const narrow = pen.rows(500);
    expect(narrow[2]).toBe(`${words[2]} ${words[3]}`);
  });

  it("makes drawings that move with their line, and highlights that move with their word", () => {
    const pen = new TestPen();
    const word = pen.word(1, 50);
    expect(pen.stroke(60, 190, 120, { intent: "highlighter" })).toBe(word);
    const drawing = pen.stroke(500, 400, 100, { intent: "draw", height: 200 });
    // Lies inside the area of the first drawing, 500 to 600 across and 200 to 400 down, so it
    // joins it. The next one is far below and becomes a drawing of its own.
    expect(pen.stroke(520, 300, 60, { intent: "draw" })).toBe(drawing);
    expect(pen.stroke(50, 900, 60, { intent: "draw" })).not.toBe(drawing);
    expect(pen.moved()).toEqual([]);
    expect(pen.sheet.figures[drawing]!.anchor).toMatchObject({ kind: "flow", target: { kind: "item" } });
  });

  it("cuts a highlight between the words under it, which keep their parts when they wrap", () => {
    const pen = new TestPen();
    const words = [50, 300, 550].map((x) => pen.word(0, x));
    pen.settle();
    // Reaches from 60 to 690 and so touches the three words, which span 50 to 700 with gaps
    // between them.
    pen.stroke(60, 75, 630, { intent: "highlighter", height: 0 });
    const { strokes, placements } = pen.sheet;
    // Nine strokes came before, so g9 is the highlight. Its parts share that gesture id, one part
    // for each word.
    const parts = Object.keys(strokes).filter((id) => strokes[id]!.capture.gestureId === "g9");
    expect(parts.map((id) => placements[id]!.owner.id)).toEqual(words);
    // The third word ended at 700, so a width of 600 forces a wrap.
    const { renderIndex, origins } = layoutInkSheet(pen.sheet, 600);
    for (const { id, bounds, placement } of renderIndex.entries) {
      if (parts.includes(id)) expect(bounds.maxY).toBeGreaterThan(origins.get(placement.owner.id)!.y - 60);
    }
    // What is written beside the highlight is no part of the word under it.
    expect(pen.word(0, 760)).not.toBe(words[2]);
  });

  it("is undone and done again stroke by stroke", () => {
    const pen = new TestPen();
    const empty = pen.sheet;
    const history = createInkHistory({ sheetId: "note" });
    // The rows are out of order on purpose: undo must also take back words put above or between
    // others.
    for (const [row, x] of [
      [0, 50],
      [0, 230],
      [3, 60],
      [0, 500],
      [2, 300],
    ] as const) {
      for (let at = 0; at < 3; at++) {
        pen.stroke(x + at * 50, (row + 0.8) * 100, 45);
        // Each stroke has its own gesture id and must be recorded as a step. settle is not called,
        // so the strokes' own changes have to be enough to get back to the empty sheet.
        expect(history.record(pen.plan!.change, { source: "local", gestureId: `g${x}${row}${at}` }).recorded).toBe(
          true,
        );
      }
    }
    let sheet = pen.sheet;
    while (history.state().canUndo) {
      const step = history.undo(sheet);
      expect(step.status).toBe("applied");
      sheet = step.sheet;
    }
    expect(sheet).toEqual(empty);
    while (history.state().canRedo) sheet = history.redo(sheet).sheet;
    expect(sheet).toEqual(pen.sheet);
  });

  it("goes on after a crash from what a checkpoint kept", () => {
    const pen = new TestPen();
    // Ends at 850, which leaves too little room for a word of 150 and its gap on a page 1000 wide.
    // The next row therefore continues this one, and the boundary is soft.
    pen.word(0, 50, 800);
    pen.word(1, 50);
    // The trip through JSON shows that the run survives as plain data.
    const stored = JSON.parse(JSON.stringify({ sheet: pen.sheet, run: pen.plan!.run }));
    const context = buildSettlementContext(validateInkSheet(stored.sheet));
    expect(restoreInkRun(context, stored.run).settlements).toMatchObject([{ kind: "soft", row: 1 }]);
    // One gap more than allowed; the value 5 itself is within range, so only the count fails.
    const tooMany = { ...stored.run, gaps: Array(33).fill(5) };
    expect(() => restoreInkRun(context, tooMany)).toThrow("Invalid active-run recovery evidence");
    // Leaves six of the seven boundary fields, which is neither of the two accepted sets.
    const { strictLeft: _, ...pending } = stored.run.active.pending;
    const half = { ...stored.run, active: { ...stored.run.active, pending } };
    expect(() => restoreInkRun(context, half)).toThrow("Stale provisional boundary evidence");
  });

  it("takes every stroke, wherever it lies, and knows the page as well as if it were read anew", () => {
    // The ranges go past the page's edges, zero sizes are included, and four of six intents are
    // writing.
    const stroke = fc.record({
      x: fc.integer({ min: -20, max: 1020 }),
      y: fc.integer({ min: -20, max: 900 }),
      width: fc.integer({ min: 0, max: 300 }),
      height: fc.integer({ min: 0, max: 150 }),
      intent: fc.constantFrom("write", "write", "write", "write", "draw", "highlighter"),
      settles: fc.boolean(),
    });
    const writes = fc.property(fc.array(stroke, { maxLength: 30 }), (strokes) => {
      const pen = new TestPen();
      for (const { x, y, width, settles, ...options } of strokes) {
        pen.stroke(x, y, width, options);
        if (settles) pen.settle();
      }
      // A highlight may be cut into several strokes that share a gesture id, so gestures are
      // counted, not strokes.
      const gestures = new Set(Object.values(pen.sheet.strokes).map(({ capture }) => capture.gestureId));
      expect(gestures.size).toBe(strokes.length);
      const { stats: _, ...layout } = layoutInkSheet(pen.sheet);
      // Built from a copy, to show that the layout reached stroke by stroke has not drifted from
      // the sheet. The stats are left out on both sides.
      const { stats: ___, ...fresh } = buildInkLayout(copySheet(pen.sheet), 1000);
      expect(plainLayout(layout)).toEqual(plainLayout(fresh));
    });
    fc.assert(writes, { numRuns: 40 });
  });
});
