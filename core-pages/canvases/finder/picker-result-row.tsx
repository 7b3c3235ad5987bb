/*
 * Renders one found item as a list row that holds no state of its own. The key of the item's
 * target tells whether cards for it are on the board and whether it is selected, and these facts
 * decide which buttons show and what the main one does. Clicks, keys, pointer and focus are all
 * reported through the callbacks.
 */
import { useLayoutEffect, useRef } from "react";
import { countOf } from "../../../shared/count-of";
import { markedText } from "../../../ui/kit/marked-text";
import { canvasTargetKey } from "../../../ui/records/item-card/targets";
import type { CanvasFinderResult, CanvasInstances } from "./finder-results";

export interface CanvasPickerResultRowProps {
  readonly result: CanvasFinderResult;
  readonly index: number;
  /**
   * A target whose key is missing here counts as not on the board.
   */
  readonly instances: CanvasInstances;
  readonly selectedKeys: ReadonlySet<string>;
  /** A click selects, in place of adding at once. */
  readonly isSelecting: boolean;
  /** Points out the cards of a target; the empty text ends that. */
  readonly onHighlight: (targetKey: string) => void;
  /**
   * Gets the ids of all the cards for the target, not just the first.
   */
  readonly onLocate: (nodeIds: readonly string[]) => void;
  readonly onAdd: (result: CanvasFinderResult) => void;
  /**
   * The row only passes on whether Shift was held; which rows a range covers is up to the
   * receiver.
   */
  readonly onToggle: (result: CanvasFinderResult, index: number, withRange: boolean) => void;
}

/** One thing that was found: what is on the board can be located, what isn't can be added. */
export function CanvasPickerResultRow(props: CanvasPickerResultRowProps) {
  const { result, index, instances, selectedKeys, isSelecting, onHighlight, onLocate, onAdd, onToggle } = props;
  const title = result.title || "Untitled";
  // Has to come from the function that also builds the keys of the instances, or cards on the
  // board would not be found.
  const key = canvasTargetKey(result.target);
  const found = instances.get(key) ?? [];
  const isOnCanvas = found.length > 0;
  const isSelected = selectedKeys.has(key);
  const select = `${isSelected ? "Deselect" : "Select"} ${title}`;
  // A row without cards sends the empty text, which also ends a highlight that another row began.
  const point = () => onHighlight(isOnCanvas ? key : "");
  const unpoint = () => onHighlight("");
  const tooltip = isOnCanvas ? `Locate ${title} on canvas` : isSelecting ? select : `Add ${title} to canvas`;
  const classes = ["canvas-picker-result", isOnCanvas && "is-on-canvas", isSelected && "is-selected"];
  return (
    <li
      className={classes.filter(Boolean).join(" ")}
      onPointerEnter={point}
      onPointerLeave={unpoint}
      onFocus={point}
      onBlur={unpoint}
    >
      {!isOnCanvas && (
        <button
          type="button"
          className="canvas-picker-select"
          aria-label={select}
          aria-pressed={isSelected}
          onClick={(event) => {
            event.stopPropagation();
            onToggle(result, index, event.shiftKey);
          }}
        >
          {isSelected ? "✓" : ""}
        </button>
      )}
      <button
        type="button"
        className="canvas-picker-result-main"
        title={tooltip}
        onClick={(event) => {
          // Being on the board wins over selecting: with two cards there and isSelecting true, a
          // click still locates both.
          if (isOnCanvas) onLocate(found);
          else if (isSelecting) onToggle(result, index, event.shiftKey);
          else onAdd(result);
        }}
        onKeyDown={(event) => {
          // Space selects outside selecting mode too. The default is prevented because a button's
          // own answer to Space is a click, which would add the item or toggle it a second time.
          if (event.key !== " " || isOnCanvas) return;
          event.preventDefault();
          onToggle(result, index, event.shiftKey);
        }}
      >
        <span className="canvas-picker-title">{title}</span>
        <span className="canvas-picker-location">{result.subtitle || result.type}</span>
        <Excerpt result={result} />
      </button>
      {isOnCanvas && (
        <span className="canvas-picker-existing-actions">
          <span
            className="canvas-picker-presence"
            title="Instances on canvas"
            role="img"
            aria-label={`${countOf(found.length, "instance")} on canvas`}
          >
            {found.length}
          </span>
          <button
            type="button"
            className="canvas-picker-add-another kit-icon-button"
            title={`Add another ${title}`}
            aria-label={`Add another ${title}`}
            onClick={(event) => {
              event.stopPropagation();
              onAdd(result);
            }}
          >
            +
          </button>
        </span>
      )}
    </li>
  );
}

/** A note's own words. Only the marks around them mean anything. */
function Excerpt({ result: { markedExcerpt, excerpt } }: { readonly result: CanvasFinderResult }) {
  const host = useRef<HTMLSpanElement>(null);
  // The nodes are put in by hand, and a layout effect does so before the browser paints, so the
  // span is never seen empty.
  useLayoutEffect(() => {
    if (markedExcerpt) host.current?.replaceChildren(...markedText(markedExcerpt));
  }, [markedExcerpt]);
  // The key keeps React from reusing this span for the plain excerpt, where nodes that it doesn't
  // know of would remain.
  if (markedExcerpt) return <span key="marked" ref={host} className="canvas-picker-excerpt" />;
  return excerpt ? <span className="canvas-picker-excerpt">{excerpt}</span> : null;
}
