/*
 * Checks links between notes and to headings, with notes that are passed in as files and opened
 * from the tree. One test renames a heading key by key and reads the links in both files, one
 * counts backlinks, and one types while a preview opens. What was typed is proved by the files,
 * since a key that went astray would be missing there or turn up in the wrong note.
 */
import { expect, it } from "vitest";
import { Application } from "./application";

it("leads from a link to a heading of its own note, and lets all links follow while that is typed on", async () => {
  const application = await Application.share({
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\nFirst\n\nSee [[#Goals]].\n\n## Goals\n",
    "Other.md": "---\nid: other\ntitle: Other\n---\n[[Plan#Goals]]\n",
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: /Plan/ }).click();
  await page.locator(".cm-wikilink").click();
  // The next keys act where the link has led, so the heading must be in view first.
  await page.getByText("## Goals").waitFor();
  await page.keyboard.press("End");
  // At 100 milliseconds a key, the 27 characters take more than two seconds. That leaves time for
  // links to be rewritten while more keys still come.
  await page.keyboard.type(" for this year and the next", { delay: 100 });
  const heading = "Goals for this year and the next";
  // Link and heading are checked in one piece, so both must carry the full new wording at the same
  // time.
  await expect.poll(() => application.read("Plan.md")).toContain(`See [[#${heading}]].\n\n## ${heading}\n`);
  // This note was never opened, yet its link has to follow as well.
  await expect.poll(() => application.read("Other.md")).toContain(`[[Plan#${heading}]]`);
});

it("doesn't take a note for its own backlink", async () => {
  // Harbour points to itself in three ways: by its title, by a heading alone and by its file name.
  // Quay holds the one link that counts.
  const { page } = await Application.share({
    "Harbour.md": "---\nid: harbour\ntitle: Harbour\n---\n[[Harbour]] [[#Goals]] [p](Harbour.md)\n\n## Goals\n",
    "Quay.md": "---\nid: quay\ntitle: Quay\n---\n[[Harbour]]\n",
  });
  await page.getByRole("treeitem", { name: /Harbour/ }).click();
  // The badge is found by its accessible name, while the check reads the text it shows.
  const badge = page.getByRole("button", { name: /^References from/ });
  await expect.poll(() => badge.innerText()).toBe("1 backlink");
  await badge.click();
  // The list must name Quay alone. Titles that are in the page but hidden are left out.
  await expect.poll(() => page.locator(".backlink-title:visible").allInnerTexts()).toEqual(["Quay"]);
});

it("leaves the keys with who writes when the preview of a link to a heading appears", async () => {
  // So long that its heading is drawn only once the preview has gone there.
  const plan = `---\nid: island\ntitle: Island\n---\n${"Some day.\n\n".repeat(500)}## Goals\n`;
  const application = await Application.share({
    "Island.md": plan,
    "Ferry.md": "---\nid: ferry\ntitle: Ferry\n---\n[[Island#Goals]]\n",
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: /Ferry/ }).click();
  // Puts the caret behind the link's line. The hovering that follows moves only the mouse, so the
  // caret should stay there.
  await page.getByRole("textbox", { name: "Note text" }).press("Control+End");
  await page.locator(".cm-wikilink").hover();
  await page.getByRole("dialog", { name: "Island" }).locator(".cm-line", { hasText: "Goals" }).waitFor();
  await page.keyboard.type("And so on");
  // The words must land after the link, although the preview has opened in between.
  await expect.poll(() => application.read("Ferry.md")).toContain("[[Island#Goals]]\nAnd so on");
  // Keys caught by the preview would have changed this file, so it is compared as a whole.
  expect(await application.read("Island.md")).toBe(plan);
});
