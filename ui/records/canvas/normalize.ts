import { asPlainObject, cloneJson, isPlainObject, type PlainObject, readNumber } from "../../../shared/json/values";
import { hexColorOr } from "../item-card/colors";
import { DEFAULT_CARD_PREVIEW_PARAGRAPHS } from "../item-card/constants";
import { normalizeItemCard } from "../item-card/item-card";
import { ITEM_TARGET_KINDS, normalizeItemCardTarget } from "../item-card/targets";
import { normalizeAggregateWidget } from "./aggregate-widget";
import { refitArrowNode } from "./arrows";
import {
  AGGREGATE_WIDGET_NODE,
  ANNOTATION_FONT_FAMILIES,
  ANNOTATION_NODE,
  ARROW_NODE,
  BLOCK_CARD_NODE,
  CANVAS_LAYOUT_STAMP_FIELD,
  CANVAS_NODE_TYPES,
  CANVAS_VERSION,
  DEFAULT_ANNOTATION_FONT_SIZE,
  DEFAULT_FRAME_BACKGROUND_COLOR,
  DEFAULT_FRAME_TITLE,
  DEFAULT_VIEWPORT,
  defaultSizeForType,
  FARTHEST_PLACE,
  FRAME_NODE,
  ITEM_CARD_NODE,
  LINK_CARD_NODE,
  MAX_ANNOTATION_FONT_SIZE,
  MIN_ANNOTATION_FONT_SIZE,
  MINDMAP_NODE,
  minimumSizeForType,
  NOTE_CARD_NODE,
  PILE_NODE,
} from "./constants";
import { normalizeCanvasLayoutStamp } from "./layout-stamps";
import { providerForUrl } from "./link-card";
import { normalizeFrameMemberships, normalizePileMemberships, normalizePileProps, textIds } from "./memberships";
import { normalizeMindmapProps } from "./mindmap-state";
import type { CanvasDocument, CanvasNode, CanvasProps, CanvasViewport } from "./types";

/**
 * The canvas that a stored or received value means. It takes anything, repairs what it can and drops what it
 * can't, keeps what it doesn't know, and shares nothing with its input. Whether a file may be written again is for
 * `readCanvasFile` to say.
 */
export function normalizeCanvas(value: unknown): CanvasDocument {
  const { version, nodes, edges, viewport, ...others } = asPlainObject(value);
  const read = Array.isArray(nodes) ? nodes.map(normalizeNode).filter((node) => node !== null) : [];
  return {
    version: typeof version === "number" && Number.isFinite(version) ? version : CANVAS_VERSION,
    // Piles first: one that goes for lack of cards is no longer a child of its frame.
    nodes: normalizeFrameMemberships(normalizePileMemberships(read)),
    edges: Array.isArray(edges) ? edges.filter(isPlainObject).map(cloneJson) : [],
    viewport: normalizeViewport(viewport),
    ...cloneJson(others),
  };
}

export function emptyCanvas(): CanvasDocument {
  return { version: CANVAS_VERSION, nodes: [], edges: [], viewport: { ...DEFAULT_VIEWPORT } };
}

/** The node that a stored value means, or null when it lacks an id or a type. */
export function normalizeNode(value: unknown): CanvasNode | null {
  if (!isPlainObject(value)) return null;
  const {
    id,
    type: storedType,
    x,
    y,
    width,
    height,
    props,
    [CANVAS_LAYOUT_STAMP_FIELD]: storedStamp,
    ...others
  } = value;
  if (typeof id !== "string" || !id.trim() || typeof storedType !== "string" || !storedType.trim()) return null;
  const type = storedType === NOTE_CARD_NODE ? ITEM_CARD_NODE : storedType;
  const size = defaultSizeForType(type);
  // How small a card of a later version may be is not ours to say.
  const minimum = CANVAS_NODE_TYPES.includes(type) ? minimumSizeForType(type) : { width: 0, height: 0 };
  const stamp = normalizeCanvasLayoutStamp(storedStamp);
  const node: CanvasNode = {
    id,
    type,
    x: lengthOr(x, 0),
    y: lengthOr(y, 0),
    width: Math.max(minimum.width, lengthOr(width, size.width)),
    height: Math.max(minimum.height, lengthOr(height, size.height)),
    props: normalizeProps(storedType, cloneJson(asPlainObject(props))),
    ...(stamp && { [CANVAS_LAYOUT_STAMP_FIELD]: stamp }),
    ...cloneJson(others),
  };
  return type === ARROW_NODE ? refitArrowNode(node) : node;
}

export function normalizeViewport(value: unknown): CanvasViewport {
  const { x, y, zoom } = asPlainObject(value);
  const isPlace = (length: unknown) => Math.abs(length as number) <= FARTHEST_PLACE * (zoom as number);
  const isUsable = [x, y, zoom].every(Number.isFinite) && (zoom as number) > 0 && isPlace(x) && isPlace(y);
  return isUsable ? { x: x as number, y: y as number, zoom: zoom as number } : { ...DEFAULT_VIEWPORT };
}

