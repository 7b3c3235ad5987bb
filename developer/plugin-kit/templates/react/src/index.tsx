import type { NativePluginApiV1 } from "@quimbel/plugin-api";
import { createRoot } from "react-dom/client";
import { Panel } from "./panel";

const NAME = "Quimbel Kit React";

/** As the manifest declares them. */
const VIEW = { id: "panel", title: `${NAME} panel`, icon: "sparkles" };
const REFRESH = { id: "refresh", title: `Refresh ${NAME}` };
const SHOW_NOTE = { id: "show-note", title: `Show a note in ${NAME}` };

/** The application calls this once when somebody turns the plug-in on, and lets go of all that was registered. */
export function activate(api: NativePluginApiV1): void {
  if (api.runtime !== "native") throw new Error(`${NAME} requires the declared native runtime.`);
  // The place to read again what the plug-in shows.
  api.commands.register(REFRESH, async () => {});
  api.commands.register(SHOW_NOTE, async () => {
    const noteId = await api.pickers.note();
    if (noteId !== null) await api.workspace.openView(VIEW.id, { noteId });
  });
  api.views.register({
    ...VIEW,
    create(context, container) {
      const root = createRoot(container);
      root.render(<Panel api={api} context={context} title={VIEW.title} />);
      context.setTitle(VIEW.title);
      return Object.freeze({
        // The panel comes back with this state after a restart.
        getState: () => Object.freeze({ view: "panel" }),
        destroy: () => root.unmount(),
      });
    },
  });
}

export default Object.freeze({ activate });
