import type { NativePluginApiV1 } from "@quimbel/plugin-api";
import { createPanel } from "./panel";

const NAME = "Quimbel Kit Vanilla";

/** As the manifest declares them. */
const VIEW = { id: "panel", title: `${NAME} panel`, icon: "sparkles" };
const REFRESH = { id: "refresh", title: `Refresh ${NAME}` };

/** The application calls this once when somebody turns the plug-in on, and lets go of all that was registered. */
export function activate(api: NativePluginApiV1): void {
  if (api.runtime !== "native") throw new Error(`${NAME} requires the declared native runtime.`);
  // The place to read again what the plug-in shows.
  api.commands.register(REFRESH, async () => {});
  api.views.register({
    ...VIEW,
    create: (context, container) =>
      createPanel(api, { title: VIEW.title, className: "quimbel-kit-vanilla-panel", context, container }),
  });
}

export default Object.freeze({ activate });
