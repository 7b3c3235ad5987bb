import { access } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";

const note = (title: string, text = "") => `---\nid: ${title.toLowerCase()}\ntitle: ${title}\n---\n${text}\n`;

it("offers the tabs of a window that hung, and opens them only when asked", async () => {
  const files = { "Plan.md": note("Plan"), "Garden.md": note("Garden"), "River.md": note("River") };
  const application = await Application.start({ files });
  await pickVault(application.page);
  const open = (name: string) => application.page.getByRole("treeitem", { name }).click();
  const tabs = () => application.page.getByRole("tab").allTextContents();
  await open("Plan");
  await application.page.keyboard.press("Control+\\");
  await open("Garden");
  await expect.poll(tabs).toEqual(["Plan", "Garden"]);

  const hanging = application.page.evaluate(() => {
    for (;;);
  });
  hanging.catch(() => {});
  const failed = path.join(application.userData, "window-failed");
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
  expect(await tabs()).toEqual(["Notes"]);
  await open("River");
  await expect.poll(tabs).toEqual(["River"]);
  // Nobody has to decide now.
  await application.restart();
  await expect.poll(tabs).toEqual(["River"]);
  await application.page.getByRole("button", { name: "Open them" }).click();
  await expect.poll(tabs).toEqual(["Plan", "Garden", "River"]);
});
