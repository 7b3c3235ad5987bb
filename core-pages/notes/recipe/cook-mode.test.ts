// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { parseRecipeBody } from "../../../ui/records/meals/recipe-body";
import type { RecipeView } from "../../../ui/vault/meals/contracts/recipe-view";
import { createCookMode } from "./cook-mode";
import { PinStore } from "./cook-pins";
import { createStepTimer } from "./step-timer";

/** A clock that moves only when told, and a ticking that only a test makes tick. */
function manualClock() {
  // In milliseconds, while `pass` takes seconds.
  let time = 0;
  const ticks = new Set<() => void>();
  return {
    pass(seconds: number) {
      time += seconds * 1000;
      // Goes over a copy, because a tick may cancel itself and so change the set during the loop.
      for (const tick of [...ticks]) tick();
    },
    ticking: ticks,
    options: {
      now: () => time,
      schedule: (tick: () => void) => {
        ticks.add(tick);
        // The tick serves as its own handle: `cancel` gets it back and deletes it.
        return tick;
      },
      cancel: (tick: unknown) => void ticks.delete(tick as () => void),
    },
  };
}

it("counts by the clock: pauses keep what is left, and a sleep costs no time", () => {
  const clock = manualClock();
  const done: string[] = [];
  const timer = createStepTimer({ ...clock.options, seconds: 90, onDone: () => done.push("done") });
  timer.toggle();
  // 28.6 of the 90 seconds pass, which leaves 61.4. The 1000 seconds that follow fall into the
  // pause and take nothing away.
  clock.pass(28.6);
  timer.toggle();
  clock.pass(1000);
  expect([timer.status, timer.remaining()]).toEqual(["paused", 61.4]);
  timer.toggle();
  // An hour passes with a single tick, as after a sleep. The timer must end once, stop at 0 rather
  // than below it, and leave nothing scheduled.
  clock.pass(3600);
  expect([timer.status, timer.remaining(), done, clock.ticking.size]).toEqual(["done", 0, ["done"], 0]);
  // Pressing a finished timer sets it back to its full time without starting it.
  timer.toggle();
  expect([timer.status, timer.remaining()]).toEqual(["idle", 90]);
  // A length that is no number ends the timer as soon as it starts.
  const none = createStepTimer({ ...clock.options, seconds: Number.NaN, onDone: () => done.push("none") });
  none.start();
  expect([none.status, done]).toEqual(["done", ["done", "none"]]);
});

/**
 * The soup has three steps, and only its second has a timer, of one minute. The rice has a single
 * step and no ingredients.
 */
const BODIES: Record<string, string> = {
  soup: "## Ingredients\n- 200 g leeks\n- 1 onion\n## Method\n1. Chop the leeks.\n2. Simmer for 1 minute with the onion.\n3. Serve.",
  rice: "## Method\n1. Boil for 20 minutes.",
};

function cookOn(clock: ReturnType<typeof manualClock>) {
  const events: string[] = [];
  const held = new Set<string>();
  const stored = new Map<string, string>();
  const store = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  // Replaced at each request for the lock, which is granted only when a test calls it. So a test
  // can let the lock arrive before or after the mode has closed.
  let answerLock = () => {};
  const mode = createCookMode({
    paneEl: document.body,
    noteId: "soup",
    getView: async (id) => {
      // An unknown id rejects, which is how a test gets a recipe that can't be shown.
      if (!BODIES[id]) throw new Error(`Recipe not found: ${id}`);
      const parsed = parseRecipeBody(BODIES[id]);
      const components = parsed.components.map(({ heading, lines }) => ({
        heading,
        lines: lines.map((line) => ({ line, quantity: line.quantity, text: line.raw, scaled: false })),
      }));
      return {
        id,
        title: id,
        targetServings: 4,
        yieldUnit: null,
        unitSystem: "metric",
        ...parsed,
        components,
      } as unknown as RecipeView;
    },
    pins: new PinStore(store, "pins"),
    titleOf: (id) => id,
    pickRecipe: async () => "rice",
    wakeLock: {
      request: () =>
        new Promise((resolve) => {
          answerLock = () => {
            held.add("screen");
            const lock = { release: async () => void held.delete("screen"), addEventListener() {} };
            resolve(lock as unknown as WakeLockSentinel);
          };
        }),
    },
    beeper: { prime: () => events.push("prime"), beep: () => events.push("beep") > 0, destroy() {} },
    timerSoundEnabled: () => true,
    timerOptions: clock.options,
  });
  // Wrapped so that the variable is read at the time of the call; handing it out directly would
  // give the empty function from above.
  return { mode, events, held, answerLock: () => answerLock() };
}

