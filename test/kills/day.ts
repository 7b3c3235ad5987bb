/*
 * Plays a person using a running application until that application dies or one action gets stuck.
 * `run` draws one weighted random action after another and awaits each; some go through the window
 * with `Hands`, others change a file from outside, make the disk refuse writes or move the clock.
 * Words land in the shared `Memory`, which `judge` later holds against the files that a kill left
 * behind. `whenDone` waits alongside `run` for a number of finished actions, so a caller can time
 * the kill.
 */
import { appendFile } from "node:fs/promises";
import path from "node:path";
import { typeInField } from "./fields";
import { Hands, sleep } from "./hands";
import type { Memory } from "./judge";
import type { KillableApplication, Refusal } from "./killable-application";
import { checkHabit, moveCard, planMeal, tickTask, writeByHand, writeJournal } from "./other-pages";
import { readVault } from "./read-vault";
import { TEXTS } from "./vault";

const FOLDERS = ["Work", "Home"];
const [HOUR, DAY] = [3_600_000, 24 * 3_600_000];

/** What a person does with a few notes, and another program meanwhile, until the application is killed. */
export class Day {
  readonly problems: string[] = [];
  readonly hands: Hands;
  /**
   * Has room for one waiter: each `whenDone` replaces the one before it.
   */
  private onDone: (done: number) => void = () => {};

  constructor(
    private readonly application: KillableApplication,
    private readonly memory: Memory,
    private readonly random: () => number,
    /** Where a picture of the window goes that lets nobody on. */
    private readonly picture: string,
  ) {
    this.hands = new Hands(application, memory, random);
  }

