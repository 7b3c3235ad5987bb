// @vitest-environment happy-dom
import { expect, it, onTestFinished } from "vitest";
import { registerFileExportAdapter } from "../../../ui/import/file-export";
import { normalizeCanvas } from "../../../ui/records/canvas/normalize";
import { NoteLockedError } from "../../../ui/vault/data-layer/notes/note-files";
import type { CanvasEditorInternals } from "../contracts/editor";
import { createExportOperations } from "./export-operations";

it("tells of words that are missing, but not of locked notes or those that are gone", async () => {
  const ids = ["read", "unread", "locked", "gone"];
  const place = { x: 0, y: 0 };
  // Only the frame is exported below, so the four notes and the loose text get in as its children.
  // The frame has neither note nor link and adds no card of its own.
  const { nodes } = normalizeCanvas({
    nodes: [
      ...ids.map((id) => ({ id, type: "note", ...place, props: { target: { kind: "meta", id } } })),
      { id: "text", type: "annotation", ...place, props: { text: "Loose words" } },
      { id: "frame", type: "frame", ...place, props: { childIds: [...ids, "text"] } },
    ],
  });
  const data = {
    async get(id: string) {
      // A locked note rejects with this error, while "unread" and "gone" resolve to null.
      // `getFile` then tells those two apart: "unread" still has a file and counts as missing
      // text, "gone" has none and takes its title from `titleOfDeleted`.
      if (id === "locked") throw new NoteLockedError();
      return id === "read" ? { title: id, content: "Words" } : null;
    },
    getFile: (id: string) => (id === "gone" ? null : { title: id }),
    titleOfDeleted: async () => "What was gone",
  };
  const saved: string[] = [];
  const saveText = ({ text }: { text: string }) => {
    saved.push(text);
    return "saved" as const;
  };
  onTestFinished(registerFileExportAdapter({ saveText }));
  const editor = { data, canvasNodes: () => nodes } as unknown as CanvasEditorInternals;
  await createExportOperations(editor).exportCanvasCards(["frame"], "markdown");
  expect(saved[0]).toContain("# read\n\nWords\n\n# unread");
  expect(saved[0]).toContain("# What was gone");
  // Four cards are the four notes, locked and gone included. Only "unread" counts as missing, and
  // the annotation is the one text beside the cards.
  expect(document.body.textContent).toContain(
    "Exported 4 cards. The text of 1 note is missing: it could not be read. Not in the file: 1 text beside the cards.",
  );
});
