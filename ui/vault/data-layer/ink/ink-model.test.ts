/*
 * Plays a random but repeatable run of creating, writing, renaming, moving, deleting and restoring
 * ink notes, while the application is killed or the disk fails in between. Beside the vault it
 * keeps a small model of which line heights a page may have, and compares the two after each step.
 * An interrupted action leaves several outcomes open in the model, and a finished one leaves a
 * single outcome. The log of recent actions goes into the comparisons, so a failure shows how it
 * came about.
 */
import { afterEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { createEmptyInkSheet } from "../../../records/ink/ink-document";
import type { TestVault } from "../test-vault";
import { editedSheet, inkId, openInkVault } from "./test-ink";

afterEach(() => vi.restoreAllMocks());

/**
 * More steps or another seed can be set from outside. The same pair draws the same numbers again.
 */
const STEPS = Number(process.env["QUIMBEL_MODEL_STEPS"] ?? 60);
const SEED = Number(process.env["QUIMBEL_MODEL_SEED"] ?? 1);
const TITLES = ["Plan", "Road", "Ä b"];
const FOLDERS = ["", "Work", "Home"];

/** The same numbers for the same seed. */
function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    // With seed 1 the state becomes 48271 and then 182605794, which gives about 0.00002 and 0.085.
    // The product stays far below 2^53, so it is exact. A seed of 0 would give 0 for ever.
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

/** What was last written into each page. A save that was interrupted may have come through or not. */
type Pages = Map<string, readonly number[]>;

class InkRun {
  readonly log: string[] = [];
  private readonly random = randomFrom(SEED);
  /**
   * An empty list means that the page may not exist, one height that it must have this one, and
   * two that either will do.
   */
  private readonly pages: Pages = new Map();
  private fs = new MemoryVaultFs({ "Home/Index.md": "---\nid: i\ntitle: Index\n---\n" });
  private vault!: TestVault;
  /**
   * Goes up with each write, so a height tells which write a page comes from.
   */
  private height = 10;
  private created = 0;

  async run(): Promise<void> {
    this.vault = await openInkVault(this.fs);
    for (let step = 0; step < STEPS; step += 1) {
      // Below 0.3 the application is killed, below 0.5 the disk fails, and otherwise the action
      // runs undisturbed. Seed 1 starts with 0.00002 and 0.085: a kill at step 1 + 7 = 8.
      const kind = this.random();
      const at = 1 + Math.floor(this.random() * 90);
      if (kind < 0.3) {
        this.log.push(`-- killed at step ${at}`);
        const stopped = this.fs.stopAt(at);
        // After a kill the action may never settle, so the run goes on as soon as the stop is
        // reached. An action with fewer steps than `at` simply ends first.
        await Promise.race([stopped, this.act().catch(() => {})]);
        await this.restart();
      } else if (kind < 0.5) {
        this.log.push(`-- the disk fails at step ${at}`);
        this.fs.failAt(at);
        await this.act().catch(() => {});
        // The failure may not have come yet if the action was short. Without this it could hit the
        // shutdown instead.
        this.fs.beforeStep = null;
        await this.vault.data.shutdown();
        await this.restart();
      } else await this.act();
      await this.check();
    }
    await this.vault.data.shutdown();
  }

  private async restart(): Promise<void> {
    // Whatever the old instance still wants to do waits for ever, so it can't go on writing beside
    // the new one.
    this.fs.beforeStep = () => new Promise(() => {});
    this.fs = this.fs.restart();
    this.vault = await openInkVault(this.fs);
    await vi.waitFor(
      () => {
        // Opening the vault takes up what was interrupted, but doesn't wait for it. The check
        // would otherwise look at notes that are still half made.
        const left = Object.keys(this.fs.texts()).filter((path) => /ink-(?:pairs|creation)\/pending/.test(path));
        expect(left).toEqual([]);
      },
      { interval: 1 },
    );
  }

  private async act(): Promise<void> {
    const { data } = this.vault;
    const ids = [...this.pages.keys()];
    const id = this.pick(ids);
    const kind = this.random();
    // With no pages yet `pick` gives undefined, and a note has to be made first. Later about 15 in
    // 100 actions create one, up to six pages.
    if (!id || (kind < 0.15 && ids.length < 6)) return this.create();
    const isThere = data.index.getNoteMeta(id) !== null;
    if (!isThere) {
      this.log.push(`restore ${id.slice(-2)}`);
      // A page that the index doesn't have must be in the trash, as the check after the previous
      // step has shown.
      const entry = (await data.listTrash()).find((trashed) => trashed.id === id)!;
      await data.restoreTrashEntry(entry);
    } else if (kind < 0.45) await this.write(id);
    else if (kind < 0.65) {
      const title = this.pick(TITLES)!;
      this.log.push(`rename ${id.slice(-2)} ${title}`);
      await data.rename(id, title);
    } else if (kind < 0.85) {
      const folder = this.pick(FOLDERS)!;
      this.log.push(`move ${id.slice(-2)} ${folder}`);
      await data.moveFile(id, folder);
    } else {
      this.log.push(`delete ${id.slice(-2)}`);
      await data.delete_(id);
    }
  }

  private async create(): Promise<void> {
    const noteId = inkId(++this.created);
    const [title, subdir] = [this.pick(TITLES)!, this.pick(FOLDERS)!];
    this.log.push(`create ${noteId.slice(-2)} ${subdir}/${title}`);
    const initialSheet = createEmptyInkSheet({ id: noteId, paragraphId: "p", styleId: "pen" });
    const request = { operationId: crypto.randomUUID(), noteId, title, subdir, createdAt: 0, initialSheet };
    // Not awaited yet: the model has to hold the page before a kill can leave this method hanging
    // below.
    const isMade = this.vault.data.createInk(request);
    // Killed in the middle, it is there or not.
    this.pages.set(noteId, []);
    if ((await isMade).status === "created") this.pages.set(noteId, [initialSheet.page.lineHeight]);
  }

  private async write(id: string): Promise<void> {
    const read = await this.vault.data.readInk(id);
    if (read.status !== "ready") throw new Error(`The page ${id} is ${read.status}`);
    this.height += 1;
    this.log.push(`write ${id.slice(-2)} ${this.height}`);
    const before = read.sheet.page.lineHeight;
    // Set before the commit, because a kill during it may leave either page. Only a commit that
    // reports success narrows this down to the new height.
    this.pages.set(id, [before, this.height]);
    const result = await this.vault.data.commitInk(id, {
      expectedRevision: read.revision,
      expectedLifecycleRevision: read.lifecycleRevision,
      sheet: editedSheet(read.sheet, this.height),
    });
    if (result.status === "committed") this.pages.set(id, [this.height]);
  }

  /** Every page is in the vault or in the trash, whole, with what was written last. */
  private async check(): Promise<void> {
    const { data } = this.vault;
    const trashed = new Set((await data.listTrash()).filter(({ type }) => type === "ink").map(({ id }) => id));
    // Leaves out the folders whose names start with a dot, where the application keeps its own
    // state.
    const files = (await this.vault.paths()).filter((path) => !path.startsWith("."));
    const pages = files.filter((path) => path.endsWith(".ink.json"));
    for (const [id, heights] of this.pages) {
      const meta = data.index.getNoteMeta(id);
      if (!meta && !trashed.has(id) && heights.length === 0) {
        // It was never made.
        this.pages.delete(id);
        continue;
      }
      const story = this.log.slice(-12);
      // Demands exactly one of the two places: a page in both fails, and so does one in neither.
      // The story stands on both sides only to be printed with a failure.
      expect([id, Boolean(meta) !== trashed.has(id), story]).toEqual([id, true, story]);
      if (!meta) continue;
      const read = await data.readInk(id);
      const height = read.status === "ready" ? read.sheet.page.lineHeight : read.status;
      // The creation was interrupted but the note is there, so what it holds now is what later
      // checks expect.
      if (heights.length === 0) this.pages.set(id, [height as number]);
      else
        expect([height, this.log.slice(-12)]).toEqual([heights.find((known) => known === height), this.log.slice(-12)]);
    }
    const inVault = [...this.pages.keys()].filter((id) => data.index.getNoteMeta(id));
    // As many sidecar files as notes in the index: a move or deletion that left one behind would
    // show here.
    expect([pages.length, this.log.slice(-12)]).toEqual([inVault.length, this.log.slice(-12)]);
  }

  private pick<T>(list: readonly T[]): T | undefined {
    // The random number is always below 1, so the index stays inside the list. An empty list gives
    // undefined.
    return list[Math.floor(this.random() * list.length)];
  }
}

it("loses no page, whatever people do, and whenever the disk fails or the application dies", async () => {
  // Failing disks make the application warn, and this keeps the test's output readable.
  vi.spyOn(console, "warn").mockImplementation(() => {});
  await new InkRun().run();
});
