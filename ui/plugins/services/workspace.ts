import { whenTypingRests } from "../../kit/typing-pause";
import { pluginError } from "./errors";
import type { PluginService } from "./service-context";

/** Leads people to notes, files and the plug-in's own views, and tells how the application looks. */
export const workspaceService: PluginService = ({ activation, vault, host, visits }) => {
  const { id: pluginId } = activation.plugin;
  const lead = async (open: () => void) => {
    // A plug-in's clock may lead somewhere, and whoever is writing would go on in another note.
    if (host.typing.isInWord) await whenTypingRests();
    await vault.run(() => {
      visits.take(pluginId);
      open();
    });
  };
  return {
    "workspace.getTheme": async () => host.theme.get(),
    "workspace.onThemeChange": (listener) => ({ dispose: host.theme.subscribe(listener) }),
    async "workspace.openNote"(noteId, options) {
      const isThere = await vault.run((data) => data.readablePluginNoteMeta(noteId) !== null);
      if (!isThere) throw pluginError("not-found", "The requested note is unavailable.");
      await lead(() => host.navigation.openNote(noteId, options));
    },
    "workspace.openAsset": (path, options) => lead(() => host.navigation.openAsset(path, options)),
    "workspace.openView": (viewId, state) => lead(() => host.navigation.openView(pluginId, viewId, state)),
  };
};
