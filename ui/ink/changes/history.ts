/*
 * Keeps the local edits of one sheet in two stacks, one to undo and one to redo, without holding
 * the sheet itself. The caller passes the present sheet to each step and goes on with the one it
 * gets back. record joins changes of the same gesture into one entry and drops the oldest entries
 * when a limit is passed. undo and redo share one routine, which moves an entry to the other stack
 * once applyInkChange has accepted all its changes.
 */
import { INK_LIMITS } from "../../records/ink/constants";
import { InkCommandError, InkFormatError } from "../../records/ink/errors";
import type { InkSheet } from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";
import type { InkChange } from "../contracts/change";
import { applyInkChange } from "./changes";
import { estimateRetainedBytes } from "./retained-bytes";

const MAX_ENTRIES = 500;
/**
 * Room for all entries on a page of 5,000 strokes, and for some fifty on the largest that there can be. What an entry
 * really takes is about a quarter of its estimate: neighbours share most of their lists.
 */
const MAX_BYTES = 128 * 1024 * 1024;

export interface InkHistoryEntry {
  readonly gestureId: string | null;
  readonly changes: readonly InkChange[];
  /**
   * Estimated once when the entry is made. The same figure is taken off when the entry goes, so
   * that the total stays exact.
   */
  readonly bytes: number;
}

export interface InkHistoryState {
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  readonly undoEntries: number;
  readonly redoEntries: number;
  /**
   * Covers the entries of both lists, so an undo alone doesn't lower it.
   */
  readonly reservedBytes: number;
  readonly maxBytes: number;
  readonly maxEntries: number;
}

export type InkHistoryRecording =
  | { readonly recorded: true }
  | {
      readonly recorded: false;
      readonly reason: "remote" | "no-op" | "gesture-omitted" | "byte-limit" | "entry-limit";
    };

export interface InkHistoryStep extends InkHistoryState {
  readonly sheet: InkSheet;
  /** "skipped" when only edits were left that others have overtaken. */
  readonly status: "applied" | "skipped" | "empty";
  readonly skipped: readonly { readonly gestureId: string | null; readonly reason: string }[];
}

/** What was done on a sheet, to take it back and do it again. Changes from elsewhere are never taken back. */
export interface InkHistory {
  record(
    change: InkChange | null,
    options: { readonly source: "local" | "remote"; readonly gestureId?: string | null },
  ): InkHistoryRecording;
  undo(sheet: InkSheet): InkHistoryStep;
  redo(sheet: InkSheet): InkHistoryStep;
  state(): InkHistoryState;
  clear(): InkHistoryState;
}

export function createInkHistory(options: {
  readonly sheetId: string;
  readonly maxEntries?: number;
  readonly maxBytes?: number;
}): InkHistory {
  const { sheetId, maxEntries = MAX_ENTRIES, maxBytes = MAX_BYTES } = options;
  // Callers can lower the limits but not raise them. Zero is valid and means that nothing is kept.
  const isCount = (value: number, limit: number) => Number.isInteger(value) && value >= 0 && value <= limit;
  if (!isIdentity(sheetId) || !isCount(maxEntries, MAX_ENTRIES) || !isCount(maxBytes, MAX_BYTES)) {
    throw new InkCommandError("Invalid ink history limits");
  }
  return new History(sheetId, maxEntries, maxBytes);
}

function isIdentity(value: unknown): value is string {
  return typeof value === "string" && value !== "" && value.length <= INK_LIMITS.idLength;
}

class History implements InkHistory {
  private undoList: InkHistoryEntry[] = [];
  private redoList: InkHistoryEntry[] = [];
  /**
   * Equals the sum of bytes over both lists. Whoever adds or drops an entry has to adjust it,
   * while a move from one list to the other leaves it alone.
   */
  private reservedBytes = 0;
  /** A gesture whose changes are no longer recorded: a part of it was dropped, undone or done again. */
  private omittedGesture: string | null = null;

  constructor(
    private readonly sheetId: string,
    private readonly maxEntries: number,
    private readonly maxBytes: number,
  ) {}

