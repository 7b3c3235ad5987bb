/*
 * Turns one editor's pen input and commands into edits of a sheet that other editors may hold too.
 * The editor takes a token, begins a stroke, appends samples and ends it; the engine then plans
 * the stroke against the current content, the result goes into that content, and the sheet is told
 * of the edit. Content, run and gesture lock belong to the SheetSession, so one editor's gesture
 * blocks another's. Release ends what is still open before it gives up the hold.
 */
import { INK_LIMITS } from "../../records/ink/constants";
import { InkCommandError } from "../../records/ink/errors";
import { inkRoom } from "../../records/ink/ink-document";
import type { InkPointSample } from "../../records/ink/types";
import type { InkCommand } from "../contracts/command";
import type { InkSettleReason } from "../contracts/run";
import type {
  InkApplyOptions,
  InkEditingSession,
  InkInputToken,
  InkSessionState,
  InkStrokeOptions,
  InkStrokePreview,
} from "../contracts/session";
import { MAX_PENDING_INK_CHANGES } from "../recovery/checkpoint-codec";
import { InkCaptureBuffer } from "./capture-buffer";
import type { InkCapturedStroke } from "./engine";
import type { OpenGesture, SheetSession } from "./sheet-session";

/** Left free on a page for all that comes with a stroke, and for edits of what is there. */
const SPARE_BYTES = 128 * 1024;
/** The most that a sample takes in a page's file. */
const SAMPLE_BYTES = 48;

/** What all editors of a sheet in this window count together. */
export interface CaptureIdentity {
  readonly sessionId: string;
  /**
   * Goes up when a stroke is adopted: after stroke 0 the next gets 1, and if that one ends without
   * samples, the one after it gets 1 again.
   */
  ordinal: number;
}

/**
 * The samples stay in the buffer, and plan() reads them from there each time it is asked.
 */
interface OpenStrokeCapture extends Omit<InkCapturedStroke, "samples"> {
  readonly buffer: InkCaptureBuffer;
}

/** One editor's hold on a sheet. */
export class EditingSession implements InkEditingSession {
  /**
   * Tokens are known by object, so one taken from another editor of the same sheet is refused.
   */
  private readonly tokens = new WeakSet<InkInputToken>();
  /**
   * The stroke is null for a gesture that isn't writing, such as one begun with beginGesture().
   */
  private open: { readonly token: InkInputToken; readonly stroke: OpenStrokeCapture | null } | null = null;
  private isReleased = false;

  constructor(
    private readonly sheet: SheetSession,
    private readonly capture: CaptureIdentity,
    private readonly onRelease: () => void,
  ) {}

  /**
   * Several tokens may be valid side by side; they all end with the release.
   */
  takeInput(): InkInputToken {
    this.assertHeld();
    const token = Object.freeze({ inkInput: Symbol("ink input") });
    this.tokens.add(token);
    return token;
  }

  state(): InkSessionState {
    return this.sheet.state();
  }

  subscribe(listener: (state: InkSessionState) => void): () => void {
    return this.sheet.subscribe(listener);
  }

  /**
   * begin() comes first because settling older writing can change the sheet whose free room is
   * measured next. When the page is full, sampleRoom() throws before any gesture is open.
   */
  beginStroke(token: InkInputToken, options: InkStrokeOptions): void {
    this.begin(token, options.wrapWidth);
    const { styleId, intent, channels } = options;
    const stroke: OpenStrokeCapture = {
      buffer: new InkCaptureBuffer(channels, this.sampleRoom()),
      styleId,
      intent,
      channels,
      gestureId: this.sheet.port.allocateCheckpointId(),
      sessionId: this.capture.sessionId,
      ordinal: this.capture.ordinal,
    };
    this.openGesture(token, stroke, {
      // Plans the stroke from the samples so far and leaves the content as it is, so it can be
      // asked again while the pen is down.
      plan: () => {
        if (stroke.buffer.samples.length === 0) return null;
        const { change, run } = this.plan(stroke);
        return { change, run };
      },
    });
  }

  /**
   * A batch that the buffer refuses throws and leaves the earlier samples in place, so the stroke
   * can still be ended.
   */
  appendStroke(token: InkInputToken, samples: readonly InkPointSample[]): void {
    const stroke = this.assertOpen(token);
    if (!stroke) throw new Error("No ink stroke is open");
    stroke.buffer.append(samples);
  }

  /**
   * Without a width, earlier writing isn't settled and the width in force stays.
   */
  beginGesture(token: InkInputToken): void {
    this.begin(token, undefined);
    this.openGesture(token, null, { plan: () => null });
  }

