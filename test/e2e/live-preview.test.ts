/*
 * Opens one note holding links, formulas, a checkbox, a diagram and an image with a script in its
 * error handler, and checks both the drawn page and the files behind it. Drawing is checked first,
 * against the untouched file, because the later steps change it.
 */
import { expect, it } from "vitest";
import { Application } from "./application";

const note = `---
id: trip
title: Trip
---
See [[Call Ana]] and $x^2$, and [[Trip#The \`x\` in it]].

- [ ] pack

\`\`\`mermaid
flowchart LR
  A[Home] --> B[Away]
\`\`\`

<img src=x onerror="document.title = 'hacked'">

$$
${"a + ".repeat(99)}b
$$
`;
const task = "---\nid: call\ntitle: Call Ana\ntype: task\nstatus: todo\n---\n";

it("draws a note as a finished page that can be edited and ticked", async () => {
  const application = await Application.visit({ "Trip.md": note, "Call Ana.md": task });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Trip" }).first().click();
  const text = page.getByRole("textbox", { name: "Note text" });
  await text.locator(".katex").first().waitFor();
  await text.getByRole("img", { name: "Mermaid diagram" }).waitFor();
  await expect.poll(() => text.innerText()).not.toContain("[[");
  await text.locator(".katex-display").waitFor();
  // Compares the text's width with the room its parent has; one pixel is allowed for rounding.
  const isWithinPane = () =>
    text.evaluate((el) => el.getBoundingClientRect().width <= el.parentElement!.clientWidth + 1);
  expect(await isWithinPane(), "A wide formula leaves the lines beside it in sight").toBe(true);
  expect(await application.read("Trip.md"), "Drawing a note writes nothing").toBe(note);

  await text.getByRole("checkbox", { name: "pack" }).click();
  await expect.poll(() => application.read("Trip.md")).toContain("- [x] pack");
  // This box belongs to the linked task, so the tick lands in Call Ana.md and not in the note on
  // screen.
  await text.getByRole("checkbox", { name: "Mark task complete" }).click();
  await expect.poll(() => application.read("Call Ana.md")).toContain("status: done");

  await text.getByRole("button", { name: "Edit source" }).hover();
  // So quick a tap that the editor hasn't noticed yet that the button took its focus.
  await Promise.all([page.mouse.down(), page.mouse.up()]);
  await text.getByText("flowchart LR").waitFor();

  await text.locator(".katex").first().click();
  await page.keyboard.type("2");
  // The click on the drawn formula must put the caret at the start of its source: x^2 becomes
  // 2x^2.
  await expect.poll(() => application.read("Trip.md")).toContain("$2x^2$");
  expect(await page.title()).not.toContain("hacked");
});
