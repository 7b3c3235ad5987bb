/*
 * Uses the application by keys and reports where somebody would get lost. `goTo` reaches a page
 * through Quick Open, and `walk` then presses Tab again and again while `describeFocus` judges
 * each stop inside the page. What `describeFocus` has to remember between two stops lives on the
 * page's `window`, and `walk` clears it at its start. `openVault` turns transitions off, because
 * the judgement compares computed styles, which would still be changing during a transition.
 */
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * The Swedish locale writes year, month and day with hyphens, as the `due` field takes them, and
 * in local time, unlike `toISOString`.
 */
const today = new Date().toLocaleDateString("sv");
const note = (fields: string, text = "") => `---\n${fields}\n---\n${text}\n`;
/**
 * Due today, so that the task can also be looked for in the Calendar.
 */
const task = (id: string) => note(`id: ${id}\ntype: task\nstatus: todo\ndue: ${today}`);

async function openVault(files: Record<string, string>): Promise<Application> {
  const application = await Application.visit(files);
  const { page } = application;
  // What is fading in can't be told from what never shows.
  await page.evaluate(() => {
    const still = new CSSStyleSheet();
    still.replaceSync("*, ::before, ::after { transition: none !important }");
    // Added to the sheets that are there, not put in their place. A reload would drop it again.
    document.adoptedStyleSheets.push(still);
  });
  // Every vault given to this function needs a note called Plan, or the wait here fails.
  await page.getByRole("treeitem", { name: "Plan" }).waitFor();
  return application;
}

async function goTo(page: Page, name: string): Promise<void> {
  await page.keyboard.press("ControlOrMeta+K");
  await page.getByRole("combobox", { name: "Quick Open" }).waitFor();
  await page.keyboard.type(name);
  // The list follows the typing with some delay. Enter pressed before the wanted entry is selected
  // could open another page.
  await page.getByRole("option", { name: new RegExp(`^${name}`), selected: true }).waitFor();
  await page.keyboard.press("Enter");
}

interface Stop {
  readonly name: string;
  readonly place: "nowhere" | "sidebar" | "page" | "elsewhere";
  /** One was here before. */
  readonly isKnown: boolean;
  /**
   * Can also name the stop before this one, as a missing focus mark is only noticed once the focus
   * has moved on.
   */
  readonly faults: readonly string[];
}

/** Tells what has the focus, and what somebody who sees or hears it would miss. Runs in the page. */
function describeFocus(): Stop {
  type Walk = { known: Set<Element>; last: { element: Element; name: string; look: string } | null };
  // Elements can't be handed over to the test, so they are kept in the page between calls.
  const state = window as unknown as { walk: Walk };
  state.walk ??= { known: new Set(), last: null };
  const { known, last } = state.walk;
  const lookOf = (element: Element) => {
    // A focus mark may be drawn by a wrapper or a pseudo-element, so two parents and the enclosing
    // list item or article count too.
    const around = [element.parentElement, element.parentElement?.parentElement, element.closest("li, article")];
    return [element, ...around]
      .flatMap((each) => (each ? [undefined, "::before", "::after"].map((part) => getComputedStyle(each, part)) : []))
      .map(({ outline, boxShadow, background, opacity }) => [outline, boxShadow, background, opacity].join())
      .join();
  };
  const faults: string[] = [];
  const element = document.activeElement as HTMLInputElement | null;
  if (!element || element === (document.body as HTMLElement)) {
    // `last` stays as it is, so the comparison of its look is made up for at the next stop.
    return { name: "", place: "nowhere", isKnown: false, faults };
  }
  // `last.look` was taken with the focus on the element and is compared with how it looks now,
  // without it. No difference means that nothing marks the focus. An element that has left the
  // document can't be judged.
  if (last?.element.isConnected && last.element !== element && lookOf(last.element) === last.look) {
    faults.push(`${last.name} doesn't show that it has the focus`);
  }
  // The attribute may list several ids. Without it the split gives one blank id, which finds no
  // element and is passed over below.
  const referred = (element.getAttribute("aria-labelledby") ?? "").split(" ").map((id) => document.getElementById(id));
  const texts = [
    element.ariaLabel,
    ...[...(element.labels ?? []), ...referred, element].map((each) => each?.textContent),
  ];
  // The first text that isn't blank wins: the ARIA label, then labels, then referenced elements,
  // then the element's own text.
  const label = texts.find((text) => text?.trim())?.trim() ?? "";
  const name = `${element.localName}.${element.classList[0]} “${label.slice(0, 40)}”`;
  if (!label) faults.push(`${name} has no name`);
  const { left, right, top, bottom } = element.getBoundingClientRect();
  // A part inside the window is enough, but the width must exceed 2 pixels, so an element shrunk
  // to a single pixel counts as unseen.
  const isInView = right > 0 && bottom > 0 && left < innerWidth && top < innerHeight && right - left > 2;
  if (!isInView) faults.push(`${name} can't be seen`);
  // Texts show a caret, and a page without any control has nothing to point at.
  const isMarked = !element.matches('textarea, [contenteditable="true"], [role="tabpanel"]');
  state.walk.last = isMarked ? { element, name, look: lookOf(element) } : null;
  // Has to be asked before the element is added, or each stop would seem known.
  const isKnown = known.has(element);
  known.add(element);
  const place = element.closest("#icon-sidebar")
    ? "sidebar"
    : element.closest('[role="tabpanel"]')
      ? "page"
      : "elsewhere";
  return { name, place, isKnown, faults };
}

