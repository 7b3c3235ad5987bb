const DEFAULT_ACCENT = "#7c5cff";

/** What the application hands to every extension. Its editor understands nothing that comes from another copy. */
interface EditorModules {
  readonly view: {
    readonly EditorView: { theme(spec: Readonly<Record<string, Readonly<Record<string, string>>>>): unknown };
  };
}

/** Draws the caret of notes in a colour of its own. The manifest declares the same members. */
export const noteAccent = {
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
  create(modules: unknown, context: unknown): unknown {
    const { EditorView } = (modules as EditorModules).view;
    const { accent } = (context as { readonly configuration: { readonly accent?: unknown } }).configuration;
    const colour = typeof accent === "string" ? accent : DEFAULT_ACCENT;
    // The first is the system's own caret, the other one that an editor draws itself.
    return EditorView.theme({
      "&.cm-editor .cm-content": { caretColor: colour },
      "&.cm-editor .cm-cursor": { borderLeftColor: colour },
    });
  },
} as const;
