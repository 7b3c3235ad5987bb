import { appendFile } from "node:fs/promises";
import path from "node:path";
import type { Locator } from "playwright-core";
import { type Memory, notesIn } from "./judge";
import type { KillableApplication, Refusal } from "./killable-application";
import { readVault } from "./read-vault";

const FOLDERS = ["Work", "Home"];

/** What a person does with a few notes, and another program meanwhile, until the application is killed. */
export class Day {
  /** What was done, for the report. */
  readonly log: string[] = [];
  readonly problems: string[] = [];

  private onDone: (done: number) => void = () => {};

  constructor(
    private readonly application: KillableApplication,
    private readonly memory: Memory,
    private readonly random: () => number,
    /** Where a picture of the window goes that lets nobody on. */
    private readonly picture: string,
  ) {}

  /** Settles once so many things were done, or nothing more can be. */
  whenDone(count: number): Promise<void> {
    return new Promise((resolve) => {
      this.onDone = (done) => {
        if (done >= count) resolve();
      };
      this.onDone(0);
    });
  }

  async run(): Promise<void> {
    const actions: readonly (readonly [number, (note: string) => Promise<void>])[] = [
      [8, (note) => this.write(note)],
      [2, (note) => this.addTag(note)],
      [3, (note) => this.rename(note)],
      [2, (note) => this.move(note)],
      [2, (note) => this.deleteAndRestore(note)],
      [1, () => this.create()],
      [2, (note) => this.writeOutside(note)],
      [1, (note) => this.writeWhileRefused(note)],
    ];
    const sum = actions.reduce((total, [weight]) => total + weight, 0);
    for (let done = 0; this.application.isAlive; done += 1) {
      this.onDone(done);
      let left = this.random() * sum;
      const [, act] = actions.find(([weight]) => {
        left -= weight;
        return left < 0;
      })!;
      try {
        if (done === 0) await this.restoreAll();
        await act(this.pick(this.memory.noteIds));
      } catch (error) {
        // Whoever acts hears of the end a little later.
        await sleep(200);
        if (!this.application.isAlive) return;
        this.problems.push(`stuck: ${String(error).replace(/\s+/g, " ").slice(0, 400)}`);
        await this.application.screenshot(this.picture);
        this.onDone(Number.POSITIVE_INFINITY);
        return;
      }
    }
  }

  // What a person does

  private async write(note: string): Promise<void> {
    await this.open(note);
    await this.typeWords(note, 1 + this.below(12));
  }

  private async addTag(note: string): Promise<void> {
    const tag = this.word("t");
    this.log.push(`tag ${note} ${tag}`);
    await this.open(note);
    await this.keys.press("Control+Alt+t");
    await this.page.getByRole("dialog", { name: "Edit tags" }).waitFor();
    await this.keys.type(`${tag} `);
    await this.keys.press("Enter");
    await this.page.getByRole("dialog", { name: "Edit tags" }).waitFor({ state: "hidden" });
    this.remember(tag, `a tag of ${note}`);
  }

  private async rename(note: string): Promise<void> {
    const name = `${note} ${this.pick(["early", "late", "tomorrow", "again"])}`;
    this.log.push(`rename ${note} to ${name}`);
    await this.open(note);
    const field = this.page.getByRole("textbox", { name: "Filename header" }).first();
    await field.fill(name);
    await field.press("Enter");
    // Many go on at once.
    await this.text.click();
    await this.keys.press("Control+End");
    await this.typeWords(note, this.below(5));
  }

  private async move(note: string): Promise<void> {
    const folder = this.pick(FOLDERS);
    this.log.push(`move ${note} to ${folder}`);
    await this.choose(note, "Move to…");
    await this.keys.type(folder);
    await this.page.getByRole("dialog").getByRole("option", { name: folder, selected: true }).waitFor();
    await this.keys.press("Enter");
    await this.page.getByRole("dialog").waitFor({ state: "hidden" });
  }

  private async deleteAndRestore(note: string): Promise<void> {
    await this.open(note);
    await this.typeWords(note, this.below(3));
    this.log.push(`delete ${note}`);
    await this.choose(note, "Delete");
    await this.page.getByRole("dialog").getByRole("button", { name: "Delete" }).last().click();
    await this.row(note).waitFor({ state: "hidden" });
    await this.restore(note);
  }

  /** What the last day left in the trash. */
  private async restoreAll(): Promise<void> {
    const files = await readVault(this.application.vault);
    for (const note of this.memory.noteIds) {
      if (notesIn(files).some(([path]) => path.startsWith(`.quimbel/trash/${note}__`))) await this.restore(note);
    }
  }

