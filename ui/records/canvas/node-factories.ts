/*
 * Builds new canvas nodes and returns them without adding them to any canvas. The exported
 * functions choose an id prefix, a type and starting props, then end in makeNode, which sends the
 * result through normalizeNode. A new node therefore obeys the same rules as one read from a file,
 * and defaults that normalizing supplies needn't be repeated here.
 */
import { cloneJson, isPlainObject } from "../../../shared/json/values";
import { DEFAULT_CARD_PREVIEW_PARAGRAPHS } from "../item-card/constants";
import type { ItemTarget } from "../item-card/targets";
import { createSearchWidgetConfig } from "../search/widget-config";
import { type AggregateWidgetConfig, createAggregateWidgetConfig } from "./aggregate-widget";
import { fitArrowToPoints } from "./arrows";
import {
  AGGREGATE_WIDGET_NODE,
  ANNOTATION_NODE,
  ARROW_NODE,
  BLOCK_CARD_NODE,
  DEFAULT_FRAME_BACKGROUND_COLOR,
  DEFAULT_FRAME_TITLE,
  defaultSizeForType,
  FRAME_NODE,
  ITEM_CARD_NODE,
  LINK_CARD_NODE,
  SEARCH_WIDGET_NODE,
} from "./constants";
import { providerForUrl, titleForUrl } from "./link-card";
import { nextCanvasNodeId, normalizeNode } from "./normalize";
import type { CanvasNode, CanvasPoint, CanvasProps, CanvasRect } from "./types";

// New nodes. Positions are canvas coordinates of the top-left corner.

export function makeItemCardNode(
  target: ItemTarget | null,
  position: CanvasPoint = { x: 80, y: 80 },
  props: CanvasProps = {},
): CanvasNode {
  // The caller's props come last and win over these defaults, the target included.
  return makeNode("item", ITEM_CARD_NODE, position, {
    target,
    displayMode: "preview",
    cardProperties: [],
    showFieldLabels: true,
    previewParagraphs: DEFAULT_CARD_PREVIEW_PARAGRAPHS,
    backgroundColor: "",
    ...props,
  });
}

export function makeLinkCardNode(address: string, position: CanvasPoint = { x: 100, y: 100 }): CanvasNode {
  // Trimmed before the other members are derived, so that all of them describe the same address.
  // Text that doesn't parse still makes a card, with the provider "web" and the text as its title.
  const url = String(address).trim();
  return makeNode("link", LINK_CARD_NODE, position, {
    url,
    target: { kind: "url", url },
    provider: providerForUrl(url),
    title: titleForUrl(url),
  });
}

export function makeBlockCardNode(
  target: ItemTarget | null,
  position: CanvasPoint = { x: 120, y: 120 },
  props: CanvasProps = {},
): CanvasNode {
  // Only a target of kind "block" fits here: normalizing turns one of another known kind into
  // null.
  return makeNode("block", BLOCK_CARD_NODE, position, {
    target,
    mode: "paragraph",
    lastKnownText: "",
    backgroundColor: "",
    ...props,
  });
}

export function makeFrameNode(
  childIds: readonly string[],
  bounds: Partial<CanvasRect> = {},
  title: string = DEFAULT_FRAME_TITLE,
): CanvasNode {
  const props = {
    title,
    childIds,
    backgroundColor: DEFAULT_FRAME_BACKGROUND_COLOR,
    borderColor: DEFAULT_FRAME_BACKGROUND_COLOR,
  };
  // Bounds override one by one: with only x 200 given, the frame lies at 200, 40 in its default
  // size. Whether the children exist or already have a frame isn't checked here;
  // normalizeFrameMemberships settles that for a whole canvas.
  return makeNode("frame", FRAME_NODE, { x: 40, y: 40, ...bounds }, props);
}

export function makeAnnotationNode(position: CanvasPoint = { x: 120, y: 120 }, props: CanvasProps = {}): CanvasNode {
  return makeNode("annotation", ANNOTATION_NODE, position, props);
}

/** An arrow through canvas points; without any, a short one in the default style. */
export function makeArrowNode(points: readonly CanvasPoint[] = [], props: CanvasProps = {}): CanvasNode {
  // Fewer than two points give no course, so only the start is passed on: the one point given, or
  // 120, 120.
  const path = points.length >= 2 ? points : [points[0] ?? { x: 120, y: 120 }];
  const fitted = fitArrowToPoints(path);
  // Place and points come from the same fit and belong together, hence points after the caller's
  // props, which can't replace them.
  return makeNode("arrow", ARROW_NODE, { x: fitted.x, y: fitted.y }, { ...props, points: fitted.points });
}

export function makeAggregateWidgetNode(
  config: AggregateWidgetConfig = createAggregateWidgetConfig(),
  position: CanvasPoint = { x: 120, y: 120 },
): CanvasNode {
  return makeNode("aggregate", AGGREGATE_WIDGET_NODE, position, { aggregate: config });
}

/** A live search for a query. */
export function makeSearchWidgetNode(query?: string, position?: CanvasPoint): CanvasNode {
  // An undefined position takes the default of the function called.
  return makeSearchWidgetNodeFromConfig(createSearchWidgetConfig(query), position);
}

export function makeSearchWidgetNodeFromConfig(
  config: unknown,
  position: CanvasPoint = { x: 120, y: 120 },
  options: { readonly title?: string } = {},
): CanvasNode {
  const title = options.title?.trim();
  // The config is cloned so that the node doesn't share it with the caller; anything but a plain
  // object gives a default search. A blank title is left out altogether.
  return makeNode("search", SEARCH_WIDGET_NODE, position, {
    search: isPlainObject(config) ? cloneJson(config) : createSearchWidgetConfig(),
    ...(title && { title }),
  });
}

/**
 * The place is spread after the default size, so a width or height in it wins, though normalizing
 * still raises it to the minimum of the type.
 */
function makeNode(
  prefix: string,
  type: string,
  place: CanvasPoint & Partial<CanvasRect>,
  props: CanvasProps,
): CanvasNode {
  // A node with an id and a type always reads.
  return normalizeNode({ id: nextCanvasNodeId(prefix), type, ...defaultSizeForType(type), ...place, props })!;
}
