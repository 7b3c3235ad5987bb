/*
 * Puts together the frozen list of slash commands once, when the module loads, and looks single
 * commands up by id. Three sources feed the list in a fixed order: formats, then actions, then one
 * command for each callout type. Formats and callouts carry a `value`, while actions carry an
 * `action`, and other code tells the two sorts apart by that. The id index is made from the
 * finished list, so both hand out the same frozen objects.
 */
import type { BlockFence } from "../../note/structure/block-fences";
import type { SlashCommand, SlashCommandAction, SlashCommandValue } from "./contracts/slash-commands";
import { CALLOUT_TYPES } from "./markdown/callouts";

/**
 * Each row holds id, label, shortcut and value. Headings have a number as their value, the rest a
 * word: the second row becomes `{ id: "heading-2", label: "Heading 2", shortcut: "/2", value: 2
 * }`. The order of the rows is the order in the menu.
 */
const FORMATS: readonly (readonly [string, string, string, SlashCommandValue])[] = [
  ["heading-1", "Heading 1", "/1", 1],
  ["heading-2", "Heading 2", "/2", 2],
  ["heading-3", "Heading 3", "/3", 3],
  ["heading-4", "Heading 4", "/4", 4],
  ["heading-5", "Heading 5", "/5", 5],
  ["checklist", "Checklist", "/checklist", "task"],
  ["bullet", "Bullet", "/bullet", "bullet"],
  ["numbered", "Numbered", "/numbered", "numbered"],
  ["code-block", "Code Block", "/code", "code"],
  ["paragraph", "Paragraph", "/paragraph", "paragraph"],
];

/**
 * The optional last entry is spread over the finished command, so it can add fields such as
 * `scope` and would also win over one of the first four. A row without it adds nothing.
 */
type ActionRow = readonly [string, string, string, SlashCommandAction, Partial<SlashCommand>?];

/** What adds a live block, for each kind. */
const BLOCK_COMMANDS: Readonly<Record<BlockFence, ActionRow>> = {
  "quimbel-search": ["search-node", "Live search", "/search", "insert-search"],
  "quimbel-aggregate": ["aggregate-card", "Aggregate Card", "/aggregate", "insert-aggregate"],
  "quimbel-region": ["region", "Region", "/region", "insert-region"],
  "quimbel-plugin": ["plugin-block", "Plugin block", "/plugin", "insert-plugin-block"],
};

/**
 * The live blocks come first, in the order of the keys of `BLOCK_COMMANDS`. Several rows share the
 * action "new-file" and differ only in `defaultType`, so an action alone doesn't identify a
 * command; its id does.
 */
const ACTIONS: readonly ActionRow[] = [
  ...Object.values(BLOCK_COMMANDS),
  ["columns", "Columns", "/columns", "insert-columns"],
  ["table", "Table", "/table", "insert-table"],
  ["add-property", "Add property", "/property", "add-property"],
  ["insert-field", "Insert field", "/field", "insert-property-field"],
  ["add-banner", "Banner image", "/banner", "add-banner"],
  ["lock-note", "Lock note…", "/lock", "lock-note"],
  ["insert-date", "Insert today's date", "/date", "insert-date"],
  ["go-to-today", "Go to today", "/today", "go-to-today", { scope: "global" }],
  ["new-task", "Task", "/task", "new-file", { defaultType: "task" }],
  ["new-drawing", "Drawing", "/drawing", "new-file", { defaultType: "drawing" }],
  ["new-ink", "Ink (handwriting)", "/ink", "new-file", { defaultType: "ink" }],
  ["insert-template", "Template…", "/template", "insert-template"],
];

/** Everything that the slash menu offers, in order. */
export const SLASH_COMMANDS: readonly SlashCommand[] = Object.freeze([
  ...FORMATS.map(([id, label, shortcut, value]) => Object.freeze({ id, label, shortcut, value })),
  ...ACTIONS.map(([id, label, shortcut, action, more]) => Object.freeze({ id, label, shortcut, action, ...more })),
  ...CALLOUT_TYPES.map(({ type, label }) =>
    Object.freeze({
      id: `callout-${type}`,
      label: `${label} Callout`,
      shortcut: `/${type}`,
      value: `callout:${type}` as const,
    }),
  ),
]);

/**
 * With two equal ids the later command would replace the earlier one here, though both would stay
 * in the list. Ids must therefore be unique across all three sources; the prefix `callout-` keeps
 * callout types apart from the other ids.
 */
const BY_ID = new Map(SLASH_COMMANDS.map((command) => [command.id, command]));

/**
 * Takes the exact id and not the shortcut: "heading-1" finds a command, "/1" gives null.
 */
export function getSlashCommand(id: string): SlashCommand | null {
  return BY_ID.get(id) ?? null;
}
