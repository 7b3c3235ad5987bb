/*
 * Runs the browser build in a real Chromium and follows notes through restarts, lost folders,
 * several tabs and phones. On the desktop the folder picker is replaced by one that hands out
 * folders of the browser's private storage, which the tests can also read and change behind the
 * application's back. For the Android shell an in-memory disk in the test process takes that
 * place, reached through a function exposed to the page. Each test first prepares a browser and
 * then starts it, and starting again with the same profile stands for coming back later.
 */
import { mkdtemp, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { chromium, type Page } from "playwright-core";
import { expect, it, onTestFinished } from "vitest";
import { serveInterface } from "../../dev/browser-build/serve";
import { findBrowser } from "../../host/platform/find-browser";
import { MemoryVaultFs } from "../../shared/fs/memory-vault-fs";
import { createTestSaf } from "../../ui/vault/android/test-saf";
import { pickVault, repository } from "../driven-application";
import { PATIENCE_MS } from "../patience";
import { counterPackage } from "./plugin-packages";

/** A browser with a profile of its own, started as often as one likes. */
async function prepareBrowser(
  options: Parameters<typeof chromium.launchPersistentContext>[1] = {},
  prepare: (page: Page) => Promise<unknown> = async () => {},
) {
  const server = await serveInterface(path.join(repository, "build/app"));
  onTestFinished(() => server.close());
  // The profile is made once, outside the returned function, so every start finds what an earlier
  // one stored. Vitest runs these hooks in reverse order: the browser closes first, then its
  // profile is deleted, and the server stops last. The retries help where files of the closing
  // browser are still held for a moment.
  const profile = await mkdtemp(path.join(os.tmpdir(), "quimbel-browser-"));
  onTestFinished(() => rm(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 }));
  return async () => {
    // The caller's options are spread last and so win over the values before them.
    const launched = { executablePath: findBrowser(process.env)!, chromiumSandbox: false, ...options };
    const browser = await chromium.launchPersistentContext(profile, launched);
    onTestFinished(() => browser.close());
    const page = browser.pages()[0]!;
    page.setDefaultTimeout(PATIENCE_MS);
    // Nobody is there to press in the browser's own dialog.
    await browser.addInitScript((isPhone) => {
      // A phone gets no picker at all, and returning here keeps the replacement below from being
      // installed. The application then has to offer another way to store notes.
      if (isPhone) return void Reflect.deleteProperty(window, "showDirectoryPicker");
      const pick = async () => {
        // The name is looked up when the picker is called, not when the page loads, so a test can
        // choose another folder on an open page by setting this data attribute. Without it the
        // folder is "My notes".
        const name = document.documentElement.dataset["folderToPick"] ?? "My notes";
        return (await navigator.storage.getDirectory()).getDirectoryHandle(name, { create: true });
      };
      Object.assign(window, { showDirectoryPicker: pick });
    }, options.isMobile === true);
    // Has to come before the first navigation, since init scripts and exposed functions must be
    // there when the application's own scripts start.
    await prepare(page);
    await page.goto(server.address);
    return { browser, page };
  };
}

