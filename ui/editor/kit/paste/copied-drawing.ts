import { asPlainObject } from "../../../../shared/json/values";
import { showToast } from "../../../kit/toast";

/** How the drawing component begins what it copies. For everybody else that is a text. */
const COPIED_DRAWING = '{"type":"excalidraw/clipboard"';

/** The words of shapes that were copied in a drawing; null for any other text. The person hears of what is left out. */
export function wordsOfCopiedDrawing(copied: string): string | null {
  if (!copied.startsWith(COPIED_DRAWING)) return null;
  try {
    const elements = (JSON.parse(copied).elements as readonly unknown[]).map(asPlainObject);
    const texts = elements.filter(({ type }) => type === "text");
    if (texts.length < elements.length) showToast({ message: "Only the words of a drawing can be pasted here." });
    return texts.map(({ originalText, text }) => String(originalText ?? text ?? "")).join("\n");
  } catch {
    return null;
  }
}
