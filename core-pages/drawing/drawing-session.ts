import { messageOf } from "../../shared/error-message";
import { isFileChangedError } from "../../shared/fs/errors";
import { jsonEqual } from "../../shared/json/values";
import type { KeptWork } from "../../ui/note-session/left-work";
import { mergeDrawingScenes } from "../../ui/records/drawing/merge";
import { type DrawingScene, normalizeExcalidrawDocument } from "../../ui/records/drawing/scene";

export type DrawingStatus =
  | "Loading"
  | "Loaded"
  | "Error"
  | "Updated from disk"
  | "Update failed"
  | "File deleted"
  | "Unsaved"
  | "Saving"
  | "Saved"
  | "Save failed";

/** The scene file of one drawing. */
export interface DrawingFile {
  read(): Promise<DrawingScene>;
  /** Tells one state of the file from another without reading it; null when there is no file. */
  stamp(): Promise<string | null>;
  /**
   * Gives the stamp of what it wrote. With `over`, the stamp of what the scene was joined with, a file that others have
   * written since stays, and the answer is a "FileChangedError".
   */
  write(scene: DrawingScene, over?: string | null): Promise<string | null>;
  watch(listener: () => void): () => void;
  /** The drawing itself was deleted, and nothing is to be written any more. */
  isGone(): boolean;
}

/** The drawing on the screen. */
export interface DrawingSurface {
  /** The scene as it would be saved now. Nothing of it changes later. */
  take(saved: DrawingScene): DrawingScene;
  /** Shows what somebody else has drawn. */
  show(scene: DrawingScene): void;
}

export interface DrawingSessionPorts {
  readonly file: DrawingFile;
  /** Has on this device what the file doesn't take. */
  readonly work: Pick<KeptWork, "read" | "keep" | "forget">;
  /** The message is empty unless something went wrong. */
  onStatus(status: DrawingStatus, message: string): void;
}

export const SAVE_DELAY_MS = 650;
/** Who draws or types on and on would lose all of it with the power. */
export const MAX_WAIT_MS = 1000;
/** A failed save is tried again after these pauses, and then with the last of them. */
const RETRY_DELAYS_MS = [1_000, 3_000, 10_000, 30_000];
/** Another program may be in the middle of writing the file. After that it is overwritten, and History keeps it. */
const UNREADABLE_TRIES = 3;
/** So often in one save others may be quicker. Some disks also tell another time at each look. */
const MOST_OVERTAKEN = 5;

/** Brings what is drawn to its file, and what others draw there onto the screen. */
export class DrawingSession {
  private surface: DrawingSurface | null = null;
  /** What the file held when it was last read or written. */
  private saved: DrawingScene = normalizeExcalidrawDocument({});
  private stamp: string | null = null;
  /** The last scene of a surface that is gone. */
  private last: DrawingScene | null = null;
  private changes = 0;
  private isDirty = false;
  /** When the oldest change that isn't saved was made. */
  private dirtySince: number | null = null;
  private saving: Promise<void> | null = null;
  /** After a save it rests for as long as that took, or a large drawing would be written all the time. */
  private restsUntil = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private failures = 0;
  /** What an earlier window could not save is on the screen. */
  private hasLeft = false;
  private stopWatching = () => {};

  constructor(private readonly ports: DrawingSessionPorts) {}

  /** Another text whenever the drawing is another. */
  get revision(): string {
    return String(this.changes);
  }

  get isSaved(): boolean {
    return !this.isDirty && !this.saving;
  }

  /** Reads the drawing. Rejects when it can't be read. */
  async load(): Promise<DrawingScene> {
    const { file, work } = this.ports;
    this.stamp = await file.stamp();
    this.saved = await file.read();
    this.stopWatching = file.watch(() => void this.follow());
    const left = await work.read();
    if (!left) return this.saved;
    this.hasLeft = true;
    const [before, own] = [left.before, left.own].map(normalizeExcalidrawDocument) as [DrawingScene, DrawingScene];
    // No file says nothing about what it had.
    if (this.stamp === null) return own;
    const merged = mergeDrawingScenes(before, own, this.saved);
    return "conflict" in merged ? own : normalizeExcalidrawDocument(merged.value);
  }

  attach(surface: DrawingSurface): void {
    this.surface = surface;
    if (this.hasLeft) this.changed();
    this.hasLeft = false;
  }

  /** Somebody has drawn. */
  changed(): void {
    this.changes += 1;
    this.isDirty = true;
    if (!this.saving) this.ports.onStatus("Unsaved", "");
    const now = performance.now();
    this.dirtySince ??= now;
    const latest = Math.max(this.dirtySince + MAX_WAIT_MS, this.restsUntil);
    this.schedule(Math.max(0, Math.min(SAVE_DELAY_MS, latest - now)));
  }

  /** The scene as it is on the screen. */
  take(): DrawingScene {
    return this.surface?.take(this.saved) ?? this.last ?? this.saved;
  }