  /** What was done, for the report. */
  get log(): readonly string[] {
    return this.hands.log;
  }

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
    await this.act();
    // Infinity meets every count, so a waiter settles even when the day ended before its number
    // was reached.
    this.onDone(Number.POSITIVE_INFINITY);
  }

  private async act(): Promise<void> {
    const { hands } = this;
    const text = () => hands.pick(TEXTS);
    const any = () => hands.pick(this.memory.noteIds);
    const actions: readonly (readonly [number, () => Promise<void>])[] = [
      [8, () => this.write(text())],
      [2, () => this.addTag(text())],
      [3, () => this.rename(text())],
      [2, () => this.move(any())],
      [2, () => this.deleteAndRestore(any())],
      [1, () => this.create()],
      [2, () => this.writeOutside(any())],
      [1, () => this.writeWhileRefused(text())],
      [1, () => this.changeClock()],
      [4, () => writeByHand(hands)],
      [1, () => tickTask(hands)],
      [1, () => writeJournal(hands)],
      [1, () => checkHabit(hands)],
      [1, () => planMeal(hands)],
      [1, () => moveCard(hands)],
      [4, () => typeInField(hands)],
    ];
    const sum = actions.reduce((total, [weight]) => total + weight, 0);
    for (let done = 0; this.application.isAlive; done += 1) {
      this.onDone(done);
      // The weights add up to 35. A draw of 0.3 gives 10.5; taking off 8 and 2 leaves 0.5, and the
      // 3 of `rename` brings it below zero, so that one is chosen. This needs draws below 1, or
      // nothing would be found.
      let left = this.random() * sum;
      const [, act] = actions.find(([weight]) => {
        left -= weight;
        return left < 0;
      })!;
      try {
        // A kill between deletion and restoration leaves a note in the trash, where the actions
        // that open it by name would wait for it in vain.
        if (done === 0) await hands.restoreAll();
        await act();
      } catch (error) {
        // Whoever acts hears of the end a little later.
        await sleep(200);
        // An action that breaks off because the application was killed is the expected end, not a
        // problem.
        if (!this.application.isAlive) return;
        this.problems.push(`stuck: ${String(error).replace(/\s+/g, " ").slice(0, 400)}`);
        await this.application.screenshot(this.picture);
        return;
      }
    }
  }

  // What a person does

  private async write(note: string): Promise<void> {
    await this.hands.open(note);
    await this.hands.typeWords(note, 1 + this.hands.below(12));
  }

  private async addTag(note: string): Promise<void> {
    const { hands } = this;
    const tag = hands.word("t");
    hands.log.push(`tag ${note} ${tag}`);
    await hands.open(note);
    await hands.keys.press("Control+Alt+t");
    await hands.page.getByRole("dialog", { name: "Edit tags" }).waitFor();
    await hands.keys.type(`${tag} `);
    await hands.keys.press("Enter");
    await hands.page.getByRole("dialog", { name: "Edit tags" }).waitFor({ state: "hidden" });
    // Comes after the dialog has closed, so a kill while it is open leaves no tag that `judge`
    // would miss.
    hands.remember(tag, `a tag of ${note}`);
  }

  private async rename(note: string): Promise<void> {
    const { hands } = this;
    // Built from the id, not from the present title, so suffixes don't pile up and the title still
    // starts with what `titleIs` looks for.
    const name = `${note} ${hands.pick(["early", "late", "tomorrow", "again"])}`;
    hands.log.push(`rename ${note} to ${name}`);
    await hands.open(note);
    const field = hands.page.getByRole("textbox", { name: "Filename header" }).first();
    await field.fill(name);
    await field.press("Enter");
    // Many go on at once.
    await hands.text.click();
    await hands.keys.press("Control+End");
    await hands.typeWords(note, hands.below(5));
  }

  private async move(note: string): Promise<void> {
    const { hands } = this;
    const folder = hands.pick(FOLDERS);
    hands.log.push(`move ${note} to ${folder}`);
    await hands.choose(note, "Move to…");
    await hands.keys.type(folder);
    // Enter takes whichever option is selected, so the right one has to be selected first.
    await hands.page.getByRole("dialog").getByRole("option", { name: folder, selected: true }).waitFor();
    await hands.keys.press("Enter");
    await hands.page.getByRole("dialog").waitFor({ state: "hidden" });
  }

  private async deleteAndRestore(note: string): Promise<void> {
    const { hands } = this;
    if (TEXTS.some((text) => text === note)) {
      await hands.open(note);
      await hands.typeWords(note, hands.below(3));
    }
    hands.log.push(`delete ${note}`);
    await hands.choose(note, "Delete");
    await hands.page.getByRole("dialog").getByRole("button", { name: "Delete" }).last().click();
    await hands.row(note).waitFor({ state: "hidden" });
    await hands.restore(note);
  }

  private async create(): Promise<void> {
    const { hands } = this;
    const name = hands.word("n");
    hands.log.push(`create ${name}`);
    await hands.keys.press("Alt+n");
    await hands.page.getByRole("dialog", { name: "New note" }).waitFor();
    await hands.keys.type(name);
    await hands.keys.press("Enter");
    // Until the title changes, the text field may still be that of the previous note.
    await hands.titleIs(name);
    await hands.text.click();
    await hands.typeWords(name, 1 + hands.below(6));
  }

  /** The disk is full, or may not be written, for a while. What is typed then is there once it takes something again. */
  private async writeWhileRefused(note: string): Promise<void> {
    const { hands } = this;
    await hands.open(note);
    const reason: Refusal = hands.pick(["ENOSPC", "EROFS"]);
    hands.log.push(`${reason} begins`);
    this.application.refuse(reason);
    const typed = await hands.typeWords(note, 3 + hands.below(8), false);
    await sleep(hands.below(2000));
    this.application.refuse(null);
    hands.log.push(`${reason} ends`);
    typed.push(...(await hands.typeWords(note, 1, false)));
    // Remembered only now, so the time a word may be lost counts from the end of the refusal: a
    // kill one second later excuses even a word typed long before.
    for (const word of typed) hands.remember(word, `in ${note} while the disk said ${reason}`);
  }

  /** Somebody sets the clock, or it finds the right time at last. */
  private async changeClock(): Promise<void> {
    const ahead = this.hands.pick([0, HOUR, -HOUR, -3 * DAY, 40 * DAY, 400 * DAY]);
    this.hands.log.push(`the clock is ${ahead / HOUR} hours ahead`);
    await this.application.setClock(ahead);
  }

  // What another program does

  private async writeOutside(note: string): Promise<void> {
    const word = this.hands.word("o");
    const files = readVault(this.application.vault, { hidden: false });
    // Found by its id line, since renaming and moving change the path. The line breaks on both
    // sides keep a longer id from matching.
    const file = [...files].find(([, text]) => text.includes(`\nid: ${note}\n`))?.[0];
    if (!file) return;
    this.hands.log.push(`another program adds ${word} to ${file}`);
    await appendFile(path.join(this.application.vault, file), `${word}\n`);
    this.hands.remember(word, `by another program in ${file}`);
  }
}