  endGesture(token: InkInputToken): void {
    const stroke = this.assertOpen(token);
    // Cleared before the stroke is adopted, so that a failure there doesn't leave this editor with
    // a gesture that is over.
    this.open = null;
    try {
      if (stroke && stroke.buffer.samples.length > 0) this.adopt(stroke);
    } finally {
      // Runs even when adopting throws, or the sheet would refuse every later gesture.
      this.sheet.gestureEnded();
    }
  }

  strokePreview(): InkStrokePreview | null {
    const stroke = this.open?.stroke;
    const style = stroke && this.sheet.content.sheet.styles[stroke.styleId];
    if (!stroke || !style || stroke.buffer.samples.length === 0) return null;
    const { samples } = stroke.buffer;
    return Object.freeze({
      count: samples.length,
      // Reads the live buffer, so it also gives samples that came after the preview was made: with
      // a count of 10 and 5 more appended, since(10) returns those 5.
      since: (index: number) => samples.slice(index),
      samples,
      style,
      gestureId: stroke.gestureId,
    });
  }

  /**
   * Settles the run with the width in force before the call. If that is 600 and 400 is given, a
   * run that isn't active is settled at 600 while the content goes on with 400; during an active
   * run the 400 is ignored.
   */
  settleRun(
    token: InkInputToken,
    reason: InkSettleReason = "finish",
    options: { readonly wrapWidth?: number } = {},
  ): InkSessionState {
    this.assertToken(token);
    if (this.sheet.gesture) throw new Error("Finish the ink gesture before settling");
    const { content, engine } = this.sheet;
    // It may have been written in a pane that is wider than this one.
    const { wrapWidth } = content;
    if (!content.run?.active) this.wrapWidthOf(options.wrapWidth);
    if (!content.run) return this.state();
    this.assertRoom();
    const { sheet, change, state } = engine.settle(content.sheet, content.run, reason, {
      wrapWidth,
      allocateId: this.allocator(),
    });
    // The run's state can change without any change to the sheet, and that has to be kept too.
    if (change || state !== content.run) {
      // Goes in under the last stroke's gesture id instead of one of its own.
      content.edit(sheet, change, state, content.lastGestureId);
      this.sheet.edited();
    }
    return this.state();
  }

  /**
   * Runs the commands and then, if asked, brings back a run. An open stroke of this editor forbids
   * it, an open gesture without a stroke doesn't. When nothing changes, no edit is recorded.
   */
  apply(token: InkInputToken, actions: readonly InkCommand[], options: InkApplyOptions = {}): InkSessionState {
    this.assertToken(token);
    if (this.open?.stroke) throw new Error("Finish the ink stroke before editing");
    this.assertRoom();
    const wrapWidth = this.wrapWidthOf(options.wrapWidth);
    const { content, engine } = this.sheet;
    const result = engine.apply(content.sheet, actions, wrapWidth);
    // Works on the sheet that the commands leave, not on the one before them.
    const restored = options.run ? engine.restoreRun(result.sheet, options.run, this.allocator()) : null;
    if (!result.change && !restored?.change) return this.state();
    const gestureId = options.gestureId ?? null;
    // Commands end the current run, hence the null; a restored run is put in by the second edit,
    // under the same gesture id.
    content.edit(result.sheet, result.change, null, gestureId);
    if (restored?.change) content.edit(restored.sheet, restored.change, restored.state, gestureId);
    this.sheet.edited();
    return this.state();
  }

  undo(token: InkInputToken): InkSessionState {
    return this.step(token, "undo");
  }

  redo(token: InkInputToken): InkSessionState {
    return this.step(token, "redo");
  }

  flush(): Promise<InkSessionState> {
    return this.sheet.flush();
  }

  discardPendingInk(): Promise<InkSessionState> {
    return this.sheet.discardPendingInk();
  }

  keepPendingInk(): Promise<InkSessionState> {
    return this.sheet.keepPendingInk();
  }

  release(): void {
    // A second call must not reach onRelease, which would take away a hold that belongs to another
    // editor.
    if (this.isReleased) return;
    // Ink of a stroke that nobody ended is ink all the same.
    if (this.open) {
      try {
        // Has to happen before isReleased is set, as endGesture() refuses a released editor. A
        // failure is logged and the hold is given up all the same.
        this.endGesture(this.open.token);
      } catch (error) {
        console.warn("The last stroke could not be kept", error);
      }
    }
    this.isReleased = true;
    this.onRelease();
  }

