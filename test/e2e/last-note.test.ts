/*
 * Checks the copy of the last open note that can be written in before the vault is open.
 * `startWithSlowIndex` replaces `WebSocket.prototype.send` so that the start stalls once `Plan.md`
 * has been asked for, and the tests type into `.last-note` meanwhile. They then let the vault
 * open, close the window or kill the application, and look at what became of the words. One test
 * leaves the sockets alone and measures the words of the first frame instead.
 */
import { rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * Used again where a test rewrites the note from outside, so that only the body differs.
 */
const header = "---\nid: plan\ntitle: Plan\n---\n";

/** The application with a note open, whose next start waits as if the vault's index took long. */
async function startWithSlowIndex(body: string): Promise<Application> {
  const application = await Application.visit({ "Plan.md": header + body, "Road.md": "Long.\n" });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByRole("textbox", { name: "Note text" }).waitFor();
  // The reload starts from what the device has kept, so it must wait until that has been written.
  await expect.poll(() => application.readDeviceTexts()).toContain("headingTop");
  // Takes effect with the next load, before the page's own scripts, so the sockets of the reloaded
  // page go through it from the start.
  await page.addInitScript(() => {
    const { send } = WebSocket.prototype;
    // Null lets frames through, a list holds them back. It turns into a list when `Plan.md` is
    // read, and back to null when the vault may open.
    let held: (() => void)[] | null = null;
    let isOpen = false;
    const letVaultOpen = () => {
      // Keeps a later read of `Plan.md` from starting to hold frames again.
      isOpen = true;
      for (const sendNow of held?.splice(0) ?? []) sendNow();
      held = null;
    };
    // What was typed is kept on the disk meanwhile. Its bytes follow in frames of their own.
    let isKept = false;
    WebSocket.prototype.send = function (frame) {
      if (typeof frame === "string") isKept = /typed-ahead|device-texts/.test(frame);
      // The frame is queued with its own socket and goes out later in the same order.
      if (held && !isKept) return void held.push(() => send.call(this, frame));
      send.call(this, frame);
      // Comes after the sending, so the request for `Plan.md` itself still goes out, and only what
      // follows it waits. A binary frame never starts the holding.
      if (isOpen || typeof frame !== "string" || !frame.includes("read-bounded") || !frame.includes("Plan.md")) return;
      held = [];
      // Who closes the window waits for the vault, and it opens just then.
      this.addEventListener("message", ({ data }) => String(data).includes("prepare-to-quit") && letVaultOpen());
    };
    // Lets the tests call it by name through `page.evaluate`.
    Object.assign(globalThis, { letVaultOpen });
  });
  // The start is about to be held up, so only the beginning of the load is awaited here, and then
  // the early text.
  await page.reload({ waitUntil: "commit" });
  await ahead(application).waitFor();
  return application;
}

const ahead = ({ page }: Application) => page.locator(".last-note .cm-content");

async function openVault(application: Application): Promise<void> {
  await application.page.evaluate("letVaultOpen()");
  // Once the early text is gone, typing goes to the workspace.
  await ahead(application).waitFor({ state: "detached" });
}

it("takes what is typed, pasted and composed before the vault is open, beside what another program writes", async () => {
  const application = await startWithSlowIndex("First line\n\nMiddle\n\nLast line\n");
  const { page } = application;
  // A composed word can't be made with Playwright's keyboard, so it goes through the browser's
  // debugging protocol.
  const keyboard = await page.context().newCDPSession(page);
  await ahead(application).getByText("Last line").click();
  await page.keyboard.press("End");
  await page.keyboard.type(" typed\nnext");
  await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", " pasted");
    // The event brings its own data, which leaves the system's clipboard untouched.
    document.activeElement?.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
  });
  expect(await application.read("Plan.md"), "Nothing is written yet").toContain("Last line\n");
  // The other program changes the first line and the typing only touches the end, so both can be
  // kept.
  await writeFile(path.join(application.vault, "Plan.md"), `${header}First line, theirs\n\nMiddle\n\nLast line\n`);

  await keyboard.send("Input.imeSetComposition", { text: " に", selectionStart: 2, selectionEnd: 2 });
  // `openVault` can't be used here: it waits for the early text to go, and that has to stay until
  // the word is composed.
  await page.evaluate("letVaultOpen()");
  await page.getByRole("treeitem", { name: "Plan" }).waitFor();
  await keyboard.send("Input.imeSetComposition", { text: " にほ", selectionStart: 3, selectionEnd: 3 });
  expect(await ahead(application).innerText(), "A word that is being composed keeps its place").toContain("にほ");
  // Ends the composition, putting these characters in place of the unfinished ones.
  await keyboard.send("Input.insertText", { text: " 日本" });
  await ahead(application).waitFor({ state: "detached" });
  await page.keyboard.type(" and on");

  // The last line joins what was typed, pasted, composed and, after the change to the workspace,
  // typed again, with nothing lost at the seam.
  const joined = "First line, theirs\n\nMiddle\n\nLast line typed\nnext pasted 日本 and on\n";
  await expect.poll(() => application.read("Plan.md")).toContain(joined);
});

