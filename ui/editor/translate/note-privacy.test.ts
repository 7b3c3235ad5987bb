/*
 * Checks the privacy answer against a test vault with two notes, one of them locked, through
 * editor states that are built without a view.
 */
import { EditorState } from "@codemirror/state";
import { expect, it } from "vitest";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { editorNoteContext, editorSourceNoteId, editorVault } from "../kit/state-values";
import { isPrivateNote } from "./note-privacy";

it("lets nobody outside see an opened locked note, whose own properties don't say that it is private", async () => {
  const { data } = await openTestVault(
    { "Diary.md": "---\nid: d\ntitle: Diary\n---\nText\n", "Plan.md": "---\nid: p\ntitle: Plan\n---\nText\n" },
    { derivePasswordKey: async () => new Uint8Array(32) },
  );
  await data.setupLocker("pass");
  await data.lockNote("d");
  // The context holds nothing but the id, so a true answer has to come from the vault's record of
  // the note.
  const isPrivate = (noteId: string) =>
    isPrivateNote(
      EditorState.create({
        extensions: [editorVault.of(data), editorSourceNoteId.of(noteId), editorNoteContext.of({ id: noteId })],
      }),
    );
  // The unlocked note shows that the answer isn't simply true for all.
  expect([isPrivate("d"), isPrivate("p")]).toEqual([true, false]);
});
