/*
 * Presses controls twice in quick succession and checks that the second press reaches nothing that
 * the first was not meant for. `followPresses` is installed in the page and fills the global list
 * `heard`. `QuickHand.press` empties that list, presses, waits for the page to rest, sets aside
 * what was heard as `first`, presses again and has `findFaults` compare the two. The functions
 * that run in the page share state only through its globals and cannot use constants of this
 * module. One test applies this to whatever it finds on several pages and menus, the others to
 * chosen controls.
 */
import type { CDPSession, Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { Application } from "./application";
import { savedViewsFile } from "./saved-views-file";

/**
 * The Swedish locale writes a date as year-month-day, the form that the notes use, and in local
 * time.
 */
const today = new Date().toLocaleDateString("sv");
const note = (fields: string, text = "") => `---\n${fields}\n---\n${text}\n`;
const task = (id: string) => note(`id: ${id}\ntype: task\nstatus: todo\ndue: ${today}`);
const card = (id: string) => note(`id: ${id}\ntype: flashcard\nfront: ${id}\nback: answer`);

const FILES = {
  "Plan.md": note("id: plan", "First words.\n\n| Day | Hours |\n| --- | --- |\n| Mon | 2 |\n| Tue | 3 |\n| Wed | 4 |"),
  "Road.md": note("id: road", "Other words"),
  "Zoo.md": note("id: zoo"),
  "Soup.md": note("id: soup\ntype: recipe\nservings: 2", "## Ingredients\n\n- 2 onions\n\n## Method\n\n1. Stir."),
  "meals/Soup.md": note(`id: dinner\ntype: meal\ntitle: Soup\ndate: ${today}\nslot: dinner\nrecipe: soup`),
  "tasks/Ring.md": task("ring"),
  "tasks/Sing.md": task("sing"),
  "tasks/Wing.md": task("wing"),
  "habits/Read.md": note("id: read\ntype: habit\nstatus: active"),
  "habits/Walk.md": note("id: walk\ntype: habit\nstatus: active"),
  "inbox/Idea.md": note("id: idea", "An idea"),
  "cards/Peru.md": card("peru"),
  "cards/Cuba.md": card("cuba"),
  "cards/Chile.md": card("chile"),
  ".quimbel/saved-views.json": savedViewsFile("All tasks", "type:task", {
    type: "table",
    columns: [{ key: "title" }, { key: "due" }],
  }),
};

interface Heard {
  readonly control: Element;
  readonly name: string;
  readonly isWritten: boolean;
}
/**
 * These exist in the page and not here: `followPresses` sets this one, `QuickHand.press` the next
 * two.
 */
declare const heard: Heard[];
declare const first: readonly Heard[];
declare const questions: readonly Element[];

/** Notes what each press reaches. Runs in the page. */
function followPresses(): void {
  const CONTROL =
    "button, a, summary, label, select, input, [role=button], [role=treeitem], [role=option], [role=link]";
  const all: Heard[] = [];
  const hear = ({ target, type }: Event) => {
    // A press on an icon or a piece of text counts for the control around it. Where there is none,
    // the target stands for itself.
    const control = (target as Element).closest(CONTROL) ?? (target as Element);
    // Digits are dropped so that a control whose label counts something keeps its name after a
    // press: `Day 12` and `Day 13` come out alike.
    const text = (control.getAttribute("aria-label") ?? control.textContent).trim().replace(/\d+/g, "").slice(0, 40);
    const isWritten = type === "beforeinput";
    // In a field of one line, Enter writes nothing.
    if (!isWritten || !control.matches("input")) {
      all.push({ control, name: `${control.localName}.${control.classList[0]} “${text}”`, isWritten });
    }
  };
  // Capturing at the document hears an event before handlers further in can stop it or take the
  // control away.
  for (const type of ["click", "beforeinput"]) document.addEventListener(type, hear, { capture: true });
  // The page's `heard` is this very array, so it has to be emptied in place. Assigning a new one
  // would cut it off from `hear`.
  Object.assign(window, { heard: all });
}

/** Settles once the page has drawn what followed from a press. Runs in the page. */
function rest(): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      watch.disconnect();
      resolve();
    };
    // Ends the wait even if nothing changes. Each time nodes are added or removed the 60 ms start
    // anew; attributes do not prolong it.
    let timer = setTimeout(end, 60);
    const watch = new MutationObserver(() => {
      clearTimeout(timer);
      timer = setTimeout(end, 60);
    });
    watch.observe(document.body, { subtree: true, childList: true });
  });
}

/** What the second press reached that the first wasn't meant for. Runs in the page. */
function findFaults(isKey: boolean): readonly string[] {
  const isMeant = ({ control, name, isWritten }: Heard) => {
    // A redrawn control is a new element but still the same thing to the person, so an equal name
    // is enough.
    if (first.some((other) => other.control === control || other.name === name)) return true;
    // Quick hands answer what they know by key, but nothing that deletes.
    const isAnswer = questions.some((question) => question.contains(control));
    // This holds for keys only. A mouse press that lands in a dialog which has just come up under
    // the pointer is a fault.
    return isKey && isAnswer && !isWritten && !control.matches(".kit-button--danger");
  };
  return heard
    .filter((each) => !isMeant(each))
    .map(({ name, isWritten }) => `${isWritten ? "writes into" : "presses"} ${name}`);
}

