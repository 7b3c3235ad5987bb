// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { InkPointSample, InkSheet } from "../../records/ink/types";
import type { InkInputController, InkInputOptions, InkInputSession, InkToolGesture } from "../contracts/pen-input";
import type { InkInputToken, InkSessionState } from "../contracts/session";
import type { InkToolName } from "../contracts/tools";
import { createInkInputController } from "./input-controller";

/** A session that only remembers what it is told: each stroke makes another sheet. */
class RecordingSession implements InkInputSession {
  /**
   * The calls in order, without the batches of samples, so that tests can compare the whole course
   * of a gesture.
   */
  readonly calls: string[] = [];
  readonly batches: (readonly InkPointSample[])[] = [];
  /**
   * So many batches are taken before appendStroke throws; the refused one isn't kept.
   */
  failsAfter = Number.POSITIVE_INFINITY;
  private open: "stroke" | "gesture" | null = null;
  /**
   * The last one is the current sheet. A finished stroke adds one and undo takes it off.
   */
  private sheets: InkSheet[] = [sheetOf(0)];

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
      gesture: this.open !== null,
      sheet: this.sheets.at(-1)!,
      segmentation: null,
      lastGestureId: null,
      canUndo: this.sheets.length > 1,
      canRedo: false,
      isSafe: true,
    };
  }
  beginStroke(_token: InkInputToken, { styleId, intent, channels }: Parameters<InkInputSession["beginStroke"]>[1]) {
    this.calls.push(`stroke ${intent} ${styleId} ${channels}`);
    this.open = "stroke";
  }
  appendStroke(_token: InkInputToken, samples: readonly InkPointSample[]): void {
    if (this.batches.length >= this.failsAfter) throw new Error("Ink capture capacity reached");
    this.batches.push(samples);
  }
  beginGesture(): void {
    this.calls.push("gesture");
    this.open = "gesture";
  }
  endGesture(): void {
    // Has to look at what was open before that is cleared. The gesture of a tool adds no sheet.
    if (this.open === "stroke") this.sheets.push(sheetOf(this.sheets.length));
    this.open = null;
    this.calls.push("end");
  }
  /** As when the session ends the gesture by itself. */
  drop(): void {
    // Leaves no entry in calls, so an end that the controller sent in spite of this would show.
    this.open = null;
  }
  settleRun(_token: InkInputToken, reason?: string) {
    this.calls.push(`settle ${reason}`);
    return this.state();
  }
  apply() {
    return this.state();
  }
  undo() {
    this.calls.push("undo");
    this.sheets.pop();
    return this.state();
  }
  redo() {
    return this.state();
  }
}

function sheetOf(strokes: number): InkSheet {
  const page = { width: 1000, lineHeight: 100, marginLeft: 50, marginRight: 50, ruling: "lined" } as const;
  const empty = { paragraphs: {}, items: {}, figures: {}, strokes: {}, placements: {}, styles: {} };
  return { version: 1, id: `sheet-${strokes}`, page, ...empty };
}

let element: HTMLElement;
let session: RecordingSession;
let tool: InkToolName;
let controller: InkInputController;
let clock: number;
const told = {
  end: vi.fn(),
  complete: vi.fn(),
  predictions: vi.fn(),
  error: vi.fn(),
  pan: vi.fn(),
};

function start(more: Partial<InkInputOptions> = {}): void {
  // The last suite starts a second controller on the same element; without this both would answer
  // its events.
  controller?.destroy();
  controller = createInkInputController(element, {
    // Read through functions, so that a test can change the tool after the start.
    getSession: () => session,
    // The client point (60, 70) becomes (60 - 10) / 0.5 = 100 and (70 - 20) / 0.5 = 100 on the
    // sheet.
    getViewTransform: () => ({ scale: 0.5, x: 10, y: 20 }),
    getWrapWidth: () => 800,
    getTool: () => tool,
    getStyleId: (name) => `${name}-style`,
    onStrokeEnd: told.end,
    onStrokeComplete: told.complete,
    onPredictions: told.predictions,
    onError: told.error,
    onPan: told.pan,
    ...more,
  });
}

