import { messageOf } from "../../../shared/error-message";
import { type JsonTextProblem, nestsDeeperThan, readJsonText } from "../../../shared/json/bounds";
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { DRAWING_FILE_BOUNDS, DRAWING_SOURCE } from "./constants";

/** The file of a drawing. Its elements belong to the drawing component; we look only at the item cards among them. */
export interface DrawingScene {
  readonly type: string;
  readonly version: number;
  readonly source: string;
  readonly elements: readonly unknown[];
  readonly appState: Readonly<PlainObject>;
  /** Embedded images by id. */
  readonly files: Readonly<PlainObject>;
  /** What a later version of the component writes. */
  readonly [member: string]: unknown;
}

/** A scene with all its members. Throws for what is no scene; elements, state and files are passed on as they are. */
export function normalizeExcalidrawDocument(value: unknown): DrawingScene {
  if (typeof value !== "object" || value === null || Array.isArray(value)) {
    throw new Error("Invalid Excalidraw file: expected a JSON object");
  }
  const { type, version, source, elements, appState, files, ...further } = value as PlainObject;
  if (elements !== undefined && !Array.isArray(elements)) {
    throw new Error("Invalid Excalidraw file: elements must be an array");
  }
  if (nestsTooDeep(value as PlainObject)) {
    throw new Error("Invalid Excalidraw file: values are nested too deeply");
  }
  return {
    type: typeof type === "string" ? type : "excalidraw",
    version: typeof version === "number" ? version : 2,
    source: typeof source === "string" ? source : DRAWING_SOURCE,
    elements: elements ?? [],
    appState: isPlainObject(appState) ? appState : {},
    files: isPlainObject(files) ? files : {},
    ...further,
  };
}

const soundElements = new WeakSet<object>();

/** Most elements of a drawing that is saved again were looked at before. */
function nestsTooDeep({ elements, ...others }: PlainObject): boolean {
  const { maxDepth } = DRAWING_FILE_BOUNDS;
  for (const element of Array.isArray(elements) ? (elements as unknown[]) : []) {
    if (typeof element !== "object" || element === null || soundElements.has(element)) continue;
    if (nestsDeeperThan(element, maxDepth - 2)) return true;
    soundElements.add(element);
  }
  return nestsDeeperThan(others, maxDepth);
}

export type DrawingFile =
  | { readonly ok: true; readonly scene: DrawingScene }
  /** The file must be left as it is. */
  | { readonly ok: false; readonly problem: JsonTextProblem | "not-a-scene"; readonly message: string };

/** Reads the text of a scene file. */
export function readDrawingFile(text: string): DrawingFile {
  const json = readJsonText(text, DRAWING_FILE_BOUNDS);
  if (!json.ok) return { ok: false, problem: json.code, message: json.message };
  try {
    return { ok: true, scene: normalizeExcalidrawDocument(json.value) };
  } catch (error) {
    return { ok: false, problem: "not-a-scene", message: messageOf(error) };
  }
}
