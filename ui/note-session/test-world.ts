/*
 * Builds a registry over an in-memory file, clock, watcher and authority. The ports are closures
 * over the world's public fields, so a test steers them by setting `file`, `failing`, `locked` or
 * `authority` before the step that reads them. Storage calls pass through `gate`: they go on at
 * once by default, and with `stepwise` they queue until `step` or `rest` lets them go. Timers are
 * apart from that queue and run in `advance` alone.
 */
import type { FileBackedBodySession } from "../vault/data-layer/notes/body-sessions";
import { NoteFileChangedError } from "./errors";
import type { FileBackedNote, NoteSessionPorts, UnsavedNote } from "./ports";
import type { NoteSessionAuthority } from "./records";
import { createNoteSessionRegistry, type NoteSessionRegistry } from "./registry";

/**
 * `at` is a moment on the world's own clock, in milliseconds from 0, not a delay.
 */
interface Timer {
  readonly at: number;
  readonly run: () => void;
}

const WRITABLE: NoteSessionAuthority = { status: "writable", readOnly: false, reason: null };
const HEADER = { id: "n", title: "Note" };

/** One note file with everything around it, in which nothing happens until the test says so. */
export class TestWorld {
  file: string | null;
  /** What was replaced, and what sessions handed over. */
  readonly history: string[] = [];
  /**
   * Messages that still stand: ending a report takes its note out again.
   */
  readonly unsaved: UnsavedNote[] = [];
  /** Notes whose last text was said to be in History. */
  readonly keptInHistory: string[] = [];
  /** The text that its file couldn't take. */
  keptUnsaved: string | null = null;
  /**
   * Counts saves and rewrites, also those with the same text, but not what `writeOutside` does. At
   * 0, no session has touched the file.
   */
  writes = 0;
  /**
   * While true, saving and keeping text reject and `rewrite` gives up without a change. Reading
   * still works.
   */
  failing = false;
  locked = false;
  authority = WRITABLE;
  time = 0;
  session: FileBackedBodySession | null = null;
  registry: NoteSessionRegistry;
  /** While true, storage and watcher wait for `step`. */
  stepwise = false;
  private waiting: (() => void)[] = [];
  private timers: Timer[] = [];
  private watchers = new Set<Parameters<NoteSessionPorts["watchFileBackedNote"]>[1]>();
  private authorityListeners = new Set<(authority: NoteSessionAuthority) => void>();

  constructor(file: string | null, ports: Partial<NoteSessionPorts> = {}) {
    this.file = file;
    this.registry = createNoteSessionRegistry({ ...this.ports(), ...ports });
  }

  open(options: { signal?: AbortSignal } = {}) {
    return this.registry.acquire({ noteId: "n" }, options);
  }

  /** Another program writes or deletes the file, and the watcher tells of it. */
  async writeOutside(text: string | null): Promise<void> {
    this.file = text;
    await this.gate();
    // The file changes at once, but the watcher looks later and tells later still. If a session
    // saves "c" between the two gates, the watchers hear of the older "b", as can happen with a
    // real watcher.
    const seen = this.file;
    await this.gate();
    for (const watcher of [...this.watchers]) {
      if (seen === null) watcher(null);
      else watcher({ content: seen, frontmatter: HEADER });
    }
  }

  setAuthority(authority: NoteSessionAuthority): void {
    // Stored before the listeners are called, so that one that asks `getAuthority` gets the same
    // answer.
    this.authority = authority;
    for (const listener of [...this.authorityListeners]) listener(authority);
  }

  /** The data layer rewrites the note, as it does to repair links. */
  async rewrite(change: (text: string) => string): Promise<void> {
    const { session } = this;
    if (!session) return;
    await session.withPersistencePaused(async () => {
      await this.gate();
      // The text the rewrite starts from. Somebody may type while the second gate is shut, so
      // `applyBody` gets this base as well as the result and can tell the two changes apart.
      const base = session.getBody();
      const text = change(base);
      await this.gate();
      if (this.failing || this.file === null) return;
      this.replaceFile(text);
      session.applyBody(text, base);
    });
  }

  /** Lets one thing that waits go on. */
  async step(which = 0): Promise<void> {
    // `which` wraps around: with three waiting, 4 lets the one at index 1 go. With none waiting,
    // `Math.max` avoids a remainder by zero, and the step just lets promises settle.
    this.waiting.splice(which % Math.max(1, this.waiting.length), 1)[0]?.();
    await settled();
  }

  /** Lets time pass, with what is due in it. */
  async advance(ms: number): Promise<void> {
    const end = this.time + ms;
    // Looks for the next timer afresh each time, because a callback may set or clear others. In
    // `advance(2000)` from 0, a timer due at 1000 that sets one 500 later has that one run too, at
    // 1500, before the clock ends at 2000.
    for (;;) {
      await settled();
      const next = this.timers.filter(({ at }) => at <= end).sort((a, b) => a.at - b.at)[0];
      if (!next) break;
      // A callback sees its own due time as now. The maximum keeps the clock from going back for a
      // timer that was due earlier.
      this.time = Math.max(this.time, next.at);
      this.timers = this.timers.filter((timer) => timer !== next);
      next.run();
    }
    this.time = end;
  }