it("keeps notes in a folder of a plain browser: written, renamed, found, and there again the next day", async () => {
  const start = await prepareBrowser();
  const { browser, page } = await start();
  // Gives the text of a note in the inbox, or null if there is no such file. The second handler
  // answers for a failed lookup alone; an error while reading the file itself still fails the
  // call.
  const read = (name: string) =>
    page.evaluate(async (file) => {
      const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle("My notes");
      const inbox = await folder.getDirectoryHandle("inbox", { create: true });
      return inbox.getFileHandle(file).then(
        async (handle) => (await handle.getFile()).text(),
        () => null,
      );
    }, name);

  await pickVault(page);
  await page.getByRole("button", { name: "+ New Note" }).click();
  await page.getByRole("textbox", { name: "Title" }).fill("Plan");
  await page.keyboard.press("Enter");
  await page.getByRole("textbox", { name: "Note text" }).click();
  await page.keyboard.type("A xylophone for Ann");
  await expect.poll(() => read("Plan.md")).toContain("A xylophone for Ann");
  const title = page.getByRole("textbox", { name: "Filename header" });
  await title.fill("Presents");
  await title.press("Enter");
  // Once the new name holds the text, the old one is read a single time without polling, so it
  // must already be gone by then.
  await expect.poll(() => read("Presents.md")).toContain("A xylophone for Ann");
  expect(await read("Plan.md")).toBeNull();

  // As another program does.
  const write = (files: Readonly<Record<string, string>>) =>
    page.evaluate(async (contents) => {
      for (const [place, content] of Object.entries(contents)) {
        let folder = await (await navigator.storage.getDirectory()).getDirectoryHandle("My notes", { create: true });
        // For "inbox/Presents.md" the name is "Presents.md" and one folder, inbox, is entered or
        // made. For "Other.md" no steps are left, and the file lands in the vault's own folder.
        const steps = place.split("/");
        const name = steps.pop()!;
        for (const step of steps) folder = await folder.getDirectoryHandle(step, { create: true });
        const stream = await (await folder.getFileHandle(name, { create: true })).createWritable();
        await stream.write(content);
        // What was written to the stream takes the place of the file's content only when the
        // stream is closed.
        await stream.close();
      }
    }, files);
  await write({ "Other.md": "From elsewhere\n" });
  await page.getByRole("treeitem", { name: "Other" }).click();
  await page.getByText("From elsewhere").first().waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("xyloph");
  await page
    .getByRole("option", { name: /Presents/ })
    .first()
    .click();
  const text = page.getByRole("textbox", { name: "Note text" });
  await text.press("Control+End");
  await page.keyboard.type(" and Bob");
  // The page is loaded anew right after the last key, without waiting for the file. The new words
  // must outlast that, first in the editor and then on the disk.
  await page.reload();
  await text.getByText("A xylophone for Ann and Bob").waitFor();
  await expect.poll(() => read("Presents.md")).toContain("A xylophone for Ann and Bob");

  // The drive with the folder is pulled out, and comes back after the page was loaded anew.
  const kept = (await read("Presents.md"))!;
  // Gives undefined when the folder is gone. The poll below turns a refusal into a string, which
  // is not undefined, and so tries the removal again until it goes through.
  const pullOut = async () => {
    const drive = await navigator.storage.getDirectory();
    await drive.removeEntry("My notes", { recursive: true });
  };
  // The browser refuses it while something there is being written.
  await expect.poll(() => page.evaluate(pullOut).catch(String)).toBeUndefined();
  await text.press("Control+End");
  await page.keyboard.type(", and a drum");
  await page.getByText("The note could not be saved. The vault's folder is gone.").waitFor();
  // The listener is set up before the reload that causes the question. The reload itself is not
  // awaited, as it cannot go on until the question about leaving the page has been accepted on the
  // next line.
  const question = page.waitForEvent("dialog");
  void page.reload();
  await (await question).accept();
  await page.getByText("The folder “My notes” can't be found. Is its drive connected?").waitFor();
  // Puts the folder back with the text from before the drum was typed. The words ", and a drum"
  // can therefore reach the file only from what the browser kept across the reload. The plugin's
  // files come along for the end of the test.
  await write({ "inbox/Presents.md": kept, ...counterPackage("Pressed", { platforms: ["web"] }) });
  await page.getByRole("button", { name: "Try again" }).click();
  await expect.poll(() => read("Presents.md")).toContain("A xylophone for Ann and Bob, and a drum");
  await browser.close();

  // The same profile with a new browser process: the vault and its note have to open without
  // anyone picking the folder again.
  const { page: again } = await start();
  const notes = again.getByRole("textbox", { name: "Note text" });
  await notes.getByText("A xylophone for Ann").waitFor();
  // Browsers ask anew after a start whether a page may use a folder, once somebody has pressed something.
  await again.addInitScript(() => {
    // This variable belongs to one document, so each load begins at "prompt" and a request turns
    // it to "granted". The replacement is needed because folders of the private storage are
    // granted without asking. Init scripts work from the next load on, hence the reload after it.
    let permission = "prompt";
    Object.assign(FileSystemHandle.prototype, {
      queryPermission: async () => permission,
      requestPermission: async () => {
        permission = "granted";
        return permission;
      },
    });
  });
  await again.reload();
  await again.getByText("The browser asks again before Quimbel may open “My notes”.").waitFor();
  // The button must already have the focus, as the Enter that follows is sent to the page and not
  // to a particular element.
  await expect.poll(() => again.evaluate(() => document.activeElement?.textContent)).toBe("Open it");
  await again.keyboard.press("Enter");
  await notes.getByText("A xylophone for Ann").waitFor();
  await again.locator('[data-nav="settings"]').click();
  await again.getByRole("tab", { name: "Plugins" }).click();
  await again.getByRole("switch", { name: "Turn on counter" }).click();
  await again.getByRole("button", { name: "Approve and enable" }).click();
  await again.getByText("counter is on.").waitFor();
  await again.getByRole("button", { name: "Counter", exact: true }).click();
  await again.getByRole("button", { name: "Pressed 0" }).click();
  await again.getByRole("button", { name: "Pressed 1" }).waitFor();
  await again.getByRole("button", { name: "Switch vault" }).click();
  await again.getByRole("dialog").getByText("My notes").first().waitFor();
});

