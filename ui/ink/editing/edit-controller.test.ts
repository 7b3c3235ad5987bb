// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { InkSheet } from "../../records/ink/types";
import { applyInkCommands } from "../commands/apply-commands";
import type { InkCommand } from "../contracts/command";
import type { InkEditController } from "../contracts/edit-controller";
import type { InkPoint } from "../contracts/geometry";
import type { InkInputSession } from "../contracts/pen-input";
import type { InkInputToken, InkSessionState } from "../contracts/session";
import type { InkToolName } from "../contracts/tools";
import { layoutInkSheet } from "../layout/layout-cache";
import { testPlacement, testSheet, testStroke } from "../layout/test-sheet";
import { createInkEditController } from "./edit-controller";

/** A session that edits a sheet in memory. Undo goes back to the sheet before. */
class MemorySession implements InkInputSession {
  /**
   * The whole history, oldest first. It is never empty, as the constructor puts in the first
   * sheet.
   */
  private readonly sheets: InkSheet[];
  /**
   * Index of the current sheet. Undo and redo move it without changing the history.
   */
  private at = 0;
  lastGestureId: string | null = null;

  constructor(sheet: InkSheet) {
    this.sheets = [sheet];
  }
  get sheet(): InkSheet {
    return this.sheets[this.at]!;
  }
  takeInput(): InkInputToken {
    return { inkInput: Symbol("input") };
  }
  state(): InkSessionState {
    return {
      status: "saved",
      reason: null,
      error: null,
      conflict: null,
      choices: [],
      gesture: false,
      sheet: this.sheet,
      segmentation: null,
      lastGestureId: this.lastGestureId,
      canUndo: this.at > 0,
      canRedo: this.at < this.sheets.length - 1,
      isSafe: true,
    };
  }
  /**
   * Puts the new sheet after the current one and drops what could have been redone: with 3 sheets
   * and the index at 1, the third is replaced. The current sheet is also passed as the expected
   * one, so the commands never meet a conflict here.
   */
  apply(_token: InkInputToken, actions: readonly InkCommand[]) {
    const { sheet } = applyInkCommands(this.sheet, { expected: this.sheet, actions });
    this.sheets.splice(this.at + 1, this.sheets.length, sheet);
    this.at += 1;
    return this.state();
  }
  /**
   * Has no lower bound: at index 0 it would leave no current sheet, so the caller has to look at
   * canUndo first.
   */
  undo() {
    this.at -= 1;
    return this.state();
  }
  redo() {
    this.at += 1;
    return this.state();
  }
  settleRun() {
    return this.state();
  }
  /**
   * Live strokes and gestures leave no trace here; the tests put finished strokes in through
   * apply().
   */
  beginStroke(): void {}
  appendStroke(): void {}
  beginGesture(): void {}
  endGesture(): void {}
}

let session: MemorySession;
let controller: InkEditController;
const notify = vi.fn();
const askName = vi.fn();
const pick = vi.fn();

/**
 * Starts over with a new session and a new controller. The callbacks read the session variable at
 * each call, so sheet and layout follow every edit. Ids count up from new-0, which keeps them
 * predictable.
 */
function open(sheet: InkSheet): void {
  let next = 0;
  session = new MemorySession(sheet);
  controller = createInkEditController({
    canEdit: () => true,
    getSheet: () => session.sheet,
    getLayout: () => layoutInkSheet(session.sheet),
    getWrapWidth: () => null,
    getSession: () => session,
    allocateId: () => `new-${next++}`,
    notify,
    onChange: () => {},
    links: { pick },
    askName,
  });
}

/**
 * The event goes straight to the controller and isn't dispatched. Without cancelable,
 * preventDefault() would have no effect and isPrevented would always be false.
 */
const press = (key: string, modifiers: Partial<KeyboardEvent> = {}) => {
  const event = new KeyboardEvent("keydown", { key, cancelable: true, ...modifiers });
  return { isHandled: controller.handleKey(event), isPrevented: event.defaultPrevented };
};
const selectedWords = () => controller.state().selection.wordIds;