  /** Lets everything that waits go on until nothing does. */
  async rest(): Promise<void> {
    await settled();
    // What is let go may stop at its next gate and queue again, so this looks until the queue is
    // empty. The clock stands still: a save that waits for its timer isn't started here.
    while (this.waiting.length > 0) await this.step();
  }

  /** The process ends: nothing that runs comes to an end. */
  kill(): void {
    // The resolvers are dropped without being called, so operations at a gate stay there. `file`,
    // `history` and `keptUnsaved` are left alone, as a disk would be, and the new registry starts
    // from them.
    this.waiting = [];
    this.timers = [];
    this.watchers.clear();
    this.authorityListeners.clear();
    this.unsaved.length = 0;
    this.session = null;
    this.registry = createNoteSessionRegistry(this.ports());
  }

  private gate(): Promise<void> {
    if (!this.stepwise) return Promise.resolve();
    return new Promise((resolve) => this.waiting.push(resolve));
  }

  private replaceFile(text: string): void {
    // Saving the same text again adds no version to the history.
    if (this.file !== null && this.file !== text) this.history.push(this.file);
    this.file = text;
    this.writes += 1;
  }

  private ports(): NoteSessionPorts {
    const read = async (): Promise<FileBackedNote> => {
      await this.gate();
      if (this.file === null) throw new Error("Note not found: n");
      // Read between two gates, so the content may be out of date by the time the caller gets it.
      const content = this.file;
      await this.gate();
      return { content, frontmatter: HEADER };
    };
    return {
      isLive: () => false,
      registerFileReferenceBodySource: () => () => {},
      registerFileBackedSession: (_, session) => {
        this.session = session;
        return () => {
          // The end of an older session must not take away a newer one that has registered since.
          if (this.session === session) this.session = null;
        };
      },
      getAuthority: () => this.authority,
      subscribeAuthority: (_, listener) => {
        this.authorityListeners.add(listener);
        return () => this.authorityListeners.delete(listener);
      },
      isNoteLocked: () => this.locked,
      getFileBackedCapability: () => ({ wholeBodyEdits: true, scopedEdits: true }),
      readFileBackedNote: read,
      updateFileBackedNote: async (_, body, _identity, { isKnown, recreate }) => {
        // The checks come after the gate, so they judge the file as it is when the write happens,
        // not when it was asked for.
        await this.gate();
        if (this.failing) throw new Error("The disk is full");
        if (this.authority.reason === "viewer") {
          throw Object.assign(new Error("You can read these folders, but not change them."), { code: "read-only" });
        }
        if (this.file === null && !recreate) throw new Error("Note not found: n");
        // The session says whether it knows what the file holds now. If it doesn't, another
        // program's text is there; it isn't overwritten but handed back in the error.
        if (this.file !== null && !isKnown(this.file)) throw new NoteFileChangedError(this.file);
        this.replaceFile(body);
        // The file has the new text already while the caller still waits, so a test can act, or
        // `kill`, in between.
        await this.gate();
      },
      watchFileBackedNote: (_, callback) => {
        this.watchers.add(callback);
        return () => this.watchers.delete(callback);
      },
      keepNoteVersion: async (_, { text }) => {
        await this.gate();
        if (this.failing) throw new Error("The disk is full");
        this.history.push(text);
      },
      keepUnsavedText: async (_, body) => {
        await this.gate();
        if (this.failing) throw new Error("The disk is full");
        this.keptUnsaved = body;
      },
      reportUnsavedNote: (note) => {
        this.unsaved.push(note);
        return () => this.unsaved.splice(this.unsaved.indexOf(note), 1);
      },
      reportKeptInHistory: ({ noteId }) => void this.keptInHistory.push(noteId),
      createRetry: (retry) => {
        let timer: Timer | undefined;
        const stop = () => {
          this.timers = this.timers.filter((other) => other !== timer);
        };
        // Starts the wait anew. Stopping the earlier timer first leaves at most one for each
        // retry: a wait begun at 1000 is due at 16000.
        const wait = () => {
          stop();
          timer = { at: this.time + 15_000, run: retry };
          this.timers.push(timer);
        };
        return { wait, stop };
      },
      keepLastWords: () => {},
      getOpenTitle: () => null,
      persistenceDebounceMs: 1000,
      persistenceMaxWaitMs: 1500,
      now: () => this.time,
      setTimer: (run, delay) => {
        const timer = { at: this.time + delay, run };
        this.timers.push(timer);
        // The timer object itself is the handle, which `clearTimer` finds by identity.
        return timer;
      },
      clearTimer: (timer) => {
        this.timers = this.timers.filter((other) => other !== timer);
      },
    };
  }
}

/** Lets promises that wait for nothing outside run to their end. */
export function settled(): Promise<void> {
  // `setImmediate` comes after the queue of settled promises is empty, so whole chains of `await`
  // have run by then, however long they are.
  return new Promise((resolve) => setImmediate(resolve));
}
