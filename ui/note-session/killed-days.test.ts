/*
 * Plays one scripted day of typing, renaming, moving, deleting and restoring on a test vault, and
 * has `judge` compare the files with the words noted in `memory`. The first test plays the day
 * whole to learn which file steps change something, then plays it again for each chosen kill and
 * restarts on the files that are left. The other tests refuse file operations or set the clock
 * back. Time is fake and moves on between pieces of work, so a word's age doesn't depend on the
 * machine. Each day installs its own data layer, so days must run one after another.
 */
import { afterEach, expect, it, vi } from "vitest";
import { firstText, judge, type Memory } from "../../test/kills/judge";
import { openTestVault, type TestVault } from "../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../vault/data-layer/workspace-scope";
import type { NoteSessionLease } from "./lease";
import { createNoteSessionRegistry, type NoteSessionRegistry } from "./registry";
import { createVaultPorts } from "./vault-ports";
import { createSessionIdentity, workspaceIdentityKey } from "./workspace-authority";

const KILLS = Number(process.env["QUIMBEL_KILLS"] ?? 12);
/**
 * Any operation not named here counts as a change: it can be picked as the step of a kill, and the
 * read-only cases refuse it.
 */
const READING = new Set(["list", "read", "stat"]);
const NOTES = ["Alpha", "Beta"];
const FILES = Object.fromEntries(NOTES.map((id) => [`${id}.md`, firstText(id)]));

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  installActiveDataLayer(null);
});

it("keeps every word that is older than two seconds, whenever a day is cut short", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const whole = await Day.begin();
  const changes: number[] = [];
  whole.vault.fs.beforeStep = ({ operation, index }) => {
    // Counted from `firstStep`, so the steps that opened the vault are left out: with a first step
    // of 40, a change at 47 is noted as 7.
    if (!READING.has(operation)) changes.push(index - whole.firstStep);
  };
  await whole.run();
  // If the uncut day already had a problem, one found after a kill would prove nothing about the
  // kill.
  expect([...whole.refusals, ...whole.problems()]).toEqual([]);

  // The kills are spread evenly over the changes: with 60 changes and 12 kills, the indexes are 0,
  // 5, 10 and so on up to 55.
  for (let kill = 0; kill < KILLS; kill += 1) {
    // Before the first one, everything is still in memory.
    const step = changes[Math.floor((changes.length * kill) / KILLS)]!;
    const day = await Day.begin();
    const stopped = day.vault.fs.stopAt(step);
    // A stopped day may wait forever for its files, so the race goes on once the kill has come.
    await Promise.race([stopped, day.run()]);
    // Has to be read before `restart` brings back the real clock. Words carry fake times, and 16
    // of them alone put that clock 3.2 seconds ahead.
    const killedAt = Date.now();
    await day.restart();
    await expect.poll(() => day.problems(killedAt), { message: `killed before step ${step}` }).toEqual([]);
    day.end();
  }
});

it.each<[string, (operation: string, path: string) => boolean]>([
  ["a full disk", (operation) => ["rawWrite", "writeNew", "mkdir"].includes(operation)],
  ["a vault that is read-only", (operation) => !READING.has(operation)],
  ["notes that are read-only", (operation, path) => !READING.has(operation) && !path.startsWith(".quimbel")],
])("loses nothing to %s, and says what it can't do", async (_, refuses) => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
  const day = await Day.begin();
  day.vault.fs.beforeStep = ({ operation, path }) => {
    if (refuses(operation, path)) throw new Error("The disk takes nothing.");
  };
  await day.run();
  // `run` makes five attempts and one more for each entry in the trash, so at least four have to
  // be refused.
  expect(day.refusals.length).toBeGreaterThan(3);
  day.vault.fs.beforeStep = null;
  await day.rest();
  expect(day.problems()).toEqual([]);
  day.end();
});

it("keeps what is typed without a pause while the clock is set back", async () => {
  const day = await Day.begin();
  await day.type("Alpha", 1);
  // The 20 words that follow take 4 seconds with gaps of 200 ms, shorter than the debounce of 800
  // ms. A save can't count on a pause, nor on `Date` moving forward.
  vi.setSystemTime(Date.now() - 3_600_000);
  await day.type("Alpha", 20);
  vi.useRealTimers();
  await expect.poll(() => day.vault.fs.texts()["Alpha.md"]).toContain([...day.memory.words.keys()][0]);
  day.end();
});

/** What a person does with two notes on a clock that stands still while anything works, so no machine is too slow. */
class Day {
  readonly memory: Memory = { noteIds: NOTES, words: new Map(), settings: new Map(), count: 0 };
  private readonly leases = new Map<string, NoteSessionLease>();
  readonly refusals: unknown[] = [];
  private isOver = false;

  private constructor(
    public vault: TestVault,
    private readonly sessions: NoteSessionRegistry,
    readonly firstStep: number,
  ) {}

