// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { editorSourceNoteId } from "../kit/state-values";
import { openMarkedEditor } from "../kit/test-editor";
import { sentenceAround } from "../translate/words";
import type { FlashcardData } from "./card-data";
import { buildFlashcardContext } from "./contexts";

it("marks the word that was met, not the first place where its letters occur", async () => {
  const view = openMarkedEditor("See. This *isle* |is| his.", editorSourceNoteId.of("n"));
  const data = { getFile: () => null, ensureBlockAnchor: async () => "b1" } as unknown as FlashcardData;
  const { main } = view.state.selection;
  const context = await buildFlashcardContext(view, main, sentenceAround(view.state, main), data);
  expect(context).toMatch(/^This isle \*\*is\*\* his\. \[\[/);
});
