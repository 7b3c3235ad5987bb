// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { editorSourceNoteId } from "../editor/kit/state-values";
import { openMarkedEditor } from "../editor/kit/test-editor";
import { openTestVault } from "../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../vault/data-layer/workspace-scope";
import { convertLinesToTasks } from "./lines-to-tasks";

it.each([
  ["private: true\n", true],
  ["", false],
])("makes private tasks of the lines of a private note, and of no other", async (header, isPrivate) => {
  const { data } = await openTestVault({ "Diary.md": `---\nid: d\ntitle: Diary\n${header}---\n- Call Ann` });
  installActiveDataLayer(data);
  const view = openMarkedEditor("- Call Ann", editorSourceNoteId.of("d"));
  await convertLinesToTasks(data, { view, range: { from: 0, to: 10 } });
  expect(view.state.doc.toString()).toBe("- [[Call Ann]]");
  expect(data.listFilesOfType("task").map((task) => [task.title, task.private === true])).toEqual([
    ["Call Ann", isPrivate],
  ]);
  await data.shutdown();
});
