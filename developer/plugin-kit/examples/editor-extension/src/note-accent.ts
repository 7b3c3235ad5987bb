import type { EditorExtension } from "@quimbel/plugin-api";

const DEFAULT_ACCENT = "#7c5cff";

/** Draws the caret of notes in a colour of its own. The manifest declares the same members. */
export const noteAccent: EditorExtension = {
  id: "note-accent",
  title: "Quimbel Example Editor Extension note accent",
  hostApiVersion: "1.0.0",
  appliesTo: { modes: ["edit", "read"] },
  priority: { tier: "normal", order: 0 },
  configSchema: {
    version: 1,
    type: "object",
    properties: { accent: { type: "string", title: "Accent colour", default: DEFAULT_ACCENT, maxLength: 32 } },
    additionalProperties: false,
  },
  // The editor understands nothing that comes from another copy of its modules than this one.
  create({ view: { EditorView } }, { configuration }) {
    const { accent } = configuration;
    const colour = typeof accent === "string" ? accent : DEFAULT_ACCENT;
    // The first is the system's own caret, the other one that an editor draws itself.
    return EditorView.theme({
      "&.cm-editor .cm-content": { caretColor: colour },
      "&.cm-editor .cm-cursor": { borderLeftColor: colour },
    });
  },
};