beforeEach(() => {
  element = document.createElement("div");
  document.body.replaceChildren(element);
  session = new RecordingSession();
  tool = "write";
  // Each event adds 1, so the first one of a test happens at 1001.
  clock = 1000;
  for (const spy of Object.values(told)) spy.mockReset();
  start();
});

type Pointer = { readonly pointerType?: string; readonly pointerId?: number } & Record<string, unknown>;
const PEN = { pointerType: "pen", pointerId: 1, pressure: 0.5 };
const FINGER = { pointerType: "touch", pointerId: 2, pressure: 1 };
/**
 * Differs from FINGER only in its id, so it can also serve as the second finger of a pinch.
 */
const PALM = { pointerType: "touch", pointerId: 3, pressure: 1 };

function eventOf(type: string, x: number, y: number, pointer: Pointer): PointerEvent {
  clock += 1;
  const event = new Event(type, { bubbles: true, cancelable: true });
  const members = { clientX: x, clientY: y, button: type === "pointermove" ? -1 : 0, buttons: 1, timeStamp: clock };
  // Defined rather than assigned, because timeStamp is read-only on an Event. The pointer's fields
  // come last and win over the defaults.
  for (const [name, value] of Object.entries({ ...members, ...pointer })) Object.defineProperty(event, name, { value });
  return event as PointerEvent;
}

const send = (type: string, x: number, y: number, pointer: Pointer = PEN) =>
  element.dispatchEvent(eventOf(`pointer${type}`, x, y, pointer));

const samples = () => session.batches.flat();

describe("a stroke", () => {
  it("holds what the pen did, in the units of the sheet", () => {
    send("down", 60, 70);
    send("move", 61, 70, { ...PEN, pressure: 0.75 });
    send("up", 61, 70);
    expect(session.calls).toEqual(["stroke write write-style xypt", "end"]);
    expect(samples()).toEqual([
      { x: 100, y: 100, timeMs: 1001, pressure: 0.5 },
      { x: 102, y: 100, timeMs: 1002, pressure: 0.75 },
    ]);
    expect(told.end).toHaveBeenCalledWith({ x: 102, y: 100 });
    const points = [
      { x: 100, y: 100 },
      { x: 102, y: 100 },
    ];
    expect(told.complete).toHaveBeenCalledWith({ points, tool: "write", pointerType: "pen" });
  });

  it("keeps how a pen is held that lies low", () => {
    const tilted = { ...PEN, altitudeAngle: 0.5, azimuthAngle: 2 };
    send("down", 60, 70, tilted);
    // The pen has only gone down so far: the channels are chosen from that first event.
    expect(session.calls).toEqual(["stroke write write-style xypt-tilt"]);
    expect(samples()[0]).toMatchObject({ altitude: 0.5, azimuth: 2 });
  });

  it("takes all samples between two frames, in order, without repeats, in batches that the session accepts", () => {
    send("down", 0, 0);
    const between = Array.from({ length: 2500 }, (_, index) => eventOf("pointermove", index + 1, 0, PEN));
    const repeated = between.at(-1)!;
    const late = eventOf("pointermove", 9, 9, { ...PEN, timeStamp: 5 });
    send("move", 0, 0, { ...PEN, getCoalescedEvents: () => [...between, repeated, late] });
    // The first batch is from the pen going down. The 2500 moves fill two batches of 1024 and
    // leave 452; the repeated event and the late one at time 5 add nothing.
    expect(session.batches.map((batch) => batch.length)).toEqual([1, 1024, 1024, 452]);
  });

  it("that grew very long can't be a loop", () => {
    send("down", 0, 0);
    // More than the 4096 points of MAX_TRACKED_POINTS, so the end is reported but not the way.
    const between = Array.from({ length: 5000 }, (_, index) => eventOf("pointermove", index + 1, 0, PEN));
    send("move", 0, 0, { ...PEN, getCoalescedEvents: () => between });
    send("up", 0, 0);
    expect(told.end).toHaveBeenCalled();
    expect(told.complete).not.toHaveBeenCalled();
  });

  it("ends with what it has when the session takes no more, and says so", () => {
    // The down and the first move are taken, and the second move is refused. The third finds no
    // stroke any more, which is why there is one error and one end.
    session.failsAfter = 2;
    send("down", 0, 0);
    send("move", 5, 0);
    send("move", 9, 0);
    send("move", 12, 0);
    expect(session.calls).toEqual(["stroke write write-style xypt", "end"]);
    expect(samples()).toHaveLength(2);
    expect(told.error).toHaveBeenCalledExactlyOnceWith(new Error("Ink capture capacity reached"));
    expect(controller.state().activePointer).toBeNull();
  });

  it("that the session has ended already isn't ended twice", () => {
    send("down", 0, 0);
    session.drop();
    send("up", 0, 0);
    expect(session.calls).toEqual(["stroke write write-style xypt"]);
    expect(told.end).not.toHaveBeenCalled();
  });

  it("shows where the pen will be, and forgets it at the end", () => {
    send("down", 0, 0);
    const past = eventOf("pointermove", 1, 1, { ...PEN, timeStamp: 1 });
    const next = eventOf("pointermove", 11, 21, PEN);
    // Takes the time of next, 1003. By default it would get 1004, and the prediction would already
    // lie in the past. On the sheet next is at (11 - 10) / 0.5 = 2 and (21 - 20) / 0.5 = 2.
    send("move", 5, 0, { ...PEN, timeStamp: clock, getPredictedEvents: () => [past, next] });
    expect(told.predictions).toHaveBeenLastCalledWith([expect.objectContaining({ x: 2, y: 2, predicted: true })]);
    send("up", 5, 0);
    expect(told.predictions).toHaveBeenLastCalledWith([]);
  });
});

