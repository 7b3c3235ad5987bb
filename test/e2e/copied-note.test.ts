/*
 * Copies a note behind the running application's back, so that two files claim the id "plan", and
 * accepts the offer to show the copy as a note of its own. The copy must get another id while the
 * original stays as it was.
 */
import { copyFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";

it("tells of a note that was copied in a file manager, and shows it as a note of its own", async () => {
  const original = "---\nid: plan\ntitle: Plan\n---\nThe plan\n";
  const application = await Application.visit({ "Plan.md": original });
  const { page, vault } = application;
  // Matches "Plan" as well as "Plan (copy)", so the count goes from one to two.
  const rows = page.getByRole("treeitem", { name: /Plan\b/ });
  await rows.waitFor();
  await copyFile(path.join(vault, "Plan.md"), path.join(vault, "Plan (copy).md"));
  await page.getByText("“Plan (copy).md” isn't shown").waitFor();
  await page.getByRole("button", { name: "Show as its own note" }).click();
  await expect.poll(() => rows.count()).toBe(2);
  // The lookahead includes the line break, so it refuses exactly "plan" but would accept "plan-2".
  // Title and text must have stayed.
  await expect
    .poll(() => application.read("Plan (copy).md"))
    .toMatch(/id: (?!plan\n).+\ntitle: Plan\n[\s\S]*The plan\n$/);
  expect(await application.read("Plan.md")).toBe(original);
});
