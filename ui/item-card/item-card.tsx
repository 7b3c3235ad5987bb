import { type ReactNode, useEffect, useMemo, useReducer, useRef } from "react";
import { fileNameOf } from "../../shared/fs/paths";
import type { HoverCallback } from "../editor/kit/contracts/link-hover";
import type { PreviewContentSource } from "../editor/surfaces/preview/markdown-preview-surface";
import { iconFromMarkup } from "../kit/icons";
import { propertyFieldContext } from "../note/properties/services";
import { itemTypePresentation } from "../note/types/presentation";
import { onNoteTypesChange } from "../note/types/shared-registry";
import { cardPropertyRows } from "../records/item-card/card-properties";
import type { ItemCardLook } from "../records/item-card/item-card";
import type { ItemTarget } from "../records/item-card/targets";
import { fileKindLabel, useItemCardData } from "./card-data";
import { ClampedMarkdownPreview, ItemCardPreview, type ItemCardPreviewProps, unreadableText } from "./card-preview";
import type { ItemCardData, ItemCardDataApi } from "./contracts";
import { CardProperties } from "./property-value";
import "./item-card.css";

export interface ItemCardProps {
  readonly card: ItemCardLook & { readonly target: ItemTarget | null };
  readonly api: ItemCardDataApi;
  /** A card far out of view loads nothing. */
  readonly isVisible?: boolean;
  /** Buttons at the end of the title line. They may need what the card has loaded. */
  readonly actions?: (data: ItemCardData) => ReactNode;
  /** The text of a note that is open, in place of what its file holds. */
  readonly contentSource?: PreviewContentSource | null;
  readonly onHoverLink?: HoverCallback | null;
  /** What can be done with handwriting on the card. Nothing when left out. */
  readonly ink?: ItemCardPreviewProps["ink"];
}

/** A note or file of the vault on a board or in a drawing: its name, and what the card's settings show of it. */
export function ItemCard({ card, api, isVisible = true, actions, contentSource, onHoverLink, ink }: ItemCardProps) {
  const { target, displayMode, backgroundColor, previewParagraphs } = card;
  const data = useItemCardData(card, api, isVisible);
  const { meta, note } = data;
  const title = itemCardTitle(target, data);
  const preview = { api, onHoverLink: onHoverLink ?? null };
  const color = useMemo(
    () => (backgroundColor ? ({ "--item-card-color": backgroundColor } as Record<string, string>) : undefined),
    [backgroundColor],
  );
  return (
    <article
      className={`quimbel-item-card quimbel-item-card--${displayMode}${color ? " quimbel-item-card--colored" : ""}`}
      style={color}
      aria-label={title}
      aria-busy={data.loading}
    >
      <header className="quimbel-item-card-header">
        <ItemIcon item={target?.kind === "asset" ? target.path : meta} />
        <span className="quimbel-item-card-title">{title}</span>
        {actions && <span className="quimbel-item-card-actions">{actions(data)}</span>}
      </header>
      {displayMode === "preview" ? (
        <ItemCardPreview {...preview} {...{ data, target, title, ink }} contentSource={contentSource ?? null} />
      ) : (
        <div className="quimbel-item-card-body nowheel">
          {(data.missing || target?.kind === "asset") && (
            <p className="quimbel-item-card-note">
              {data.missing || target?.kind !== "asset" ? unreadableText(target, data) : fileKindLabel(target.path)}
            </p>
          )}
          {meta && <NoteProperties card={card} data={data} />}
          {previewParagraphs > 0 && (note?.content.trim() || contentSource) && (
            <ClampedMarkdownPreview
              {...preview}
              note={note}
              sourceNoteId={meta?.id}
              contentSource={contentSource}
              paragraphs={previewParagraphs}
            />
          )}
        </div>
      )}
    </article>
  );
}

/** The name under which a card shows its item. */
export function itemCardTitle(target: ItemTarget | null, { meta, deletedTitle, loading }: ItemCardData): string {
  if (target?.kind === "asset") return fileNameOf(target.path);
  if (meta) return meta.title || "Untitled";
  return loading ? "" : (deletedTitle ?? "Missing note");
}

/** Draws again when types or properties change. */
function useNoteTypes(): void {
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => onNoteTypesChange(redraw), []);
}

function NoteProperties({ card, data }: { readonly card: ItemCardLook; readonly data: ItemCardData }) {
  useNoteTypes();
  const { definitions, getBuiltinPropertyConfig, theme } = propertyFieldContext();
  const { note, meta } = data;
  const rows = cardPropertyRows({
    cardProperties: card.cardProperties,
    // A note's record says null for what it doesn't have.
    note: note && { type: note.type, customProperties: note.customProperties },
    meta,
    definitions,
    builtinConfig: getBuiltinPropertyConfig,
    theme,
  });
  return <CardProperties rows={rows} showLabels={card.showFieldLabels} noteType={meta?.type} />;
}

function ItemIcon({ item }: { readonly item: ItemCardData["meta"] | string }) {
  const host = useRef<HTMLSpanElement>(null);
  useNoteTypes();
  const { icon, color } = itemTypePresentation(typeof item === "string" ? { path: item } : (item ?? "note"), 14);
  useEffect(() => {
    if (!host.current) return;
    host.current.replaceChildren(iconFromMarkup(icon));
    host.current.style.color = color ?? "";
  }, [icon, color]);
  return <span ref={host} className="quimbel-item-card-icon" aria-hidden="true" />;
}