const text = (part: string) => document.querySelector(`.cook-mode-${part}`)?.textContent;
/**
 * A timeout runs after the promise callbacks that are already waiting, so loaded views have been
 * drawn by then.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve));
const press = (key: string) =>
  document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));

it("keeps the keyboard away from the note that it covers, and gives it back", () => {
  document.body.innerHTML = "<button>In the note</button>";
  const button = document.querySelector("button")!;
  const { mode } = cookOn(manualClock());
  button.focus();
  mode.enable();
  expect([button.hasAttribute("inert"), document.activeElement]).toEqual([true, mode.el]);
  press("Escape");
  expect([button.hasAttribute("inert"), document.activeElement]).toEqual([false, button]);
  document.body.replaceChildren();
});

it("counts the keys that come before the recipe", async () => {
  const { mode } = cookOn(manualClock());
  mode.enable();
  // Index 0 goes to 1, 2 and back to 1, which is shown as step 2.
  for (const key of ["ArrowRight", "ArrowRight", "ArrowLeft"]) press(key);
  await settle();
  expect(text("kicker")).toBe("Step 2 of 3");
  mode.destroy();
});

it("leads back to a step whose timer ended, also from another recipe", async () => {
  const clock = manualClock();
  const { mode, events, held, answerLock } = cookOn(clock);
  mode.enable();
  answerLock();
  await settle();
  expect([text("kicker"), text("text"), text("side")]).toEqual([
    "Step 1 of 3",
    "Chop the leeks.",
    "In this step200 gleeksComing up1onion",
  ]);
  expect(held.size).toBe(1);
  // "j" moves to step 2 and "t" starts its timer, before the rice covers it.
  press("j");
  press("t");
  mode.showRecipe("rice");
  await settle();
  clock.pass(60);
  // The bell rings although another recipe is in front, but the alert belongs to the soup and
  // isn't shown over the rice.
  expect([events, text("alerts")]).toEqual([["prime", "beep"], ""]);
  // The soup was pinned first. It comes back at step 2, the timer's own step, where no alert is
  // needed either.
  press("1");
  expect(text("alerts")).toBe("");
  press("ArrowRight");
  clock.pass(1);
  expect(text("kicker")).toBe("Step 3 of 3");
  press("ArrowLeft");
  // The first press resets the finished timer, the second starts it for another minute.
  press("t");
  press("t");
  press("ArrowRight");
  clock.pass(60);
  expect(text("alerts")).toBe("Step 2 timer finished (1 minute).Go to step 2");
  document.querySelector<HTMLElement>(".cook-mode-alert button")!.click();
  expect([text("kicker"), text("alerts"), text("timers")]).toEqual(["Step 2 of 3", "", "0:00 · Done"]);

  // The button is gone, and the keys still work.
  press("t");
  // The press before this one reset the finished timer; this one starts it, so that Escape finds
  // one timer running.
  press("t");
  press("Escape");
  expect(document.querySelector(".quimbel-toast-message")?.textContent).toBe("The timer was stopped.");
  // Closing ends the lock and the ticking, but the pins stay.
  expect([mode.isActive(), held.size, clock.ticking.size, mode.getPins()]).toEqual([false, 0, 0, ["soup", "rice"]]);
});

it("says why a recipe can't be shown, and lets go of a lock that comes too late", async () => {
  const { mode, held, answerLock } = cookOn(manualClock());
  mode.enable();
  // Asked for while the soup is still loading, so the soup's answer is dropped and only this
  // failure is drawn.
  mode.showRecipe("gone");
  await settle();
  expect([text("kicker"), text("text")]).toEqual(["Recipe unavailable", "Recipe not found: gone"]);
  mode.destroy();
  // The lock is granted only after the mode is gone, and must be released again.
  answerLock();
  await settle();
  expect(held.size).toBe(0);
});
