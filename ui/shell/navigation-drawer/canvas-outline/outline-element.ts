/*
 * Draws the lines of an unfolded canvas, and the arrow on the row of the canvas itself, into
 * elements that already exist. The state and the target of a line first give an icon type; that
 * type goes onto the element as data and also picks the icon, unless the target has a look of its
 * own. Elements are used again for other lines, so each update sets or removes whatever an earlier
 * one may have left. The name and icon elements, or the arrow, must already be inside.
 */
import { ChartColumn, Frame, type IconNode, MessageSquareText } from "lucide";
import { buildElement, shownText } from "../../../kit/build-element";
import { createIcon, type IconName } from "../../../kit/icons";
import { itemTypePresentation, type PresentableItem } from "../../../note/types/presentation";
import type { MarkdownItem } from "../panel-items";
import { isCanvas, type OutlineItem } from "./outline-items";
import "./outline.css";

/**
 * A type that is missing here, such as "warning", is itself taken as the name of an icon by
 * iconOf.
 */
const ICONS: Readonly<Record<string, IconName | IconNode>> = {
  canvas: Frame,
  status: "time",
  note: "note",
  link: "link",
  search: "search",
  aggregate: ChartColumn,
  annotation: MessageSquareText,
  outline: "list",
};

/** The kind of sign that stands before a line. A note and a file have their own. */
export function outlineIconType({ row, state }: OutlineItem): string {
  if (!row) return state === "error" ? "warning" : "status";
  const { kind, type, target } = row;
  if (kind === "frame") return "canvas";
  if (kind === "status") return "status";
  // A target decides before the type does, so a card that points at a note gets the sign of a note
  // whatever its type is.
  if (target?.kind === "meta" || target?.kind === "block") return "note";
  if (target?.kind === "url") return "link";
  if (target?.kind === "asset") return "file";
  const named = {
    "search-widget": "search",
    "aggregate-widget": "aggregate",
    "link-card": "link",
    annotation: "annotation",
  };
  return named[type as keyof typeof named] ?? "outline";
}

/** What the look of a note is made from; null when the vault doesn't have it. */
export type TargetLook = (noteId: string) => PresentableItem | null;

/** Fills the element of a line. It may have shown another one before. */
export function updateOutlineElement(element: HTMLElement, item: OutlineItem, look?: TargetLook): void {
  const { row, state, name, expanded } = item;
  const type = outlineIconType(item);
  element.dataset["outlineType"] = type;
  element.classList.toggle("fp-canvas-outline-row--unavailable", row?.unavailable === true);
  element.classList.toggle("fp-canvas-outline-error", state === "error");
  element.classList.toggle("has-children", row?.kind === "frame");
  // Without the attribute a line can't be unfolded at all, while "false" says that it is folded.
  // Only frames carry a value.
  if (expanded === undefined) element.removeAttribute("aria-expanded");
  else element.setAttribute("aria-expanded", String(expanded));
  element.setAttribute("aria-label", name);
  element.title = row?.summary ? `${name} — ${row.summary}` : "";
  element.querySelector(".fp-file-name")!.textContent = shownText(name);
  element.querySelector(".fp-file-icon")!.replaceChildren(iconOf(item, type, look));
}

function iconOf({ row }: OutlineItem, type: string, look?: TargetLook): Node {
  const target = row?.target;
  const known =
    target?.kind === "asset"
      ? { path: target.path }
      : target?.kind === "meta" || target?.kind === "block"
        ? look?.(target.id)
        : null;
  // Null from the look, or no look at all, ends here as well, so a card whose note is gone still
  // gets the plain "note" icon.
  if (!known) return createIcon(ICONS[type] ?? (type as IconName), 14);
  return document.createRange().createContextualFragment(itemTypePresentation(known, 14).icon);
}

/** Gives the row of a canvas the button that unfolds it, and takes it from the row of another file. */
export function updateOutlineToggle(element: HTMLElement, item: { readonly kind: string }, expanded: boolean): void {
  const arrow = element.querySelector(".fp-arrow")!;
  if (!isCanvas(item)) {
    if (arrow.childElementCount > 0) arrow.replaceChildren();
    element.removeAttribute("aria-expanded");
    element.classList.remove("has-children", "fp-file--canvas-expanded");
    return;
  }
  const toggle = arrow.querySelector("button") ?? createToggle();
  // In a row that isn't in the document yet, a button that was found also counts as not connected.
  // It is then put back into the same arrow.
  if (!toggle.isConnected) arrow.replaceChildren(toggle);
  toggle.setAttribute("aria-label", `${expanded ? "Collapse" : "Expand"} ${(item as MarkdownItem).name} outline`);
  element.setAttribute("aria-expanded", String(expanded));
  element.classList.add("has-children");
  element.classList.toggle("fp-file--canvas-expanded", expanded);
}

/**
 * Kept out of the Tab order by its tabindex, though it can still be clicked.
 */
function createToggle(): HTMLButtonElement {
  return buildElement(
    "button",
    { type: "button", class: "fp-canvas-outline-toggle", tabindex: "-1" },
    createIcon("chevron-right", 12),
  );
}
