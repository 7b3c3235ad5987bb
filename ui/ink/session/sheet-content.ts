import type { InkSheet } from "../../records/ink/types";
import type { InkSourceSnapshot } from "../../vault/data-layer/operations/ink";
import { diffInkSheets } from "../changes/changes";
import { createInkHistory, type InkHistory } from "../changes/history";
import type { InkChange } from "../contracts/change";
import type { InkRunState } from "../contracts/run";
import { MAX_REMEMBERED_RUNS } from "./limits";

interface RunMark {
  readonly sheet: InkSheet;
  readonly run: InkRunState | null;
}

/**
 * A sheet while it is edited: what its file holds, and the edits that it doesn't hold yet. The edits always lead from the
 * one to the other, so that a checkpoint of both can be read back.
 */
export class SheetContent {
  /** What the edits begin with. */
  disk: InkSourceSnapshot;
  sheet: InkSheet;
  changes: readonly InkChange[] = [];
  run: InkRunState | null = null;
  lastGestureId: string | null = null;
  /** At which the page was written on last; undefined stands for its own width. */
  wrapWidth: number | undefined;
  /** Rises with every edit, and tells what a save has covered. */
  edits = 0;
  savedEdits = 0;
  /** Rises whenever a checkpoint would hold something else. */
  version = 0;
  readonly history: InkHistory;
  private marks: RunMark[] = [];

  constructor(disk: InkSourceSnapshot) {
    this.disk = disk;
    this.sheet = disk.sheet;
    this.history = createInkHistory({ sheetId: disk.sheet.id });
  }

  get isSaved(): boolean {
    return this.edits === this.savedEdits;
  }

  /** Takes a local edit that can be undone. */
  edit(sheet: InkSheet, change: InkChange | null, run: InkRunState | null, gestureId: string | null): void {
    if (change) {
      this.marks = [...this.marks, { sheet: this.sheet, run: this.run }].slice(-MAX_REMEMBERED_RUNS);
      this.history.record(change, { source: "local", gestureId });
      this.changes = [...this.changes, change];
    }
    this.sheet = sheet;
    this.run = run;
    this.touch();
  }

  /** Takes back the edits of an earlier session. They can be undone like any other. */
  recover(sheet: InkSheet, changes: readonly InkChange[]): void {
    changes.forEach((change, index) => {
      this.lastGestureId = `recovered-${index}`;
      this.history.record(change, { source: "local", gestureId: this.lastGestureId });
    });
    this.sheet = sheet;
    this.changes = changes;
    this.touch();
  }

  /** False when nothing was left to do. */
  step(direction: "undo" | "redo"): boolean {
    const { sheet: before } = this;
    const { sheet, status } = this.history[direction](before);
    if (status !== "applied") return false;
    const change = diffInkSheets(before, sheet);
    // Writing goes on where it was, if this is how the page was then.
    const mark = direction === "undo" ? this.marks.findLast((known) => !diffInkSheets(known.sheet, sheet)) : undefined;
    if (change) this.changes = [...this.changes, change];
    this.sheet = sheet;
    this.run = mark?.run ?? null;
    this.touch();
    return true;
  }

  /** After the file got, or was found to have, another content: `sheet` is that with what isn't in it yet. */
  rebase(disk: InkSourceSnapshot, sheet: InkSheet): void {
    if (sheet !== this.sheet) this.marks = [];
    this.disk = disk;
    this.sheet = sheet;
    const rest = diffInkSheets(disk.sheet, sheet);
    this.changes = rest ? [rest] : [];
    this.version += 1;
  }

  /** The note's files have another place. Their content is the same. */
  relocate(lifecycleRevision: string): void {
    if (this.disk.lifecycleRevision === lifecycleRevision) return;
    this.disk = { ...this.disk, lifecycleRevision };
    this.version += 1;
  }

  /** Gives up everything that isn't in the file. */
  reset(disk: InkSourceSnapshot): void {
    this.rebase(disk, disk.sheet);
    this.run = null;
    this.edits += 1;
    this.savedEdits = this.edits;
    this.history.clear();
  }

  touch(): void {
    this.edits += 1;
    this.version += 1;
  }
}
