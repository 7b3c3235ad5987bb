import type { EditorView } from "@codemirror/view";

/** A block format: a heading level, or its name ("callout:" and a type for callouts). */
export type SlashCommandValue =
  1 | 2 | 3 | 4 | 5 | "task" | "bullet" | "numbered" | "code" | "paragraph" | `callout:${string}`;

export type SlashCommandAction =
  | "insert-search"
  | "insert-aggregate"
  | "insert-region"
  | "insert-plugin-block"
  | "insert-columns"
  | "insert-table"
  | "add-property"
  | "insert-property-field"
  | "add-banner"
  | "lock-note"
  | "insert-date"
  | "go-to-today"
  | "new-file"
  | "insert-template";

/** A row of the slash menu. It sets a format or runs an action. */
export interface SlashCommand {
  readonly id: string;
  readonly label: string;
  readonly shortcut: string;
  readonly value?: SlashCommandValue;
  readonly action?: SlashCommandAction;
  /** "global" is offered also where no note is edited. */
  readonly scope?: "global";
  /** The type of the note that "new-file" creates. */
  readonly defaultType?: string;
}

/** Narrows the slash menu of one editor, and runs some of its rows itself. */
export interface SlashCommandConfig {
  readonly commandIds?: readonly string[];
  /** True when it ran the command; otherwise the editor does. `from` is where the slash stands. */
  readonly apply?: (view: EditorView, command: SlashCommand, from: number) => boolean;
}
