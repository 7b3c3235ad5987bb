/*
 * Checks ticking a task by its line number, and finding it again when that number comes from an
 * older or partial view.
 */
import { expect, it } from "vitest";
import { setShownTaskDone, setTaskDone } from "./task-boxes";

it.each([
  ["- [ ] a\n- [ ] b\n- [ ] c\r\n", 2, true, "- [ ] a\n- [ ] b\n- [x] c\r\n"],
  ["1. [X] a", 0, false, "1. [ ] a"],
  ["> [!note]\n> - [ ] a", 1, true, "> [!note]\n> - [x] a"],
  ["plain", 0, true, "plain"],
  ["- [ ] a", 7, true, "- [ ] a"],
])("ticks one task of %j", (text, line, isDone, next) => {
  expect(setTaskDone(text, line, isDone)).toBe(next);
});

it.each([
  ["in the same text", "- [ ] milk\n- [ ] milk", "- [ ] milk\n- [ ] milk", 1, "- [ ] milk\n- [x] milk"],
  ["below new lines", "new\n\n# B\n- [ ] milk", "# B\n- [ ] milk", 1, "new\n\n# B\n- [x] milk"],
  [
    "among tasks of the same words, by what stands around it",
    "# A\n- [ ] milk\nnew\n# B\n- [ ] milk ^id\n",
    "# B\n- [ ] milk",
    1,
    "# A\n- [ ] milk\nnew\n# B\n- [x] milk ^id\n",
  ],
  ["beside one that was ticked since", "- [x] a\n- [ ] b", "- [ ] a\n- [ ] b", 1, "- [x] a\n- [x] b"],
  ["never another one", "- [ ] bread", "- [ ] milk", 0, null],
])("finds a shown task again %s", (_, text, shown, line, next) => {
  expect(setShownTaskDone(text, shown, line, true)).toBe(next);
});
