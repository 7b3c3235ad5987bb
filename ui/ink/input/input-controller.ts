import { INK_POINT_SCALE } from "../../records/ink/constants";
import type { InkChannels, InkPointSample } from "../../records/ink/types";
import type { InkPoint } from "../contracts/geometry";
import type {
  InkInputController,
  InkInputOptions,
  InkInputSession,
  InkPointerType,
  InkToolGesture,
  InkViewPlacement,
} from "../contracts/pen-input";
import type { InkInputToken } from "../contracts/session";
import type { InkDrawingToolName, InkToolName } from "../contracts/tools";
import { LOW_PEN } from "../geometry/brushes";
import {
  MAX_COALESCED_EVENTS,
  MAX_PREDICTED_EVENTS,
  MAX_SAMPLES_PER_BATCH,
  MAX_TRACKED_POINTS,
  PALM_MS,
} from "./constants";
import { type ElementFrame, frameOf, PagePan } from "./touches";

export function createInkInputController(element: HTMLElement, options: InkInputOptions): InkInputController {
  return new PenInput(element, options);
}

/** The one pointer that writes or gestures. Everything in it stays as it was when the pointer came down. */
interface ActiveInkPointer {
  readonly id: number;
  readonly type: InkPointerType;
  readonly token: InkInputToken;
  readonly session: InkInputSession;
  readonly frame: ElementFrame;
  readonly transform: InkViewPlacement;
  readonly work: StrokeWork | { readonly kind: "tool"; readonly gesture: InkToolGesture | null };
  last: InkPointSample | null;
}

interface StrokeWork {
  readonly kind: "stroke";
  readonly tool: InkDrawingToolName;
  readonly channels: InkChannels;
  /** Null once the stroke has become too long to be a loop. */
  points: InkPoint[] | null;
}

/** The end of a gesture: lifted, broken off, or taken back because a finger turned out not to write. */
type GestureEnd = "commit" | "keep" | "take-back";

const PEN_BARREL = 2;
const PEN_ERASER = 5;
const ERASER_HELD = 32;

class PenInput implements InkInputController {
  private active: ActiveInkPointer | null = null;
  private readonly touches = new Map<number, InkPoint>();
  /** A pen and a touch were down together: what else touches the glass is the hand. */
  private palm = false;
  private pan: PagePan | null = null;
  private fingerDrawing = false;
  private enabled = true;
  private readonly listening = new AbortController();
  private penSeenAt = Number.NEGATIVE_INFINITY;
  /** The pen has told a pressure before, so no pressure means that it doesn't touch. */
  private penHasPressure = false;
  /** A pen that came down without pressure, and writes as soon as it has some. */
  private lightPen: number | null = null;

  constructor(
    private readonly element: HTMLElement,
    private readonly options: InkInputOptions,
  ) {
    const listen = (type: string, listener: (event: PointerEvent) => void) =>
      element.addEventListener(type, listener as EventListener, { signal: this.listening.signal });
    listen("pointerdown", (event) => this.handleDown(event));
    listen("pointermove", (event) => this.handleMove(event));
    listen("pointerup", (event) => this.handleUp(event, "commit"));
    listen("pointercancel", (event) => this.handleUp(event, event.pointerType === "touch" ? "take-back" : "keep"));
    listen("lostpointercapture", (event) => this.handleUp(event, "keep"));
    // Holding a pen or finger still, or its side button, is no wish for a menu.
    listen("contextmenu", (event) => {
      if (this.enabled && (this.active || event.pointerType !== "mouse")) event.preventDefault();
    });
    this.setEnabled(true);
  }

  state(): { readonly activePointer: number | null } {
    return { activePointer: this.active?.id ?? null };
  }

  setEnabled(on: boolean): void {
    this.enabled = on;
    // Otherwise the browser would scroll with the pen, and take the pointer away from the stroke.
    this.element.style.touchAction = on ? "none" : "";
  }