beforeEach(() => {
  // What is stored there outlives a controller and would carry over from one test into the next.
  localStorage.clear();
  // Resetting also drops answers that an earlier test had queued.
  for (const spy of [notify, askName, pick]) spy.mockReset();
  // Two paragraphs: a holds the words a0, a1 and a2, and b holds b0. Their strokes are named s-a0
  // and so on.
  open(testSheet({ a: [100, 200, 150], b: [120] }));
});

describe("choosing words", () => {
  it("goes from word to word, and the arrows with Shift take more", () => {
    press("ArrowRight");
    expect(selectedWords()).toEqual(["a0"]);
    press("ArrowRight");
    press("ArrowRight", { shiftKey: true });
    expect(selectedWords()).toEqual(["a1", "a2"]);
    // Shift with the left arrow takes in the word before the selection; it doesn't give up the
    // last one taken.
    press("ArrowLeft", { shiftKey: true });
    expect(selectedWords()).toEqual(["a0", "a1", "a2"]);
    press("ArrowRight");
    press("ArrowRight");
    expect(selectedWords()).toEqual(["b0"]);
  });

  it("gives the pen back afterwards", () => {
    press("a", { ctrlKey: true });
    expect(controller.state().tool).toBe("select");
    expect(press("Escape")).toEqual({ isHandled: true, isPrevented: true });
    expect(controller.state().tool).toBe("write");
    // With the pen back and nothing selected, Escape is left for others to handle.
    expect(press("Escape").isHandled).toBe(false);
  });
});

describe("keys", () => {
  // The same key has two meanings: "l" picks the lines tool while nothing is selected, and asks
  // for a link target once a word is. The null answer stands for a cancelled picker.
  it("mean tools while nothing is selected", () => {
    press("l");
    expect(controller.state().tool).toBe("lines");
    press("s");
    press("ArrowRight");
    pick.mockResolvedValue(null);
    press("l");
    expect(pick).toHaveBeenCalledWith({ current: null, bookmarks: [] });
    expect(controller.state().tool).toBe("select");
  });

  // Handled and prevented are separate results. Ctrl+Z with an empty history is both, Shift+Enter
  // is handled but left unprevented, and a plain Enter is neither.
  it("with Ctrl never reach the browser, also where there is nothing to do", () => {
    expect(press("z", { ctrlKey: true })).toEqual({ isHandled: true, isPrevented: true });
    expect(press("w", { ctrlKey: true, shiftKey: true })).toEqual({ isHandled: true, isPrevented: true });
    expect(press("Enter").isHandled).toBe(false);
    expect(press("Enter", { shiftKey: true })).toEqual({ isHandled: true, isPrevented: false });
  });

  it("edit what is selected, and undo takes it back", () => {
    press("ArrowRight");
    press("ArrowRight", { shiftKey: true });
    press("j", { ctrlKey: true });
    // Joining a0 and a1 leaves one item under the first id, so a1 is gone until undo brings it
    // back.
    expect(Object.keys(session.sheet.items)).toEqual(["a0", "a2", "b0"]);
    press("z", { ctrlKey: true });
    expect(Object.keys(session.sheet.items)).toEqual(["a0", "a1", "a2", "b0"]);
    press("Delete");
    expect(controller.state().selection.strokeIds).toEqual([]);
    expect(session.sheet.strokes["s-a0"]).toBeUndefined();
  });
});

it("a command that can't be carried out says why and changes nothing", () => {
  press("ArrowRight");
  expect(controller.run("continue-line")).toBe(false);
  expect(notify).toHaveBeenCalledWith("The first line has no line above to continue");
  // No sheet was added to the history, which shows that the refusal came before any edit.
  expect(session.state().canUndo).toBe(false);
});

it("undo says so when another program's change has overtaken all that could be taken back", () => {
  controller.run("select-all");
  controller.run("erase-selection");
  // Undo is replaced by one that moves nothing, although canUndo is true. The controller has to
  // notice that the sheet stayed the same.
  vi.spyOn(session, "undo").mockImplementation(() => session.state());
  controller.run("undo");
  expect(notify).toHaveBeenCalledWith("The page was changed elsewhere meanwhile, so this can't be taken back");
});

