import { EditorState } from "@codemirror/state";
import { afterEach, expect, it } from "vitest";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { editorNoteContext, editorSourceNoteId } from "../kit/state-values";
import { isPrivateNote } from "./note-privacy";

afterEach(() => installActiveDataLayer(null));

it("lets nobody outside see an opened locked note, whose own properties don't say that it is private", async () => {
  const { data } = await openTestVault(
    { "Diary.md": "---\nid: d\ntitle: Diary\n---\nText\n", "Plan.md": "---\nid: p\ntitle: Plan\n---\nText\n" },
    { derivePasswordKey: async () => new Uint8Array(32) },
  );
  installActiveDataLayer(data);
  await data.setupLocker("pass");
  await data.lockNote("d");
  const isPrivate = (noteId: string) =>
    isPrivateNote(
      EditorState.create({ extensions: [editorSourceNoteId.of(noteId), editorNoteContext.of({ id: noteId })] }),
    );
  expect([isPrivate("d"), isPrivate("p")]).toEqual([true, false]);
});
