/*
 * Lets somebody pick a note and shows it in a panel, in read mode. The chosen id travels as the
 * state of the view: the command passes it to `openView`, and `create` reads it back from
 * `context.initialState` before it mounts the editor.
 */
import type { JsonValue, NativePluginApiV1, PluginNoteEditor } from "@quimbel/plugin-api";
import { createPanel } from "./panel";

const NAME = "Quimbel Example Note Editor";

const VIEW = { id: "panel", title: `${NAME} panel`, icon: "sparkles" };
const REFRESH = { id: "refresh", title: `Refresh ${NAME}` };
const SHOW_NOTE = { id: "show-note", title: `Show a note in ${NAME}` };

export function activate(api: NativePluginApiV1): void {
  if (api.runtime !== "native") throw new Error(`${NAME} requires the declared native runtime.`);
  api.commands.register(REFRESH, async () => {});
  api.commands.register(SHOW_NOTE, async () => {
    const noteId = await api.pickers.note();
    // A picker that gives back null opens no view.
    if (noteId !== null) await api.workspace.openView(VIEW.id, { noteId });
  });
  api.views.register({
    ...VIEW,
    create(context, container) {
      const noteId = noteIdOf(context.initialState);
      return createPanel(api, {
        ...{ title: VIEW.title, className: "quimbel-example-note-editor-panel", context, container },
        // `fill` returns a clean-up function in both cases, so a panel without a note gets one
        // that does nothing.
        fill: (place) => (noteId === null ? () => {} : showNote(api, place, noteId, context.signal)),
      });
    },
  });
}

/** The state of a view may be anything that was once kept. */
function noteIdOf(state: JsonValue | null): string | null {
  if (typeof state !== "object" || state === null || !("noteId" in state)) return null;
  return typeof state.noteId === "string" ? state.noteId : null;
}

function showNote(api: NativePluginApiV1, place: HTMLElement, noteId: string, signal: AbortSignal): () => void {
  let editor: PluginNoteEditor | null = null;
  const features = { properties: true, backlinks: true, toc: true };
  void api.components.noteEditor!.mount(place, { noteId, mode: "read", features }).then((mounted) => {
    // The pane may be closed by now.
    if (signal.aborted) mounted.destroy();
    else editor = mounted;
  });
  // Until the mount resolves, `editor` is null and this destroys nothing. An editor that arrives
  // after the signal was aborted is destroyed above instead.
  return () => {
    editor?.destroy();
    editor = null;
  };
}

export default Object.freeze({ activate });
