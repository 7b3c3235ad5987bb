/*
 * Opens a menu of commands while the text before the caret counts as a slash trigger, and runs the
 * one that is chosen. The trigger gives a start position and a query: the position stays fixed for
 * one menu, while each new query rebuilds the rows. A chosen command goes to the editor's
 * configured handler first, and to the built-in runner unless that handler reports it as done.
 */
import type { Extension } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import { ListMenu } from "../../kit/autocomplete/list-menu";
import { autocompleteMenu } from "../../kit/autocomplete/menu-host";
import { typedBeforeCaret } from "../../kit/autocomplete/typed-text";
import type { AutocompleteMenu } from "../../kit/contracts/autocomplete-menu";
import type { SlashCommand } from "../../kit/contracts/slash-commands";
import { slashCommandConfig, slashCommandRunner } from "../../kit/state-values";
import { detectSlashTrigger, filterSlashCommands, slashCommandsFor } from "../slash-commands";
import { isSlashCommandOffered, runSlashCommand } from "./slash-actions";

/** The commands that match what was typed after a slash. */
export function createSlashMenu(view: EditorView, from: number, query: string): AutocompleteMenu {
  const list = new ListMenu(view, "cm-slash-menu", "Commands");
  const update = (text: string) => {
    // Commands are asked of the view again at each update, so the rows follow its current state as
    // well as the typed text.
    const commands = filterSlashCommands(slashCommandsFor(view), text);
    const rows = commands
      .filter((command) => isSlashCommandOffered(view, command))
      .map((command) => ({ element: createRow(command), choose: () => apply(view, command, from) }));
    list.show(rows, "No matches", true);
  };
  update(query);
  return { dom: list.dom, update, keydown: (event) => list.keydown(event) };
}

function createRow({ label, shortcut }: SlashCommand): HTMLElement {
  return buildElement(
    "button",
    { type: "button", class: "cm-slash-menu-item" },
    label,
    buildElement("span", { class: "cm-slash-menu-shortcut", text: shortcut }),
  );
}

function apply(view: EditorView, command: SlashCommand, from: number): void {
  if (view.state.facet(slashCommandConfig)?.apply?.(view, command, from)) return;
  // The end is read when the command is chosen, because the query has grown since the menu opened.
  // With a start of 10 and the caret now at 14, the command gets 10 to 14.
  runSlashCommand(view, command, { from, to: view.state.selection.main.head });
}

/** Offers the editor's commands after a slash. */
export const slashMenu: Extension = [
  slashCommandRunner.of(runSlashCommand),
  autocompleteMenu({
    // In code a slash is part of a path.
    match: (state) => (typedBeforeCaret(state) === null ? null : detectSlashTrigger(state)),
    create: (view, { from, query }) => createSlashMenu(view, from, query),
  }),
];