describe("a pen", () => {
  it("has its style in the sheet before it writes, and undo doesn't stop there", () => {
    controller.run("select-all");
    controller.run("erase-selection");
    controller.setPen({ color: "red", width: "bold" });
    // Asking for the style puts it into the sheet, as an edit of its own. A second call finds it
    // there and returns the same id.
    const styleId = controller.getStyleId("write");
    expect(session.sheet.styles[styleId]).toMatchObject({ color: { key: "red" }, width: 10, brush: { id: "pen" } });
    expect(controller.getStyleId("write")).toBe(styleId);
    // One undo passes over the added style and takes back the erasing, so all four strokes return.
    controller.run("undo");
    expect(Object.keys(session.sheet.strokes)).toHaveLength(4);
  });

  it("is the same one in the next note", () => {
    controller.setPen({ highlightColor: "highlight-pink" });
    // Opens another sheet with a new controller. Only the highlight colour was set before, so the
    // other two values are the defaults.
    open(testSheet({ a: [100] }));
    expect(controller.state()).toMatchObject({ color: "ink", highlightColor: "highlight-pink", width: "medium" });
  });

  it("colours what is selected", () => {
    press("ArrowRight");
    expect(controller.applyColor({ color: "blue" })).toBe(true);
    expect(controller.selectionColor()).toBe("blue");
    press("ArrowRight", { shiftKey: true });
    // The selection now spans a blue word and one of another colour, so there is no single colour
    // to report.
    expect(controller.selectionColor()).toBeNull();
    expect(controller.applyColor({ color: "highlight" })).toBe(false);
  });
});

describe("a loop drawn around writing", () => {
  /** Writes the loop as a stroke of its own, as the session does before it is looked at. */
  function drawLoop(around: InkPoint, radius: number): boolean {
    // The last point lies at 59/58 of a turn, about 366 degrees, so the loop runs slightly past
    // its start and is closed.
    const points = Array.from({ length: 60 }, (_, at) => {
      const angle = (at / 58) * 2 * Math.PI;
      return { x: around.x + radius * Math.cos(angle), y: around.y + radius * Math.sin(angle) };
    });
    const stroke = testStroke("loop", 10, "loop-gesture");
    const placement = { ...testPlacement("loop", "b0"), orderKey: "W" };
    session.apply(session.takeInput(), [{ kind: "addInk", strokes: [stroke], placements: [placement] }]);
    // Matches the gesture id given to the stroke, which tells the controller which stroke in the
    // sheet is the loop.
    session.lastGestureId = "loop-gesture";
    return controller.handleStrokeComplete({ points, tool: "write" });
  }

  it("selects the words, goes away, and comes back with undo", () => {
    const middle = { x: 100, y: 60 };
    // The circle reaches from 10 to 190 across and from -30 to 150 down, and of the four words
    // only a0 is chosen.
    expect(drawLoop(middle, 90)).toBe(true);
    expect(selectedWords()).toEqual(["a0"]);
    expect(controller.state().tool).toBe("select");
    expect(session.sheet.strokes["loop"]).toBeUndefined();
    // One undo brings back the loop, the pen and the empty selection together; redo selects the
    // word again.
    controller.run("undo");
    expect(session.sheet.strokes["loop"]).toBeDefined();
    expect(controller.state()).toMatchObject({ tool: "write", selection: { strokeIds: [] } });
    controller.run("redo");
    expect(selectedWords()).toEqual(["a0"]);
  });

  it("around nothing is a letter", () => {
    expect(drawLoop({ x: 500, y: 700 }, 90)).toBe(false);
    expect(session.sheet.strokes["loop"]).toBeDefined();
  });
});