describe("which pointer writes", () => {
  // The last column is the intent of the stroke that should begin, or null when the pointer may
  // not write. Button 2 stops a mouse but not a pen.
  it.each([
    ["a mouse", { pointerType: "mouse", pointerId: 4 }, "write"],
    ["a mouse's right button", { pointerType: "mouse", pointerId: 4, button: 2 }, null],
    ["the pen's side button", { ...PEN, button: 2 }, "write"],
    ["a finger that may not", FINGER, null],
  ])("%s", (_, pointer, intent) => {
    send("down", 0, 0, pointer);
    expect(session.calls).toEqual(intent ? [`stroke ${intent} write-style xypt`] : []);
  });

  it("a pen that hovers writes only once it presses", () => {
    send("down", 0, 0);
    send("up", 0, 0);
    // Contact without pressure begins nothing yet; the stroke starts with the move that has some.
    send("down", 5, 5, { ...PEN, pressure: 0 });
    expect(session.calls).toHaveLength(2);
    send("move", 6, 5);
    expect(session.calls).toHaveLength(3);
  });

  it("a palm writes nothing, before, under and after the pen", () => {
    controller.setFingerDrawing(true);
    send("down", 200, 200, PALM);
    send("move", 202, 201, PALM);
    send("down", 0, 0);
    // The palm had begun to write, so its stroke is ended and taken back before the pen's own
    // begins. What follows adds only the pen's end, the fifth call.
    expect(session.calls).toEqual(["stroke write write-style xypt", "end", "undo", "stroke write write-style xypt"]);
    send("down", 210, 250, FINGER);
    send("move", 250, 290, FINGER);
    send("up", 1, 0);
    send("up", 250, 290, FINGER);
    // Only a few milliseconds after the pen, well within PALM_MS.
    send("down", 210, 250, FINGER);
    send("up", 250, 290, FINGER);
    send("up", 210, 250, PALM);
    // The hand is laid down again between two words.
    send("down", 210, 250, PALM);
    expect(session.calls).toHaveLength(5);
    expect(told.pan).not.toHaveBeenCalled();
    expect(told.end).toHaveBeenCalledOnce();
  });
});

