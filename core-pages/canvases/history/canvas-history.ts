import { jsonEqual } from "../../../shared/json/values";
import type { CanvasDocument } from "../../../ui/records/canvas/types";
import type { FileMove } from "../../../ui/vault/data-layer/operations/file-operations";
import { pathAfterMoves } from "../../../ui/vault/references/repair-plan";
import {
  applyCanvasNodeChanges,
  type CanvasNodeChange,
  diffCanvasNodes,
  isReroute,
  isSameNode,
  withFilePaths,
  withRenamedFiles,
} from "./node-changes";
import { typedMember } from "./typing";

const DEFAULT_MAX_ENTRIES = 200;
/** A pause longer than this between two keys makes two steps of what is typed. */
const DEFAULT_COALESCE_WINDOW_MS = 1500;

export interface CanvasHistoryOptions {
  /** The most steps that can be taken back. */
  readonly maxEntries?: number;
  readonly coalesceWindowMs?: number;
}

export interface CanvasHistoryEntry {
  readonly changes: readonly CanvasNodeChange[];
  /** Nobody but its owner saw the canvas then. */
  readonly isPrivate?: boolean;
}

export interface CanvasHistoryState {
  readonly canUndo: boolean;
  readonly canRedo: boolean;
}

export type CanvasHistoryStep =
  | { readonly status: "applied"; readonly canvas: CanvasDocument; readonly changedIds: readonly string[] }
  /** A node of the step has changed since. The step is dropped, and the next call tries the one before. */
  | { readonly status: "invalidated" }
  | { readonly status: "empty" };

/**
 * Undo and redo of one open canvas. A step holds only the nodes that it changed, so taking it back leaves alone
 * what others did to the rest of the canvas.
 */
export class CanvasHistory {
  private readonly maxEntries: number;
  private readonly coalesceWindowMs: number;
  private undoSteps: CanvasHistoryEntry[] = [];
  private redoSteps: CanvasHistoryEntry[] = [];
  private lastRecordAt = Number.NEGATIVE_INFINITY;

  constructor({ maxEntries, coalesceWindowMs = DEFAULT_COALESCE_WINDOW_MS }: CanvasHistoryOptions = {}) {
    this.maxEntries = Math.max(1, Math.floor(maxEntries || DEFAULT_MAX_ENTRIES));
    this.coalesceWindowMs = coalesceWindowMs;
  }

  /** Keeps what a save changed. False when it changed no node. */
  record(
    previous: CanvasDocument,
    next: CanvasDocument,
    { now = Date.now(), isPrivate = false }: { readonly now?: number; readonly isPrivate?: boolean } = {},
  ): boolean {
    const changes = diffCanvasNodes(previous, next);
    if (changes.length === 0) return false;
    const last = this.undoSteps.at(-1);
    const isSoon = now - this.lastRecordAt <= this.coalesceWindowMs;
    const isOneStep = (isSoon && continuesTyping(last?.changes ?? [], changes)) || fillsNewText(last, changes, isSoon);
    if (last && isOneStep) {
      this.undoSteps.pop();
      const merged = mergeChanges(last.changes, changes);
      if (merged.length > 0) this.undoSteps.push({ changes: merged, isPrivate: isPrivate || last.isPrivate === true });
    } else {
      this.push(this.undoSteps, { changes, isPrivate });
    }
    this.redoSteps = [];
    this.lastRecordAt = now;
    return true;
  }

  undo(canvas: CanvasDocument): CanvasHistoryStep {
    return this.step(canvas, "undo");
  }

  redo(canvas: CanvasDocument): CanvasHistoryStep {
    return this.step(canvas, "redo");
  }

  /** Whether the next step brings back what was taken off the canvas, or out of its cards, while nobody else had that. */
  bringsBackPrivate(direction: "undo" | "redo"): boolean {
    const entry = (direction === "undo" ? this.undoSteps : this.redoSteps).at(-1);
    const isBack = ({ before, after }: CanvasNodeChange) => {
      const [old, next] = direction === "undo" ? [after, before] : [before, after];
      return next !== null && (old === null || !jsonEqual(old.props, next.props));
    };
    return entry?.isPrivate === true && entry.changes.some(isBack);
  }

