/*
 * Registers a command, an editor extension and a panel view with the native API, all during
 * activation. The panel's content comes from createPanel, which is called only when the host
 * creates the view.
 */
import type { NativePluginApiV1 } from "@quimbel/plugin-api";
import { noteAccent } from "./note-accent";
import { createPanel } from "./panel";

const NAME = "Quimbel Example Editor Extension";

const VIEW = { id: "panel", title: `${NAME} panel`, icon: "sparkles" };
const REFRESH = { id: "refresh", title: `Refresh ${NAME}` };

export function activate(api: NativePluginApiV1): void {
  // Checked before anything is registered, so a wrong runtime leaves nothing half set up.
  if (api.runtime !== "native") throw new Error(`${NAME} requires the declared native runtime.`);
  api.commands.register(REFRESH, async () => {});
  api.editorExtensions.register(noteAccent);
  api.views.register({
    ...VIEW,
    create: (context, container) =>
      createPanel(api, { title: VIEW.title, className: "quimbel-example-editor-extension-panel", context, container }),
  });
}

export default Object.freeze({ activate });
