/*
 * Turns the stored type and props of a canvas node into a small descriptor of what its card shows,
 * and checks stored descriptors for exactly that shape.
 */
import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import { BLOCK_CARD_NODE } from "../../records/canvas/constants";
import type { CanvasCardDescriptor } from "./records";

const BLOCK_ID = /^[A-Za-z0-9_-]{1,128}$/;

export function canvasCardDescriptor(nodeType: unknown, props: unknown): CanvasCardDescriptor {
  if (nodeType !== BLOCK_CARD_NODE) return { type: "file" };
  const { mode, target } = asPlainObject(props);
  const { blockId } = asPlainObject(target);
  // Any mode other than "section" counts as a paragraph, and a block id that fails BLOCK_ID
  // becomes null, so the result passes isCanvasCardDescriptor.
  return { type: mode === "section" ? "section" : "paragraph", blockId: isBlockId(blockId) ? blockId : null };
}

/** Whether a stored value is a descriptor, with nothing else in it. */
export function isCanvasCardDescriptor(value: unknown): value is CanvasCardDescriptor {
  if (!isPlainObject(value)) return false;
  const names = Object.keys(value);
  if (value["type"] === "file") return names.length === 1;
  if (value["type"] !== "paragraph" && value["type"] !== "section") return false;
  const { blockId } = value;
  return names.length === 2 && names.includes("blockId") && (blockId === null || isBlockId(blockId));
}

function isBlockId(value: unknown): value is string {
  return typeof value === "string" && BLOCK_ID.test(value);
}
