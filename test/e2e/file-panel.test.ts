import { existsSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";

const note = (id: string, title: string) => `---\nid: ${id}\ntitle: ${title}\n---\nThe text of ${id}\n`;

it("keeps the vault's folder and its tree in step, whoever changes them", async () => {
  const application = await Application.start({
    files: {
      "Garden/Plan.md": note("garden", "Plan"),
      "House/Plan.md": note("house", "Plan"),
      "House/a,b.pdf": "%PDF",
      "Old/Letter.md": note("letter", "Letter"),
      "Top.md": note("top", "Top"),
    },
  });
  const { page, vault } = application;
  const row = (name: string) => page.getByRole("treeitem", { name });
  const exists = (name: string) => expect.poll(() => existsSync(path.join(vault, name)), { message: name });
  const choose = async (name: string, entry: string) => {
    await row(name).click({ button: "right" });
    await page.getByRole("menuitem", { name: entry, exact: true }).click();
  };
  await page.getByRole("button", { name: "Get started" }).click();
  await page.getByRole("button", { name: "Pick a vault folder" }).click();

  await choose("Garden", "New folder");
  await page.keyboard.type("Seeds");
  await page.keyboard.press("Enter");
  await exists("Garden/Seeds").toBe(true);
  await choose("Garden", "Rename folder");
  await page.keyboard.type("Orchard");
  await page.keyboard.press("Enter");
  await exists("Orchard/Seeds").toBe(true);
  await row("Seeds").waitFor();

  // A taken name: first nothing happens, then both notes are there with their own texts.
  await row("Plan").dragTo(row("House"));
  await page.getByRole("button", { name: "Cancel" }).click();
  expect(await application.read("Orchard/Plan.md")).toContain("The text of garden");
  await row("Plan").dragTo(row("House"));
  await page.getByRole("button", { name: "Keep both" }).click();
  await expect.poll(() => application.read("House/Plan-2.md")).toContain("The text of garden");
  expect(await application.read("House/Plan.md")).toContain("The text of house");

  await row("House").click();
  await choose("a,b.pdf", "Move to…");
  await page.keyboard.type("seeds");
  await page.keyboard.press("Enter");
  await exists("Orchard/Seeds/a,b.pdf").toBe(true);

  await row("Top").focus();
  await page.keyboard.press("F2");
  await page.keyboard.type("Half a na");
  await writeFile(path.join(vault, "Echo.md"), "From another program\n");
  await rm(path.join(vault, "Old"), { recursive: true });
  await row("Echo").waitFor();
  await row("Old").waitFor({ state: "detached" });
  await page.keyboard.type("me");
  await page.keyboard.press("Enter");
  await exists("Half a name.md").toBe(true);
  expect(await row("House").getAttribute("aria-expanded")).toBe("true");
});
