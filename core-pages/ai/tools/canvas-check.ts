/*
 * Checks a node list that a model wrote and turns it into nodes as they are stored. The first
 * broken rule throws, with a text that tells what was expected, so a canvas passes whole or not at
 * all. One pass checks each node by itself and notes its id and type, a second checks where the
 * arrows lead, and only then are nodes built. Positions and sizes are never refused: what is
 * missing or no finite number gets a default.
 */
import { asPlainObject, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { normalizeArrowProps, refitArrowNode } from "../../../ui/records/canvas/arrows";
import {
  ANNOTATION_FONT_FAMILIES,
  ANNOTATION_NODE,
  ARROW_HEAD_STYLES,
  ARROW_NODE,
  ARROW_PATH_STYLES,
  ARROW_STROKE_STYLES,
  ARROW_STROKE_WIDTHS,
  BLOCK_CARD_NODE,
  defaultSizeForType,
  minimumSizeForType,
} from "../../../ui/records/canvas/constants";
import { normalizeAnnotationProps } from "../../../ui/records/canvas/normalize";
import type { CanvasNode, CanvasProps } from "../../../ui/records/canvas/types";
import { isHexColor } from "../../../ui/records/item-card/colors";
import { normalizeItemCardTarget } from "../../../ui/records/item-card/targets";
import { AI_CANVAS_NODE_TYPES } from "./canvas-reading";

const SIDES = ["top", "right", "bottom", "left"];

/**
 * Checks what a model wrote as a canvas, and gives its nodes as they are stored. `others` are nodes that stay on the
 * canvas anyway: arrows may lead to them.
 */
export function validateToolCanvas(canvas: unknown, others: readonly CanvasNode[] = []): readonly CanvasNode[] {
  if (!isPlainObject(canvas)) throw new Error("canvas must be an object.");
  const { nodes, edges } = canvas;
  if (!Array.isArray(nodes)) throw new Error("Canvas nodes must be the full node list as an array.");
  if (!Array.isArray(edges)) throw new Error("Canvas edges must be supplied as an empty array.");
  if (edges.length > 0) throw new Error("Canvas edges are not supported in v1. Keep edges as an empty array.");
  // Starting with the nodes that stay does two things: arrows may lead to them, and a new node
  // that takes one of their ids is refused as a duplicate.
  const types = new Map(others.map(({ id, type }) => [id, type]));
  for (const node of nodes) {
    checkNode(node, types);
    // Entered after the check, or each node would be found as its own duplicate.
    types.set(node.id, node.type);
  }
  // Needs the types of all nodes, because an arrow may stand in the list before the node that it
  // leads to.
  for (const node of nodes) if (node.type === ARROW_NODE) checkBindings(node, types);
  return nodes.map(asStoredNode);
}

function checkNode(node: unknown, known: ReadonlyMap<string, string>): void {
  if (!isPlainObject(node)) throw new Error("Each node must be an object.");
  const { id, type } = node;
  if (typeof id !== "string" || id.trim() === "") throw new Error("Each node needs a non-empty string id.");
  if (known.has(id)) throw new Error(`Duplicate node id: ${id}`);
  if (!AI_CANVAS_NODE_TYPES.includes(type as string)) {
    throw new Error(`Invalid node.type "${type}". Must be one of: ${AI_CANVAS_NODE_TYPES.join(", ")}.`);
  }
  // A node without props goes on with empty ones, so that the error names the member it lacks.
  const props = asPlainObject(node["props"]);
  // `member` is the key looked up in `holder`, while `name` is the whole path for the message:
  // "query" and "search.query" for a search widget.
  const requireText = (holder: PlainObject, member: string, name: string) => {
    if (typeof holder[member] !== "string") throw new Error(`${type} node "${id}" requires props.${name}.`);
  };
  if (type === "note-card") requireText(props, "noteId", "noteId");
  else if (type === "search-widget") requireText(asPlainObject(props["search"]), "query", "search.query");
  else if (type === "aggregate-widget") requireText(asPlainObject(props["aggregate"]), "query", "aggregate.query");
  else if (type === BLOCK_CARD_NODE && normalizeBlockCardTarget(props["target"]) === null) {
    throw new Error(`block-card node "${id}" requires props.target {kind:"block", id, blockId}.`);
  } else if (type === ANNOTATION_NODE) checkAnnotation(id, props);
  else if (type === ARROW_NODE) checkArrow(id, props);
}

/**
 * Gives null for targets of any other kind as well. The check refuses on that null, and
 * `storedProps` uses the same function, so what was accepted is also what gets stored.
 */
export function normalizeBlockCardTarget(value: unknown) {
  const target = normalizeItemCardTarget(value);
  return target?.kind === "block" ? target : null;
}

function checkAnnotation(id: string, props: PlainObject): void {
  const refuse = (rule: string) => {
    throw new Error(`annotation node "${id}" ${rule}`);
  };
  const { text, fontFamily, fontSize } = props;
  if (typeof text !== "string") refuse("requires props.text as a string.");
  if (fontFamily !== undefined && !isOneOf(fontFamily, ANNOTATION_FONT_FAMILIES)) {
    refuse("props.fontFamily must be handwriting or sans.");
  }
  // A number written as text, such as "24", is refused, as `Number.isFinite` converts nothing. The
  // size's range isn't checked at this point.
  if (fontSize !== undefined && !Number.isFinite(fontSize)) refuse("props.fontSize must be a finite number.");
}

/**
 * The last part is the end of an error message: `checkArrow` puts the arrow's id and the member's
 * name before it.
 */
type Rule = readonly [member: string, accepts: (value: unknown) => boolean, rule: string];

const COLOR_RULE = "must be a six-digit hex colour or an empty string.";
/**
 * Only the label's colours may be empty. `strokeColor` is tested with `isHexColor` alone.
 */
const isColorOrEmpty = (value: unknown) => value === "" || isHexColor(value);

/** Each holds for a member that is there. */
const ARROW_RULES: readonly Rule[] = [
  ["strokeColor", isHexColor, "must be a six-digit hex colour such as #4a7ce0."],
  ["strokeWidth", (value) => value === 1 || isOneOf(value, ARROW_STROKE_WIDTHS), "must be 2, 4, or 8."],
  ["strokeStyle", (value) => isOneOf(value, ARROW_STROKE_STYLES), "must be solid, dashed, or dotted."],
  ["pathStyle", (value) => isOneOf(value, ARROW_PATH_STYLES), "must be straight or curved."],
  ["startArrowhead", (value) => isOneOf(value, ARROW_HEAD_STYLES), "must be none or arrow."],
  ["endArrowhead", (value) => isOneOf(value, ARROW_HEAD_STYLES), "must be none or arrow."],
  ["label", (value) => typeof value === "string", "must be a string."],
  ["labelFontSize", Number.isFinite, "must be a finite number."],
  ["labelTextColor", isColorOrEmpty, COLOR_RULE],
  ["labelBackgroundColor", isColorOrEmpty, COLOR_RULE],
];

function checkArrow(id: string, props: PlainObject): void {
  const refuse = (rule: string) => {
    throw new Error(`arrow node "${id}" ${rule}`);
  };
  const { points, bindings } = props;
  if (!Array.isArray(points) || points.length < 2) {
    refuse("requires props.points with at least two relative finite points.");
  }
  // The cast is needed because `refuse` has no declared type `never`, so TypeScript doesn't take
  // the lines after it as reached by arrays only.
  for (const [index, point] of (points as readonly unknown[]).entries()) {
    const { x, y } = asPlainObject(point);
    if (!Number.isFinite(x) || !Number.isFinite(y)) {
      refuse(`props.points[${index}] must contain finite numeric x and y values.`);
    }
  }
  if (bindings !== undefined && !isPlainObject(bindings)) refuse("props.bindings must be an object when provided.");
  for (const end of ["start", "end"]) {
    const binding = asPlainObject(bindings)[end];
    // An end that is null or left out is free. An arrow may be bound at both ends, at one or at
    // none.
    if (binding === undefined || binding === null) continue;
    const name = `props.bindings.${end}`;
    if (!isPlainObject(binding)) refuse(`${name} must be null or an object.`);
    const { nodeId, side, ratio } = asPlainObject(binding);
    // Looks at the form alone. Whether the node exists is for `checkBindings`, once all ids are
    // known.
    if (typeof nodeId !== "string" || nodeId.trim() === "") refuse(`${name}.nodeId must be a non-empty string.`);
    if (!isOneOf(side, SIDES)) refuse(`${name}.side must be top, right, bottom, or left.`);
    if (!Number.isFinite(ratio)) refuse(`${name}.ratio must be a finite number.`);
  }
  for (const [member, accepts, rule] of ARROW_RULES) {
    // Only undefined counts as left out; null goes through the member's test like any other value.
    if (props[member] !== undefined && !accepts(props[member])) refuse(`props.${member} ${rule}`);
  }
}

/**
 * Expects arrows that `checkArrow` has passed, so an end without a text as `nodeId` can only be a
 * free one. An arrow bound to itself is refused too: its own id is in `types`, as an arrow.
 */
function checkBindings({ id, props }: CanvasNode, types: ReadonlyMap<string, string>): void {
  const bindings = asPlainObject(asPlainObject(props)["bindings"]);
  for (const end of ["start", "end"]) {
    const { nodeId } = asPlainObject(bindings[end]);
    if (typeof nodeId !== "string") continue;
    const type = types.get(nodeId);
    if (type === undefined) throw new Error(`arrow node "${id}" binding ${end} targets missing node "${nodeId}".`);
    if (type === ARROW_NODE) throw new Error(`arrow node "${id}" binding ${end} cannot target arrow node "${nodeId}".`);
  }
}

function asStoredNode(value: PlainObject): CanvasNode {
  const { id, type } = value as { id: string; type: string };
  const [size, minimum] = [defaultSizeForType(type), minimumSizeForType(type)];
  // Gives null and not 0 for what is no finite number, so that callers can tell a missing value
  // from a real zero.
  const number = (member: string) => (Number.isFinite(value[member]) ? (value[member] as number) : null);
  const extent = (member: "width" | "height") => {
    const given = number(member);
    // The minimum holds for given sizes: with a minimum of 100, a width of 40 becomes 100 and one
    // of 300 stays. A missing size takes the type's default.
    return given === null ? size[member] : Math.max(given, minimum[member]);
  };
  // Built member by member, so anything else that the model put beside `props` is dropped.
  const node: CanvasNode = {
    id,
    type,
    x: number("x") ?? 0,
    y: number("y") ?? 0,
    width: extent("width"),
    height: extent("height"),
    props: storedProps(type, asPlainObject(value["props"])),
  };
  // Comes last because it takes the finished node, with the arrow's props already normalized.
  return type === ARROW_NODE ? refitArrowNode(node) : node;
}

/**
 * Props of note cards, search widgets and aggregate widgets pass through as the model wrote them,
 * with members that no check looked at. For block cards, a `mode` other than "section" becomes
 * "paragraph".
 */
function storedProps(type: string, props: PlainObject): CanvasProps {
  if (type === ANNOTATION_NODE) return normalizeAnnotationProps(props);
  if (type === ARROW_NODE) return normalizeArrowProps(props);
  if (type !== BLOCK_CARD_NODE) return props;
  return {
    ...props,
    target: normalizeBlockCardTarget(props["target"]),
    mode: props["mode"] === "section" ? "section" : "paragraph",
    lastKnownText: typeof props["lastKnownText"] === "string" ? props["lastKnownText"] : "",
  };
}

/**
 * Compares without conversion, so the text "2" doesn't pass for the stroke width 2.
 */
function isOneOf(value: unknown, list: readonly unknown[]): boolean {
  return list.includes(value);
}
