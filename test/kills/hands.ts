import type { Keyboard, Locator, Page } from "playwright-core";
import { type Memory, notesIn, type Word } from "./judge";
import type { KillableApplication } from "./killable-application";
import { readVault } from "./read-vault";

/** What everything that a person does is made of. Remembers what the window has shown. */
export class Hands {
  /** What was done, for the report. */
  readonly log: string[] = [];

  constructor(
    readonly application: KillableApplication,
    readonly memory: Memory,
    private readonly random: () => number,
  ) {}

  get page(): Page {
    return this.application.page;
  }

  get keys(): Keyboard {
    return this.page.keyboard;
  }

  get text(): Locator {
    return this.page.getByRole("textbox", { name: "Note text" }).first();
  }

  /** Goes to a note of any kind. */
  async goTo(note: string): Promise<void> {
    await this.keys.press("Control+k");
    await this.keys.type(note);
    await this.page.getByRole("option", { name: note }).first().waitFor();
    await this.keys.press("Enter");
    await this.titleIs(note);
  }

  /** Goes to the end of a note's text. */
  async open(note: string): Promise<void> {
    await this.goTo(note);
    await this.text.click();
    await this.keys.press("Control+End");
  }

  async typeWords(note: string, count: number, isSaved = true): Promise<string[]> {
    const typed: string[] = [];
    for (let index = 0; index < count; index += 1) {
      const word = this.word("w");
      await this.keys.type(`${word} `);
      const isShown = await this.page.evaluate((text) => {
        const { activeElement } = document;
        const isField = activeElement instanceof HTMLInputElement || activeElement instanceof HTMLTextAreaElement;
        return (isField ? activeElement.value : activeElement?.textContent)?.includes(text);
      }, word);
      if (!isShown) throw new Error(`${word} was typed into ${note} and isn't shown there.`);
      typed.push(word);
      if (isSaved) this.remember(word, `in ${note}`);
      await sleep(this.below(250));
    }
    this.log.push(`typed ${typed.join(" ")} into ${note}`);
    return typed;
  }

  /** Types into the note that a start shows while the vault isn't open yet, and on into the note's own editor. */
  async typeAhead(): Promise<void> {
    const ahead = this.page.locator(".last-note .cm-content");
    await ahead.or(this.files.getByRole("treeitem")).first().waitFor();
    try {
      // The driver keeps the pen's presses from the window after a click that came too late.
      await ahead.focus({ timeout: 500 });
      await this.keys.press("Control+End");
    } catch {
      // The vault was quicker.
      return;
    }
    await this.typeWords("the last note during a start", 1 + this.below(12));
  }

  /** Chooses from the menu of a note in the file tree. */
  async choose(note: string, entry: string): Promise<void> {
    const field = this.files.getByRole("combobox", { name: "Search files and folders" });
    if (!(await field.isVisible())) {
      await this.files.getByRole("button", { name: "Search files and folders" }).click();
    }
    await field.fill(note);
    await this.row(note).click({ button: "right" });
    await this.page.getByRole("menuitem", { name: entry }).click();
  }

  /** Takes back what the last day left in the trash. */
  async restoreAll(): Promise<void> {
    const trash = notesIn(readVault(this.application.vault)).filter(([path]) => path.startsWith("."));
    for (const note of this.memory.noteIds) {
      if (trash.some(([, text]) => text.includes(`\nid: ${note}\n`))) await this.restore(note);
    }
  }

  async restore(note: string): Promise<void> {
    await this.page.locator('[data-nav="trash"]').click();
    this.log.push(`restore ${note}`);
    const button = this.page.getByRole("button", { name: new RegExp(`^Restore ${note}`) });
    await button.first().click();
    await button.waitFor({ state: "detached" });
  }

  row(note: string): Locator {
    return this.files.getByRole("treeitem", { name: note }).first();
  }

  async titleIs(name: string): Promise<void> {
    await this.page
      .waitForFunction((start) => document.title.startsWith(start), name)
      .catch(async () => {
        throw new Error(`${name} was to open, and the window's title is ${await this.page.title()}.`);
      });
  }

  remember(text: string, where: string, more: Partial<Word> = {}): void {
    this.memory.words.set(text, { text, where, at: this.application.now, ...more });
  }

  set(what: string, value: string, at = this.application.now): void {
    this.memory.settings.set(what, [...(this.memory.settings.get(what) ?? []), { value, at }]);
  }

  /** No word is part of another one, also not of one behind whose beginning the next was typed after a kill. */
  word(kind: string): string {
    return `${kind}${this.count()}z`;
  }

  count(): number {
    this.memory.count += 1;
    return this.memory.count;
  }

  below(limit: number): number {
    return Math.floor(this.random() * limit);
  }

  pick<T>(list: readonly T[]): T {
    return list[this.below(list.length)]!;
  }

  private get files(): Locator {
    return this.page.getByRole("complementary", { name: "Files" });
  }
}

export function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