describe("the gesture of a tool", () => {
  // The scale of 1 without offset makes the points page coordinates. Each point's index serves as
  // its time in milliseconds, and a way of one point is a tap.
  function drag(tool: InkToolName, ...way: readonly (readonly [number, number])[]): void {
    const transform = { scale: 1, x: 0, y: 0 };
    const gesture = controller.createToolGesture({ tool, session, token: session.takeInput(), transform })!;
    for (const [at, [x, y]] of way.entries()) gesture.move({ x, y, pressure: 0.5, timeMs: at });
    gesture.finish();
  }
  // Lays out the current sheet at each call, so a position from before an edit has to be kept in a
  // variable.
  const leftOf = (id: string) => layoutInkSheet(session.sheet).items.get(id)!.bounds.minX;
  const rowOf = (id: string) => layoutInkSheet(session.sheet).items.get(id)!.row;

  it("erases what it touches, and the rest stays where it is", () => {
    const before = leftOf("a1");
    drag("eraser", [60, 40], [60, 100]);
    expect(session.sheet.strokes["s-a0"]).toBeUndefined();
    // The gap stays open: the next word doesn't move up to fill it.
    expect(leftOf("a1")).toBe(before);
  });

  it("inserts space and takes it away again", () => {
    const before = leftOf("a1");
    drag("space", [160, 50], [260, 50]);
    expect(leftOf("a1")).toBe(before + 100);
    drag("space", [260, 50], [160, 50]);
    expect(leftOf("a1")).toBe(before);
  });

  it("inserts rows and takes them away again", () => {
    // Dragging 205 down puts b0 into row 3, and dragging 200 back up returns it to row 1.
    drag("lines", [10, 105], [10, 310]);
    expect(rowOf("b0")).toBe(3);
    drag("lines", [10, 305], [10, 105]);
    expect(rowOf("b0")).toBe(1);
  });

  it("chooses what a rectangle or a loop goes around", () => {
    controller.setTool("select");
    // Two points are enough for a rectangle, as they are its opposite corners.
    drag("select", [20, 10], [370, 100]);
    expect(selectedWords()).toEqual(["a0", "a1"]);
    const above = leftOf("a1");
    // Around the second word and the one below, back to where it began.
    drag(
      "select",
      [above - 5, 5],
      [above + 190, 5],
      [above + 190, 190],
      [20, 190],
      [20, 110],
      [above - 5, 110],
      [above - 5, 8],
    );
    expect(selectedWords()).toEqual(["a1", "b0"]);
  });

  it("chooses a word with a tap, and moves it to where it is dropped", () => {
    controller.setTool("select");
    drag("select", [60, 60]);
    expect(selectedWords()).toEqual(["a0"]);
    // Starts on the word that the tap selected, so the drag moves it instead of drawing a new
    // selection.
    drag("select", [60, 60], [80, 90], [400, 160]);
    expect(session.sheet.items["a0"]).toMatchObject({ paragraphId: "b" });
    expect(rowOf("a0")).toBe(rowOf("b0"));
    // A tap where no word lies clears the selection.
    drag("select", [700, 900]);
    expect(selectedWords()).toEqual([]);
  });
});

it("bookmarks are named, ordered and removed", async () => {
  press("ArrowRight");
  // Answers are used in order: the first names the new bookmark and the second renames it. The
  // blanks around "Start" are expected to be trimmed.
  askName.mockResolvedValueOnce(" Start ").mockResolvedValueOnce("End");
  controller.run("bookmark");
  // run() doesn't wait for the name to be given, so the test waits for the notice.
  await vi.waitFor(() => expect(notify).toHaveBeenCalledWith("Bookmarked “Start”"));
  expect(askName).toHaveBeenCalledWith({
    heading: "Add bookmark",
    defaultValue: "Bookmark 1",
    confirmText: "Add",
  });
  const [first] = Object.keys(session.sheet.bookmarks!);
  expect(await controller.renameBookmark(first!)).toBe(true);
  expect(session.sheet.bookmarks![first!]!.name).toBe("End");
  expect(controller.moveBookmark(first!, 1)).toBe(true);
  expect(controller.removeBookmark(first!)).toBe(true);
  // Removing the last bookmark removes the whole record, and no empty object stays in the sheet.
  expect(session.sheet.bookmarks).toBeUndefined();
});
