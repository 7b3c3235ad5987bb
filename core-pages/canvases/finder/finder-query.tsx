/*
 * Hosts a search editor and its autocomplete, both built outside React, inside elements that React
 * renders. One effect creates them, wires the listeners and gives the field focus, and its cleanup
 * takes all of it down again. Typed text refreshes the autocomplete first and then goes to the
 * caller.
 */
import { useEffect, useRef } from "react";
import { createSearchQueryAutocomplete } from "../../../ui/search/inputs/search-query-autocomplete";
import { createSearchQueryEditor } from "../../../ui/search/inputs/search-query-editor";
import { toggleSearchSyntaxHelp } from "../../../ui/search/inputs/syntax-help";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { Icon } from "../palettes/icon";

export interface CanvasFinderQueryProps {
  readonly data: VaultDataLayer;
  readonly onChange: (text: string) => void;
}

/** The finder's field, in the search language. */
export function CanvasFinderQuery({ data, onChange }: CanvasFinderQueryProps) {
  const field = useRef<HTMLDivElement>(null);
  const place = useRef<HTMLDivElement>(null);
  const closeHelp = useRef<(() => void) | null>(null);
  // Holds the callback of the latest render, so that a new onChange reaches the listeners without
  // the effect running again, which would build an empty editor and lose the text.
  const newest = useRef(onChange);
  newest.current = onChange;

  useEffect(() => {
    const vault = () => data;
    const editor = createSearchQueryEditor({ vault, value: "", placeholder: "Search items and assets…" });
    const { control } = editor;
    place.current?.append(editor.el);
    const autocomplete = createSearchQueryAutocomplete({ input: control, vault, anchor: field.current });
    // Its own keys come before those of the text.
    const keyPressed = (event: KeyboardEvent) => {
      if (!autocomplete.handleKeyDown(event)) return;
      event.preventDefault();
      event.stopPropagation();
    };
    const typed = () => {
      autocomplete.refresh();
      newest.current(control.value);
    };
    // Capture on the wrapper runs before the listeners of what lies inside it. The removal below
    // has to pass the same flag to match.
    editor.el.addEventListener("keydown", keyPressed, true);
    control.addEventListener("input", typed);
    control.focus();
    // A menu that led here may take the focus back once.
    const frame = requestAnimationFrame(() => {
      if (!editor.el.contains(document.activeElement)) control.focus();
    });
    return () => {
      // Cancelled first, so that the frame can't give focus to a destroyed editor.
      cancelAnimationFrame(frame);
      closeHelp.current?.();
      editor.el.removeEventListener("keydown", keyPressed, true);
      control.removeEventListener("input", typed);
      autocomplete.destroy();
      editor.destroy();
    };
  }, [data]);

  return (
    <div ref={field} className="canvas-finder-query">
      <Icon name="search" />
      <div ref={place} className="canvas-finder-query-editor" />
      <button
        type="button"
        className="canvas-finder-help kit-icon-button"
        title="Search syntax help"
        aria-label="Search syntax help"
        onClick={(event) => {
          event.stopPropagation();
          // Kept for the cleanup, which calls it when it isn't null.
          closeHelp.current = toggleSearchSyntaxHelp(event.currentTarget);
        }}
      >
        ?
      </button>
    </div>
  );
}
