// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { TestWorld } from "../../../note-session/test-world";
import { createEditor } from "../../note-editor/create-editor";
import { createEditableMarkdownSurface } from "./editable-markdown-surface";

it("edits an open note in the text that all its views share", async () => {
  // Both sides work on one world: the lease opened here and the one that the surface acquires
  // share the note's text.
  const world = new TestWorld("Dear diary");
  const other = await world.open();
  const container = document.createElement("div");
  document.body.append(container);
  const surface = createEditableMarkdownSurface(container, {
    target: "n",
    data: null,
    acquire: (_, options) => world.open(options),
    // Passes on the shared text only where there is one; otherwise the editor gets no such key at
    // all.
    createEditor: ({ container: el, ytext, content, target, propertyPort, readOnly, onChange }) =>
      createEditor({
        el,
        vault: null,
        noteId: target,
        ...(ytext && { ytext }),
        content,
        propertyPort,
        initialReadOnly: readOnly,
        autoHeight: true,
        onChange,
      }),
  });
  const editor = await surface.activate();
  // Replaces characters 0 to 4, "Dear", from the other lease; "Dear diary" becomes "My diary" in
  // the editor without a call to it.
  other.replaceRange(0, 4, "My");
  expect(editor?.getContent()).toBe("My diary");
  editor?.setContent("My diary, today");
  expect(other.getCurrent().body).toBe("My diary, today");
  // The text has to stay visible once the editor is gone.
  surface.deactivate();
  expect(container.textContent).toBe("My diary, today");
  await surface.destroy();
});
