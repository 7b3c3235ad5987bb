import { asPlainObject, cloneJson, isPlainObject } from "../../../shared/json/values";
import { hexColorOr } from "./colors";
import {
  DEFAULT_CARD_PREVIEW_PARAGRAPHS,
  ITEM_CARD_VERSION,
  MAX_CARD_PREVIEW_PARAGRAPHS,
  MAX_CARD_PROPERTIES,
} from "./constants";
import { type ItemTarget, normalizeItemCardTarget, sameItemTarget } from "./targets";

/** How a card looks, whatever it shows. */
export interface ItemCardLook {
  /** "preview" shows the item's own content, "card" its properties and a few paragraphs. */
  readonly displayMode: "card" | "preview";
  /** Keys in the order shown: a built-in property's own key, "custom:" and a custom one's, or "icon". */
  readonly cardProperties: readonly string[];
  readonly showFieldLabels: boolean;
  readonly previewParagraphs: number;
  /** "#rrggbb", or the empty text for the theme's own. */
  readonly backgroundColor: string;
}

/** The settings of a card. The record that carries them may hold members of its owner beside them. */
export interface ItemCardSettings extends ItemCardLook {
  readonly target: ItemTarget | null;
  readonly [member: string]: unknown;
}

/** The record of a card inside a drawing. */
export interface StoredItemCard extends ItemCardLook {
  readonly version: number;
  readonly target: Extract<ItemTarget, { kind: "meta" | "asset" }>;
}

/** The settings that a stored record means. Members that aren't the card's own stay as they are. */
export function normalizeItemCard(value: unknown): ItemCardSettings {
  const record = cloneJson(asPlainObject(value));
  return {
    ...record,
    target: normalizeItemCardTarget(record["target"]) ?? targetOfNoteId(record["noteId"]),
    displayMode: record["displayMode"] === "preview" ? "preview" : "card",
    cardProperties: normalizeCardPropertyKeys(record["cardProperties"]),
    showFieldLabels: record["showFieldLabels"] !== false,
    previewParagraphs: normalizeCardPreviewParagraphs(record["previewParagraphs"]),
    backgroundColor: hexColorOr(record["backgroundColor"], ""),
  };
}

/** What a drawing stores of a card, or null: only notes and files of the vault have a place there. */
export function toStoredItemCard(value: unknown): StoredItemCard | null {
  const card = normalizeItemCard(value);
  if (card.target?.kind !== "meta" && card.target?.kind !== "asset") return null;
  return {
    version: ITEM_CARD_VERSION,
    target: card.target,
    displayMode: card.displayMode,
    cardProperties: card.cardProperties,
    showFieldLabels: card.showFieldLabels,
    previewParagraphs: card.previewParagraphs,
    backgroundColor: card.backgroundColor,
  };
}

/**
 * Reads a card back from a drawing. A record of another version, with unknown members or with values that we
 * would write differently belongs to someone else: it gives null and is never rewritten.
 */
export function readStoredItemCard(value: unknown): StoredItemCard | null {
  if (!isPlainObject(value) || value["version"] !== ITEM_CARD_VERSION) return null;
  const card = toStoredItemCard(value);
  if (!card) return null;
  const names = Object.keys(value);
  const isExact = names.length === Object.keys(card).length && names.every((name) => Object.hasOwn(card, name));
  return isExact && itemCardsEqual(value as unknown as StoredItemCard, card) ? card : null;
}

export function itemCardsEqual(a: StoredItemCard, b: StoredItemCard): boolean {
  return (
    a.version === b.version &&
    sameStoredTarget(a.target, b.target) &&
    a.displayMode === b.displayMode &&
    sameList(a.cardProperties, b.cardProperties) &&
    a.showFieldLabels === b.showFieldLabels &&
    a.previewParagraphs === b.previewParagraphs &&
    a.backgroundColor === b.backgroundColor
  );
}

/** A card's property keys: texts without surrounding blanks, each once, in their order. */
export function normalizeCardPropertyKeys(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const keys = new Set<string>();
  for (const entry of value) {
    const key = typeof entry === "string" ? entry.trim() : "";
    if (key) keys.add(key);
    if (keys.size === MAX_CARD_PROPERTIES) break;
  }
  return [...keys];
}

/** A count of preview paragraphs within what cards allow. */
export function normalizeCardPreviewParagraphs(value: unknown): number {
  if (typeof value !== "number" || !Number.isFinite(value)) return DEFAULT_CARD_PREVIEW_PARAGRAPHS;
  return Math.min(MAX_CARD_PREVIEW_PARAGRAPHS, Math.max(0, Math.trunc(value)));
}

/** Cards of early canvases named their note by `noteId` alone. */
function targetOfNoteId(noteId: unknown): ItemTarget | null {
  const id = typeof noteId === "string" || typeof noteId === "number" ? String(noteId) : "";
  return normalizeItemCardTarget({ kind: "meta", id });
}

/** Also holds for a stored target as found: one with blanks around its text or further members is another one. */
function sameStoredTarget(a: ItemTarget, b: ItemTarget): boolean {
  return isPlainObject(a) && Object.keys(a).length === Object.keys(b).length && sameItemTarget(a, b);
}

function sameList(a: unknown, b: readonly string[]): boolean {
  return Array.isArray(a) && a.length === b.length && b.every((entry, index) => entry === a[index]);
}