  /** Others may have all that was done until now. */
  publish(): void {
    const open = ({ changes }: CanvasHistoryEntry) => ({ changes });
    this.undoSteps = this.undoSteps.map(open);
    this.redoSteps = this.redoSteps.map(open);
  }

  /** A card that was deleted comes back with the name that its file has by then. */
  followMoves(moves: readonly FileMove[]): void {
    const follow = ({ changes, ...entry }: CanvasHistoryEntry) => ({
      ...entry,
      changes: withFilePaths(changes, (path) => pathAfterMoves(path, moves)),
    });
    this.undoSteps = this.undoSteps.map(follow);
    this.redoSteps = this.redoSteps.map(follow);
  }

  /** For a step whose other half doesn't come again by itself. */
  forgetUndone(): void {
    this.redoSteps = [];
  }

  reset(): CanvasHistoryState {
    this.undoSteps = [];
    this.redoSteps = [];
    this.lastRecordAt = Number.NEGATIVE_INFINITY;
    return this.state();
  }

  state(): CanvasHistoryState {
    return { canUndo: this.undoSteps.length > 0, canRedo: this.redoSteps.length > 0 };
  }

  private step(canvas: CanvasDocument, direction: "undo" | "redo"): CanvasHistoryStep {
    const isUndo = direction === "undo";
    const entry = (isUndo ? this.undoSteps : this.redoSteps).pop();
    if (!entry) return { status: "empty" };
    // What is typed next begins a step of its own.
    this.lastRecordAt = Number.NEGATIVE_INFINITY;
    const [expected, applied] = isUndo ? (["after", "before"] as const) : (["before", "after"] as const);
    const changes = withRenamedFiles(entry.changes, canvas, expected);
    const result = applyCanvasNodeChanges(canvas, changes, expected, applied);
    if (!result) return { status: "invalidated" };
    this.push(isUndo ? this.redoSteps : this.undoSteps, { ...entry, changes });
    return { status: "applied", canvas: result, changedIds: changes.map(({ id }) => id) };
  }

  private push(steps: CanvasHistoryEntry[], entry: CanvasHistoryEntry): void {
    steps.push(entry);
    if (steps.length > this.maxEntries) steps.splice(0, steps.length - this.maxEntries);
  }
}

export function createCanvasHistory(options?: CanvasHistoryOptions): CanvasHistory {
  return new CanvasHistory(options);
}

function continuesTyping(last: readonly CanvasNodeChange[], next: readonly CanvasNodeChange[]): boolean {
  if (last.length !== next.length) return false;
  const members = new Map(last.map((change) => [change.id, typedIn(change)]));
  const isSame = next.every((change) => {
    const member = typedIn(change);
    return member !== null && member === members.get(change.id);
  });
  return isSame && [...members.values()].some((member) => member !== FOLLOWS);
}

/** A text is put on the board empty. What is first written into it belongs to that, and so does leaving it empty. */
function fillsNewText(
  last: CanvasHistoryEntry | undefined,
  next: readonly CanvasNodeChange[],
  isSoon: boolean,
): boolean {
  const [made, ...others] = last?.changes ?? [];
  const [change, ...further] = next;
  if (!made?.after || made.before || others.length + further.length > 0 || change?.id !== made.id) return false;
  const isEmpty = made.after.props["text"] === "";
  return change.after ? typedIn(change) === "text" && (isEmpty || isSoon) : isEmpty;
}

/** Arrows follow a node that grows with its text. */
const FOLLOWS = "";

/** The typed text in which alone a node changed, whatever size the node took around it. */
function typedIn(change: CanvasNodeChange): string | null {
  const { before, after } = change;
  if (!before || !after) return null;
  return typedMember(before.props, after.props) ?? (isReroute(change) ? FOLLOWS : null);
}

function mergeChanges(last: readonly CanvasNodeChange[], next: readonly CanvasNodeChange[]): CanvasNodeChange[] {
  const newer = new Map(next.map((change) => [change.id, change]));
  return last.flatMap((change) => {
    const { after, afterIndex } = newer.get(change.id)!;
    const { before } = change;
    const isBack = before && after ? isSameNode(before, after) : !before && !after;
    return isBack ? [] : [{ ...change, after, afterIndex }];
  });
}
