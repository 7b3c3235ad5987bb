import type { MenuEntry } from "../kit/menu";
import { showToast } from "../kit/toast";
import type { PageContext } from "../records/workspace/page-context";

/** What pages can ask of the plug-ins' note actions. */
export type PluginNoteActionSource = Pick<PageContext, "getPluginNoteActions" | "invokePluginNoteAction">;

let provided: Required<PluginNoteActionSource> | null = null;

/** To be called once plug-ins run. Before that there are no such actions. */
export function providePluginNoteActions(source: Required<PluginNoteActionSource>): void {
  provided = source;
}

export const pluginNoteActions: Required<PluginNoteActionSource> = {
  getPluginNoteActions: (noteId, options) => provided?.getPluginNoteActions(noteId, options) ?? [],
  invokePluginNoteAction: async (actionId, noteId, options) =>
    provided?.invokePluginNoteAction(actionId, noteId, options),
};

/** What plug-ins do with a note, as entries of its menu. */
export function pluginNoteActionEntries(
  noteId: string,
  surface: "editor" | "search",
  source: PluginNoteActionSource = pluginNoteActions,
): readonly MenuEntry[] {
  return (source.getPluginNoteActions?.(noteId, { surface }) ?? []).map(({ id, title }) => ({
    label: title,
    onSelect: () => {
      const running = source.invokePluginNoteAction?.(id, noteId, { surface, userGesture: true });
      running?.catch(() => showToast({ message: "The plugin note action could not run." }));
    },
  }));
}
