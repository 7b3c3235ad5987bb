/*
 * Offers the application a command, a note action and a panel view when `activate` runs. The
 * command does nothing, and the panel is built only when the application calls `create` with a
 * container to fill.
 */
import type { NativePluginApiV1 } from "@quimbel/plugin-api";
import { countWords } from "./count-words";
import { createPanel } from "./panel";

const NAME = "Quimbel Example Note Action";

const VIEW = { id: "panel", title: `${NAME} panel`, icon: "sparkles" };
const REFRESH = { id: "refresh", title: `Refresh ${NAME}` };

export function activate(api: NativePluginApiV1): void {
  if (api.runtime !== "native") throw new Error(`${NAME} requires the declared native runtime.`);
  api.commands.register(REFRESH, async () => {});
  api.noteActions.register(countWords);
  api.views.register({
    ...VIEW,
    create: (context, container) =>
      createPanel(api, { title: VIEW.title, className: "quimbel-example-note-action-panel", context, container }),
  });
}

export default Object.freeze({ activate });
