import type { PluginCommandEntry } from "../../records/workspace/workspace-state";
import type { CommandTable } from "../../shell/commands";
import type { ShortcutRegistry } from "../../shell/shortcuts/shortcut-registry";

/** The action that a key starts to run a command of a plug-in. */
export function shortcutIdOf(globalId: string): string {
  return `plugin:${globalId}`;
}

/** Lets the commands of plug-ins have keys. Which one somebody chose is kept while the plug-in is away. */
export class PluginCommandKeys {
  private readonly provided = new Map<string, { readonly title: string; readonly withdraw: () => void }>();

  constructor(
    private readonly registry: Pick<ShortcutRegistry, "register" | "unregister">,
    private readonly commands: Pick<CommandTable, "provide">,
    private readonly run: (globalId: string) => void,
  ) {}

  update(contributed: readonly PluginCommandEntry[]): void {
    const titles = new Map(contributed.map(({ globalId, title }) => [globalId, title]));
    for (const [globalId, { title, withdraw }] of this.provided) {
      if (titles.get(globalId) === title) continue;
      withdraw();
      this.provided.delete(globalId);
      this.registry.unregister(shortcutIdOf(globalId));
    }
    for (const [globalId, title] of titles) {
      if (this.provided.has(globalId)) continue;
      const id = shortcutIdOf(globalId);
      const withdraw = this.commands.provide(id, { run: () => this.run(globalId) });
      this.registry.register({ id, label: title, source: "plugin", defaultCombo: null });
      this.provided.set(globalId, { title, withdraw });
    }
  }
}
