/*
 * Draws the path from the whole map down to the heading in focus, with a button that goes one
 * level out. It keeps no state: a press is passed to the parent, and the bar changes when it gets
 * a new path.
 */
import type { PointerEvent } from "react";
import type { MindmapFocus } from "../contracts/controller";
import { MindmapToolbarIcon } from "./icons";
import "./toolbars.css";

export interface MindmapFocusBarProps {
  /**
   * The path runs from the outermost heading to the one in focus. Its last entry is plain text, as
   * the person is there already: of three entries, two are buttons. An empty path leaves only the
   * button for the whole map.
   */
  readonly focus: MindmapFocus;
  /**
   * An empty title is shown as "Note".
   */
  readonly title: string;
  /** Null shows the whole map. */
  readonly onFocus: (id: string | null) => void;
  readonly onFocusOut: () => void;
  readonly onPointerDown?: (event: PointerEvent) => void;
}

/** The way from the whole map to the heading that it is focused on. */
export function MindmapFocusBar({ focus, title, onFocus, onFocusOut, onPointerDown }: MindmapFocusBarProps) {
  return (
    <nav className="canvas-mindmap-focus-bar nodrag" aria-label="Focus path" onPointerDown={onPointerDown}>
      <button
        type="button"
        className="canvas-mindmap-focus-out"
        aria-label="Focus out one level"
        data-tooltip="Focus out one level"
        onClick={onFocusOut}
      >
        <MindmapToolbarIcon name="focusOut" />
      </button>
      <ol>
        <li>
          <button type="button" data-tooltip="Show the whole map" onClick={() => onFocus(null)}>
            {title || "Note"}
          </button>
        </li>
        {focus.path.map(({ id, label }, index) => (
          <li key={id}>
            {index === focus.path.length - 1 ? (
              <span aria-current="location" title={label}>
                {label}
              </span>
            ) : (
              <button type="button" title={label} aria-label={label} onClick={() => onFocus(id)}>
                {label}
              </button>
            )}
          </li>
        ))}
      </ol>
    </nav>
  );
}
