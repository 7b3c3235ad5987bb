/*
 * Renders a view whose heading comes from the `label` setting and whose body depends on the
 * `noteId` in the state that the view was opened with. One effect reads the label and the icon,
 * and reads the label again when a settings change names its key.
 */
import type { JsonValue, NativePluginApiV1, NativePluginViewContext } from "@quimbel/plugin-api";
import { Markdown } from "@quimbel/plugin-react";
import { type ReactElement, useEffect, useState } from "react";

interface PanelProps {
  readonly api: NativePluginApiV1;
  readonly context: NativePluginViewContext;
  readonly title: string;
}

/** Shows the label from the plug-in's settings, and a preview in the place of a note. */
export function Panel({ api, context, title }: PanelProps): ReactElement {
  const [label, setLabel] = useState(title);
  const [icon, setIcon] = useState<string | null>(null);
  useEffect(() => {
    // Either read may finish after the cleanup. This flag then keeps an outdated answer from being
    // set.
    let isShown = true;
    const readLabel = async () => {
      const value = await api.settings.get("label");
      // An empty label, or one that isn't text, falls back to the title.
      if (isShown) setLabel(typeof value === "string" && value !== "" ? value : title);
    };
    void readLabel();
    void api.packageAssets.getUrl("assets/icon.svg").then((url) => {
      if (isShown) setIcon(url);
    });
    const subscription = api.settings.subscribe((keys) => {
      if (keys.includes("label")) void readLabel();
    });
    return () => {
      isShown = false;
      subscription.dispose();
    };
  }, [api, title]);
  const noteId = noteIdOf(context.initialState);
  return (
    <section className="quimbel-kit-react-panel">
      <h2>
        {icon !== null && <img src={icon} alt="" width={16} height={16} />}
        {label}
      </h2>
      {noteId === null ? (
        <p>Open this panel for a note to see its rendered preview.</p>
      ) : (
        <Markdown api={api} options={{ markdown: "Synthetic preview.", sourceNoteId: noteId, interactive: false }} />
      )}
    </section>
  );
}

/** The state of a view may be anything that was once kept. */
function noteIdOf(state: JsonValue | null): string | null {
  // `in` throws on `null` and on primitives, so both are ruled out before it.
  if (typeof state !== "object" || state === null || !("noteId" in state)) return null;
  return typeof state.noteId === "string" ? state.noteId : null;
}