it("keeps the vaults of two tabs apart: what was typed last goes into its own, and each tab opens its own again", async () => {
  const start = await prepareBrowser();
  const { browser, page: home } = await start();
  // Collects the text of all files below a folder, at whatever depth, so that a caller need not
  // know where a note was stored. A file that changes between getFile and text can fail to be
  // read; it then counts as empty, and a polling caller looks again.
  const textsOf = (page: Page, folder: string) =>
    page.evaluate(async (name) => {
      const texts: string[] = [];
      const read = async (within: FileSystemDirectoryHandle) => {
        for await (const entry of within.values()) {
          if (entry.kind === "directory") await read(entry);
          else texts.push(await (await entry.getFile()).text().catch(() => ""));
        }
      };
      await read(await (await navigator.storage.getDirectory()).getDirectoryHandle(name));
      return texts.join("\n");
    }, folder);
  // Tells which vault a tab has open by the entry marked as current in the dialog. Escape closes
  // the dialog again, so the tab can be used and asked once more.
  const openVault = async (page: Page) => {
    await page.getByRole("button", { name: "Switch vault" }).click();
    const text = await page.getByRole("dialog").locator("[aria-current]").innerText();
    await page.keyboard.press("Escape");
    return text;
  };
  await pickVault(home);
  await home.getByRole("button", { name: "+ New Note" }).click();
  await home.getByRole("textbox", { name: "Title" }).fill("Diary");
  await home.keyboard.press("Enter");
  const diary = home.getByRole("textbox", { name: "Note text" });
  await diary.click();
  await home.keyboard.type("A xylophone");
  await expect.poll(() => textsOf(home, "My notes")).toContain("A xylophone");

  // A page of the same browser shares its storage with the first tab, and so begins with the vault
  // and note that are open there.
  const work = await browser.newPage();
  work.setDefaultTimeout(PATIENCE_MS);
  await work.goto(home.url());
  await work.getByRole("textbox", { name: "Note text" }).getByText("A xylophone").waitFor();
  // The attribute sits on this tab's document and is set after its load. The other tab would still
  // pick "My notes".
  await work.evaluate(() => Object.assign(document.documentElement.dataset, { folderToPick: "Work" }));
  await work.getByRole("button", { name: "Switch vault" }).click();
  await work.getByRole("button", { name: "Open another folder…" }).click();
  await work.getByText("No note selected").waitFor();
  // Asked before and after a reload: the other tab's change of vault must affect neither what is
  // open here nor what this tab opens again.
  expect(await openVault(home)).toContain("My notes");
  await home.reload();
  await diary.getByText("A xylophone").waitFor();
  expect([await openVault(home), await openVault(work)]).toEqual([
    expect.stringContaining("My notes"),
    expect.stringContaining("Work"),
  ]);

  await diary.press("Control+End");
  await home.keyboard.type(" for Ann");
  // Closes right after typing, with no wait for a save. runBeforeUnload lets the page's own
  // handlers run, as when somebody closes a tab, and the call does not wait until the page is
  // gone.
  await home.close({ runBeforeUnload: true });
  // The other tab goes on, and looks for what that one has left.
  await work.reload();
  await work.getByText("No note selected").waitFor();
  await work.getByRole("button", { name: "Switch vault" }).click();
  await work.getByRole("dialog").getByText("My notes").first().click();
  await work.getByRole("textbox", { name: "Note text" }).getByText("A xylophone for Ann").waitFor();
  await expect.poll(() => textsOf(work, "My notes")).toContain("A xylophone for Ann");
  // The tab for Work was loaded while words of the other vault may still have been waiting to be
  // written. None of them may end up in its folder.
  expect(await textsOf(work, "Work")).not.toContain("xylophone");
});

/**
 * Besides the small screen and touch, isMobile is what makes prepareBrowser take the folder picker
 * away.
 */
const PHONE = { viewport: { width: 390, height: 740 }, hasTouch: true, isMobile: true };

