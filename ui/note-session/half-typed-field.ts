import { createButton } from "../kit/controls";
import { forgetWords, HalfTyped, leftWords, type TypingPlace } from "./half-typed";

type Field = HTMLInputElement | HTMLTextAreaElement;

/**
 * Keeps what is typed into a field until its owner forgets that. What was left there stands in it again, with a button that
 * drops it. For a field that has its place in the page.
 */
export function keepField(field: Field, place: TypingPlace): HalfTyped {
  const half = new HalfTyped(place, () => field.value);
  bringBack(field, half.takeLeft(), () => half.forget());
  field.addEventListener("input", () => half.typed());
  return half;
}

/** The same in a dialog. To close it is to write what was typed there, or to drop it. */
export function keepDialogField(field: Field, place: TypingPlace): void {
  const half = keepField(field, place);
  field.closest("[data-quimbel-dialog]")?.addEventListener("close", () => {
    half.forget();
    half.dispose();
  });
}

/** The same for a field that is written as it is left, as those of the settings are. */
export function keepSettingField(field: Field, place: TypingPlace): void {
  let half: HalfTyped | null = null;
  const end = () => {
    half?.dispose();
    half = null;
    forgetWords(place);
  };
  let isTyped = !bringBack(field, leftWords(place), end);
  field.addEventListener("input", () => {
    isTyped = true;
    half ??= new HalfTyped(place, () => field.value);
    half.typed();
  });
  field.addEventListener("change", end);
  field.addEventListener("blur", () => {
    // Of words that nobody has typed in this window, the browser doesn't tell.
    if (!isTyped) field.dispatchEvent(new Event("change", { bubbles: true }));
    isTyped = true;
    end();
  });
}

/** Puts into a field what was left there. True if that is something else than it holds. */
function bringBack(field: Field, left: string | null, forget: () => void): boolean {
  const before = field.value;
  if (left === null || left === before) return false;
  putIn(field, left);
  const discard = createDiscardButton("Discard this text", () => {
    putIn(field, before);
    forget();
    field.focus();
  });
  // Whoever goes on has them as before.
  for (const type of ["input", "change"]) field.addEventListener(type, () => discard.remove(), { once: true });
  field.after(discard);
  return true;
}

/** Drops the words that stand in their place again. */
export function createDiscardButton(label: string, onClick: () => void): HTMLButtonElement {
  return createButton({
    label,
    kind: "quiet",
    small: true,
    onClick,
    attributes: { "data-tooltip": "This was being typed when the window ended, and isn’t saved yet." },
  });
}

/** As if it were typed: whoever follows the field hears of it. */
function putIn(field: Field, text: string): void {
  field.value = text;
  field.dispatchEvent(new Event("input", { bubbles: true }));
}
