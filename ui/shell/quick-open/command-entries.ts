/*
 * Builds the command rows of Quick Open as one flat list, put together from the shortcut registry,
 * the workspace's pages, the vault, the settings tabs, plug-ins, slash commands and sources that
 * features add at run time. Nothing is cached, so each call reads what is on offer at that moment.
 * Apart from the added sources, the parts turn their items into rows through one small builder. A
 * row's action runs only when it is chosen, so it may meet a state that has changed since the list
 * was built.
 */
import { SLASH_COMMANDS } from "../../editor/kit/editor-command-catalog";
import { offersNewNotes } from "../../note-actions/may-write";
import { corePageOf, isPluginPage, type PageId } from "../../records/workspace/core-pages";
import type { ShellActions } from "../../records/workspace/shell-actions";
import type { WorkspaceState } from "../../records/workspace/workspace-state";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { ActiveNoteTarget } from "../active-note-target";
import type { CommandTable } from "../commands";
import { newSurfaceEntries } from "../navigation-drawer/new-surfaces";
import { availableSettingsTabs } from "../settings/settings-tabs";
import { formatCombo, type KeyCombo } from "../shortcuts/combos";
import type { ShortcutRegistry } from "../shortcuts/shortcut-registry";
import type { QuickOpenEntry } from "./entries";

export interface CommandEntryPorts {
  /**
   * With null the rows that make something new are left out; no other part looks at it.
   */
  readonly data: VaultDataLayer | null;
  readonly registry: ShortcutRegistry;
  readonly commands: CommandTable;
  readonly state: WorkspaceState;
  readonly actions: ShellActions;
  /** What had the focus before the list opened. */
  target(): EventTarget | null;
  /** The note that was edited last, if it is still open. */
  activeNote(): ActiveNoteTarget | null;
}

const sources = new Set<() => readonly QuickOpenEntry[]>();

/** Adds commands without a shortcut of their own, asked for anew whenever the list is built. */
export function provideQuickOpenCommands(source: () => readonly QuickOpenEntry[]): () => void {
  // A Set holds the same function once. If two callers add the same one, the first removal takes
  // it away for both, so each caller should pass a function of its own.
  sources.add(source);
  return () => sources.delete(source);
}

/** Words that people look for and that the labels lack. */
const KEYWORDS: Readonly<Record<string, string>> = {
  "new-note": "create add",
  "new-task-dialog": "create add todo",
  "new-task": "create add todo",
  "split-right": "side by beside",
  "split-down": "below",
  "toggle-maximize-pane": "full zoom",
  "move-note": "file",
  "unresolved-links": "broken dead missing mend repair unresolved",
  "lock-locked-notes": "close password encrypt private secret",
  "switch-vault": "open another folder change",
  "theme-dark": "theme night appearance colours",
  "theme-light": "theme day appearance colours",
};

/** Everything that can be done now: the actions with shortcuts, the pages, and what features and plug-ins add. */
export function commandEntries(ports: CommandEntryPorts): QuickOpenEntry[] {
  const { registry, commands, state, actions } = ports;
  // Order counts: the overlay sorts only by whether the title itself matches, and that sort is
  // stable, so rows that tie stay in the order given here. Added sources therefore come last among
  // equals.
  return [
    ...registry
      .list()
      .filter(({ id, source }) => source === "application" && id !== "quick-open" && commands.isAvailable(id))
      .map(({ id, label, combo }) =>
        commandEntry(id, label, () => commands.get(id)?.run({ target: ports.target() }), {
          keywords: KEYWORDS[id],
          keys: keysOf(combo),
        }),
      ),
    ...state.pages
      .filter(({ id }) => !corePageOf(id)?.isUnlisted)
      .map((page) =>
        commandEntry(`page:${page.id}`, page.title, () => actions.openPage?.(page), {
          keywords: "open page",
          typeLabel: isPluginPage(page) ? "Plugin page" : "Page",
          isPage: true,
        }),
      ),
    ...newSurfaceCommands(ports),
    ...settingsEntries(ports),
    ...state.pluginCommands.map(({ globalId, pluginId, title }) =>
      commandEntry(`plugin:${globalId}`, title, () => actions.invokePluginCommand?.(globalId), {
        keywords: `${pluginId} ${globalId.slice(pluginId.length + 1)}`,
        keys: keysOf(registry.getCombo(`plugin:${globalId}`)),
        typeLabel: "Plugin command",
      }),
    ),
    ...slashCommandEntries(ports),
    ...[...sources].flatMap((source) => source()),
  ];
}

function keysOf(combo: KeyCombo | null): string | undefined {
  return combo ? formatCombo(combo) : undefined;
}

/** What the file panel's menus make new, in the vault's top folder. */
function newSurfaceCommands({ data, state, actions }: CommandEntryPorts): QuickOpenEntry[] {
  // Without a vault, or where it takes no new notes, there is nothing to make.
  if (!data || !offersNewNotes(data)) return [];
  const hasPage = (id: PageId) => state.pages.some((page) => page.id === id);
  // Quick Open closes itself before it runs a row, so there is nothing left for closeTemporary to
  // close. The id comes from the label: "New note" gives "new-note".
  return newSurfaceEntries({ data, shell: actions, hasPage, closeTemporary: () => {} }, "", true).map(
    ({ label, onSelect }) =>
      commandEntry(label.toLowerCase().replaceAll(" ", "-"), label, onSelect, { keywords: "create add" }),
  );
}

function settingsEntries({ state, actions }: CommandEntryPorts): QuickOpenEntry[] {
  // Without a settings page in the workspace these rows would lead nowhere.
  if (!state.pages.some(({ id }) => id === "settings")) return [];
  return availableSettingsTabs(state.pages).map(({ id, label, keywords }) =>
    commandEntry(
      `settings:${id}`,
      `Settings: ${label}`,
      () => actions.shellNavigate?.("settings", { section: id }, { closeDrawer: true }),
      { keywords },
    ),
  );
}

/** What the slash menu of the note that is being edited offers, and without one what needs no note. */
function slashCommandEntries({ state, actions, activeNote }: CommandEntryPorts): QuickOpenEntry[] {
  // Asked once, while the list is built. The actions below keep this note even if another gets
  // edited before a row is chosen.
  const note = activeNote();
  const hasJournal = state.pages.some(({ id }) => id === "journal");
  // Only a missing note or method leads to the fallback; an empty list from the note stays empty.
  // The fallback itself is empty unless the journal page is there.
  const offered = note?.slashCommands?.() ?? SLASH_COMMANDS.filter(({ scope }) => scope === "global" && hasJournal);
  return offered.map(({ id, label, shortcut }) =>
    commandEntry(
      `slash:${id}`,
      label,
      () => {
        // This one goes through the shell and so works without a note. The others need the note,
        // which may have been closed since the list was built; a note that has no isAlive counts
        // as alive.
        if (id === "go-to-today") actions.navigateToJournalToday?.();
        else if (note?.isAlive?.() !== false) note?.runSlashCommand?.(id);
      },
      { keywords: shortcut },
    ),
  );
}

function commandEntry(
  id: string,
  title: string,
  run: () => unknown,
  more: Partial<QuickOpenEntry> = {},
): QuickOpenEntry {
  // The extra fields are spread last, so they win: a typeLabel of "Plugin command" replaces
  // "Command". The id gets its prefix here, which makes "page:journal" into
  // "command:page:journal".
  return {
    id: `command:${id}`,
    title,
    type: "command",
    typeLabel: "Command",
    target: { kind: "command", run },
    ...more,
  };
}
