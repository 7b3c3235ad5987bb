/*
 * Changes notes through the pane around the text: properties, title, search and side panel. Each
 * test opens a vault, picks a note in the tree and then compares what the page shows with what the
 * files hold. Several steps deliberately leave no pause, to show that a change still pending goes
 * to the note it was made in. Where a step depends on an earlier save or on another note being
 * shown, the test waits for that first.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * The header holds a comment line and properties that no test changes, so a save that drops them
 * is noticed. `[[Road]]` is the one link that a renaming has to follow.
 */
const plan = `---
id: plan
title: Plan
type: task
status: todo
# Ask Ada first
due: 2026-12-30
author: Ada
---
# Aims

Go by [[Road]].

## First steps

Walk.
`;

async function openVault(files: Record<string, string>): Promise<Application> {
  const application = await Application.visit(files);
  return application;
}

const openNote = ({ page }: Application, name: string) => page.getByRole("treeitem", { name }).click();
/** The lines of a file without its time of change. */
const linesOf = (text: string | null) => (text ?? "").split("\n").filter((line) => !line.startsWith("updated:"));

it("writes the properties that were changed, whatever is opened next", async () => {
  const application = await openVault({ "Plan.md": plan, "Road.md": "---\nid: road\ntitle: Road\n---\nLong.\n" });
  const { page } = application;
  await openNote(application, "Plan");
  await page.getByRole("combobox", { name: "Status" }).first().selectOption("done");
  // This save is awaited so that the next property is the one change still under way when the
  // other note is opened.
  await expect.poll(() => application.read("Plan.md")).toContain("status: done");

  await page.getByRole("button", { name: "Properties" }).click();
  await page.locator('[data-property-key="author"] .prop-control').click();
  await page.keyboard.type(" Lovelace");
  // Opened straight after typing: the new author must neither be lost nor end up in Road.
  await openNote(application, "Road");
  await expect.poll(() => application.read("Plan.md")).toContain("author: Ada Lovelace");
  // Built from the original text, so a lost comment, date or line of the body fails the comparison
  // too. The lines keep their content while both sides are sorted.
  const expected = plan.replace("status: todo", "status: done").replace("author: Ada", "author: Ada Lovelace");
  // A save may put the header's lines in another order.
  expect(linesOf(await application.read("Plan.md")).sort()).toEqual(linesOf(expected).sort());

  // The title field serves whichever note is open. Filling it before Road is shown could rename
  // Plan.
  await page.getByRole("textbox", { name: "Note text" }).getByText("Long.").waitFor();
  const title = page.getByRole("textbox", { name: "Filename header" });
  await title.fill("Long road");
  await title.press("Enter");
  await page.getByText('Renamed "Road" to "Long road" and updated 1 incoming link.').waitFor();
  await expect.poll(() => application.read("Plan.md")).toContain("[[Long road]]");
  expect(await application.read("Long road.md")).toContain("title: Long road");
  // A renaming moves the file, so nothing may be left under the old name.
  expect(await application.read("Road.md")).toBeNull();
});

it("finds text without touching it, shows the way to headings, and saves a deleted note again", async () => {
  const application = await openVault({ "Plan.md": plan, "Other.md": "## Elsewhere\n" });
  const { page } = application;
  await openNote(application, "Plan");
  await page.getByRole("textbox", { name: "Note text" }).click();
  await page.keyboard.press("Control+Home");
  await page.keyboard.press("Control+f");
  const search = page.getByRole("search").getByRole("searchbox", { name: "Find in file" });
  await search.fill("a");
  await expect.poll(() => page.getByRole("search").innerText()).toContain("1 of 6");
  // Enter goes from match to match, and never replaces the one that is selected.
  for (let step = 0; step < 3; step += 1) await search.press("Enter");
  await expect.poll(() => page.getByRole("search").innerText()).toContain("3 of 6");
  await page.keyboard.press("Escape");
  await expect.poll(() => page.getByRole("search").count()).toBe(0);

  await page.getByRole("button", { name: "Side panel" }).click();
  await page.getByRole("button", { name: "First steps", exact: true }).click();
  // There is no click into the text here: choosing the heading has to put both focus and caret on
  // its line. The panel then has to follow the heading as it is typed.
  await page.keyboard.press("End");
  await page.keyboard.type(" to go");
  await page.getByRole("button", { name: "First steps to go" }).waitFor();
  await expect.poll(() => application.read("Plan.md")).toContain("## First steps to go");

  // The file goes while its note is open, so the text in the editor is what can bring it back.
  await rm(path.join(application.vault, "Plan.md"));
  await page.getByRole("button", { name: "Re-save" }).click();
  await expect.poll(() => application.read("Plan.md")).toContain("## First steps to go");
  // Typing goes on at the old caret after the button was pressed, and ordinary saving has to work
  // again for the restored file.
  await page.keyboard.type(" today");
  await expect.poll(() => application.read("Plan.md")).toContain("## First steps to go today");

  // The side panel stays open from note to note.
  await openNote(application, "Other");
  await page.getByRole("button", { name: "Elsewhere", exact: true }).waitFor();
});

it("keeps what is typed right after the key for finding out of the note", async () => {
  const application = await openVault({ "Plan.md": plan });
  const { page } = application;
  await openNote(application, "Plan");
  await page.getByRole("textbox", { name: "Note text" }).getByText("Walk.").click();
  // On a busy machine, keys come before the next frame does.
  await page.evaluate(() => Object.assign(window, { requestAnimationFrame: () => 0 }));
  // The replaced function never calls back, so a focus that waited for a frame would never move,
  // and "steps" would be written into the note.
  await page.keyboard.press("Control+f");
  await page.keyboard.type("steps");
  await expect.poll(() => page.getByRole("searchbox", { name: "Find in file" }).inputValue()).toBe("steps");
});