it("keeps notes in the browser of a phone, with menus and shortcuts for fingers", async () => {
  const start = await prepareBrowser(PHONE);
  const { page } = await start();
  await page.getByRole("button", { name: "Get started" }).tap();
  await page.getByRole("button", { name: "Store in this browser" }).tap();
  await page.getByText("No note selected").waitFor();
  await page.getByRole("button", { name: "Notes", exact: true }).tap();
  await page.getByRole("treeitem", { name: "notes" }).tap();
  const note = page.getByRole("treeitem", { name: "Writing" });
  const { x, y } = (await note.boundingBox())!;
  // Playwright's tap lifts the finger at once. A long press needs the start and the end of the
  // touch sent apart, which the DevTools protocol allows.
  const fingers = await page.context().newCDPSession(page);
  const touch = (type: "touchStart" | "touchEnd", touchPoints: { x: number; y: number }[]) =>
    fingers.send("Input.dispatchTouchEvent", { type, touchPoints });
  await touch("touchStart", [{ x: x + 60, y: y + 10 }]);
  await page.getByRole("menuitem", { name: "Rename" }).waitFor();
  await touch("touchEnd", []);
  // Looked for a second time because lifting the finger must not close the menu that the long
  // press has opened.
  await page.getByRole("menuitem", { name: "Rename" }).waitFor();
  await page.keyboard.press("Escape");
  await note.tap();
  const text = page.getByRole("textbox", { name: "Note text" });
  await text.getByText("Write as it will read").tap();
  const bar = page.getByRole("toolbar", { name: "Editor shortcuts" });
  // Compares the right edge of the text with the left edge of the toolbar. Text ending at 340
  // beside a bar that starts at 345 is not covered. While either has no box the result is null,
  // which is not false, so the poll goes on.
  const covered = async () => {
    const [lines, buttons] = await Promise.all([text.boundingBox(), bar.boundingBox()]);
    return lines && buttons && lines.x + lines.width > buttons.x;
  };
  await expect.poll(covered).toBe(false);
  await bar.getByRole("button", { name: "Task" }).tap();
  await text.getByRole("checkbox").waitFor();
  await bar.getByRole("button", { name: "More" }).tap();
  await page.getByRole("menuitem", { name: "Delete line" }).tap();
  await text.getByText("Write as it will read").waitFor({ state: "detached" });
  // The focus has to be back in the text after the menu, or a phone would put its keyboard away.
  expect(await text.evaluate((element) => element === document.activeElement)).toBe(true);
  await bar.getByRole("button", { name: "Collapse editor shortcuts" }).tap();
  await bar.getByRole("button", { name: "Undo" }).waitFor({ state: "hidden" });

  await text.press("Control+End");
  // Thirty lines are more than the smaller window below can show, so the last one stays in sight
  // only if the editor scrolls to it.
  for (let line = 1; line <= 30; line += 1) await page.keyboard.type(`Line ${line}\n`);
  await page.keyboard.type("The last");
  // The keyboard comes up.
  await page.setViewportSize({ width: 390, height: 400 });
  const bottom = () => text.getByText("The last").evaluate((element) => element.getBoundingClientRect().bottom);
  await expect.poll(bottom).toBeLessThan(400);
});

/** Lets the page believe that it runs in the shell of an Android phone, which reaches these files. */
async function addAndroidShell(page: Page, disk: MemoryVaultFs, allowed: { current: boolean }): Promise<void> {
  const saf = createTestSaf(disk);
  // Answers and failures both travel as plain values, because an error thrown across this border
  // would arrive without its code. The page's side builds the error anew from message and code.
  await page.exposeFunction("callSaf", async (name: string, request: unknown) => {
    // Looked up at each call in an object that the test holds, so permission can be withdrawn or
    // given back while the page is running.
    if (!allowed.current) return { error: { message: "Permission denied" } };
    const call: ((request: unknown) => Promise<unknown>) | undefined = Reflect.get(saf, name);
    if (!call) return { error: { message: "This shell can't do that.", code: "UNIMPLEMENTED" } };
    return call.call(saf, request).then(
      (answer) => ({ answer }),
      ({ message, code }) => ({ error: { message, code } }),
    );
  });
  await page.addInitScript(() => {
    const call = (name: string) => async (request: unknown) => {
      // Answered inside the page with a handle that can be removed. No event is ever sent to such
      // a listener.
      if (name === "addListener") return { remove() {} };
      const { answer, error } = await Reflect.get(window, "callSaf")(name, request);
      if (error) throw Object.assign(new Error(error.message), { code: error.code });
      return answer;
    };
    // A bridge has every operation, also those that the shell behind it lacks.
    const plugin = new Proxy({}, { get: (_, name) => call(String(name)) });
    Object.assign(window, { quimbelMobile: { platform: "android", plugins: { Saf: plugin } } });
  });
}

/** Puts the application into the background of a phone, or back. */
const show = (page: Page, isShown: boolean) =>
  page.evaluate(
    (state) => {
      // An own property on the document hides the one the browser provides. It must be
      // configurable, or the second call could not define it again. The browser knows nothing of
      // this change, so the event is sent by hand.
      Object.defineProperty(document, "visibilityState", { configurable: true, value: state });
      document.dispatchEvent(new Event("visibilitychange"));
    },
    isShown ? "visible" : "hidden",
  );

