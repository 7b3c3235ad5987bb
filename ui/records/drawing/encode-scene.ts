import { encodeText } from "../../../shared/encode-text";
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { inSlices } from "../../../shared/slices";
import type { DrawingScene } from "./scene";

// A large drawing is written again with every stroke. What hasn't changed in it is still the same object then, and
// its text is known.
const texts = new WeakMap<object, string>();
/** Nothing in such a text needs a sign more in JSON or a byte more in the file. */
const PLAIN_TEXT = /^[\w:/;,+=.-]*$/;

/** So many elements become bytes at once. */
const ELEMENTS_AT_ONCE = 200;

/** The file of a scene: JSON indented by two blanks. The objects in its lists must not change afterwards. */
export function encodeDrawingScene(scene: DrawingScene): Promise<Uint8Array<ArrayBuffer>> {
  return inSlices(encodingSteps(scene));
}

function* encodingSteps(scene: DrawingScene): Generator<void, Uint8Array<ArrayBuffer>> {
  const file = new FileText();
  let before = "{";
  for (const [name, value] of Object.entries(scene)) {
    if (value === undefined) continue;
    file.add(`${before}\n  ${JSON.stringify(name)}: `);
    before = ",";
    if (value === scene.elements && scene.elements.length > 0) {
      for (let from = 0; from < scene.elements.length; from += ELEMENTS_AT_ONCE) {
        const texts = scene.elements.slice(from, from + ELEMENTS_AT_ONCE).map(elementText);
        file.add(`${from === 0 ? "[" : ","}\n    ${texts.join(",\n    ")}`);
        file.settle();
        yield;
      }
      file.add("\n  ]");
    } else if (value === scene.files && Object.keys(scene.files).length > 0) {
      yield* addPictures(file, scene.files);
    } else file.add(indented(value, "  "));
  }
  file.add("\n}");
  return yield* file.encode();
}

function elementText(element: unknown): string {
  if (typeof element !== "object" || element === null) return indented(element, "    ");
  let text = texts.get(element);
  if (text === undefined) {
    text = indented(element, "    ");
    texts.set(element, text);
  }
  return text;
}

function* addPictures(file: FileText, pictures: Readonly<PlainObject>): Generator<void, void> {
  let before = "{";
  for (const [id, picture] of Object.entries(pictures)) {
    file.add(`${before}\n    ${JSON.stringify(id)}: `);
    before = ",";
    const data = isPlainObject(picture) ? picture["dataURL"] : null;
    if (typeof data === "string" && PLAIN_TEXT.test(data)) {
      // Its own member, by the depth at which it stands.
      const [start = "", end = ""] = indented({ ...(picture as PlainObject), dataURL: "" }, "    ").split(
        /(?<=\n {6}"dataURL": ")(?=")/,
      );
      file.add(start);
      file.addPlain(data);
      file.add(end);
    } else file.add(indented(picture, "    "));
    yield;
  }
  file.add("\n  }");
}

/**
 * A text on its way to bytes. Pictures are most of a large drawing: they are written straight to their place, since to
 * turn them into JSON and then into bytes of their own would hold up the window.
 */
class FileText {
  private readonly parts: (Uint8Array | string)[] = [];
  private text = "";

  add(text: string): void {
    this.text += text;
  }

  /** For a text that takes one byte for each sign. */
  addPlain(text: string): void {
    this.settle();
    this.parts.push(text);
  }

  *encode(): Generator<void, Uint8Array<ArrayBuffer>> {
    this.settle();
    const bytes = new Uint8Array(this.parts.reduce((size, part) => size + part.length, 0));
    const encoder = new TextEncoder();
    let at = 0;
    for (const part of this.parts) {
      if (typeof part === "string") encoder.encodeInto(part, bytes.subarray(at));
      else bytes.set(part, at);
      at += part.length;
      yield;
    }
    return bytes;
  }

  /** What was added until now is done with. */
  settle(): void {
    if (this.text !== "") this.parts.push(encodeText(this.text));
    this.text = "";
  }
}

function indented(value: unknown, indent: string): string {
  return (JSON.stringify(value, null, 2) ?? "null").replaceAll("\n", `\n${indent}`);
}