/** The props of free text on the board. */
export function normalizeAnnotationProps(value: unknown): CanvasProps {
  const props = cloneJson(asPlainObject(value));
  const fontSize = props["fontSize"] === null ? Number.NaN : readNumber(props["fontSize"]);
  return {
    ...props,
    text: textOr(props["text"], ""),
    fontFamily: ANNOTATION_FONT_FAMILIES.find((family) => family === props["fontFamily"]) ?? "handwriting",
    fontSize: Number.isFinite(fontSize)
      ? Math.min(MAX_ANNOTATION_FONT_SIZE, Math.max(MIN_ANNOTATION_FONT_SIZE, fontSize))
      : DEFAULT_ANNOTATION_FONT_SIZE,
  };
}

/** A locked node stays where it is. */
export function isCanvasNodeLocked(node: { readonly props?: CanvasProps } | null | undefined): boolean {
  return node?.props?.["locked"] === true;
}

/** A new id, unique within any canvas. */
export function nextCanvasNodeId(prefix: string): string {
  return `${prefix}-${crypto.randomUUID()}`;
}

/** By the type as stored: a note card of early canvases carries the id of its note and nothing we keep. */
function normalizeProps(storedType: string, props: CanvasProps): CanvasProps {
  switch (storedType) {
    case NOTE_CARD_NODE:
      return hasNoteId(props) ? noteCardProps(props["noteId"]) : itemCardProps(props);
    case ITEM_CARD_NODE:
      return itemCardProps(props);
    case LINK_CARD_NODE:
      return linkCardProps(props);
    case BLOCK_CARD_NODE: {
      const target = normalizeItemCardTarget(props["target"]);
      return {
        ...props,
        target: target?.kind === "block" ? target : targetOfLaterKind(props["target"]),
        mode: props["mode"] === "section" ? "section" : "paragraph",
        lastKnownText: textOr(props["lastKnownText"], ""),
        backgroundColor: hexColorOr(props["backgroundColor"], ""),
      };
    }
    case MINDMAP_NODE:
      return normalizeMindmapProps(props);
    case FRAME_NODE: {
      const { title } = props;
      const backgroundColor = hexColorOr(props["backgroundColor"], DEFAULT_FRAME_BACKGROUND_COLOR);
      return {
        ...props,
        title: typeof title === "string" && title.trim() ? title : DEFAULT_FRAME_TITLE,
        childIds: textIds(props["childIds"]),
        backgroundColor,
        borderColor: hexColorOr(props["borderColor"], backgroundColor),
      };
    }
    case PILE_NODE:
      return normalizePileProps(props);
    case AGGREGATE_WIDGET_NODE:
      return aggregateProps(props);
    case ANNOTATION_NODE:
      return normalizeAnnotationProps(props);
    default:
      // Arrows get theirs when they are fitted; search widgets and types of later versions keep them.
      return props;
  }
}

function itemCardProps(props: CanvasProps): CanvasProps {
  // Cards stored before there was a choice show their note's content.
  const card: PlainObject = normalizeItemCard(
    Object.hasOwn(props, "displayMode") ? props : { ...props, displayMode: "preview" },
  );
  card["target"] ??= targetOfLaterKind(props["target"]);
  if (isPlainObject(card["mindmapState"])) card["mindmapState"] = normalizeMindmapProps(card["mindmapState"]);
  else delete card["mindmapState"];
  return card;
}

/** A target that only a later version knows. It stays, and shows as unavailable. */
function targetOfLaterKind(target: unknown): unknown {
  const kind = asPlainObject(target)["kind"];
  return typeof kind === "string" && !ITEM_TARGET_KINDS.includes(kind) ? target : null;
}

function hasNoteId(props: CanvasProps): boolean {
  return normalizeItemCard({ noteId: props["noteId"] }).target !== null;
}

function noteCardProps(noteId: unknown): CanvasProps {
  return {
    target: { kind: "meta", id: String(noteId).trim() },
    displayMode: "card",
    cardProperties: [],
    showFieldLabels: true,
    previewParagraphs: DEFAULT_CARD_PREVIEW_PARAGRAPHS,
    backgroundColor: "",
  };
}

function linkCardProps(props: CanvasProps): CanvasProps {
  const storedUrl = props["url"];
  const targetUrl = asPlainObject(props["target"])["url"];
  const url = (typeof storedUrl === "string" ? storedUrl : textOr(targetUrl, "")).trim();
  return {
    ...props,
    url,
    target:
      normalizeItemCardTarget(props["target"]) ??
      normalizeItemCardTarget({ kind: "url", url }) ??
      targetOfLaterKind(props["target"]),
    title: textOr(props["title"], ""),
    provider: textOr(props["provider"], providerForUrl(url)),
  };
}

/** Early aggregate cards kept their configuration in the props themselves. */
function aggregateProps(props: CanvasProps): CanvasProps {
  const isEarly = !Object.hasOwn(props, "aggregate");
  return { ...props, aggregate: normalizeAggregateWidget(isEarly ? props : props["aggregate"]) };
}

function lengthOr(value: unknown, fallback: number): number {
  return typeof value === "number" && Math.abs(value) <= FARTHEST_PLACE ? value : fallback;
}

function textOr(value: unknown, fallback: string): string {
  return typeof value === "string" ? value : fallback;
}