  private async restore(note: string): Promise<void> {
    await this.page.locator('[data-nav="trash"]').click();
    this.log.push(`restore ${note}`);
    await this.page
      .getByRole("button", { name: new RegExp(`^Restore ${note}`) })
      .first()
      .click();
    await this.page.getByRole("button", { name: new RegExp(`^Restore ${note}`) }).waitFor({ state: "detached" });
  }

  private async create(): Promise<void> {
    const name = this.word("n");
    this.log.push(`create ${name}`);
    await this.keys.press("Alt+n");
    await this.page.getByRole("dialog", { name: "New note" }).waitFor();
    await this.keys.type(name);
    await this.keys.press("Enter");
    await this.titleIs(name);
    await this.text.click();
    await this.typeWords(name, 1 + this.below(6));
  }

  /** The disk is full, or may not be written, for a while. What is typed then is there once it takes something again. */
  private async writeWhileRefused(note: string): Promise<void> {
    await this.open(note);
    const reason: Refusal = this.pick(["ENOSPC", "EROFS"]);
    this.log.push(`${reason} begins`);
    this.application.refuse(reason);
    const typed = await this.typeWords(note, 3 + this.below(8), false);
    await sleep(this.below(2000));
    this.application.refuse(null);
    this.log.push(`${reason} ends`);
    typed.push(...(await this.typeWords(note, 1, false)));
    for (const word of typed) this.remember(word, `in ${note} while the disk said ${reason}`);
  }

  // What another program does

  private async writeOutside(note: string): Promise<void> {
    const word = this.word("o");
    const files = await readVault(this.application.vault, { hidden: false });
    const file = [...files].find(([, text]) => text.includes(`\nid: ${note}\n`))?.[0];
    if (!file) return;
    this.log.push(`another program adds ${word} to ${file}`);
    await appendFile(path.join(this.application.vault, file), `${word}\n`);
    this.remember(word, `by another program in ${file}`);
  }

  // Steps

  private async open(note: string): Promise<void> {
    await this.keys.press("Control+k");
    await this.keys.type(note);
    await this.page.getByRole("option", { name: note }).first().waitFor();
    await this.keys.press("Enter");
    await this.titleIs(note);
    await this.text.click();
    await this.keys.press("Control+End");
  }

  private async typeWords(note: string, count: number, isSaved = true): Promise<string[]> {
    const typed: string[] = [];
    for (let index = 0; index < count; index += 1) {
      const word = this.word("w");
      await this.keys.type(`${word} `);
      const isShown = await this.page.evaluate((text) => document.activeElement?.textContent?.includes(text), word);
      if (!isShown) throw new Error(`${word} was typed into ${note} and isn't shown there.`);
      typed.push(word);
      if (isSaved) this.remember(word, `in ${note}`);
      await sleep(this.below(250));
    }
    this.log.push(`typed ${typed.join(" ")} into ${note}`);
    return typed;
  }

  private async choose(note: string, entry: string): Promise<void> {
    const field = this.files.getByRole("textbox", { name: "Search files and folders" });
    if (!(await field.isVisible())) {
      await this.files.getByRole("button", { name: "Search files and folders" }).click();
    }
    await field.fill(note);
    await this.row(note).click({ button: "right" });
    await this.page.getByRole("menuitem", { name: entry }).click();
  }

  private async titleIs(name: string): Promise<void> {
    await this.page.waitForFunction((start) => document.title.startsWith(start), name);
  }

  private remember(text: string, where: string): void {
    this.memory.words.set(text, { text, where, at: Date.now() });
  }

  private get page() {
    return this.application.page;
  }

  private get keys() {
    return this.page.keyboard;
  }

  private get text(): Locator {
    return this.page.getByRole("textbox", { name: "Note text" }).first();
  }

  private get files(): Locator {
    return this.page.getByRole("complementary", { name: "Files" });
  }

  private row(note: string): Locator {
    return this.files.getByRole("treeitem", { name: note }).and(this.page.locator(":not([aria-expanded])")).first();
  }

  /** No word is part of another one. */
  private word(kind: string): string {
    return `${kind}${this.memory.words.size + this.log.length}x${Math.floor(this.random() * 1e6)}${kind}`;
  }

  private below(limit: number): number {
    return Math.floor(this.random() * limit);
  }

  private pick<T>(list: readonly T[]): T {
    return list[this.below(list.length)]!;
  }
}

function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
