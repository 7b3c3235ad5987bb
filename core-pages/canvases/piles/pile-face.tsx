import { useEffect, useMemo, useState } from "react";
import { countOf } from "../../../shared/count-of";
import { ItemCardPreview } from "../../../ui/item-card/card-preview";
import type { ItemCardData, ItemCardDataApi } from "../../../ui/item-card/contracts";
import { outlineText } from "../export/outline-text";
import "./piles.css";

/** The beginning of the top card's note; empty until it is there. */
export function usePileTopContent(
  noteId: string | null,
  load: ((noteId: string) => Promise<string>) | null | undefined,
): string {
  const [content, setContent] = useState("");
  useEffect(() => {
    setContent("");
    if (!noteId || !load) return;
    let isCurrent = true;
    load(noteId).then(
      (text) => {
        if (isCurrent && typeof text === "string") setContent(outlineText(text));
      },
      // The pile has its label all the same.
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [noteId, load]);
  return content;
}

export interface PileFaceProps {
  readonly title: string;
  readonly topLabel: string;
  readonly topNoteId: string | null;
  /** What `usePileTopContent` gives. */
  readonly topContent: string;
  readonly dataApi: ItemCardDataApi;
  readonly count: number;
}

/** A collapsed pile: its top card, the edges of those below it, and how many there are. */
export function PileFace({ title, topLabel, topNoteId, topContent, dataApi, count }: PileFaceProps) {
  const contentSource = useMemo(() => ({ getText: () => topContent, subscribe: () => () => {} }), [topContent]);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a form's look and meaning
    <div className="canvas-pile-face" role="group" aria-label={`Pile of ${countCards(count)}`}>
      <div className="canvas-pile-layer canvas-pile-layer-back" aria-hidden="true" />
      <div className="canvas-pile-layer canvas-pile-layer-mid" aria-hidden="true" />
      <div className="canvas-pile-top">
        {title && <div className="canvas-pile-title">{title}</div>}
        <div className="canvas-pile-top-label">{topLabel || "Untitled card"}</div>
        {topContent && topNoteId && (
          <div className="canvas-pile-top-preview">
            <ItemCardPreview
              data={LOADED}
              target={{ kind: "meta", id: topNoteId }}
              title={topLabel}
              api={dataApi}
              contentSource={contentSource}
              className="canvas-block-card-preview"
            />
          </div>
        )}
      </div>
      <span className="canvas-pile-count" aria-hidden="true">
        {count}
      </span>
    </div>
  );
}

/** An expanded pile, out of the way of its cards. */
export function PilePill({ title, count }: Pick<PileFaceProps, "title" | "count">) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a form's look and meaning
    <div className="canvas-pile-pill" role="group" aria-label={`Expanded pile of ${countCards(count)}`}>
      <span className="canvas-pile-pill-icon" aria-hidden="true">
        ▤
      </span>
      <span className="canvas-pile-pill-label">{title || "Pile"}</span>
      <span className="canvas-pile-pill-count">{count}</span>
    </div>
  );
}

/** The text comes by itself. */
const LOADED: ItemCardData = {
  loading: false,
  missing: false,
  meta: null,
  deletedTitle: null,
  note: null,
  assetUrl: null,
  pdfUrl: null,
  drawingSvg: null,
  ink: false,
};

function countCards(count: number): string {
  return countOf(count, "card");
}
