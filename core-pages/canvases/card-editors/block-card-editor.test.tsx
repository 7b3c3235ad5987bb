// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { CanvasBlockCardEditor } from "./block-card-editor";

// This document tells of selections while they are made; a browser does so afterwards.
document.addEventListener("selectionchange", (event) => event.stopImmediatePropagation());

// Plays a parent that passes text back to the editor after typing. The same view is used to the
// end, so the editor has to take in each text without being built again.
it("shows the first text again when others take back what was typed here", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  const onContentChange = vi.fn();
  const show = (text: string) =>
    act(() =>
      root.render(
        <CanvasBlockCardEditor
          vault={null}
          content={{ text }}
          noteId="a"
          notePart={null}
          onContentChange={onContentChange}
          onLeave={() => {}}
        />,
      ),
    );
  await show("Milk");
  const view = EditorView.findFromDOM(place.querySelector<HTMLElement>(".cm-editor")!)!;
  // Position 4 is the end of "Milk".
  await act(() => view.dispatch({ changes: { from: 4, insert: ", eggs" }, userEvent: "input.type" }));
  expect(onContentChange).toHaveBeenLastCalledWith("Milk, eggs");
  // The text equals the one rendered before the typing, so comparing it with the last text passed
  // in would show no change. The editor has to notice that it differs from what it reported since.
  await show("Milk");
  expect(view.state.doc.toString()).toBe("Milk");
  // A blank typed at the end survives when the text comes back without it.
  await act(() => view.dispatch({ changes: { from: 4, insert: " " }, userEvent: "input.type" }));
  await show("Milk");
  expect(view.state.doc.toString()).toBe("Milk ");
  // A change made elsewhere is merged in: "Fresh " is put in front and the typed blank stays
  // behind.
  await show("Fresh Milk");
  expect(view.state.doc.toString()).toBe("Fresh Milk ");
  await act(() => root.unmount());
});
