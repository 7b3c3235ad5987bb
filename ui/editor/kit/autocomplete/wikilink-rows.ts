/*
 * Turns link targets into the buttons of a menu list. A candidate is first reduced to three plain
 * parts, a title, a badge and a list of details, and one shared builder makes the DOM from them.
 * Rows that don't stem from a candidate can use that builder directly. Nothing is kept between
 * calls, so a change of selection needs a new row or a new attribute on the old one.
 */
import { buildElement } from "../../../kit/build-element";
import { BUILT_IN_NOTE_TYPES } from "../../../note/types/builtins";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import type { LinkCandidate } from "../contracts/link-policy";
import "../menu-tooltips.css";

export interface LinkRow {
  readonly title: string;
  readonly badge: string;
  /** Where it stands, and what else is to be said. */
  readonly details: readonly string[];
}

export interface LinkRowOptions {
  readonly selected?: boolean;
  readonly detail?: string;
  /** Tells notes of one title in one folder apart. */
  readonly vault?: Pick<VaultDataLayer, "shownPlaceOf"> | null;
}

/** One row of a list of link targets. */
export function renderWikilinkItem(
  candidate: LinkCandidate,
  { selected = false, detail = "", vault = null }: LinkRowOptions = {},
): HTMLElement {
  // Only a missing filename falls back to the title; an empty one stays, since ?? passes over null
  // and undefined alone.
  const title = candidate.kind === "asset" ? (candidate.filename ?? candidate.title) : candidate.title;
  const row = renderLinkRow({
    title,
    badge: wikilinkTypeBadge(candidate),
    details: [locationOf(candidate, vault), detail],
  });
  // The builder starts each row as unselected, so this has to come after it.
  row.setAttribute("aria-selected", String(selected));
  return row;
}

export function renderLinkRow({ title, badge, details }: LinkRow): HTMLElement {
  // Empty details drop out before joining: "home" and "" give "home" without a stray separator.
  // With none left, the path span isn't built.
  const path = details.filter(Boolean).join(" · ");
  return buildElement(
    "button",
    { type: "button", class: "cm-wikilink-menu-item", "aria-selected": "false" },
    buildElement(
      "span",
      { class: "cm-wikilink-menu-title-row" },
      buildElement("span", { class: "cm-wikilink-menu-title", text: title }),
      badge && buildElement("span", { class: "cm-wikilink-menu-type", text: badge }),
    ),
    path && buildElement("span", { class: "cm-wikilink-menu-path", text: path }),
  );
}

/** What kind of thing a link would lead to, in a word. */
export function wikilinkTypeBadge(candidate: LinkCandidate): string {
  if (candidate.kind === "asset") {
    // The last dot decides: "plan.v2.pdf" gives "PDF". A name that ends in a dot leaves nothing,
    // and "FILE" steps in.
    return extensionOf(candidate, candidate.filename ?? candidate.title ?? candidate.id ?? "").toUpperCase() || "FILE";
  }
  const { type } = candidate;
  const builtin = BUILT_IN_NOTE_TYPES.find((known) => known.type === type);
  // A type that isn't built in is shown just as it is written. The kind counts only when there is
  // no type.
  return builtin?.label ?? type ?? (candidate.kind === "drawing" ? "Drawing" : "Note");
}

function locationOf(candidate: LinkCandidate, vault: LinkRowOptions["vault"]): string {
  const { id, kind, subdir = "" } = candidate;
  // Without an id, or when the vault has no place to show, the plain folder is used.
  const place = (id && vault?.shownPlaceOf(id, subdir)) || subdir;
  const what =
    kind === "asset"
      ? (extensionOf(candidate, candidate.filename ?? "") || "file").toUpperCase()
      : kind === "drawing"
        ? "drawing"
        : "";
  return [place, what].filter(Boolean).join(" · ");
}

/** A name without a dot counts as a whole. */
function extensionOf(candidate: LinkCandidate, name: string): string {
  return String(candidate["extension"] || name.slice(name.lastIndexOf(".") + 1));
}
