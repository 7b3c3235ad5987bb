import { asPlainObject, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { ARROW_NODE, CANVAS_LAYOUT_FIELDS, CANVAS_LAYOUT_STAMP_FIELD } from "./constants";

// A stored node taken apart: where it lies, and everything else. Two devices that move and rename one card
// both keep their change, because the two never meet.

/** The layout of a node by the place of each part below the node, as in "x" or "props/points". */
export type NodeLayout = Readonly<PlainObject>;

const POINTS = "props/points";
export const ARROW_ENDS = ["start", "end"] as const;

/**
 * The layout of a node: its place and size. The course of an arrow is layout too, since it follows the nodes at
 * its ends: else two devices that each move one of two connected cards would contradict each other.
 */
export function layoutOf(node: object): NodeLayout {
  const members = node as PlainObject;
  const layout: PlainObject = {};
  for (const field of CANVAS_LAYOUT_FIELDS) {
    if (members[field] !== undefined) layout[field] = members[field];
  }
  if (members["type"] !== ARROW_NODE) return layout;
  const props = asPlainObject(members["props"]);
  if (props["points"] !== undefined) layout[POINTS] = props["points"];
  for (const end of ARROW_ENDS) {
    const anchor = asPlainObject(props["bindings"])[end];
    if (isPlainObject(anchor)) layout[`props/bindings/${end}`] = { side: anchor["side"], ratio: anchor["ratio"] };
  }
  return layout;
}

/** A node without its layout and its stamp. */
export function contentOf(node: object): PlainObject {
  const content = withoutStamp(node);
  for (const field of CANVAS_LAYOUT_FIELDS) delete content[field];
  const { props } = content;
  if (content["type"] !== ARROW_NODE || !isPlainObject(props)) return content;
  const { points: _, ...others } = props;
  const { bindings } = others;
  if (!isPlainObject(bindings)) return { ...content, props: others };
  const bound: PlainObject = { ...bindings };
  for (const end of ARROW_ENDS) {
    const anchor = bound[end];
    if (!isPlainObject(anchor)) continue;
    const { side: _side, ratio: _ratio, ...rest } = anchor;
    bound[end] = rest;
  }
  return { ...content, props: { ...others, bindings: bound } };
}

/** A node without its stamp: the content of one whose type we don't know. */
export function withoutStamp(node: object): PlainObject {
  const { [CANVAS_LAYOUT_STAMP_FIELD]: _, ...content } = node as PlainObject;
  return content;
}

/** Puts content and layout together. An end that the layout doesn't place takes its place from `spare`. */
export function joinNode(content: PlainObject, layout: NodeLayout, spare: NodeLayout): PlainObject {
  const { id, type, props, ...others } = content;
  const box = Object.fromEntries(
    CANVAS_LAYOUT_FIELDS.flatMap((field) => (layout[field] === undefined ? [] : [[field, layout[field]]])),
  );
  const joined = { id, type, ...box, ...(props !== undefined && { props }), ...others };
  if (type !== ARROW_NODE || !isPlainObject(props)) return joined;
  const { bindings } = props;
  const bound = isPlainObject(bindings) ? { ...bindings } : bindings;
  if (isPlainObject(bound)) {
    for (const end of ARROW_ENDS) {
      const place = layout[`props/bindings/${end}`] ?? spare[`props/bindings/${end}`];
      if (isPlainObject(bound[end])) bound[end] = { ...bound[end], ...asPlainObject(place) };
    }
  }
  const points = layout[POINTS];
  return {
    ...joined,
    props: { ...props, ...(points !== undefined && { points }), ...(bound !== undefined && { bindings: bound }) },
  };
}
