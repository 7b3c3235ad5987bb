/*
 * Deletes a drawn tag from the text of its editor, with a short burst of dots on request. The
 * deletion first makes sure that the document really holds the tag's words at its position, then
 * measures the tag for the burst, and only then changes the text, since the change takes the
 * element away.
 */
import type { EditorView } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import { DRAWN_BLOCKS } from "./link-alias";
import "./interactions.css";

const DOTS = 8;

/** Whether a tag can be deleted where it stands. In a drawn table it belongs to a cell, which is edited as a whole. */
export function canDeletePill(view: EditorView | null | undefined, pill: HTMLElement): view is EditorView {
  if (!view || view.state.readOnly || pill.closest(".cm-editor") !== view.dom || pill.closest(DRAWN_BLOCKS))
    return false;
  // The range to delete is worked out from the drawn words, so they must match the document
  // exactly, or other characters would go.
  const from = view.posAtDOM(pill);
  const text = pill.textContent ?? "";
  return view.state.sliceDoc(from, from + text.length) === text;
}

/** Deletes a tag from the text, with one of the blanks around it. */
export function deletePillText(
  root: HTMLElement,
  getView: () => EditorView | null | undefined,
  pill: HTMLElement,
  burst = false,
): boolean {
  const view = getView();
  if (!canDeletePill(view, pill)) return false;
  const { doc } = view.state;
  let from = view.posAtDOM(pill);
  let to = from + (pill.textContent ?? "").length;
  if (burst) pillDeleteBurst(root, pill.getBoundingClientRect(), root.getBoundingClientRect(), pill);
  // Only one blank goes, so the neighbours stay apart: in "a #b c" the range 2 to 4 grows to 5 and
  // leaves "a c". At the end of "a #b" the blank before goes instead.
  if (doc.sliceString(to, to + 1) === " ") to += 1;
  else if (doc.sliceString(from - 1, from) === " ") from -= 1;
  view.dispatch({ changes: { from, to }, userEvent: "delete.pill" });
  return true;
}

/** Dots fly off from where the tag was. */
export function pillDeleteBurst(root: HTMLElement, pillRect: DOMRect, rootRect: DOMRect, pill: HTMLElement): void {
  if (window.matchMedia?.("(prefers-reduced-motion: reduce)").matches) return;
  const color = getComputedStyle(pill).color || "#e94560";
  const left = pillRect.left + pillRect.width / 2 - rootRect.left;
  const top = pillRect.top + pillRect.height / 2 - rootRect.top;
  for (let index = 0; index < DOTS; index += 1) {
    // Eight dots stand 45 degrees apart, each turned by up to 0.2 radians either way.
    const angle = (2 * Math.PI * index) / DOTS + (Math.random() - 0.5) * 0.4;
    const distance = 18 + Math.random() * 22;
    const size = `${3 + Math.random() * 3}px`;
    const dot = buildElement("span", { class: "pill-burst-dot", "aria-hidden": "true" });
    Object.assign(dot.style, { left: `${left}px`, top: `${top}px`, width: size, height: size, background: color });
    root.append(dot);
    // The end state waits for a frame, so that the dot has its starting place to move from.
    requestAnimationFrame(() => {
      const [x, y] = [Math.cos(angle) * distance, Math.sin(angle) * distance];
      dot.style.transform = `translate(${x}px, ${y}px) scale(0.2)`;
      dot.style.opacity = "0";
    });
    dot.addEventListener("transitionend", () => dot.remove());
    // Removes the dot even if no transition ever ends. Removing it twice does no harm.
    setTimeout(() => dot.remove(), 500);
  }
}
