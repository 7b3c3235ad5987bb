/*
 * Gives the application content that hangs a window, can't be drawn or never ends, and checks that
 * everything beside it goes on working. The contents are small as text and grow only when they are
 * shown. Most tests just put them into a vault and look at the page. The first one hangs the
 * window itself and follows a file in the user data folder, because the page can't answer any
 * more.
 */
import { access } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { relationshipsXml, testPackage } from "../../ui/import/ooxml/test-package";
import { pickVault } from "../driven-application";
import { Application } from "./application";
import { buildEndlessPdf } from "./pdf-file";

const note = (title: string, text = "") => `---\nid: ${title.toLowerCase()}\ntitle: ${title}\n---\n${text}\n`;

/**
 * Only the test with the pictures passes an environment, so the others start with an empty one.
 */
async function startInVault(
  files: Readonly<Record<string, string | Uint8Array>>,
  env: Readonly<Record<string, string>> = {},
): Promise<Application> {
  const application = await Application.start({ files, env });
  await pickVault(application.page);
  return application;
}

it("offers the tabs of a window that hung, and opens them only when asked", async () => {
  const files = { "Plan.md": note("Plan"), "Garden.md": note("Garden"), "River.md": note("River") };
  const application = await startInVault(files);
  const open = (name: string) => application.page.getByRole("treeitem", { name }).click();
  const tabs = () => application.page.getByRole("tab").allTextContents();
  await open("Plan");
  // Lets Garden open beside Plan. Without it the next note would take the place of the one that is
  // shown, as River does with Notes further down.
  await application.page.keyboard.press("Control+\\");
  await open("Garden");
  await expect.poll(tabs).toEqual(["Plan", "Garden"]);

  // Not awaited, since this call can't return while the loop runs.
  const hanging = application.page.evaluate(() => {
    for (;;);
  });
  // The call fails once the window is gone. Without this handler that would count as an unhandled
  // error of the test run.
  hanging.catch(() => {});
  const failed = path.join(application.userData, "window-failed");
  // Turns both outcomes into a text, so that a missing file means another try and not a failure.
  await expect
    .poll(() =>
      access(failed).then(
        () => "noticed",
        () => "",
      ),
    )
    .toBe("noticed");
  await application.kill();

  await application.open();
  await application.page.getByText("your tabs were not opened").waitFor();
  await expect.poll(tabs).toEqual(["Notes"]);
  await open("River");
  await expect.poll(tabs).toEqual(["River"]);
  // Nobody has to decide now.
  await application.restart();
  // The offer has to outlast another restart, while River comes back as an ordinary tab.
  await expect.poll(tabs).toEqual(["River"]);
  await application.page.getByRole("button", { name: "Open them" }).click();
  // The old tabs join the open one and don't replace it.
  await expect.poll(tabs).toEqual(["Plan", "Garden", "River"]);
});

/** Draws billions of squares. */
const bomb = (() => {
  // Each group uses the one below it ten times: a1 draws 10 squares, a2 draws 100, and a12 draws
  // 10 to the power of 12, out of a text of a few kilobytes.
  const levels = Array.from({ length: 12 }, (_, id) => `<g id="a${id + 1}">${`<use href="#a${id}"/>`.repeat(10)}</g>`);
  const content = `<defs><path id="a0" d="M0 0h9v9z"/>${levels.join("")}</defs><use href="#a12"/>`;
  return `<svg xmlns="http://www.w3.org/2000/svg" width="100" height="100">${content}</svg>`;
})();
/** Holds what is left to a browser to lay out. */
const page = `<svg xmlns="http://www.w3.org/2000/svg" width="50" height="40">
  <foreignObject width="50" height="40"><p xmlns="http://www.w3.org/1999/xhtml">Hi</p></foreignObject></svg>`;

/** Says of itself that it has billions of points. */
const vast = Uint8Array.from(Buffer.from(`\x89PNG\r\n\x1a\n\0\0\0\rIHDR${"\0\0\xea\x60".repeat(2)}`, "latin1"));
const WORD = "application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml";
/**
 * The id `p` links the picture in the text to its file through the relationships, so both have to
 * name it alike.
 */
