import * as Y from "yjs";
import { serializeNoteFile } from "../../note/text/note-file";
import type { LiveNotes } from "../data-layer/deps";
import { NoteLockedError } from "../data-layer/notes/note-files";
import { notePath } from "../index/path-rules";
import type { VaultIndex } from "../index/ports";
import { type BodyWatch, watchLiveBody } from "./body-watch";
import { liveFrontmatterObject } from "./live-fields";
import type { LiveDoc, LiveDocHandle, LiveDocRunner, LiveDocs, NoteFileSession } from "./ports";
import type { LiveDocRunnerSlot } from "./runner-slot";

export interface LiveDocRegistryPorts {
  readonly index: Pick<VaultIndex, "getNoteMeta">;
  readonly runners: LiveDocRunnerSlot;
  /** Hears of what was typed into an open note once the typing pauses, to bring links and the like up to date. */
  reconcileBody?(noteId: string, oldBody: string, newBody: string): void;
  onTiming?(name: string, detail: Readonly<Record<string, unknown>>): void;
}

/** A move of an open note to another file. Ends with exactly one of `commit` and `abort`. */
export interface LiveDocPathChange {
  /** The note as its file would be written now: newer than what the disk holds. */
  readonly bytes: Uint8Array;
  /** `bytes` is what was written at the new path; `fields` are the texts of the frontmatter that changed with it. */
  commit(bytes: Uint8Array, fields?: Readonly<Record<string, string>>, onCommitted?: () => void): Promise<void>;
  /** Does nothing after a commit. */
  abort(): void;
}

interface LiveDocEntry extends LiveDoc {
  readonly noteId: string;
  /** The path of the note's file. */
  fileId: string;
  refCount: number;
  readonly watch: BodyWatch;
}

/** The notes that are open as live documents: one document for each, however many hold it. */
export class LiveDocRegistry implements LiveDocs, LiveNotes {
  private readonly entries = new Map<string, LiveDocEntry>();
  private readonly fileSessions = new Map<string, NoteFileSession>();

  constructor(private readonly ports: LiveDocRegistryPorts) {}

  get liveDocRunnerReady(): Promise<void> {
    return this.ports.runners.liveDocRunnerReady;
  }

  async openLiveDoc(noteId: string): Promise<LiveDocHandle> {
    for (;;) {
      const path = this.pathToOpen(noteId);
      const runner = this.runner;
      const open = this.entries.get(path);
      if (open) return this.share(open);
      if (!runner) throw new Error("openLiveDoc: sync runner not initialised");
      const live = await this.load(runner, path);
      // The note may have been renamed meanwhile; its document is at the new path then.
      if (this.pathToOpen(noteId) !== path) continue;
      return this.share(this.entries.get(path) ?? this.createEntry(noteId, path, live));
    }
  }

  /**
   * Takes an open note along to another path. While it lasts, nothing else writes the note's file: a change with
   * equal paths protects a rewrite in place. Null when there is nothing to take along.
   */
  async beginLiveDocPathChange(noteId: string, from: string, to: string): Promise<LiveDocPathChange | null> {
    const open = this.entries.get(from);
    if (open && open.noteId !== noteId) throw new Error(`live document id/path mismatch: ${from}`);
    if (from !== to && this.entries.has(to)) throw new Error(`live document destination is already open: ${to}`);
    const runner = this.runner;
    if (!runner?.prepareLiveDocPathChange) {
      if (open) throw new Error("sync runner does not support live document path changes");
      return null;
    }
    const change = await runner.prepareLiveDocPathChange(from, to);
    if (!change) {
      if (open) throw new Error(`sync runner has no live document for open path: ${from}`);
      return null;
    }
    let finished = false;
    return {
      bytes: change.bytes,
      commit: async (bytes, fields, onCommitted) => {
        if (finished) throw new Error("live document path change is already finished");
        await change.commit(bytes, fields);
        const entry = this.entries.get(from);
        if (entry && entry.noteId !== noteId) {
          throw new Error(`live document id/path mismatch during commit: ${from}`);
        }
        if (entry && from !== to) {
          this.entries.delete(from);
          entry.fileId = to;
          this.entries.set(to, entry);
        }
        finished = true;
        onCommitted?.();
      },
      abort() {
        if (finished) return;
        finished = true;
        change.abort();
      },
    };
  }

  hasLiveDocState(noteId: string): boolean {
    const path = this.pathOf(noteId);
    if (path === null) return false;
    if (this.entries.has(path) || this.fileSessions.has(noteId)) return true;
    return this.runner?.shouldResetLiveDocFromDisk?.(path) === false;
  }

