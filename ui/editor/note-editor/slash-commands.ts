import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import type { MenuTrigger } from "../kit/contracts/autocomplete-menu";
import type { SlashCommand } from "../kit/contracts/slash-commands";
import { getSlashCommand, SLASH_COMMANDS } from "../kit/editor-command-catalog";
import { slashCommandConfig, slashCommandRunner } from "../kit/state-values";

/** A slash at the start of a line or after a blank, and what was typed after it. */
export function detectSlashTrigger({ selection, doc }: EditorState): MenuTrigger | null {
  if (!selection.main.empty) return null;
  const { head } = selection.main;
  const line = doc.lineAt(head);
  const query = TRIGGER.exec(line.text.slice(0, head - line.from))?.[1];
  return query === undefined ? null : { from: head - query.length - 1, query };
}

/** A slash after white space or a block's marker, which ends in white space or in a task's box. */
const TRIGGER = /(?:^|\s|^\s*- \[[ xX]\])\/(\S*)$/;

/** The commands that an editor offers. */
export function slashCommandsFor(view: EditorView): readonly SlashCommand[] {
  const ids = view.state.facet(slashCommandConfig)?.commandIds;
  return ids ? SLASH_COMMANDS.filter(({ id }) => ids.includes(id)) : SLASH_COMMANDS;
}

/** What was typed in full comes first: "/note" is the callout of that name, before "Lock note…". */
export function filterSlashCommands(commands: readonly SlashCommand[], query: string): readonly SlashCommand[] {
  const wanted = query.toLowerCase();
  if (wanted === "") return commands;
  const isFull = ({ shortcut }: SlashCommand) => shortcut === `/${wanted}`;
  const found = commands.filter(
    ({ label, shortcut }) => label.toLowerCase().includes(wanted) || shortcut.slice(1).startsWith(wanted),
  );
  return [...found.filter(isFull), ...found.filter((command) => !isFull(command))];
}

/** Runs a command at the caret, as if it had been chosen from the menu. */
export function runSlashCommandById(view: EditorView, id: string): boolean {
  const command = getSlashCommand(id);
  if (!command || view.state.readOnly) return false;
  if (view.state.facet(slashCommandConfig)?.apply?.(view, command, view.state.selection.main.head)) return true;
  return view.state.facet(slashCommandRunner)?.(view, command) ?? false;
}