  record(
    change: InkChange | null,
    { source, gestureId = null }: { readonly source: "local" | "remote"; readonly gestureId?: string | null },
  ): InkHistoryRecording {
    if (source !== "local" && source !== "remote") {
      throw new InkCommandError("History requires an explicit local/remote source");
    }
    if (source === "remote") return { recorded: false, reason: "remote" };
    if (!change) return { recorded: false, reason: "no-op" };
    // Entries keep the change by reference, and later steps compare sheets with it, so it has to
    // be frozen.
    if (change.sheetId !== this.sheetId || !Object.isFrozen(change)) {
      throw new InkCommandError("History needs an immutable change for its sheet");
    }
    if (gestureId !== null && !isIdentity(gestureId)) throw new InkCommandError("Invalid history gesture identity");
    // A new local edit ends the chance to redo, even when the edit itself isn't recorded below.
    for (const { bytes } of this.redoList) this.reservedBytes -= bytes;
    this.redoList = [];
    if (gestureId !== null && gestureId === this.omittedGesture) return { recorded: false, reason: "gesture-omitted" };
    this.omittedGesture = null;

    let changes: readonly InkChange[] = [change];
    const newest = this.undoList.at(-1);
    // Only the newest entry can grow. It is taken out first and estimated anew as a whole, because
    // lists that its changes share count once.
    if (newest && gestureId !== null && newest.gestureId === gestureId) {
      changes = [...newest.changes, change];
      this.undoList.pop();
      this.reservedBytes -= newest.bytes;
    }
    const bytes = estimateRetainedBytes(changes);
    // The earlier part of the gesture has been popped by now and isn't put back: undoing half a
    // gesture would be worse than undoing none. Later changes of it are refused through
    // omittedGesture.
    if (this.maxEntries === 0 || bytes > this.maxBytes) {
      this.omittedGesture = gestureId;
      return { recorded: false, reason: this.maxEntries === 0 ? "entry-limit" : "byte-limit" };
    }
    this.undoList.push(Object.freeze({ gestureId, changes, bytes }));
    this.reservedBytes += bytes;
    // The oldest go first. With a limit of 2, a third entry pushes out the first. The newest
    // survives, since it fits the limit by itself and the redo list is empty here.
    while (this.undoList.length > this.maxEntries || this.reservedBytes > this.maxBytes) {
      this.reservedBytes -= this.undoList.shift()!.bytes;
    }
    return { recorded: true };
  }

  undo(sheet: InkSheet): InkHistoryStep {
    return this.step(sheet, this.undoList, this.redoList, "backward");
  }

  redo(sheet: InkSheet): InkHistoryStep {
    return this.step(sheet, this.redoList, this.undoList, "forward");
  }

  state(): InkHistoryState {
    const { reservedBytes, maxBytes, maxEntries } = this;
    return {
      canUndo: this.undoList.length > 0,
      canRedo: this.redoList.length > 0,
      undoEntries: this.undoList.length,
      redoEntries: this.redoList.length,
      reservedBytes,
      maxBytes,
      maxEntries,
    };
  }

  clear(): InkHistoryState {
    this.undoList = [];
    this.redoList = [];
    this.reservedBytes = 0;
    this.omittedGesture = null;
    return this.state();
  }

  /**
   * Tries entries from the newest down until one applies. Those that no longer fit are dropped for
   * good and reported, so one call may use up several.
   */
  private step(
    sheet: InkSheet,
    from: InkHistoryEntry[],
    to: InkHistoryEntry[],
    direction: "forward" | "backward",
  ): InkHistoryStep {
    if (validateInkSheet(sheet).id !== this.sheetId) {
      throw new InkCommandError("History belongs to a different sheet");
    }
    const skipped: { gestureId: string | null; reason: string }[] = [];
    for (let entry = from.pop(); entry; entry = from.pop()) {
      const { gestureId, changes, bytes } = entry;
      // What follows from this gesture must not join an entry that was just moved or dropped. Null
      // clears the mark, as single edits have no gesture.
      this.omittedGesture = gestureId;
      try {
        // Changes of 20 to 30 and 30 to 40 have to be taken back as 40 to 30 and then 30 to 20,
        // because each checks the state that it left.
        const steps = direction === "forward" ? changes : changes.toReversed();
        // If a later change is refused, the sheets made so far are thrown away, so an entry
        // applies as a whole or not at all.
        const result = steps.reduce((present, change) => applyInkChange(present, change, direction), sheet);
        to.push(entry);
        return { sheet: result, status: "applied", skipped, ...this.state() };
      } catch (error) {
        // Only refusals of the ink code mean that an entry is outdated. For other errors it goes
        // back where it was, with its bytes still counted.
        if (!(error instanceof InkCommandError || error instanceof InkFormatError)) {
          from.push(entry);
          throw error;
        }
        this.reservedBytes -= bytes;
        skipped.push({ gestureId, reason: error.code });
      }
    }
    return { sheet, status: skipped.length > 0 ? "skipped" : "empty", skipped, ...this.state() };
  }
}