type Way = "click" | "enter";

/** Presses twice within half a second, as the events say, however long the page takes for what follows. */
class QuickHand {
  constructor(
    private readonly page: Page,
    private readonly devices: CDPSession,
  ) {}

  async press(control: Locator, way: Way): Promise<readonly string[]> {
    const { page, devices } = this;
    // Sent through the devtools protocol, so that the test can set the time and click count of
    // each event. What the press hits is not looked up again: a key goes to whatever has the focus
    // by then.
    let pressOnce: (timestamp: number, clickCount: number) => Promise<void>;
    if (way === "enter") {
      await control.focus();
      const key = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 13 };
      pressOnce = async (timestamp) => {
        await devices.send("Input.dispatchKeyEvent", { ...key, type: "keyDown", text: "\r", timestamp });
        await devices.send("Input.dispatchKeyEvent", { ...key, type: "keyUp", timestamp });
      };
    } else {
      // Hovering scrolls the control into view, so the box is measured where it really is. Its
      // center is kept for both presses, and the second one hits whatever lies there.
      await control.hover();
      const { x, y, width, height } = (await control.boundingBox())!;
      const place = { x: x + width / 2, y: y + height / 2, button: "left" } as const;
      pressOnce = async (timestamp, clickCount) => {
        for (const type of ["mousePressed", "mouseReleased"] as const) {
          await devices.send("Input.dispatchMouseEvent", { ...place, type, clickCount, timestamp });
        }
      };
    }
    await page.evaluate("heard.length = 0");
    const start = Date.now() / 1000;
    await pressOnce(start, 1);
    await page.evaluate(rest);
    await page.evaluate(() => {
      // Dialogs and menus visible after the first press are the questions that a quick second
      // Enter may answer.
      const shown = [...document.querySelectorAll("[role=dialog], [role=menu]")].filter((each) =>
        each.checkVisibility(),
      );
      // `splice(0)` hands over what the first press reached and leaves the list empty for the
      // second.
      Object.assign(window, { first: heard.splice(0), questions: shown });
    });
    // By the time in the events only 0.35 s have passed, even if the page took longer to rest. The
    // count of 2 marks the second click of a double click.
    await pressOnce(start + 0.35, 2);
    await page.evaluate(rest);
    const faults = await page.evaluate(findFaults, way === "enter");
    // When a focused element is removed, the focus falls back to the body, which this selector
    // does not match. The wait then fails, and that is reported as one more fault.
    const isAnywhere = page.locator("body :focus").first().waitFor({ state: "attached" });
    return [
      ...faults,
      ...(await isAnywhere.then(
        () => [],
        () => ["leaves the focus on nothing"],
      )),
    ];
  }
}

/** What each page shows once it can be used. */
const PAGES = { flashcards: "Review all", habits: "Walk", meals: "Soup", inbox: "Idea" };
/** Tabs would leave the others behind. */
const PRESSED = ":is(button, [role=button]):not(:disabled, [role=tab], [aria-checked])";

