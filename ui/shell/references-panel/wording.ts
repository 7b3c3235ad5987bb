/*
 * Turns reference records and check states into the words that the panel shows. Fixed tables cover
 * the known kinds, cards and problems, and the functions add fallbacks for what the tables lack.
 * Nothing here keeps state, so the same input gives the same text.
 */
import { assetOpenRoute } from "../../../shared/asset-viewer-registry/built-in";
import type {
  CanvasCardDescriptor,
  CanvasDetailProblem,
  ReferenceKind,
  ReferenceRow,
  ReferenceStatus,
} from "../../vault/references/records";

/**
 * The table is partial: a kind without an entry is shown by its own name. "canvas-card" is absent
 * because `kindLabel` takes its words from the type of the card.
 */
const KIND_LABELS: Readonly<Partial<Record<ReferenceKind, string>>> = {
  wikilink: "Link",
  "wiki-image": "Embed",
  "markdown-link": "Link",
  "markdown-image": "Image",
  "pdf-annotation": "PDF annotation",
  "reference-property": "Property",
  "image-property": "Image property",
  "drawing-card": "Drawing card",
  "block-image": "Image block",
  "import-source": "Import source",
  "ink-link": "Handwritten link",
};

const CARD_LABELS = { file: "Canvas card", paragraph: "Canvas paragraph", section: "Canvas section" } as const;

const EMPTY_CARD_TEXTS = { file: "File card", paragraph: "Paragraph", section: "Section heading" } as const;

const PROBLEMS: Readonly<Record<CanvasDetailProblem, string>> = {
  "missing-anchor": "Paragraph no longer found",
  "anchor-not-heading": "Section heading no longer found",
  "duplicate-anchor": "Several paragraphs have this name",
  "source-unavailable": "Local source unavailable",
  "target-unavailable": "Local source unavailable",
  "source-too-large": "Preview too large; open source",
  "target-too-large": "Preview too large; open source",
};

/**
 * `card` can be passed when more is known than the row holds; otherwise the row's own card counts.
 * With neither, a canvas card is labelled as a file card.
 */
export function kindLabel(row: ReferenceRow, isFlat: boolean, card = row.canvasCard): string {
  const { target } = row;
  // Properties that name other files by their paths are known under the same kind.
  const isOtherFile =
    row.kind === "image-property" && target.kind === "path" && assetOpenRoute(target.path) !== "image";
  // An image property whose path doesn't open as an image is therefore labelled "Property" and not
  // "Image property".
  const kind = isOtherFile ? "reference-property" : row.kind;
  const label = kind === "canvas-card" ? CARD_LABELS[card?.type ?? "file"] : (KIND_LABELS[kind] ?? kind);
  // The flat form drops a closing "card": "Drawing card" becomes "Drawing", while "Canvas
  // paragraph" stays whole. The lookbehind lets a match begin only at the start of a run of
  // spaces.
  return isFlat ? label.replace(/(?<!\s)\s+card$/, "") : label;
}

/** What stands for a reference until more is known of it. */
export function referenceText(row: ReferenceRow): string {
  // A file card gets the fixed text even if the row has a label. For the others an empty label
  // counts as none, and the locator takes its place.
  return row.canvasCard?.type === "file" ? EMPTY_CARD_TEXTS.file : row.label || row.locator;
}

export function emptyCardText(card: CanvasCardDescriptor): string {
  return EMPTY_CARD_TEXTS[card.type];
}

export function canvasProblemText(reason: CanvasDetailProblem): string {
  return PROBLEMS[reason] ?? "Could not load preview";
}

/** How far the check of the vault's references can be relied on. Empty when there is nothing to add. */
export function referenceCheckStatusText(status?: ReferenceStatus | null): string {
  // A missing status reads like a check still under way, so that nobody takes an empty list for a
  // final answer.
  if (!status || status.state === "unprepared" || status.state === "indexing") return "Checking references…";
  if (status.state === "ready") {
    switch (status.coverage) {
      case "checking":
        return "Checking external changes…";
      case "incomplete":
        return "Couldn’t finish checking external changes. More references may exist.";
      case "unknown":
        return "External changes have not been checked. More references may exist.";
      default:
        return "";
    }
  }
  // States other than the three above end here, where the counts tell what the check could not
  // cover.
  const { failedSources: failed, unsupportedSources: unsupported } = status;
  // One failed and two unsupported sources give "1 unreadable file and 2 files with unsupported
  // content". A count of zero yields `false`, which the filter drops.
  const parts = [
    failed > 0 && `${failed} unreadable ${filesWord(failed)}`,
    unsupported > 0 && `${unsupported} ${filesWord(unsupported)} with unsupported content`,
  ].filter(Boolean);
  if (parts.length === 0) return "Couldn’t finish checking references. More references may exist.";
  return `Couldn’t fully check ${parts.join(" and ")}. More references may exist.`;
}

function filesWord(count: number): string {
  return count === 1 ? "file" : "files";
}