  registerNoteFileSession(noteId: string, session: NoteFileSession): () => void {
    const path = this.pathOf(noteId);
    if (path === null) return () => {};
    const unregister = this.runner?.registerOpenFileSession?.({
      path,
      getCurrentBytes: () => session.getCurrentBytes(),
      applyMergedBytes: (bytes, origin) => session.applyMergedBytes(bytes, origin),
      isDirtySinceBase: (hash) => session.isDirtySinceBase(hash),
    });
    this.fileSessions.set(noteId, session);
    return () => {
      if (this.fileSessions.get(noteId) === session) this.fileSessions.delete(noteId);
      unregister?.();
    };
  }

  /** The editor that works on the note's file directly. */
  getNoteFileSession(noteId: string): NoteFileSession | null {
    return this.fileSessions.get(noteId) ?? null;
  }

  /** Replaces a text of the frontmatter as a whole. */
  async setLiveFrontmatterText(noteId: string, key: string, text: string): Promise<void> {
    await this.withLiveDoc(noteId, ({ ydoc, frontmatter }) => {
      const current = frontmatter.get(key);
      if (!(current instanceof Y.Text)) {
        frontmatter.set(key, new Y.Text(text));
      } else if (current.toString() !== text) {
        ydoc.transact(() => {
          current.delete(0, current.length);
          current.insert(0, text);
        });
      }
    });
  }

  /** Moves one of the note's tags, so that it ends at index `to`. */
  async moveLiveFrontmatterListItem(noteId: string, from: number, to: number): Promise<void> {
    await this.withLiveDoc(noteId, ({ ydoc, frontmatter }) => {
      const list = frontmatter.get("tags");
      if (!(list instanceof Y.Array) || from === to) return;
      const isInside = (index: number) => Number.isInteger(index) && index >= 0 && index < list.length;
      if (!isInside(from) || !isInside(to)) return;
      const item: unknown = list.get(from);
      if (item === undefined || item === null) return;
      ydoc.transact(() => {
        list.delete(from);
        list.insert(to, [item]);
      });
    });
  }

  isNoteOpenLive(noteId: string): boolean {
    return this.entryOf(noteId) !== null;
  }

  getLiveBytes(noteId: string): Uint8Array | null {
    const entry = this.entryOf(noteId);
    return entry && serializeNoteFile(liveFrontmatterObject(entry.frontmatter), entry.body.toString());
  }

  listOpenNoteIds(): readonly string[] {
    return [...this.entries.values()].map((entry) => entry.noteId);
  }

  private get runner(): LiveDocRunner | null {
    return this.ports.runners.current;
  }

  private pathOf(noteId: string): string | null {
    const meta = this.ports.index.getNoteMeta(noteId);
    return meta && notePath(meta);
  }

  private entryOf(noteId: string): LiveDocEntry | null {
    const path = this.pathOf(noteId);
    return (path !== null && this.entries.get(path)) || null;
  }

  private pathToOpen(noteId: string): string {
    const meta = this.ports.index.getNoteMeta(noteId);
    if (!meta) throw new Error(`openLiveDoc: note not found: ${noteId}`);
    if (meta.locked) throw new NoteLockedError(notePath(meta));
    return notePath(meta);
  }

  private async load(runner: LiveDocRunner, path: string): Promise<LiveDoc> {
    const start = performance.now();
    const mustReset = runner.shouldResetLiveDocFromDisk?.(path) === true;
    const live = await (mustReset
      ? runner.getOrCreateLiveDoc(path, { resetFromDisk: true })
      : runner.getOrCreateLiveDoc(path));
    this.ports.onTiming?.("perf:openLiveDoc", { fileId: path, ms: Math.round(performance.now() - start) });
    return live;
  }

  private createEntry(noteId: string, path: string, { ydoc, body, frontmatter }: LiveDoc): LiveDocEntry {
    const watch = watchLiveBody(body, (before, after) => this.ports.reconcileBody?.(noteId, before, after));
    const entry: LiveDocEntry = { noteId, fileId: path, refCount: 0, ydoc, body, frontmatter, watch };
    this.entries.set(path, entry);
    return entry;
  }

  private share(entry: LiveDocEntry): LiveDocHandle {
    entry.refCount += 1;
    let endHold: (() => void) | undefined;
    try {
      endHold = this.runner?.holdLiveDoc?.(entry.fileId);
    } catch (error) {
      this.drop(entry);
      throw error;
    }
    let released = false;
    return {
      ydoc: entry.ydoc,
      body: entry.body,
      frontmatter: entry.frontmatter,
      release: () => {
        if (released) return;
        released = true;
        try {
          endHold?.();
        } finally {
          this.drop(entry);
        }
      },
    };
  }

  private drop(entry: LiveDocEntry): void {
    entry.refCount -= 1;
    if (entry.refCount > 0) return;
    if (this.entries.get(entry.fileId) === entry) this.entries.delete(entry.fileId);
    entry.watch.end();
  }

  private async withLiveDoc(noteId: string, change: (live: LiveDoc) => void): Promise<void> {
    const handle = await this.openLiveDoc(noteId);
    try {
      change(handle);
    } finally {
      handle.release();
    }
  }
}