it("finds on a phone what changed while it was in the background: notes, and whether it may use the folder", async () => {
  // The disk and the permission live in the test process, so they outlast the closing of the
  // browser. Each start connects its new page to the same two objects.
  const disk = new MemoryVaultFs({ "Plan.md": "The first words\n" });
  const allowed = { current: true };
  const start = await prepareBrowser(PHONE, (page) => addAndroidShell(page, disk, allowed));
  const { browser, page } = await start();
  await page.getByRole("button", { name: "Get started" }).tap();
  await page.getByRole("button", { name: "Pick a vault folder" }).tap();
  await page.getByText("No note selected").waitFor();
  await page.getByRole("button", { name: "Notes", exact: true }).tap();
  await page.getByRole("treeitem", { name: "Plan" }).waitFor();
  await show(page, false);
  // Written while the application is hidden. It has to look at the folder anew when it is shown,
  // since nothing else tells it.
  await disk.write("Elsewhere.md", new TextEncoder().encode("From another program\n"));
  await show(page, true);
  await page.getByRole("treeitem", { name: "Elsewhere" }).tap();
  await page.getByText("From another program").waitFor();
  await browser.close();

  // Withdrawn before the second start, so the application meets the refusal while opening its last
  // vault. After the return from the background the note must appear without any tap.
  allowed.current = false;
  const { page: again } = await start();
  await again.getByText("Android no longer lets Quimbel use the folder").waitFor();
  await show(again, false);
  allowed.current = true;
  await show(again, true);
  await again.getByText("From another program").waitFor();
});

it("moves a card of a canvas by its title with a finger, and selects without a menu in the way", async () => {
  const props = { target: { kind: "meta", id: "plan" }, displayMode: "preview" };
  const card = { id: "a", type: "item-card", x: 0, y: 0, width: 160, height: 100, props };
  const disk = new MemoryVaultFs({
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\nText\n",
    "Board.md": "---\nid: board\ntype: canvas\ntitle: Board\n---\n",
    "Board.canvas.json": JSON.stringify({ version: 1, nodes: [card], edges: [] }),
  });
  const start = await prepareBrowser(PHONE, (page) => addAndroidShell(page, disk, { current: true }));
  const { page } = await start();
  await page.getByRole("button", { name: "Get started" }).tap();
  await page.getByRole("button", { name: "Pick a vault folder" }).tap();
  await page.getByText("No note selected").waitFor();
  await page.getByRole("button", { name: "Notes", exact: true }).tap();
  await page.getByRole("treeitem", { name: "Board" }).tap();
  const node = page.locator(".react-flow__node");
  // A trial click does everything but the click: it waits until the card is visible, at rest and
  // not covered. The box measured next is then its final place.
  await node.click({ trial: true });
  const { x, y, height } = (await node.boundingBox())!;
  const fingers = await page.context().newCDPSession(page);
  // Moves one finger in two parts after an optional rest. From y + 10 to y + 110 it passes y + 60.
  // The rest of 900 ms makes the first use below a long press on the empty board, while the second
  // use, without a rest, drags at once.
  const drag = async (from: readonly [number, number], to: readonly [number, number], restsFor = 0) => {
    const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...at: (readonly [number, number])[]) =>
      fingers.send("Input.dispatchTouchEvent", { type, touchPoints: at.map(([left, top]) => ({ x: left, y: top })) });
    await touch("touchStart", from);
    await page.waitForTimeout(restsFor);
    for (const part of [0.5, 1]) {
      await touch("touchMove", [from[0] + (to[0] - from[0]) * part, from[1] + (to[1] - from[1]) * part]);
    }
    await touch("touchEnd");
  };
  await drag([x - 10, y + height + 40], [x + 40, y + 40], 900);
  await page.locator(".react-flow__node.selected").waitFor();
  expect(await page.getByRole("menuitem").count()).toBe(0);
  await drag([x + 40, y + 10], [x + 40, y + 110]);
  const stored = () => JSON.parse(disk.texts()["Board.canvas.json"]!).nodes[0];
  // The finger moves 100 pixels on the screen, but y is stored in the canvas's own units, which
  // depend on the zoom. Hence the loose bound. An unchanged x and height show that the card was
  // moved straight down and not resized.
  await expect.poll(() => stored().y).toBeGreaterThan(50);
  expect(stored()).toMatchObject({ x: 0, height: 100 });
});
