import { type JsonTextProblem, readJsonText } from "../../../shared/json/bounds";
import { canonicalDocument } from "../../../shared/json/canonical-json";
import { CANVAS_FILE_BOUNDS } from "./constants";
import { emptyCanvas, normalizeCanvas } from "./normalize";
import { type CanvasProblem, parseCanvas } from "./three-way-read";
import type { CanvasDocument } from "./types";

export type CanvasFileProblem = JsonTextProblem | CanvasProblem;

/** A canvas file as read. One with a problem may be shown, if it has a canvas, but never written over. */
export type CanvasFile =
  | { readonly canvas: CanvasDocument; readonly problem: null }
  | { readonly canvas: CanvasDocument | null; readonly problem: CanvasFileProblem; readonly message: string };

/** Reads the text of a canvas file. An empty one is an empty canvas. */
export function readCanvasFile(text: string): CanvasFile {
  if (text.trim() === "") return { canvas: emptyCanvas(), problem: null };
  const json = readJsonText(text, CANVAS_FILE_BOUNDS);
  if (!json.ok) return { canvas: null, problem: json.code, message: json.message };
  const problem = canvasProblem(json.value);
  if (!problem) return { canvas: normalizeCanvas(json.value), problem: null };
  return { canvas: problem.problem === "not-object" ? null : normalizeCanvas(json.value), ...problem };
}

/** Why the value of a canvas file may only be looked at, or null. */
export function canvasProblem(value: unknown): { readonly problem: CanvasProblem; readonly message: string } | null {
  const parsed = parseCanvas(value);
  return typeof parsed === "string" ? { problem: parsed, message: MESSAGES[parsed] } : null;
}

/** The bytes of a canvas file. */
export function encodeCanvasFile(document: CanvasDocument): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(canonicalDocument(document));
}

const MESSAGES: Readonly<Record<CanvasProblem, string>> = {
  "not-object": "The file holds no canvas.",
  "unsupported-version": "The canvas was saved by a newer version.",
  "nodes-not-array": "The cards of the canvas can't be read.",
  "edges-not-array": "The edges of the canvas can't be read.",
  "malformed-node-identity": "A card of the canvas has no id or no type.",
  "duplicate-node-id": "Two cards of the canvas have the same id.",
  "malformed-edge-identity": "An edge of the canvas has no id.",
  "duplicate-edge-id": "Two edges of the canvas have the same id.",
};
