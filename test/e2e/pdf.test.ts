/*
 * Checks the PDF view with files made on the spot by the builders. The first test follows a
 * highlight from the page into a note, then through a new file name, a rewrite and two
 * replacements of the file under the open view. The second has one view show two documents in
 * turn, the latter behind a password. Page numbers and page counts tell which state the view has
 * reached.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";
import { buildLockedPdf, buildPdf } from "./pdf-file";

it("marks text in a PDF, and finds it from the note that quotes it when the PDF has another name", async () => {
  // The same sentence stands on all 60 pages, so only the page number can lead back to the right
  // one.
  const pages = Array.from({ length: 60 }, (_, page) => [`Chapter ${page + 1}`, "Seeds sleep until the rain."]);
  const application = await Application.visit({
    "Book.pdf": buildPdf(pages),
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\n",
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  // Makes Plan the last active note, which is where the quote will be put.
  await page.getByRole("textbox", { name: "Note text" }).click();
  await page.getByRole("treeitem", { name: "Book.pdf" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Open in new tab" }).click();

  await page.getByRole("textbox", { name: "Page", exact: true }).fill("40");
  await page.keyboard.press("Enter");
  const sentence = page.getByRole("region", { name: "Page 40", exact: true }).getByText("Seeds sleep");
  // Three clicks select the whole line, up to its full stop.
  await sentence.click({ clickCount: 3 });
  await page.getByRole("button", { name: "Highlight", exact: true }).click();
  await page.getByText("Annotation quote inserted into the last active note.").waitFor();
  await expect.poll(() => application.read("Plan.md")).toContain("> Seeds sleep until the rain. [Book.pdf, page 40](");

  await page.getByRole("treeitem", { name: "Book.pdf" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: /^Rename/ }).click();
  await page.keyboard.press("Control+A");
  await page.keyboard.type("Garden.pdf");
  await page.keyboard.press("Enter");
  // The address in the link follows the new file name. The words of the link keep the old one, and
  // are clicked further down.
  await expect.poll(() => application.read("Plan.md")).toContain("?path=Garden.pdf&");
  // The open pages follow without being drawn anew.
  await page.getByRole("tab", { name: "Garden.pdf" }).waitFor();
  expect(await page.getByRole("textbox", { name: "Page", exact: true }).inputValue()).toBe("40");
  // With the tab closed, the next view has to find its page from the link alone.
  await page.getByRole("button", { name: "Close Garden.pdf" }).click();

  await page.getByRole("textbox", { name: "Note text" }).getByText("Book.pdf, page 40").click();
  // Another program writes the file while it is being opened.
  const file = path.join(application.vault, "Garden.pdf");
  // The bytes stay the same; only the writing happens, so the mark must still be found.
  await writeFile(file, await readFile(file));
  await page.getByTitle("Seeds sleep until the rain.").waitFor();
  // The field may show another number until the view has gone to the page, hence the polling.
  await expect.poll(() => page.getByRole("textbox", { name: "Page", exact: true }).inputValue()).toBe("40");

  // A second edition, then another book in its place.
  await writeFile(file, buildPdf([...pages, ["Index"]]));
  // The new count shows that the changed file is drawn. Without this wait the mark could be found
  // in the old pages.
  await page.getByText("/ 61").waitFor();
  await page.getByTitle("Seeds sleep until the rain.").waitFor();
  // One page more than before, so the count tells this book from the last. The quoted sentence is
  // on none of its pages, and the mark has to go.
  await writeFile(file, buildPdf(Array.from({ length: 62 }, () => ["Tides wait for nobody."])));
  await page.getByText("/ 62").waitFor();
  await expect.poll(() => page.getByTitle("Seeds sleep until the rain.").count()).toBe(0);
});

it("opens a PDF that is protected once its password is entered, and upright after another one was turned", async () => {
  const { page } = await Application.visit({ "Scan.pdf": buildPdf([[]]), "Payslip.pdf": buildLockedPdf("rain") });
  const first = page.getByRole("region", { name: "Page 1", exact: true });
  // The pages are made 612 wide and 792 high, so a quarter turn makes the width the larger side.
  const isUpright = async () => {
    const { width, height } = (await first.boundingBox())!;
    return height > width;
  };
  await page.getByRole("treeitem", { name: "Scan.pdf" }).click();
  await first.locator("canvas").waitFor();
  await page.getByRole("button", { name: "Rotate" }).click();
  await expect.poll(isUpright).toBe(false);
  await page.getByRole("treeitem", { name: "Payslip.pdf" }).click();
  const enter = async (password: string) => {
    await page.getByRole("button", { name: "Enter password" }).click();
    await page.getByRole("dialog").locator("input").fill(password);
    await page.getByRole("button", { name: "Open", exact: true }).click();
  };
  // A wrong password comes first. The button that asks for one must then be offered again, or the
  // second attempt couldn't begin.
  await enter("snow");
  await page.getByText("This isn't its password.").waitFor();
  await enter("rain");
  await first.locator("canvas").waitFor();
  // The canvas has been waited for, so one look will do. A turn carried over from the first
  // document would make the page wide.
  expect(await isUpright()).toBe(true);
});