  /** Writes what isn't saved yet. Rejects when that fails; then it is tried again later. */
  async flush(): Promise<void> {
    clearTimeout(this.timer);
    while (!this.isSaved) await this.saveOnce();
  }

  /**
   * Takes the last scene from the surface, which may go at once, and writes it. Resolves when all is written, however
   * long that takes.
   */
  async close(): Promise<void> {
    if (this.isDirty || this.saving) this.last = this.take();
    this.surface = null;
    this.stopWatching();
    while (!this.isSaved && !this.ports.file.isGone()) {
      await this.flush().catch(() => new Promise((resolve) => setTimeout(resolve, this.retryDelay)));
    }
  }

  private get retryDelay(): number {
    return RETRY_DELAYS_MS[Math.min(this.failures, RETRY_DELAYS_MS.length) - 1] ?? RETRY_DELAYS_MS[0]!;
  }

  private schedule(delay: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      // Who goes on drawing while a large drawing is written has it written again after the next pause.
      if (this.saving) this.schedule(Math.max(delay, SAVE_DELAY_MS));
      else if (this.isDirty) this.saveOnce().catch(() => {});
    }, delay);
  }

  /** Joins a save that runs. */
  private saveOnce(): Promise<void> {
    this.saving ??= this.save().finally(() => {
      this.saving = null;
      // Nobody listened while it ran.
      void this.follow();
    });
    return this.saving;
  }

  private async save(): Promise<void> {
    const { onStatus } = this.ports;
    onStatus("Saving", "");
    const since = performance.now();
    try {
      for (let tries = 1; !(await this.writeNewest(tries < MOST_OVERTAKEN)); tries += 1);
      this.failures = 0;
      this.restsUntil = 2 * performance.now() - since;
      this.ports.work.forget();
    } catch (error) {
      this.isDirty = true;
      this.ports.work.keep({ own: this.take(), before: this.saved });
      this.failures += 1;
      onStatus("Save failed", messageOf(error));
      if (this.surface) this.schedule(this.retryDelay);
      throw error;
    }
    onStatus(this.isDirty ? "Unsaved" : "Saved", "");
  }

  /** Joins the drawing with its file, and writes it. False when others wrote there meanwhile, if it gives way to them. */
  private async writeNewest(givesWay: boolean): Promise<boolean> {
    const { file } = this.ports;
    const stamp = await file.stamp();
    // Somebody else wrote. From here to the next wait nothing can be drawn that the merge wouldn't see.
    const theirs = stamp !== null && stamp !== this.stamp ? await this.readTheirs() : null;
    this.isDirty = false;
    this.dirtySince = null;
    const ours = this.take();
    const scene = theirs ? this.join(ours, theirs) : ours;
    if (theirs) {
      this.saved = theirs;
      this.stamp = stamp;
    }
    const isThere = stamp !== null && sameScene(scene, this.saved);
    try {
      this.stamp = isThere ? stamp : await file.write(scene, givesWay ? stamp : undefined);
    } catch (error) {
      if (isFileChangedError(error)) return false;
      throw error;
    }
    this.saved = scene;
    return true;
  }

  private async readTheirs(): Promise<DrawingScene | null> {
    try {
      return await this.ports.file.read();
    } catch (error) {
      if (this.failures < UNREADABLE_TRIES) throw error;
      return null;
    }
  }

  /** What both have drawn. Where that can't be told, ours holds, and History keeps what the file had. */
  private join(ours: DrawingScene, theirs: DrawingScene): DrawingScene {
    if (sameScene(theirs, this.saved)) return ours;
    const merged = mergeDrawingScenes(this.saved, ours, theirs);
    if ("conflict" in merged) return ours;
    const scene = normalizeExcalidrawDocument(merged.value);
    if (this.surface) this.surface.show(scene);
    else this.last = scene;
    return scene;
  }

  /** The file has changed: by us, or by somebody else. */
  private async follow(): Promise<void> {
    const { file, onStatus } = this.ports;
    // The next save looks for itself.
    const isBusy = () => !this.isSaved || !this.surface;
    if (isBusy()) return;
    try {
      const stamp = await file.stamp();
      if (isBusy() || stamp === this.stamp) return;
      if (stamp === null) {
        this.stamp = null;
        onStatus("File deleted", "The file of this drawing was deleted. Your next change writes it again.");
        return;
      }
      const scene = await file.read();
      if (isBusy()) return;
      this.stamp = stamp;
      if (sameScene(scene, this.saved)) return;
      this.saved = scene;
      this.changes += 1;
      this.surface?.show(scene);
      onStatus("Updated from disk", "");
    } catch (error) {
      if (!isBusy()) onStatus("Update failed", messageOf(error));
    }
  }
}

/** Pictures never change under their id, so their names are enough: they are most of a large drawing. */
export function sameScene(a: DrawingScene, b: DrawingScene): boolean {
  if (a === b) return true;
  const { files, ...scene } = a;
  const { files: otherFiles, ...other } = b;
  return jsonEqual(Object.keys(files).sort(), Object.keys(otherFiles).sort()) && jsonEqual(scene, other);
}
