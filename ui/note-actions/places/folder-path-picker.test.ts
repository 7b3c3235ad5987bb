// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { FolderTreeNode } from "../../vault/index/listings";
import { FolderPathPicker } from "./folder-path-picker";

const folder = (path: string, ...children: FolderTreeNode[]): FolderTreeNode => ({
  name: path,
  path,
  children,
  files: [],
});
/**
 * “2024” is there twice, at the root and within “Projects”, so a search needs a second word to
 * tell them apart.
 */
const tree = folder("", folder("Projects", folder("Projects/2023"), folder("Projects/2024")), folder("2024"));

it("shows only what the last text asked for, and chooses by keys", async () => {
  const input = document.createElement("input");
  document.body.replaceChildren(input);
  // Keeps the resolver of each request, in the order of the calls, so that the test decides which
  // answer comes first.
  const answers: ((tree: FolderTreeNode) => void)[] = [];
  const remembered: string[] = [];
  const chosen: string[] = [];
  const picker = new FolderPathPicker({
    input,
    getFolderTree: () => new Promise((resolve) => answers.push(resolve)),
    onSelect: (path) => chosen.push(path),
    recent: { list: () => [], remember: (path) => remembered.push(path) },
  });
  const press = (key: string, shiftKey = false) =>
    picker.handleKeyDown(new KeyboardEvent("keydown", { key, shiftKey }));
  const items = () => [...picker.menu.querySelectorAll('[role="option"]')].map(({ textContent }) => textContent);
  expect(press("ArrowDown")).toBe(false);

  // The newer request is answered first. The older answer arrives afterwards and must not replace
  // the list, or “Projects/2023” would show.
  const early = picker.refresh("2023");
  const late = picker.refresh("2024 proj");
  answers[1]!(tree);
  await late;
  answers[0]!(tree);
  await early;
  expect(items()).toEqual(["Projects/2024"]);
  expect(press("Enter"), "Nothing is chosen yet").toBe(false);
  // With nothing active, going up starts at the last item, which here is the only one. Shift+Tab
  // is left to the browser, as it leads back out of the field.
  expect(press("ArrowUp")).toBe(true);
  expect(press("Tab", true)).toBe(false);
  expect(press("Enter")).toBe(true);
  expect([chosen, remembered, picker.menu.hidden]).toEqual([["Projects/2024"], ["Projects/2024"], true]);

  // Hiding makes the open request outdated, so its answer can't open the list again.
  const hidden = picker.refresh("");
  picker.hide();
  answers[2]!(tree);
  await hidden;
  expect(picker.menu.hidden).toBe(true);
});
