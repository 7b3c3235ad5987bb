import { expect, it } from "vitest";
import { Application } from "./application";

const body = [
  "# Aims  ",
  "",
  "A paragraph that others link to. <!--^=abcdefgh-->",
  "",
  "| Name|Count |",
  "|--|:-:|",
  "* [ ] odd   spacing",
  "",
  "Last line",
  "",
].join("\r\n");

it("changes in a file what was typed, and takes it back step by step", async () => {
  const application = await Application.start({ files: { "Plan.md": `---\nid: plan\ntitle: Plan\n---\n${body}` } });
  const { page } = application;
  await page.getByRole("button", { name: "Get started" }).click();
  await page.getByRole("button", { name: "Pick a vault folder" }).click();
  await page.getByRole("treeitem", { name: "Plan" }).click();
  const savedBody = async () => (await application.read("Plan.md"))?.replace(/^---\n.*?\n---\n/s, "");

  await page.getByText("A paragraph that others link to.").click();
  await page.keyboard.press("End");
  await page.keyboard.type(" More");
  await expect.poll(savedBody, { timeout: 5000 }).toBe(body.replace("to.", "to. More"));
  await page.keyboard.press("Enter");
  await page.keyboard.type("and more");
  await expect
    .poll(savedBody, { timeout: 5000 })
    .toBe(body.replace("to. <!--^=abcdefgh-->", "to. More\r\nand more <!--^=abcdefgh-->"));

  for (let step = 0; step < 3; step += 1) await page.keyboard.press("Control+z");
  await expect.poll(savedBody, { timeout: 5000 }).toBe(body);
});