describe("moving the page", () => {
  it("with a finger that doesn't write", () => {
    send("down", 100, 100, FINGER);
    send("move", 102, 100, FINGER);
    expect(told.pan).not.toHaveBeenCalled();
    send("move", 100, 130, FINGER);
    // The 2 pixels before were less than PAN_SLOP. Once past it, the whole way since the touch
    // counts, from (100, 100) and not from the last move.
    expect(told.pan).toHaveBeenCalledWith(expect.objectContaining({ dx: 0, dy: 30, zoom: 1 }));
    expect(session.calls).toEqual([]);
  });

  it("with two fingers, of which the first had begun to write", () => {
    controller.setFingerDrawing(true);
    send("down", 100, 100, FINGER);
    send("down", 200, 100, PALM);
    expect(session.calls).toEqual(["stroke write write-style xypt", "end", "undo"]);
    send("move", 300, 100, PALM);
    // The middle goes from 150 to 200 and the distance from 100 to 200, hence 50 and a zoom of 2.
    expect(told.pan).toHaveBeenCalledWith(expect.objectContaining({ dx: 50, dy: 0, zoom: 2 }));
  });

  it("with a finger, while the mouse writes", () => {
    send("down", 0, 0, { pointerType: "mouse", pointerId: 4 });
    send("down", 200, 100, FINGER);
    // No undo here: what the mouse wrote is kept, unlike the stroke of a first finger.
    expect(session.calls).toEqual(["stroke write write-style xypt", "end"]);
  });

  it("with the hand", () => {
    // With this tool even the pen moves the page, and the session is told of no stroke or gesture.
    tool = "hand";
    send("down", 100, 100);
    send("move", 110, 120);
    expect(told.pan).toHaveBeenCalledWith(expect.objectContaining({ dx: 10, dy: 20 }));
    expect(session.calls).toEqual([]);
  });
});

describe("the gesture of a tool", () => {
  const gesture = { move: vi.fn(), finish: vi.fn(), cancel: vi.fn() } satisfies InkToolGesture;
  beforeEach(() => {
    // Runs after the outer beforeEach, whose controller is then replaced. The reset also removes
    // the failing finish that one test sets up.
    for (const spy of Object.values(gesture)) spy.mockReset();
    start({ createToolGesture: ({ tool: name }) => (name === "lines" ? null : gesture) });
  });

  it("starts with the pen's other end, after the writing before it is settled", () => {
    // In Pointer Events, button 5 and 32 among the held buttons stand for the eraser end of a pen.
    // It starts a gesture although the chosen tool is still write.
    send("down", 0, 0, { ...PEN, button: 5, buttons: 32 });
    send("move", 5, 0, { ...PEN, buttons: 32 });
    send("up", 5, 0, { ...PEN, button: 5, buttons: 0 });
    expect(session.calls).toEqual(["settle structural", "gesture", "end"]);
    expect(gesture.move).toHaveBeenCalledTimes(2);
    expect(gesture.finish).toHaveBeenCalledOnce();
    expect(gesture.cancel).not.toHaveBeenCalled();
  });

  it("is taken back when it fails, and the session goes on", () => {
    tool = "eraser";
    gesture.finish.mockImplementation(() => {
      throw new Error("refused");
    });
    send("down", 0, 0);
    send("up", 0, 0);
    // A finish that throws is followed by cancel. The error is reported, and the session's gesture
    // is closed all the same.
    expect(gesture.cancel).toHaveBeenCalledOnce();
    expect(told.error).toHaveBeenCalledWith(new Error("refused"));
    expect(session.calls.at(-1)).toBe("end");
  });

  it("is closed at once when the tool has none", () => {
    tool = "lines";
    send("down", 0, 0);
    // The session's gesture is already open when the tool turns out to have none, so it is closed
    // without waiting for the pen to lift.
    expect(session.calls).toEqual(["settle structural", "gesture", "end"]);
    expect(controller.state().activePointer).toBeNull();
  });

  it("is broken off when the surface leaves editing", () => {
    tool = "select";
    send("down", 0, 0);
    controller.suspend();
    expect(gesture.cancel).toHaveBeenCalledOnce();
    controller.setEnabled(false);
    send("down", 0, 0);
    // All three calls come from before: the second down is ignored while input is disabled.
    expect(session.calls).toEqual(["settle structural", "gesture", "end"]);
  });
});
