/*
 * Passes on to ink editors what happens to their note, and has them save when asked.
 * `InkEditorEvents` holds listeners and flush functions by note. An `OwnerWatch` joins those
 * events with index changes, changes of the note's files and the state of the writer, and calls
 * one listener. What may have changed where the files lie goes through `evaluate`, which resolves
 * the note anew before it speaks; other events pass straight through.
 */
import type { DataLayerInternals } from "../internals";
import type { InkWatchEvent } from "../operations/ink";
import type { InkSources } from "./ink-sources";

type Listener = (event: InkWatchEvent) => void;

/** Tells the editors of a note what happens to all of its files at once. */
export class InkEditorEvents {
  private readonly listeners = new Map<string, Set<Listener>>();
  private readonly editors = new Set<{ readonly noteId: string; readonly flush: () => Promise<unknown> }>();

  subscribe(noteId: string, listener: Listener): () => void {
    const known = this.listeners.get(noteId) ?? new Set();
    this.listeners.set(noteId, known.add(listener));
    return () => {
      known.delete(listener);
      // Compares the set itself, because a leave function may be called twice. If its set was
      // dropped and a later subscriber made a new one, the second call must not delete that.
      if (known.size === 0 && this.listeners.get(noteId) === known) this.listeners.delete(noteId);
    };
  }

  /** `flush` is called before the note is deleted. */
  followEditor(noteId: string, flush: () => Promise<unknown>): () => void {
    // A new object for each call, so two editors of one note are kept apart even with the same
    // `flush`.
    const entry = { noteId, flush };
    this.editors.add(entry);
    return () => this.editors.delete(entry);
  }

  /** A failure is the editor's own: what it could not save stays on this device. */
  async settle(noteId: string): Promise<void> {
    const open = [...this.editors].filter((editor) => editor.noteId === noteId);
    // Waits for all of them, and a rejected flush neither stops the others nor rejects here.
    await Promise.allSettled(open.map(({ flush }) => flush()));
  }

  tell(noteId: string, event: InkWatchEvent): void {
    // Goes over a copy, since a listener may subscribe or leave while it is called.
    for (const listener of [...(this.listeners.get(noteId) ?? [])]) listener(event);
  }

  tellAll(event: InkWatchEvent): void {
    for (const noteId of [...this.listeners.keys()]) this.tell(noteId, event);
  }
}

export interface InkWatchPorts {
  readonly sources: InkSources;
  readonly events: InkEditorEvents;
  assertActive(): void;
}

/**
 * Calls with the present state at once, and whenever the note's files change, move or vanish, or the right to write them
 * comes or goes. The answer ends that.
 */
export function watchInkOwner(
  data: DataLayerInternals,
  noteId: string,
  ports: InkWatchPorts,
  listener: Listener,
): () => void {
  // `start` calls the listener before this function returns, so the first call comes before the
  // caller has the function that ends the watch.
  const watch = new OwnerWatch(data, noteId, ports, listener);
  watch.start();
  return () => watch.stop();
}

class OwnerWatch {
  private isStopped = false;
  /**
   * True from "moving" to "moved". Meanwhile `evaluate` keeps quiet, so a pair of files that is
   * half moved isn't reported as deleted.
   */
  private isMoving = false;
  private watched = "";
  private leaveFiles: (() => void)[] = [];
  private readonly leave: (() => void)[] = [];

  constructor(
    private readonly data: DataLayerInternals,
    private readonly noteId: string,
    private readonly ports: InkWatchPorts,
    private readonly listener: Listener,
  ) {}

  start(): void {
    const { index, deps } = this.data;
    this.leave.push(
      index.onIndexChangeList((changes) => {
        if (changes.some(({ id }) => id === this.noteId)) this.evaluate({ kind: "change" });
      }),
      this.ports.events.subscribe(this.noteId, (event) => this.hear(event)),
    );
    const leaveWriter = deps.inkWriteOwner?.authority.subscribe((state) => {
      // A passing state. Of the others, anything but "owned" counts as lost.
      if (state === "acquiring") return;
      this.emit({ kind: state === "owned" ? "authority-restored" : "authority-lost" });
    });
    if (leaveWriter) this.leave.push(leaveWriter);
    this.evaluate({ kind: "change" });
  }

  stop(): void {
    // Set first: an event already going round a copied list of listeners may still arrive, and
    // `emit` then drops it.
    this.isStopped = true;
    for (const leave of [...this.leave.splice(0), ...this.leaveFiles.splice(0)]) leave();
  }

  private hear(event: InkWatchEvent): void {
    if (event.kind === "moving") this.isMoving = true;
    // Must be cleared before `evaluate`, which would otherwise swallow the "moved" event.
    if (event.kind === "moved") this.isMoving = false;
    if (event.kind === "moved" || event.kind === "authority-restored") this.evaluate(event);
    else this.emit(event);
  }

  private evaluate(event: InkWatchEvent): void {
    if (this.isStopped) return;
    try {
      this.ports.assertActive();
      const owner = this.ports.sources.resolveOwner(this.noteId);
      // Comes before the test for a move, so new paths are followed even while nothing is said. An
      // unresolved note has no paths to follow, but index changes still lead back here.
      this.follow(owner.status === "resolved" ? [owner.wrapperPath, owner.sidecarPath] : []);
      if (this.isMoving) return;
      if (owner.status === "missing") this.emit({ kind: "deleted" });
      else this.emit(owner.status === "inaccessible" ? { kind: "authority-lost" } : event);
    } catch {
      this.emit({ kind: "authority-lost" });
    }
  }

  private follow(paths: readonly string[]): void {
    const key = JSON.stringify(paths);
    // Each evaluation comes through here, mostly with the same paths, whose subscriptions then
    // stay.
    if (key === this.watched) return;
    this.watched = key;
    for (const leave of this.leaveFiles.splice(0)) leave();
    this.leaveFiles = paths.map((path) =>
      this.data.index.subscribeVaultFile(path, () => this.evaluate({ kind: "change" })),
    );
  }

  private emit(event: InkWatchEvent): void {
    if (!this.isStopped) this.listener(event);
  }
}
