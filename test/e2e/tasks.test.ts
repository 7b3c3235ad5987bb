import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * Without quotes around it in the front matter, this is read as a YAML mapping, not as a string.
 */
const repeat = '{"enabled":true,"frequency":"yearly","start":"2020-02-01","end":{"type":"never"}}';

it("goes on to the next date when a repeating task is done, whether in the task or in a link to it", async () => {
  const application = await Application.visit({
    "Tax C#1.md": `---\nid: t\ntype: task\ntitle: Tax C#1\nstatus: todo\ndue: 2090-02-01\nrepeat: ${repeat}\n---\nForms\n`,
    "A.md": "---\nid: a\ntitle: A\n---\nfirst\n\n[[Tax C#1]]\n",
  });
  const { page } = application;
  // Status and date are matched as neighbouring lines, so a new date beside a status of done would
  // not pass.
  const due = (year: number) =>
    expect.poll(() => application.read("Tax C#1.md")).toContain(`status: todo\ndue: ${year}-02-01`);

  await page.getByRole("treeitem", { name: /Tax/ }).click();
  const status = page.locator('.note-header [data-property-key="status"] select');
  // The due date goes from 2090 to 2091 here, and the checkbox beside the link takes it on to
  // 2092.
  await status.selectOption({ label: "Done" });
  await due(2091);
  await expect.poll(() => status.inputValue()).toBe("todo");
  await page.getByRole("treeitem", { name: /: A$/ }).click();
  await page.getByRole("checkbox", { name: "Mark task complete" }).click();
  await due(2092);
});

it("offers when to be reminded again above the message about the task that was done before", async () => {
  // The reminder lies in the past, so both tasks show a card without any waiting.
  const reminder = "status: todo\nremindAt: 2020-02-01T09:00";
  const application = await Application.visit({
    "Bins.md": `---\ntype: task\n${reminder}\ndue: 2090-02-01\nrepeat: ${repeat}\n---\nOut\n`,
    "Dentist.md": `---\ntype: task\n${reminder}\n---\nTeeth\n`,
  });
  const { page } = application;
  const card = (title: string) => page.locator(".reminder-card", { hasText: title });
  const undo = page.getByRole("button", { name: "Undo" });
  await card("Bins").getByRole("button", { name: "Done" }).click();
  // A message stays for as long as the pointer rests on it.
  await page.locator(".quimbel-toast", { has: undo }).dispatchEvent("pointerenter");
  await card("Bins").waitFor({ state: "detached" });
  await card("Dentist").getByRole("button", { name: "More postpone options" }).click();
  await page.getByRole("menuitem", { name: /^Tomorrow/ }).click();
  await expect.poll(() => application.read("Dentist.md")).not.toContain("remindAt: 2020");
  // The message about Bins has to be within reach after Dentist was postponed through the menu.
  // Undoing brings back the due date of 2090.
  await undo.click();
  await expect.poll(() => application.read("Bins.md")).toContain("due: 2090-02-01");
});