  suspend(): void {
    this.end("keep");
    this.pan = null;
    this.lightPen = null;
  }

  setFingerDrawing(on: boolean): void {
    this.fingerDrawing = on;
  }

  destroy(): void {
    if (this.listening.signal.aborted) return;
    this.suspend();
    this.setEnabled(false);
    this.listening.abort();
  }

  private handleDown(event: PointerEvent): void {
    if (!this.enabled) return;
    if (event.pointerType === "touch") this.touchDown(event);
    else this.penOrMouseDown(event);
  }

  private touchDown(event: PointerEvent): void {
    this.touches.set(event.pointerId, clientPoint(event));
    this.capture(event.pointerId);
    if (this.active?.type === "pen" || this.palm) {
      this.palm = true;
      return;
    }
    const tool = this.options.getTool();
    if (this.touches.size > 1 || !this.fingerDrawing || !isDrawingTool(tool)) {
      // What the mouse has written is writing, whoever touches the screen meanwhile.
      this.end(this.active?.type === "mouse" ? "keep" : "take-back");
      this.beginPan(this.touches);
      return;
    }
    this.pan = null;
    const isHand = event.timeStamp - this.penSeenAt < PALM_MS;
    if (!this.active && !isHand) this.begin(event, tool);
  }

  private penOrMouseDown(event: PointerEvent): void {
    const isPen = event.pointerType === "pen";
    if (event.button !== 0 && !(isPen && (event.button === PEN_BARREL || event.button === PEN_ERASER))) return;
    if (isPen && this.active?.type === "touch") this.end("take-back");
    if (this.active) return;
    const isHovering = isPen && event.pressure === 0 && this.penHasPressure;
    if (isPen) this.notePen(event);
    if (isHovering) this.lightPen = event.pointerId;
    else this.startPenOrMouse(event);
  }

  private startPenOrMouse(event: PointerEvent): void {
    const isPen = event.pointerType === "pen";
    this.lightPen = null;
    if (isPen) {
      this.palm = this.touches.size > 0;
      this.pan = null;
    }
    const isEraser = isPen && (event.button === PEN_ERASER || (event.buttons & ERASER_HELD) !== 0);
    const tool = isEraser ? "eraser" : this.options.getTool();
    if (tool === "hand") {
      this.beginPan(new Map([[event.pointerId, clientPoint(event)]]));
      this.capture(event.pointerId);
    } else if (isDrawingTool(tool) || this.options.createToolGesture) this.begin(event, tool);
  }

  private notePen(event: PointerEvent): void {
    this.penSeenAt = event.timeStamp;
    if (event.pressure > 0) this.penHasPressure = true;
  }

  private beginPan(pointers: ReadonlyMap<number, InkPoint>): void {
    this.pan = new PagePan(frameOf(this.element), pointers, (pan) => this.options.onPan?.(pan));
  }

  private begin(event: PointerEvent, tool: InkToolName): void {
    const { options } = this;
    const session = options.getSession();
    if (!session) return;
    try {
      const wrap = options.getWrapWidth();
      const wrapWidth = wrap === null || wrap === undefined ? {} : { wrapWidth: wrap };
      const stroke: StrokeWork | null = isDrawingTool(tool)
        ? { kind: "stroke", tool, channels: channelsOf(event), points: [] }
        : null;
      // Asking for the style may put it into the sheet, which is an edit of its own.
      const styleId = stroke && options.getStyleId(stroke.tool);
      const token = session.takeInput();
      const transform = options.getViewTransform();
      const frame = frameOf(this.element);
      if (stroke && styleId !== null) {
        session.beginStroke(token, { styleId, intent: stroke.tool, channels: stroke.channels, ...wrapWidth });
      } else {
        session.settleRun(token, "structural", wrapWidth);
        session.beginGesture(token);
      }
      const pointer = { id: event.pointerId, type: pointerTypeOf(event), token, session, frame, transform, last: null };
      // The gesture is open from here on, so whatever fails has to close it.
      this.active = { ...pointer, work: stroke ?? { kind: "tool", gesture: null } };
      if (!stroke) {
        const gesture = options.createToolGesture?.({ tool, session, token, transform }) ?? null;
        if (!gesture) {
          this.end("keep");
          return;
        }
        this.active = { ...pointer, work: { kind: "tool", gesture } };
      }
    } catch (error) {
      this.end("keep");
      this.fail(error);
      return;
    }
    this.capture(event.pointerId);
    this.element.focus({ preventScroll: true });
    this.take(event);
  }

