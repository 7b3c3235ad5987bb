import { PATIENCE_MS } from "../patience";
import { type Hands, sleep } from "./hands";
import { INK_MAY_BE_LOST_MS, strokeWord } from "./judge";

/** Strokes stand side by side, so that each is a word of its own. */
const STROKES_IN_A_ROW = 14;
const ROWS = 11;
/** A browser that hasn't answered by then never will. */
const ANSWER_MS = 10_000;
/** Where a stroke is. */
export const BY_HAND = "on paper";

/** A few strokes of the pen, each with a pressure that no other one has. */
export async function writeByHand(hands: Hands): Promise<void> {
  await openPaper(hands);
  const { x: left, y: top } = (await hands.page.locator(".ink-input").boundingBox())!;
  const devices = await hands.page.context().newCDPSession(hands.page);
  const heard = await hands.page.evaluateHandle(() => {
    const heard = { strokes: 0 };
    document.querySelector(".ink-input")!.addEventListener("pointerup", () => {
      heard.strokes += 1;
    });
    return heard;
  });
  const written: string[] = [];
  for (let more = 1 + hands.below(8); more > 0; more -= 1) {
    const count = hands.count();
    const pressure = 100 + (count % 900);
    const [column, row] = [count % STROKES_IN_A_ROW, Math.floor(count / STROKES_IN_A_ROW) % ROWS];
    const send = (type: "mousePressed" | "mouseMoved" | "mouseReleased", step: number) => {
      const sent = devices.send("Input.dispatchMouseEvent", {
        type,
        x: left + 60 + column * 45 + step * 6,
        y: top + 40 + row * 60 + (step % 2) * 8,
        force: pressure / 1024,
        button: "left",
        buttons: type === "mouseReleased" ? 0 : 1,
        pointerType: "pen",
      });
      return Promise.race([sent, sleep(ANSWER_MS)]);
    };
    // A busy browser may answer without ever telling the page, or never answer. Whoever sees no ink writes again.
    const latest = Date.now() + PATIENCE_MS;
    for (let tries = 1; ; tries += 1) {
      await send("mousePressed", 0);
      for (let step = 1; step < 4; step += 1) await send("mouseMoved", step);
      await send("mouseReleased", 3);
      if ((await heard.evaluate(({ strokes }) => strokes)) > written.length) break;
      if (tries > 1 && Date.now() > latest) throw new Error("The page hears nothing of the pen.");
    }
    written.push(strokeWord(pressure));
    hands.remember(strokeWord(pressure), BY_HAND, { mayBeLostMs: INK_MAY_BE_LOST_MS });
  }
  hands.log.push(`wrote ${written.join(" ")} by hand`);
  await devices.detach();
}

/** What a crash has left on the device alone goes into the file once somebody looks at the page. */
export async function openPaper(hands: Hands): Promise<void> {
  await hands.goTo("Paper");
  await hands.page.locator('.ink-surface[data-ink-state="editing"]').waitFor();
}

export async function tickTask(hands: Hands): Promise<void> {
  await hands.keys.press("Alt+Shift+T");
  const box = hands.page.getByRole("checkbox", { name: "Done: Task" });
  const wasDone = await box.isChecked();
  const status = wasDone ? "todo" : "done";
  // It may be in the file before the window has told that it was pressed.
  hands.set("the status of Task", status, Number.POSITIVE_INFINITY);
  await box.click();
  hands.set("the status of Task", status);
  hands.log.push(wasDone ? "the task is to do again" : "the task is done");
}

export async function writeJournal(hands: Hands): Promise<void> {
  await hands.keys.press("Alt+d");
  await hands.page.locator(".feed-entry .cm-content:focus").waitFor();
  await hands.keys.press("Control+End");
  await hands.typeWords("the journal", 1 + hands.below(6));
}

/** Adds a word to what is noted about today. */
export async function checkHabit(hands: Hands): Promise<void> {
  await hands.page
    .getByRole("button", { name: /^Habits/ })
    .first()
    .click();
  await hands.page.locator(".habit-strip [data-today]").click();
  const dialog = hands.page.getByRole("dialog", { name: "Edit Habit" });
  await dialog.getByRole("textbox", { name: "Note" }).click();
  await hands.keys.press("Control+End");
  const word = hands.word("h");
  await hands.keys.type(`${word} `);
  await dialog.getByRole("button", { name: "Save" }).click();
  await dialog.waitFor({ state: "hidden" });
  hands.remember(word, "noted about the habit");
  hands.log.push(`noted ${word} about the habit`);
}

export async function planMeal(hands: Hands): Promise<void> {
  await hands.page.getByRole("button", { name: "Meals", exact: true }).click();
  await hands.page.locator(".meal-cell .meal-add").nth(hands.below(20)).click();
  const dialog = hands.page.getByRole("dialog", { name: "Plan a meal" });
  await dialog.getByRole("button", { name: "Note", exact: true }).click();
  const word = hands.word("m");
  await dialog.getByRole("textbox", { name: "Note" }).fill(word);
  await dialog.getByRole("button", { name: "Plan meal" }).click();
  await dialog.waitFor({ state: "hidden" });
  hands.remember(word, "a planned meal");
  hands.log.push(`planned the meal ${word}`);
}

export async function moveCard(hands: Hands): Promise<void> {
  await hands.goTo("Board");
  const id = hands.pick(["left", "right"]);
  const card = hands.page.locator(`.canvas-board .react-flow__node[data-id="${id}"]`);
  const { x, y } = (await card.boundingBox())!;
  await hands.page.mouse.move(x + 60, y + 12);
  await hands.page.mouse.down();
  await hands.page.mouse.move(x + 60 + hands.below(200) - 100, y + 12 + hands.below(200) - 100, { steps: 4 });
  await hands.page.mouse.up();
  const [, across, down] = /translate\((-?[\d.]+)px, (-?[\d.]+)px\)/.exec((await card.getAttribute("style")) ?? "")!;
  hands.set(`the place of ${id}`, `${across} ${down}`);
  hands.log.push(`moved the card ${id} to ${across} ${down}`);
}
