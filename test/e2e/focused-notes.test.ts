/*
 * Walks through three separate behaviours in one started vault: which note a shortcut means, a
 * folder name that is refused, and a list that includes a private drawing.
 */
import { expect, it } from "vitest";
import { Application } from "./application";

it("means the row that has the focus, lists a person's private drawings, and refuses folders that nobody would see", async () => {
  const application = await Application.visit({
    "Secret.md": "---\nid: secret\ntype: drawing\ntitle: Secret\nprivate: true\n---\n",
    "Secret.excalidraw": '{"type":"excalidraw","version":2,"elements":[]}',
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\nWords\n",
    "Letter.md": "Dear all\n",
  });
  const { page } = application;
  const files = page.getByRole("complementary", { name: "Files" });
  await files.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByRole("textbox", { name: "Note text" }).waitFor();
  // Focuses the row without a click, so Plan stays the opened note while Letter has the focus. The
  // name in the dialog then tells which of the two the shortcut took.
  await files.getByRole("treeitem", { name: "Letter" }).focus();
  await page.keyboard.press("Alt+f");
  const dialog = page.getByRole("dialog", { name: "Add to Favourites" });
  await expect.poll(() => dialog.getByRole("textbox").first().inputValue()).toBe("Letter");
  await page.keyboard.press("Escape");
  // The next click needs the dialog out of its way.
  await dialog.waitFor({ state: "hidden" });

  await files.getByRole("button", { name: "New", exact: true }).click();
  await page.getByRole("menuitem", { name: "New folder" }).click();
  await page.keyboard.type(".Old");
  await page.keyboard.press("Enter");
  await page.getByText(/".Old" can't be used/).waitFor();

  await page.keyboard.press("Control+k");
  await page.keyboard.type("Drawing");
  await page.getByRole("option", { name: "Drawing Page" }).click();
  // Looked for in the main area only, so that the row of the same name in the Files panel can't
  // count.
  await page.getByRole("main").getByRole("button", { name: "Secret" }).waitFor();
});
