import type { CommandTable } from "../commands";
import { formatCombo } from "../shortcuts/combos";
import type { ShortcutRegistry } from "../shortcuts/shortcut-registry";
import { isPluginPage } from "../workspace-renderer/records/core-pages";
import type { ShellActions } from "../workspace-renderer/records/shell-actions";
import type { WorkspaceState } from "../workspace-renderer/records/workspace-state";
import type { QuickOpenEntry } from "./entries";

export interface CommandEntryPorts {
  readonly registry: ShortcutRegistry;
  readonly commands: CommandTable;
  readonly state: WorkspaceState;
  readonly actions: ShellActions;
  /** What had the focus before the list opened. */
  target(): EventTarget | null;
}

const sources = new Set<() => readonly QuickOpenEntry[]>();

/** Adds commands without a shortcut of their own, asked for anew whenever the list is built. */
export function provideQuickOpenCommands(source: () => readonly QuickOpenEntry[]): () => void {
  sources.add(source);
  return () => sources.delete(source);
}

/** Pages that show one file or item and have nothing to show by themselves. */
const NOT_A_DESTINATION: ReadonlySet<string> = new Set([
  "drawing",
  "file-preview",
  "ink",
  "pdf",
  "saved-views",
  "welcome",
]);

/** Everything that can be done now: the actions with shortcuts, the pages, and what features and plug-ins add. */
export function commandEntries(ports: CommandEntryPorts): QuickOpenEntry[] {
  const { registry, commands, state, actions } = ports;
  const command = (id: string, title: string, run: () => unknown, more: Partial<QuickOpenEntry> = {}) => {
    return {
      id: `command:${id}`,
      title,
      type: "command",
      typeLabel: "Command",
      target: { kind: "command", run },
      ...more,
    } as const;
  };
  return [
    ...registry
      .list()
      .filter(({ id, source }) => source === "application" && id !== "quick-open" && commands.isAvailable(id))
      .map(({ id, label, combo }) =>
        command(
          id,
          label,
          () => commands.get(id)?.run({ target: ports.target() }),
          combo ? { keys: formatCombo(combo) } : {},
        ),
      ),
    ...state.pages
      .filter(({ id }) => !NOT_A_DESTINATION.has(id))
      .map((page) =>
        command(`page:${page.id}`, page.title, () => actions.openPage?.(page), {
          keywords: "open page",
          typeLabel: isPluginPage(page) ? "Plugin page" : "Page",
        }),
      ),
    ...state.pluginCommands.map(({ globalId, pluginId, title }) =>
      command(`plugin:${globalId}`, title, () => actions.invokePluginCommand?.(globalId), {
        keywords: `${pluginId} ${globalId.slice(pluginId.length + 1)}`,
        typeLabel: "Plugin command",
      }),
    ),
    ...[...sources].flatMap((source) => source()),
  ];
}