  private handleMove(event: PointerEvent): void {
    if (event.pointerType === "pen") {
      this.notePen(event);
      if (this.lightPen === event.pointerId && event.pressure > 0 && !this.active && this.enabled) {
        this.startPenOrMouse(event);
        return;
      }
    }
    if (this.touches.has(event.pointerId)) this.touches.set(event.pointerId, clientPoint(event));
    if (this.active?.id === event.pointerId) this.take(event);
    else this.pan?.move(event.pointerId, clientPoint(event));
  }

  /** Takes in all that the pointer did since the last event. */
  private take(event: PointerEvent): void {
    const active = this.active!;
    const events = eventsOf(event, "getCoalescedEvents");
    if (events.length > MAX_COALESCED_EVENTS) {
      this.fail(new Error("Ink input batch capacity reached"));
      return;
    }
    let batch: InkPointSample[] = [];
    let last = active.last;
    for (const each of events.length > 0 ? events : [event]) {
      if (each.pointerId !== active.id) continue;
      const sample = sampleOf(each, active);
      if (last && (sample.timeMs < last.timeMs || isRepeat(sample, last))) continue;
      last = sample;
      batch.push(sample);
      if (batch.length < MAX_SAMPLES_PER_BATCH) continue;
      if (!this.flush(active, batch)) return;
      batch = [];
    }
    if (batch.length > 0 && !this.flush(active, batch)) return;
    if (active.work.kind === "stroke" && this.active === active) this.predict(event, active);
  }

  /** Answers whether the gesture goes on. */
  private flush(active: ActiveInkPointer, batch: readonly InkPointSample[]): boolean {
    const { work } = active;
    try {
      if (work.kind === "tool") for (const sample of batch) work.gesture?.move(sample);
      else {
        active.session.appendStroke(active.token, batch);
        if (work.points && work.points.length + batch.length > MAX_TRACKED_POINTS) work.points = null;
        work.points?.push(...batch.map(({ x, y }) => ({ x, y })));
      }
    } catch (error) {
      // Going on would lose what follows without a word. What the stroke holds becomes ink.
      if (this.active === active) this.end("keep");
      this.fail(error);
      return false;
    }
    active.last = batch.at(-1)!;
    return this.active === active;
  }

  private predict(event: PointerEvent, active: ActiveInkPointer): void {
    const since = active.last?.timeMs ?? 0;
    const samples = eventsOf(event, "getPredictedEvents")
      .slice(0, MAX_PREDICTED_EVENTS)
      .filter((each) => each.pointerId === active.id && each.timeStamp >= since)
      .map((each) => ({ ...sampleOf(each, active), predicted: true }));
    this.tell(() => this.options.onPredictions?.(samples));
  }

  private handleUp(event: PointerEvent, how: GestureEnd): void {
    const { pointerId } = event;
    if (this.lightPen === pointerId) this.lightPen = null;
    if (this.pan?.has(pointerId) && !this.pan.lift(pointerId)) this.pan = null;
    this.touches.delete(pointerId);
    if (this.touches.size === 0) this.palm = false;
    if (this.active?.id === pointerId) this.end(how);
  }

