import { mkdtemp, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { chromium } from "playwright-core";
import { expect, it, onTestFinished } from "vitest";
import { serveInterface } from "../../dev/browser-build/serve";
import { findBrowser } from "../../host/platform/find-browser";
import { pickVault, repository } from "../driven-application";
import { PATIENCE_MS } from "../patience";

/** A browser with a profile of its own, started as often as one likes. */
async function prepareBrowser(options: Parameters<typeof chromium.launchPersistentContext>[1] = {}) {
  const server = await serveInterface(path.join(repository, "build/app"));
  onTestFinished(() => server.close());
  const profile = await mkdtemp(path.join(os.tmpdir(), "quimbel-browser-"));
  onTestFinished(() => rm(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 }));
  return async () => {
    const launched = { executablePath: findBrowser(process.env)!, chromiumSandbox: false, ...options };
    const browser = await chromium.launchPersistentContext(profile, launched);
    onTestFinished(() => browser.close());
    const page = browser.pages()[0]!;
    page.setDefaultTimeout(PATIENCE_MS);
    // Nobody is there to press in the browser's own dialog.
    await page.addInitScript((isPhone) => {
      if (isPhone) return void Reflect.deleteProperty(window, "showDirectoryPicker");
      const pick = async () =>
        (await navigator.storage.getDirectory()).getDirectoryHandle("My notes", { create: true });
      Object.assign(window, { showDirectoryPicker: pick });
    }, options.isMobile === true);
    await page.goto(server.address);
    return { browser, page };
  };
}

it("keeps notes in a folder of a plain browser: written, renamed, found, and there again the next day", async () => {
  const start = await prepareBrowser();
  const { browser, page } = await start();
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
  await expect.poll(() => read("Presents.md")).toContain("A xylophone for Ann");
  expect(await read("Plan.md")).toBeNull();

  // As another program does.
  await page.evaluate(async () => {
    const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle("My notes");
    const stream = await (await folder.getFileHandle("Other.md", { create: true })).createWritable();
    await stream.write("From elsewhere\n");
    await stream.close();
  });
  await page.getByRole("treeitem", { name: "Other" }).click();
  await page.getByText("From elsewhere").first().waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("xyloph");
  await page
    .getByRole("option", { name: /Presents/ })
    .first()
    .click();
  await browser.close();

  const { page: again } = await start();
  await again.getByRole("textbox", { name: "Note text" }).getByText("A xylophone for Ann").waitFor();
  await again.getByRole("button", { name: "Switch vault" }).click();
  await again.getByRole("dialog").getByText("My notes").first().waitFor();
});

it("keeps notes in the browser of a phone, with menus and shortcuts for fingers", async () => {
  const phone = { viewport: { width: 390, height: 740 }, hasTouch: true, isMobile: true };
  const start = await prepareBrowser(phone);
  const { page } = await start();
  await page.getByRole("button", { name: "Get started" }).tap();
  await page.getByRole("button", { name: "Store in this browser" }).tap();
  await page.getByText("No note selected").waitFor();
  await page.getByRole("button", { name: "Notes", exact: true }).tap();
  await page.getByRole("treeitem", { name: "notes" }).tap();
  const note = page.getByRole("treeitem", { name: "Writing" });
  const { x, y } = (await note.boundingBox())!;
  const fingers = await page.context().newCDPSession(page);
  const touch = (type: "touchStart" | "touchEnd", touchPoints: { x: number; y: number }[]) =>
    fingers.send("Input.dispatchTouchEvent", { type, touchPoints });
  await touch("touchStart", [{ x: x + 60, y: y + 10 }]);
  await page.getByRole("menuitem", { name: "Rename" }).waitFor();
  await touch("touchEnd", []);
  await page.getByRole("menuitem", { name: "Rename" }).waitFor();
  await page.keyboard.press("Escape");
  await note.tap();
  const text = page.getByRole("textbox", { name: "Note text" });
  await text.getByText("Write as it will read").tap();
  const bar = page.getByRole("toolbar", { name: "Editor shortcuts" });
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
  expect(await text.evaluate((element) => element === document.activeElement)).toBe(true);
  await bar.getByRole("button", { name: "Collapse editor shortcuts" }).tap();
  await bar.getByRole("button", { name: "Undo" }).waitFor({ state: "hidden" });

  await text.press("Control+End");
  for (let line = 1; line <= 30; line += 1) await page.keyboard.type(`Line ${line}\n`);
  await page.keyboard.type("The last");
  // The keyboard comes up.
  await page.setViewportSize({ width: 390, height: 400 });
  const bottom = () => text.getByText("The last").evaluate((element) => element.getBoundingClientRect().bottom);
  await expect.poll(bottom).toBeLessThan(400);
});