  static async begin(): Promise<Day> {
    vi.useRealTimers();
    const vault = await openTestVault(FILES);
    // `setImmediate` stays real, because `turn` needs it to let real work go on while the fake
    // clock stands still.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date", "performance"] });
    installActiveDataLayer(vault.data);
    const ports = { ...createVaultPorts(), reportUnsavedNote: () => () => {}, reportKeptInHistory() {} };
    return new Day(vault, createNoteSessionRegistry(ports, workspaceIdentityKey), vault.fs.steps);
  }

  async run(): Promise<void> {
    const { data, fs } = this.vault;
    await this.type("Alpha", 16);
    await this.attempt("a property", (status) => data.update("Alpha", { status }));
    await this.type("Alpha", 2);
    await this.attempt("a name", (name) => data.rename("Alpha", name));
    await this.type("Alpha", 4);
    await this.attempt(null, () => data.moveFile("Alpha", "Work"));
    await this.type("Alpha", 4);
    // The note is found by its id, since the rename and the move may have changed its path, or
    // have been refused.
    const [path, text] = Object.entries(fs.texts()).find(
      ([name, content]) => !name.startsWith(".") && content.includes("\nid: Alpha\n"),
    )!;
    // Nothing is awaited between reading the text and putting it back, so no save can come between
    // them and be overwritten.
    fs.put(path, `${text}${this.word("another program")}\n`);
    await this.type("Alpha", 4);
    await this.type("Beta", 4);
    await this.attempt(null, () => data.delete_("Beta"));
    // Drops the lease of the deleted note, so that the typing after the restore acquires a new
    // one.
    await this.close("Beta");
    for (const entry of await this.until(data.listTrash())) {
      await this.attempt(null, () => data.restoreTrashEntry(entry));
    }
    await this.type("Beta", 4);
    await this.attempt("a new note", (word) => data.create("note", { title: "Gamma" }, word, "Home"));
    await this.close("Alpha");
    await this.close("Beta");
  }

  /** Five words a second, without a pause. */
  async type(noteId: string, count: number): Promise<void> {
    let lease = this.leases.get(noteId);
    if (!lease) {
      lease = await this.until(this.sessions.acquire(createSessionIdentity(noteId)));
      this.leases.set(noteId, lease);
    }
    for (let typed = 0; typed < count; typed += 1) {
      const end = lease.getCurrent().body.length;
      lease.replaceRange(end, end, `${this.word(noteId)} `);
      await vi.advanceTimersByTimeAsync(200);
      // Saves finish before the next word, without fake time passing. Otherwise a slow machine
      // would make words look older than they are.
      while ([...this.leases.values()].some((open) => open.getPersistence().status === "saving")) await this.turn();
    }
  }

  /** Lets pass what it takes until texts that couldn't be saved are tried again. */
  async rest(): Promise<void> {
    await vi.advanceTimersByTimeAsync(15_000);
    await this.until(this.sessions.flush());
  }

  /** The next start, on the files that are left. */
  async restart(): Promise<void> {
    this.end();
    vi.useRealTimers();
    this.vault = await openTestVault(this.vault.fs.restart());
  }

  problems(killedAt = Number.POSITIVE_INFINITY): string[] {
    return judge(new Map(Object.entries(this.vault.fs.texts())), this.memory, killedAt);
  }

  end(): void {
    // Set before the reset, so that a `run` cut short hangs at its next `turn` and can't move the
    // clock of a later day.
    this.isOver = true;
    this.sessions.reset();
  }

  /** Whoever is told that something wasn't done doesn't look for it later. */
  private async attempt(where: string | null, work: (word: string) => Promise<unknown>): Promise<void> {
    // Noted before the work starts: a kill in the middle leaves the word in `memory`, and only an
    // error takes it out.
    const word = where === null ? "" : this.word(where);
    try {
      await this.until(work(word));
    } catch (error) {
      this.memory.words.delete(word);
      this.refusals.push(error);
    }
  }

  private async close(noteId: string): Promise<void> {
    await this.until(this.leases.get(noteId)!.release());
    this.leases.delete(noteId);
  }

  private word(where: string): string {
    this.memory.count += 1;
    // The closing letter keeps numbers apart in a search: `w1w` isn't part of `w11w`, though `w1`
    // would be.
    const text = `w${this.memory.count}w`;
    this.memory.words.set(text, { text, where, at: Date.now() });
    return text;
  }

  private async until<T>(work: Promise<T>): Promise<T> {
    let isDone = false;
    const done = () => {
      isDone = true;
    };
    // Both outcomes end the loop. Returning `work` then passes its error on to the caller, where
    // `attempt` catches it.
    work.then(done, done);
    while (!isDone) await this.turn();
    return work;
  }

  private async turn(): Promise<void> {
    if (this.isOver) return new Promise(() => {});
    // Advancing by 0 runs the timers that are due without making any word older.
    await vi.advanceTimersByTimeAsync(0);
    await new Promise((resolve) => setImmediate(resolve));
  }
}