it("takes the first keys of a start, and saves them when the window is closed before the vault is open", async () => {
  const application = await startWithSlowIndex("A line\n");
  // Typed without a click, so the early text has to have the focus by itself, with the caret at
  // its start.
  await application.page.keyboard.type("First, ");
  // Closing sends the `prepare-to-quit` message, on which the script above lets the vault open, so
  // the words can still be saved.
  await application.stop();
  expect(await application.read("Plan.md")).toContain("First, A line\n");
});

it("lets a command wait until the vault is open, with the words that follow it", async () => {
  const application = await startWithSlowIndex("A line\n");
  const { page } = application;
  await page.keyboard.press("Alt+d");
  await page.keyboard.type("For today");
  await openVault(application);
  await page.getByRole("textbox", { name: "Note text" }).getByText("For today").waitFor();
  await expect.poll(() => page.title()).toBe("Journal — Quimbel");
  // Compared whole: the words typed after the command belong to the journal, and none may end up
  // in Plan.
  expect(await application.read("Plan.md")).toBe(`${header}A line\n`);
});

it("finds what was typed before a power cut, and takes it into the note only once", async () => {
  const application = await startWithSlowIndex("A line\n\nThe end\n");
  await ahead(application).getByText("A line").click();
  await application.page.keyboard.press("End");
  await application.page.keyboard.type(" and more");
  const kept = () => application.read(".quimbel/state/typed-ahead/plan.json");
  await expect.poll(kept).toContain("A line and more");
  // Ends the application without the saving that goes with closing, so the words are left only in
  // the typed-ahead file.
  await application.kill();
  await writeFile(path.join(application.vault, "Plan.md"), `${header}A line\n\nThe end, theirs\n`);

  await application.open();
  const { page } = application;
  await page.getByRole("textbox", { name: "Note text" }).getByText("A line and more").click();
  await page.keyboard.press("End");
  await page.keyboard.type(" still");
  // The full line with its breaks shows that the kept words went in once; a second time would give
  // `and more and more`.
  await expect.poll(() => application.read("Plan.md")).toContain("\nA line and more still\n\nThe end, theirs\n");
  await expect.poll(kept).toBeNull();
});

it("has the words in its first frame, where they stay, unless they are for their owner alone", async () => {
  const files = { "Plan.md": `${header}# Start\n\nSome **bold** words\n\n- [ ] Milk\n` };
  const application = await Application.visit(files);
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByRole("textbox", { name: "Note text" }).waitFor();
  await expect.poll(() => application.readDeviceTexts()).toContain("headingTop");
  await page.addInitScript(() => {
    const first: [string, number, number][] = [];
    Object.assign(globalThis, { first });
    // Runs before the first frame is painted, and so catches what that frame shows.
    requestAnimationFrame(() => {
      for (const { textContent, offsetLeft, offsetTop, offsetParent } of document.querySelectorAll<HTMLElement>(
        "#first-words > span",
      )) {
        // Offsets count from the positioned parent, so its own place is added: 240 and 12 give 252
        // in the window.
        const { left, top } = offsetParent!.getBoundingClientRect();
        if (textContent) first.push([textContent, left + offsetLeft, top + offsetTop]);
      }
    });
  });
  const wordsOfStart = async () => {
    await page.reload();
    await page.getByRole("textbox", { name: "Note text" }).getByText("Milk").waitFor();
    await page.locator("#startup-progress").waitFor({ state: "hidden" });
    // The early words may be neither in the document nor in the device texts once the start is
    // over.
    expect(await page.locator("#first-words").count()).toBe(0);
    expect(await application.readDeviceTexts()).not.toContain("Milk");
    return page.evaluate(() => (globalThis as unknown as { first: [string, number, number][] }).first);
  };

  let words = await wordsOfStart();
  // A busy machine's window closes without them.
  while (words.length === 0) words = await wordsOfStart();
  expect(words.map(([text]) => text.trim())).toEqual(["Plan", "Start", "Some", "bold", "words", "Milk"]);
  const bold = await page.locator("#workspace .cm-line").getByText("bold").boundingBox();
  expect(Math.abs(words[3]![1] - bold!.x)).toBeLessThanOrEqual(1);
  // `bold` is the fourth word, hence index 3. At most one pixel of difference each way means that
  // it doesn't jump when the editor takes over.
  expect(Math.abs(words[3]![2] - bold!.y)).toBeLessThanOrEqual(1);

  // `replace` changes only the first match, which for `id:` is the field in the header. The new
  // word shows when the application has read the change.
  const secret = files["Plan.md"].replace("id:", "private: true\nid:").replace("bold", "secret");
  await writeFile(path.join(application.vault, "Plan.md"), secret);
  await page.locator("#workspace .cm-line").getByText("secret").waitFor();
  expect(await wordsOfStart()).toEqual([]);
});

it("tells of words whose note is gone when the vault opens", async () => {
  const application = await startWithSlowIndex("A line\n");
  await ahead(application).getByText("A line").click();
  await application.page.keyboard.type("Kept ");
  // Removed while the vault is held back, so the words typed above have no note to go into when it
  // opens.
  await rm(path.join(application.vault, "Plan.md"));
  await openVault(application);
  await application.page.getByText("What you typed could not be written into “Plan”.").waitFor();
  await application.page.getByRole("button", { name: "Show it" }).click();
  await application.page.getByText("Kept").waitFor();
});
