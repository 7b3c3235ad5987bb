import type { NativePluginApiV1 } from "@quimbel/plugin-api";
import { type ReactElement, useEffect, useRef } from "react";

export interface MarkdownProps {
  readonly api: NativePluginApiV1;
  readonly options: {
    readonly markdown: string;
    /** The note in whose place links and pictures are looked up. */
    readonly sourceNoteId: string;
    /** Whether links and buttons answer. */
    readonly interactive: boolean;
  };
}

/** Shows Markdown as the application does. The manifest asks for `ui.markdown.render`. */
export function Markdown({ api, options }: MarkdownProps): ReactElement {
  const { markdown, sourceNoteId, interactive } = options;
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const shown = api.components.markdown!.mount(place.current!, { markdown, sourceNoteId, interactive });
    return () => shown.destroy();
  }, [api, markdown, sourceNoteId, interactive]);
  return <div ref={place} />;
}