  private end(how: GestureEnd): void {
    const { active } = this;
    if (!active) return;
    // First, so that nothing that follows finds the ended gesture.
    this.active = null;
    const { session, work, last } = active;
    const isOpen = session.state().gesture;
    const isCommitted = how === "commit" && isOpen;
    if (work.kind === "tool") {
      if (isCommitted) {
        try {
          work.gesture?.finish();
        } catch (error) {
          cancelQuietly(work.gesture);
          this.fail(error);
        }
      } else this.tell(() => work.gesture?.cancel());
    } else if (isCommitted && last) this.tell(() => this.options.onStrokeEnd?.({ x: last.x, y: last.y }));
    if (isOpen) this.tell(() => this.close(active, how));
    if (!this.touches.has(active.id) && this.element.hasPointerCapture(active.id)) {
      this.element.releasePointerCapture(active.id);
    }
    this.tell(() => this.options.onPredictions?.([]));
    if (!isCommitted || work.kind !== "stroke" || !work.points) return;
    const { points, tool } = work;
    this.tell(() => this.options.onStrokeComplete?.({ points, tool, pointerType: active.type }));
  }

  private close({ session, token, work }: ActiveInkPointer, how: GestureEnd): void {
    const before = session.state().sheet;
    session.endGesture(token);
    // The mark of a palm, or of a first finger of two, isn't writing.
    const isUnwanted = how === "take-back" && work.kind === "stroke" && session.state().sheet !== before;
    if (isUnwanted) session.undo(session.takeInput());
  }

  private capture(pointerId: number): void {
    try {
      this.element.setPointerCapture(pointerId);
    } catch {
      // The pointer is gone already; its end arrives all the same.
    }
  }

  /** Calls someone who must not disturb the end of a gesture. */
  private tell(call: () => void): void {
    try {
      call();
    } catch (error) {
      this.fail(error);
    }
  }

  private fail(error: unknown): void {
    this.options.onError?.(error);
  }
}

function isDrawingTool(tool: InkToolName): tool is InkDrawingToolName {
  return tool === "write" || tool === "draw" || tool === "highlighter";
}

function pointerTypeOf(event: PointerEvent): InkPointerType {
  return event.pointerType === "pen" || event.pointerType === "touch" ? event.pointerType : "mouse";
}

function clientPoint(event: PointerEvent): InkPoint {
  return { x: event.clientX, y: event.clientY };
}

/** How the pen is held makes half as much again to store, so it is kept only where it can be seen. */
function channelsOf({ pointerType, altitudeAngle = Math.PI / 2 }: PointerEvent): InkChannels {
  return pointerType === "pen" && altitudeAngle < LOW_PEN ? "xypt-tilt" : "xypt";
}

function sampleOf(event: PointerEvent, { frame, transform, work }: ActiveInkPointer): InkPointSample {
  const sample = {
    x: ((event.clientX - frame.left) / frame.zoom - transform.x) / transform.scale,
    y: ((event.clientY - frame.top) / frame.zoom - transform.y) / transform.scale,
    timeMs: event.timeStamp,
    pressure: event.pressure,
  };
  if (work.kind !== "stroke" || work.channels === "xypt") return sample;
  return { ...sample, altitude: event.altitudeAngle, azimuth: event.azimuthAngle };
}

/** A pen that rests tells the same again and again. Positions are stored on a grid, which decides what is the same. */
function isRepeat(sample: InkPointSample, last: InkPointSample): boolean {
  const isSame = (a: number, b: number) => Math.round(a * INK_POINT_SCALE) === Math.round(b * INK_POINT_SCALE);
  return sample.pressure === last.pressure && isSame(sample.x, last.x) && isSame(sample.y, last.y);
}

function eventsOf(event: PointerEvent, query: "getCoalescedEvents" | "getPredictedEvents"): readonly PointerEvent[] {
  try {
    return event[query]();
  } catch {
    return [];
  }
}

function cancelQuietly(gesture: InkToolGesture | null): void {
  try {
    gesture?.cancel();
  } catch {
    // The first error has been told.
  }
}