/** Goes round the window with Tab, and lists what is wrong on the way. */
async function walk(page: Page): Promise<readonly string[]> {
  const faults: string[] = [];
  let inPage = 0;
  let rounds = 0;
  let before = "";
  let presses = 0;
  // Elements and looks of an earlier walk would otherwise end this one too soon.
  await page.evaluate("delete window.walk");
  for (let stop = await page.evaluate(describeFocus); ; stop = await page.evaluate(describeFocus)) {
    faults.push(...stop.faults);
    if (stop.place === "page") inPage += 1;
    if (stop.place === "sidebar") rounds += 1;
    if (stop.place === "nowhere") {
      // A list that is just being drawn gives the focus back.
      await page.locator("body :focus").waitFor({ state: "attached" });
      continue;
    }
    presses += 1;
    // The second stop in the sidebar ends the walk, and so does the 91st stop anywhere, after 90
    // steps, so that it can't go on for ever.
    if (rounds > 1 || presses > 90) break;
    // A text has a use for Tab, and lets go after Escape.
    if (stop.isKnown) {
      // A known element with another name than the last stop closes the round. The same name means
      // that Tab didn't lead away, so Escape goes first and Tab is tried again.
      if (stop.name !== before) break;
      await page.keyboard.press("Escape");
    }
    before = stop.name;
    await page.keyboard.press("Tab");
  }
  // Without a single stop in the sidebar, the keyboard never got out of the page and its
  // surroundings.
  if (rounds === 0) faults.push(`still holds the focus after ${inPage} presses of Tab, in ${before}`);
  return faults;
}