const letter = testPackage(["word/document.xml", WORD], {
  "word/document.xml": `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body><w:p>
    <w:r><w:drawing><a:blip xmlns:a="urn:a" xmlns:r="urn:r" r:embed="p"/></w:drawing></w:r></w:p></w:body></w:document>`,
  "word/_rels/document.xml.rels": relationshipsXml([["p", "image", "vast.png"]]),
  "word/vast.png": vast,
});

it("shows every other picture beside those that no browser could ever draw, wherever they come from", async () => {
  const web = createServer((_, response) => void response.setHeader("Content-Type", "image/svg+xml").end(bomb));
  // Registered at once, so that the server also closes if a later step fails.
  onTestFinished(() => void web.close());
  // Port 0 lets the system choose a free one. The address is known only once the server listens,
  // and both the note's text and the environment need it.
  await new Promise<void>((resolve) => web.listen(0, "127.0.0.1", resolve));
  const origin = `http://127.0.0.1:${(web.address() as AddressInfo).port}`;
  const written = `data:image/svg+xml;base64,${Buffer.from(bomb).toString("base64")}`;
  const text = `![web](${origin}/bomb.svg)\n\n![[bomb.svg]]\n\n![written](${written})\n\n![[page.svg]]`;
  const files = { "Plan.md": note("Plan", text), "bomb.svg": bomb, "page.svg": page, "letter.docx": letter };
  const application = await startInVault(files, { QUIMBEL_STAND_IN: origin });
  await application.page.getByRole("treeitem", { name: "Plan" }).click();
  const pictures = application.page.locator(".cm-image-embed-img");
  // The widths come in the order of the text: from the web, from the vault, from the data address,
  // and then page.svg with its own 50. The first three would be 100 wide if they were drawn as
  // they are.
  const widths = () =>
    pictures.evaluateAll((images) => (images as HTMLImageElement[]).map((each) => each.naturalWidth));
  // The sentence that stands for a picture is 360 wide.
  await expect.poll(widths).toEqual([360, 360, 360, 50]);
  await application.page.getByRole("treeitem", { name: "bomb.svg" }).click();
  await application.page.getByText("360×60").waitFor();
  await application.page.getByRole("treeitem", { name: "letter.docx" }).click();
  const inLetter = application.page.getByRole("img", { name: "Embedded image" });
  await expect.poll(() => inLetter.evaluate((image) => (image as HTMLImageElement).naturalWidth)).toBe(360);
});

it("goes on beside embedded pages that never end, which keep each other from nothing either", async () => {
  // One page never leaves its script. Another opens 300,000 elements, three in each of 100,000
  // repeats, and closes none of them. The harmless one comes last, so it shows only if it doesn't
  // wait for the two before it.
  const files = {
    "Plan.md": note("Plan", "![[endless.html|80]]\n\n![[open.html|80]]\n\n![[fine.html|80]]"),
    "endless.html": "<script>for (;;);</script>",
    "open.html": "<i id=a><b><u>".repeat(100_000),
    "fine.html": "<p>All is well</p>",
  };
  const { page } = await startInVault(files);
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.frameLocator('iframe[title="Interactive embed: fine.html"]').getByText("All is well").waitFor();
  // Typing works only if the window itself is still free, not just the embedded page.
  await page.getByRole("textbox", { name: "Note text" }).press("Control+Home");
  await page.keyboard.type("Words ");
  await page.getByText("Words").waitFor();
});

it("gives up a page of a PDF that would never be drawn, and shows the others", async () => {
  const { page } = await startInVault({ "plan.pdf": buildEndlessPdf() });
  await page.getByRole("treeitem", { name: "plan.pdf" }).click();
  await page.getByText("Page 1 is too complex to be shown.").waitFor();
  // `attached` is enough: the words have to be in the page, whether or not they are in view.
  await page.getByRole("region", { name: "Page 2" }).getByText("Fine").waitFor({ state: "attached" });
});