  private step(token: InkInputToken, direction: "undo" | "redo"): InkSessionState {
    this.assertToken(token);
    // Looks at the sheet's gesture, so another editor's open stroke also holds this back.
    if (this.sheet.gesture) throw new Error("Finish the ink gesture before editing");
    this.assertRoom();
    if (this.sheet.content.step(direction)) this.sheet.edited();
    return this.state();
  }

  private begin(token: InkInputToken, wrapWidth: number | undefined): void {
    this.assertToken(token);
    if (this.sheet.gesture) throw new Error("Ink gesture already active");
    this.assertRoom();
    // What was written in a pane of another width takes its place there first.
    if (wrapWidth !== undefined && wrapWidth !== this.sheet.content.wrapWidth) this.sheet.settleRun();
    // Comes after settling, for which the content still has to hold the old width.
    this.wrapWidthOf(wrapWidth);
  }

  /**
   * this.open tells this editor whose gesture it is; sheet.gesture keeps all editors of the sheet
   * from beginning another.
   */
  private openGesture(token: InkInputToken, stroke: OpenStrokeCapture | null, gesture: OpenGesture): void {
    this.open = { token, stroke };
    this.sheet.gesture = gesture;
    this.sheet.publish();
  }

  /**
   * Plans once more against the content as it is now, and not from an earlier plan made for the
   * open stroke.
   */
  private adopt(stroke: OpenStrokeCapture): void {
    const { sheet, change, state } = this.plan(stroke);
    const { content } = this.sheet;
    content.edit(sheet, change, state, stroke.gestureId);
    content.lastGestureId = stroke.gestureId;
    // Counted after the edit went in, so a stroke that fails to be planned uses up no number.
    this.capture.ordinal += 1;
    this.sheet.edited();
  }

  private plan({ buffer, ...stroke }: OpenStrokeCapture) {
    const { content, engine } = this.sheet;
    const captured = { ...stroke, samples: buffer.samples };
    try {
      return engine.planStroke(content.sheet, content.run, captured, content.wrapWidth);
    } catch (error) {
      // Without a run the second try would be the same as the first, so the error goes on to the
      // caller.
      if (!content.run) throw error;
      // What is remembered of the writing before must not cost the stroke.
      console.warn("A stroke could not go on with the writing before it", error);
      return engine.planStroke(content.sheet, null, captured, content.wrapWidth);
    }
  }

  /** It stays in force until another one is given. */
  private wrapWidthOf(given: number | undefined): number | undefined {
    const { content } = this.sheet;
    content.wrapWidth = given ?? content.wrapWidth;
    return content.wrapWidth;
  }

  /**
   * One fresh prefix for each operation, then a count: "p:0", "p:1" and so on. The ids are as
   * unique as the prefix.
   */
  private allocator(): () => string {
    const prefix = this.sheet.port.allocateCheckpointId();
    let count = 0;
    return () => `${prefix}:${count++}`;
  }

  private assertHeld(): void {
    if (this.isReleased) throw new Error("This ink is closed");
  }

  private assertToken(token: InkInputToken): void {
    this.assertHeld();
    if (!this.tokens.has(token)) throw new Error("This ink input has ended");
  }

  /**
   * Null means that the gesture is open but has no stroke, which is why appendStroke() checks once
   * more.
   */
  private assertOpen(token: InkInputToken): OpenStrokeCapture | null {
    this.assertToken(token);
    if (this.open?.token !== token) throw new Error("No ink gesture is open");
    return this.open.stroke;
  }

  /** How many samples fit on the page. A stroke that goes on for longer ends there: none is given up when it is over. */
  private sampleRoom(): number {
    const room = inkRoom(this.sheet.content.sheet);
    if (room < SPARE_BYTES) throw new InkCommandError("This note is full. Start a new note to keep writing.");
    // Half of the spare bytes stay free. With the least room allowed, 131072 bytes, (131072 -
    // 65536) / 48 gives 1365 samples, or samplesPerStroke if that is lower.
    return Math.min(INK_LIMITS.samplesPerStroke, Math.floor((room - SPARE_BYTES / 2) / SAMPLE_BYTES));
  }

  /**
   * Asked when a stroke begins and not when it ends, so a full list turns away new input but not a
   * stroke already drawn.
   */
  private assertRoom(): void {
    if (this.sheet.content.changes.length >= MAX_PENDING_INK_CHANGES) {
      throw new Error("Save pending ink before continuing");
    }
  }
}
