/*
 * Holds the labels, icons and choices that menus and toolbars show for work on text and blocks.
 * Most of it is written out, but the choices of `turnInto` are derived from the slash commands
 * when the module loads. Commands without a value, which are the actions, drop out, and so do
 * callouts, so a new format in the catalog turns up here by itself and in the same order.
 */
import type { IconName } from "../../kit/icons";
import { SLASH_COMMANDS } from "./editor-command-catalog";

/**
 * The value is a string even where the slash command has a number: "Heading 2" has 2 there and "2"
 * here, so a number has to be read back from it.
 */
export interface ActionItem {
  readonly value: string;
  readonly label: string;
}

/** What can be done with text or with blocks of it, named alike in every menu and toolbar. */
export const editorKitActions = Object.freeze({
  actions: {
    askAi: { label: "Ask AI", icon: "ai" },
    turnInto: { label: "Turn into", icon: "refresh" },
    headings: { label: "Headings", icon: "topic" },
    promote: { label: "Promote", icon: "arrow-left" },
    demote: { label: "Demote", icon: "arrow-right" },
    move: { label: "Move", icon: "drag" },
    zoom: { label: "Zoom to selection", icon: "maximize" },
    format: { label: "Format", icon: "edit" },
    clipboard: { label: "Clipboard", icon: "copy" },
    extract: { label: "Extract", icon: "new-file" },
    delete: { label: "Delete", icon: "delete" },
    clear: { label: "Clear selection", icon: "close" },
  } satisfies Readonly<Record<string, { readonly label: string; readonly icon: IconName }>>,
  turnInto: SLASH_COMMANDS.filter(({ value }) => value !== undefined && !String(value).startsWith("callout:")).map(
    ({ value, label }): ActionItem => ({ value: String(value), label }),
  ),
  format: [
    { value: "bold", label: "Bold" },
    { value: "italic", label: "Italic" },
    { value: "strikethrough", label: "Strikethrough" },
    { value: "highlight", label: "Highlight" },
  ] satisfies readonly ActionItem[],
  extract: [
    { value: "new", label: "To a new note" },
    { value: "existing", label: "To an existing note" },
  ] satisfies readonly ActionItem[],
  selectionCount: (count: number) => (count === 1 ? "1 selected" : `${count} selected`),
});