it("comes back to where one was, also on a page and in a list beside it", async () => {
  const { page } = await openVault({ "Plan.md": note("id: plan"), "Road.md": note("id: road") });
  // Road is opened last, so the list of recent files is expected to start with it and to have Plan
  // below.
  for (const name of ["Plan", "Road"]) {
    await goTo(page, name);
    await page.getByRole("tab", { name }).waitFor();
  }
  await page.getByRole("button", { name: "Recent", exact: true }).press("Enter");
  await page.locator(".recent-item:focus", { hasText: "Road" }).waitFor();
  await page.keyboard.press("ArrowDown");
  await page.locator(".recent-item:focus", { hasText: "Plan" }).waitFor();
  await page.keyboard.press("Escape");
  await page.locator('#icon-sidebar [aria-label="Recent"]:focus').waitFor();

  await goTo(page, "Settings");
  await page.getByRole("tab", { name: "Keyboard" }).click();
  await page.getByRole("button", { name: "Shortcut for New note:" }).focus();
  await goTo(page, "Plan");
  await page.locator('[aria-label="Note text"]:focus').waitFor();
  await page.keyboard.press("Alt+ArrowLeft");
  await page.locator('[aria-label^="Shortcut for New note:"]:focus').waitFor();

  await goTo(page, "Help");
  await page.getByRole("link", { name: "share a folder" }).press("Enter");
  await page.locator(".help-body:focus", { hasText: "Stop sharing" }).waitFor();
  await page.keyboard.press("Alt+ArrowLeft");
  await page.getByRole("link", { name: "share a folder" }).waitFor();
});

/** What stands in a note is changed by nobody who only passes by, and leads on. */
async function passThroughText(page: Page): Promise<void> {
  await goTo(page, "Plan");
  const text = page.locator('[aria-label="Note text"]');
  // Matches only while the text has the focus, so `detached` below means that the focus left, not
  // that the text is gone.
  const focused = page.locator('[aria-label="Note text"]:focus');
  await focused.waitFor();
  for (const key of ["Tab", "Shift+Tab", "Tab"]) {
    await page.keyboard.press(key);
    await focused.waitFor({ state: key === "Tab" ? "detached" : "visible" });
  }
  // Passing through three times must not have made a list item out of a line.
  expect(await text.locator(".cm-bullet").count()).toBe(0);

  await page.keyboard.press("Shift+Tab");
  await focused.waitFor();
  // Moving the caret shows that somebody is working in the text. From here on Tab writes, and
  // makes the bullet awaited below.
  await page.keyboard.press("ControlOrMeta+End");
  await page.keyboard.press("Tab");
  await text.locator(".cm-bullet").waitFor();
  // Goes up to the line with the link, to its end behind the full stop, and one to the left, which
  // is right behind `[[Idea]]`. The menu then opens for that link.
  for (const key of ["ArrowUp", "End", "ArrowLeft", "Shift+F10"]) await page.keyboard.press(key);
  await page.getByRole("menuitem", { name: "Open link" }).waitFor();
  await page.keyboard.press("Escape");
  await page.keyboard.press("Alt+Enter");
  await page.getByRole("tab", { name: "Idea" }).waitFor();
  await page.keyboard.press("Alt+m");
  await page.keyboard.type("habits");
  await page.keyboard.press("Enter");
  await page.getByText("Moved “Idea” to “habits”.").waitFor();
  // Brings Idea back to the inbox, where the calling test looks for it afterwards.
  await page.getByRole("button", { name: "Undo" }).press("Enter");
}

it("leads to every page and through it by keys alone", async () => {
  const { page } = await openVault({
    "Plan.md": note("id: plan", "# Plan\n\nBeans by the wall. See [[Idea]]."),
    "tasks/Ring Ana.md": task("ring"),
    "tasks/Pay rent.md": task("rent"),
    "habits/Read.md": note("id: read\ntype: habit\nstatus: active"),
    "inbox/Idea.md": note("id: idea"),
  });
  const pages = { Inbox: "Idea", Tasks: "Ring Ana", Calendar: "Ring Ana", Habits: "Read", Meals: "Breakfast" };
  await passThroughText(page);
  // Collected by page and compared once at the end, so one failure tells of all the pages.
  const faults: Record<string, readonly string[]> = {};
  for (const [name, content] of Object.entries(pages)) {
    await goTo(page, name);
    // Either the page or something in it must have the focus, so that the walk begins inside.
    const shown = page.locator(`[data-page="${name.toLowerCase()}"]:is(:focus, :has(:focus))`);
    await shown.getByText(content).first().waitFor();
    const found = await walk(page);
    if (found.length > 0) faults[name] = found;
  }
  expect(faults).toEqual({});
});