it("presses nothing else when everything is pressed twice", async () => {
  const { page } = await Application.visit(FILES);
  const notes = page.locator('[role=treeitem][data-file-type="note"]');
  await notes.first().waitFor();
  // Has to run before the first `hand.press`, which relies on `heard` being there.
  await page.evaluate(followPresses);
  const hand = new QuickHand(page, await page.context().newCDPSession(page));
  const faults: string[] = [];
  const over = page.locator("[role=dialog]:not(.floating-editor), [role=menu]").filter({ visible: true });
  const floating = page.locator(".floating-editor");
  const known = new Set<string>();

  // The poll does the closing itself: each try closes one thing, menus and dialogs before floating
  // editors, and counts what is left until that is zero.
  const leaveAll = () =>
    expect
      .poll(async () => {
        if ((await over.count()) > 0) await page.keyboard.press("Escape");
        else if ((await floating.count()) > 0) await floating.getByRole("button", { name: "Close" }).first().click();
        return (await over.count()) + (await floating.count());
      })
      .toBe(0);

  /** Presses all that is to be seen somewhere, and has not been pressed elsewhere. */
  const pressAll = async (place: string, open: () => Promise<unknown>, all: Locator) => {
    for (const way of ["enter", "click"] as const) {
      // A press may change the page, so each round opens the place again and lists the controls
      // anew. The loop ends when no unknown name is left for this way of pressing.
      for (;;) {
        await leaveAll();
        await open();
        await page.evaluate(rest);
        const controls = all.filter({ visible: true });
        const names = await controls.evaluateAll((elements) =>
          elements.map((each) => {
            const text = (each.getAttribute("aria-label") ?? each.textContent).replace(/\d+/g, "").slice(0, 30);
            // One of a kind is enough, of cells and rows.
            return `${each.classList[0]} ${each.classList[1] ?? ""} ${each.closest("td, li, [role=row], [data-date]") ? "" : text}`;
          }),
        );
        const next = names.findIndex((name) => !known.has(`${way} ${name}`));
        if (next < 0) break;
        // Noted before the press, so a control that is still there afterwards is not chosen again.
        known.add(`${way} ${names[next]}`);
        const found = await hand.press(controls.nth(next), way);
        faults.push(...found.map((fault) => `${place}: ${names[next]} by ${way} ${fault}`));
      }
    }
  };
  for (const [id, sign] of Object.entries(PAGES)) {
    const open = () => page.locator(`[data-nav="${id}"]`).click();
    const shown = page.locator(`.ws-leaf[data-page="${id}"]`);
    await open();
    await shown.getByText(sign).first().waitFor();
    await pressAll(id, open, shown.locator(PRESSED));
  }
  const openColumn = async () => {
    await page.getByRole("treeitem", { name: "All tasks" }).click();
    await page.getByRole("columnheader", { name: "Title" }).getByRole("button").click();
  };
  // `openColumn` needs the Title column in each round, so the entry that would hide it is left
  // out.
  const entries = page.locator(".quimbel-search-dropdown-item").filter({ hasNotText: "Hide column" });
  await pressAll("the menu of a column", openColumn, entries);
  const find = async () => {
    await page.keyboard.press("ControlOrMeta+K");
    await page.keyboard.type("Plan");
    // Enter takes the selected entry, so the press has to wait until that is the note.
    await page.getByRole("option", { name: /^Plan/, selected: true }).waitFor();
  };
  await pressAll("Quick Open", find, page.getByRole("combobox", { name: "Quick Open", exact: true }));
  const menu = page.locator("[role=menu] > [role^=menuitem]");
  await pressAll("the menu of a file", () => notes.first().click({ button: "right" }), menu);
  expect(faults).toEqual([]);
});

it("leaves alone by a second Enter what has the focus once something was removed, and a form that is still empty", async () => {
  const { page } = await Application.visit(FILES);
  const hand = new QuickHand(page, await page.context().newCDPSession(page));
  await page.evaluate(followPresses);
  await page.locator('[data-nav="settings"]').click();
  await page.getByRole("tab", { name: "Keyboard" }).click();
  const remove = page.getByRole("button", { name: "Remove shortcut for New task", exact: true });
  // Removing the shortcut may take the pressed button away. The second Enter must then press
  // nothing else, and the focus must still be on something.
  expect(await hand.press(remove, "enter")).toEqual([]);

  await page.locator('[data-file-type="note"]', { hasText: "Road" }).click();
  await page.locator(".cm-content", { hasText: "Other words" }).waitFor();
  await page.getByRole("button", { name: "More" }).first().click();
  // The faults are not looked at here. What counts is below: had the second Enter sent the empty
  // form, an alert would stand in the dialog.
  await hand.press(page.getByRole("menuitem", { name: "Lock note…" }), "enter");
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("Password", { exact: true }).and(page.locator(":focus")).waitFor();
  expect(await dialog.getByRole("alert").allInnerTexts()).toEqual([]);
});

it("hears each press of what is pressed again on purpose", async () => {
  const { page } = await Application.visit(FILES);
  const hand = new QuickHand(page, await page.context().newCDPSession(page));
  await page.evaluate(followPresses);
  const note = (name: string) => page.locator('[data-file-type="note"]', { hasText: name });
  await note("Plan").click();
  await page.locator(".cm-content table td").first().click();
  // Here both presses are meant: from the row of Mon, two Enters lead past Tue to Wed, the third
  // row.
  await hand.press(page.locator(":focus"), "enter");
  await page.locator('[aria-label="Row 3, Day"]:focus').waitFor();

  const tabs = page.locator(".ws-tab");
  for (const name of ["Road", "Zoo"]) {
    await note(name).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Open in new tab" }).click();
    await tabs.filter({ hasText: name }).waitFor();
  }
  // Three tabs are open. The second click comes at the same place and closes the tab that has
  // moved there, which leaves one.
  await hand.press(page.getByRole("button", { name: "Close Plan" }), "click");
  await expect.poll(() => tabs.count()).toBe(1);

  await page.locator('[data-nav="calendar"]').click();
  await hand.press(page.getByRole("button", { name: "Next month" }), "click");
  const now = new Date();
  // `Date` carries months past December into the next year, so November + 2 gives January.
  // Starting from day 1 keeps a 31st from spilling over a short month.
  const later = new Date(now.getFullYear(), now.getMonth() + 2, 1);
  const month = later.toLocaleDateString("en", { month: "long", year: "numeric" });
  await page.locator("[data-page=calendar]").getByText(month).first().waitFor();
});
