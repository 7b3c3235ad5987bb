import type { NoteAction } from "@quimbel/plugin-api";

/** Offered in the menu of every note. The manifest declares the same members. */
export const countWords: NoteAction = {
  id: "count-words",
  title: "Count the words",
  runtime: "native",
  permissions: ["notes.read", "ui.note.action"],
  surfaces: ["editor", "search"],
  appliesTo: {},
  async run({ note: { id, title } }, { api, signal }) {
    const note = await api.notes!.get(id);
    if (!note || signal.aborted) return;
    const words = note.body.split(/\s+/).filter((word) => word !== "");
    await api.dialogs!.message({ title, message: `${words.length} words` });
  },
};
