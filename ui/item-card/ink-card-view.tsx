/*
 * Shows a note's handwriting in a host element that React leaves alone, and steers it from buttons
 * drawn beside it. One effect mounts the preview for the note, and a later one hands it the first
 * row and zoom. The preview reports its row count and whether somebody is writing, which decides
 * the buttons. The view isn't kept here: a button passes the next one to the owner, and it comes
 * back as `presentation`.
 */
import { useEffect, useRef, useState } from "react";
import {
  clampInkCardPresentation,
  INK_CARD_ZOOM,
  type InkCardPresentation,
  normalizeInkCardPresentation,
} from "../records/item-card/ink-presentation";
import { type InkCardPreview, mountInkCardPreview } from "./ink-preview";

export interface InkCardViewProps {
  readonly noteId: string;
  /** Whether somebody may write on the card. */
  readonly editable?: boolean;
  readonly presentation?: unknown;
  /** With it, the card shows buttons that move over the page. */
  readonly onPresentationChange?: ((next: InkCardPresentation | null) => void) | undefined;
}

/** A handwritten page on a card. */
export function InkCardView({ noteId, editable = false, presentation, onPresentationChange }: InkCardViewProps) {
  const host = useRef<HTMLDivElement>(null);
  const preview = useRef<InkCardPreview | null>(null);
  const [rowCount, setRowCount] = useState(0);
  const [isWriting, setWriting] = useState(false);
  const shown = normalizeInkCardPresentation(presentation);
  // With no stored view, the page starts at row 0 and zoom 1. Rows count from 0, so the label adds
  // 1.
  const { firstRow = 0, zoom = 1 } = shown ?? {};
  useEffect(() => {
    const mounted = mountInkCardPreview(host.current!, noteId, {
      editable,
      onRows: setRowCount,
      onWriting: setWriting,
    });
    // The effect below reads this ref. Effects run in the order they are declared, so on mounting
    // the preview is there before `setView` is called.
    preview.current = mounted;
    return () => {
      preview.current = null;
      // A destroyed preview may not report that writing has ended, and the buttons would stay
      // hidden.
      setWriting(false);
      mounted.destroy();
    };
  }, [noteId, editable]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another note's page begins with this view, too
  useEffect(() => preview.current?.setView({ firstRow, zoom }), [noteId, editable, firstRow, zoom]);

  // What `change` leaves out keeps its present value, so zooming doesn't lose the row.
  const show = (change: InkCardPresentation) =>
    onPresentationChange?.(clampInkCardPresentation({ firstRow, zoom, ...change }));
  // Half of the visible rows, so that some stay in sight: 7 rows give 3. With no preview or no
  // room, 0 becomes 2 and the step is 1, so a press still moves.
  const step = () => Math.max(1, Math.floor((preview.current?.visibleRows() || 2) / 2));
  // Before rows are reported this is 0, which disables the button for later rows at the top.
  const lastRow = Math.max(0, rowCount - 1);
  const { least, most, step: factor } = INK_CARD_ZOOM;
  return (
    <div className="quimbel-item-card-ink nowheel nokey">
      <div ref={host} className={`quimbel-item-card-ink-host${isWriting ? " nodrag" : ""}`} />
      {onPresentationChange && !isWriting && (
        // biome-ignore lint/a11y/useSemanticElements: no fields of a form
        <div role="group" aria-label="Card view" className="quimbel-item-card-ink-view nodrag">
          <ViewButton
            text="▲"
            label="Show earlier rows"
            disabled={firstRow === 0}
            onPress={() => show({ firstRow: Math.max(0, firstRow - step()) })}
          />
          <ViewButton
            text="▼"
            label="Show later rows"
            disabled={firstRow >= lastRow}
            onPress={() => show({ firstRow: Math.min(lastRow, firstRow + step()) })}
          />
          <ViewButton
            text="−"
            label="Zoom out"
            disabled={zoom <= least}
            onPress={() => show({ zoom: zoom / factor })}
          />
          <ViewButton text="+" label="Zoom in" disabled={zoom >= most} onPress={() => show({ zoom: zoom * factor })} />
          <ViewButton
            text="Reset"
            label="Reset view"
            title="Show the whole page width from the top"
            disabled={shown === null}
            onPress={() => onPresentationChange(null)}
          />
          <span className="quimbel-item-card-ink-view-label">
            {shown ? `Row ${firstRow + 1} · ${Math.round(zoom * 100)}%` : "Top · fit width"}
          </span>
        </div>
      )}
    </div>
  );
}

interface ViewButtonProps {
  readonly text: string;
  readonly label: string;
  readonly title?: string;
  readonly disabled: boolean;
  onPress(): void;
}

function ViewButton({ text, label, title = label, disabled, onPress }: ViewButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      data-tooltip={title}
      disabled={disabled}
      onClick={(event) => {
        // Keeps the press from also counting as a click on the card around.
        event.stopPropagation();
        onPress();
      }}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      {text}
    </button>
  );
}
