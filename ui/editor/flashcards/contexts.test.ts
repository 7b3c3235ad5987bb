// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { editorNotePart, editorSourceNoteId } from "../kit/state-values";
import { openMarkedEditor } from "../kit/test-editor";
import { sentenceAround } from "../translate/words";
import type { FlashcardData } from "./card-data";
import { buildFlashcardContext } from "./contexts";

it("marks the word that was met, not the first place where its letters occur", async () => {
  // In "This isle is his." the letters "is" occur at 2, 5, 10 and 14; only the one at 10 was
  // selected, and a plain search from the start would mark "This".
  const view = openMarkedEditor("See. This *isle* |is| his.", editorSourceNoteId.of("n"));
  const data = { getFile: () => null, ensureBlockAnchor: async () => "b1" } as unknown as FlashcardData;
  const { main } = view.state.selection;
  const context = await buildFlashcardContext(view, main, sentenceAround(view.state, main), data);
  expect(context).toMatch(/^This isle \*\*is\*\* his\. \[\[/);
});

it("links to the paragraph of the note that a column or an embedded section shows", async () => {
  const note = "One\n\nTwo\n\nAn isle";
  const part = { text: () => note, from: () => note.indexOf("An"), undo: null };
  const view = openMarkedEditor("An |isle|", editorSourceNoteId.of("n"), editorNotePart.of(part));
  const ensureBlockAnchor = vi.fn(async () => "b1");
  const data = { getFile: () => null, ensureBlockAnchor } as unknown as FlashcardData;
  const { main } = view.state.selection;
  expect(await buildFlashcardContext(view, main, "An isle", data)).toContain("|An isle");
});
