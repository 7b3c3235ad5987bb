/*
 * Runs the application on a real vault folder and compares what the page shows with what stands in
 * the files. The first test takes a single note through typing, a change from outside, a kill and
 * a normal stop, and each step builds on the text that the one before has left. The second starts
 * without any files and adds one from outside.
 */
import { appendFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";

const noteText = ({ page }: Application) => page.getByRole("textbox", { name: "Note text" });
const plan =
  "---\nid: plan\ntitle: Plan\n# A comment of the user\ncreated: 2024-01-01T00:00:00Z\n---\nThe first line\n";

it("keeps a note from the first start through a power cut", async () => {
  const application = await Application.start({ files: { "Plan.md": plan, "Loose.md": "No header at all\n" } });
  await pickVault(application.page);
  await application.page.getByRole("treeitem", { name: "Plan" }).click();
  await noteText(application).click();
  expect(await application.read("Plan.md"), "Opening a note writes nothing").toBe(plan);

  await application.page.keyboard.press("Control+End");
  await application.page.keyboard.type("typed here");
  await expect.poll(() => application.read("Plan.md")).toContain("The first line\ntyped here");
  // This line of the header belongs to no property, so a save that rebuilt the header from its
  // values alone would lose it.
  expect(await application.read("Plan.md")).toContain("# A comment of the user");

  await appendFile(path.join(application.vault, "Plan.md"), "\nadded by another program");
  await expect.poll(() => noteText(application).innerText()).toContain("added by another program");

  await application.kill();
  await application.open();
  // Nothing selects the note again after the kill: it has to come back by itself, with its text.
  await expect.poll(() => noteText(application).innerText()).toContain("typed here");
  await noteText(application).click();
  // The line from outside has no line break at its end, so the caret lands right behind it and the
  // last check can expect both texts joined.
  await application.page.keyboard.press("Control+End");
  await application.page.keyboard.type(" and after the restart");
  // Nobody waits for the delay of a save when the application is closed.
  await application.stop();
  expect(await application.read("Plan.md")).toContain("added by another program and after the restart");
});

it("shows files that another program adds, and opens them as notes", async () => {
  const application = await Application.visit({});
  await application.page.getByText("No note selected").waitFor();
  await writeFile(path.join(application.vault, "Why?.md"), "Because.\n");
  await application.page.getByRole("treeitem", { name: "Why?" }).click();
  await expect.poll(() => noteText(application).innerText()).toContain("Because.");
});
