import type { DrawingScene } from "./scene";

// A large drawing is written again with every stroke. What hasn't changed in it is still the same object then, and
// its text is known.
const texts = new WeakMap<object, string>();
/** Pictures are most of a large drawing. */
const pictures = new WeakMap<object, Uint8Array<ArrayBuffer>>();

/** The file of a scene: JSON indented by two blanks. The objects in its lists must not change afterwards. */
export function encodeDrawingScene(scene: DrawingScene): Uint8Array<ArrayBuffer> {
  const encoder = new TextEncoder();
  const parts: Uint8Array[] = [];
  let text = "{";
  for (const [name, value] of Object.entries(scene)) {
    if (value === undefined) continue;
    text += `${text === "{" && parts.length === 0 ? "" : ","}\n  ${JSON.stringify(name)}: `;
    if (value === scene.elements && scene.elements.length > 0) {
      text += `[\n    ${scene.elements.map(elementText).join(",\n    ")}\n  ]`;
    } else if (value === scene.files && Object.keys(scene.files).length > 0) {
      let before = "{";
      for (const [id, file] of Object.entries(scene.files)) {
        parts.push(encoder.encode(`${text}${before}\n    ${JSON.stringify(id)}: `), pictureBytes(file));
        text = "";
        before = ",";
      }
      text = "\n  }";
    } else text += indented(value, "  ");
  }
  parts.push(encoder.encode(`${text}\n}`));
  const bytes = new Uint8Array(parts.reduce((size, part) => size + part.length, 0));
  let at = 0;
  for (const part of parts) {
    bytes.set(part, at);
    at += part.length;
  }
  return bytes;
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

function pictureBytes(file: unknown): Uint8Array {
  const key = typeof file === "object" ? file : null;
  const known = key && pictures.get(key);
  if (known) return known;
  const bytes = new TextEncoder().encode(indented(file, "    "));
  if (key) pictures.set(key, bytes);
  return bytes;
}

function indented(value: unknown, indent: string): string {
  return (JSON.stringify(value, null, 2) ?? "null").replaceAll("\n", `\n${indent}`);
}
