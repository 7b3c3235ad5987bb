/*
 * Checks that a task or link works outside the note's own editor: in the journal, in what the
 * journal embeds and on the cards of a canvas. Ticks are made in the window and then looked for in
 * the file that owns the task. Later steps rely on earlier ones, as the canvas is expected to add
 * its tick to the one made in the journal.
 */
import { expect, it } from "vitest";
import { lockOpenNote } from "../driven-application";
import { Application } from "./application";

const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAoAAAAKCAYAAACNMs+9AAAAFUlEQVR42mP8z8BQz0AEYBxVSF+FABJADveWkH6oAAAAAElFTkSuQmCC",
  "base64",
);
/**
 * Points to a note by its id, not by its file name, and shows it as a preview.
 */
const card = (id: string, noteId: string, y: number) => ({
  id,
  type: "item-card",
  x: 0,
  y,
  width: 300,
  height: 200,
  props: { target: { kind: "meta", id: noteId }, displayMode: "preview" },
});

it("ticks tasks and follows links wherever a note is shown: in the journal, in embeds and on cards", async () => {
  const application = await Application.visit({
    "Day.md":
      "---\nid: day\ntitle: Day\ntype: journal\ndate: 2020-02-01\n---\n- Today\n    - [ ] Walk\n\n![[Plan]]\n\n![[Old list]]\n\n![[Diary]]\n",
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\n- [ ] Pack\n- [ ] Leave\n",
    // A file of another program, whose picture lies beside it.
    "old/Old list.md": "- [ ] Bread\n\n![](p.png)\n",
    "old/p.png": PICTURE,
    "a/p.png": "no picture",
    "Diary.md": "---\nid: diary\ntitle: Diary\n---\n- [ ] Confess\n",
    "Road.md": "---\nid: road\ntitle: Road\n---\nSee [[Plan]]\n",
    "Board.md": "---\nid: board\ntype: canvas\ntitle: Board\n---\n",
    "Board.canvas.json": JSON.stringify({ version: 1, nodes: [card("a", "plan", 0), card("b", "road", 220)] }),
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Diary" }).click();
  await page.locator(".cm-line", { hasText: "Confess" }).waitFor();
  // From here on the file of Diary can't be searched for its text.
  await lockOpenNote(page, "pass");

  await page.keyboard.press("Alt+j");
  const day = page.locator('.feed-entry[data-date="2020-02-01"]');
  for (const [task, file] of [
    ["Walk", "Day.md"],
    ["Pack", "Plan.md"],
    ["Bread", "old/Old list.md"],
  ] as const) {
    await day.getByRole("checkbox", { name: task }).click();
    await expect.poll(() => application.read(file)).toContain(`- [x] ${task}`);
  }
  const isDrawn = (image: Element) => (image as HTMLImageElement).naturalWidth;
  // An image that couldn't be read has a width of 0. Ten pixels mean that the picture beside the
  // old list was taken and not the text file of the same name in folder a.
  await expect.poll(() => day.getByRole("img").first().evaluate(isDrawn)).toBe(10);
  const sealed = await application.read("Diary.md");
  await day.getByRole("checkbox", { name: "Confess" }).click();
  // The content is locked, so the test can see only that the file changed. The ticked box in the
  // editor at the end confirms what changed.
  await expect.poll(() => application.read("Diary.md")).not.toBe(sealed);

  await page.getByRole("treeitem", { name: "Board" }).click();
  await page.locator(".react-flow__node").getByRole("checkbox", { name: "Leave" }).click();
  await expect.poll(() => application.read("Plan.md")).toContain("- [x] Pack\n- [x] Leave");
  await page.locator(".react-flow__node .md-wikilink").click();
  await page.getByRole("tab", { name: "Plan" }).waitFor();
  // Following the link must open Plan without taking the place of the board.
  await page.getByRole("tab", { name: "Board" }).waitFor();
  await page.getByRole("treeitem", { name: "Diary" }).click();
  await page.locator(".cm-task-checkbox-checked").first().waitFor();
});
