/*
 * Supplies the fixed data behind arranging: the menu entries, which carry a command and for some a
 * sort as the request to run, and the sentences for arrangements that are blocked. The arrange
 * operation takes such a request and looks up the sentence by the reason it gets back.
 */
import type { IconName } from "../../../ui/kit/icons";
import type { CanvasArrangeRequest } from "../contracts/editor";
import type { ArrangeBlockedReason } from "./arrange-selection";

/** An entry of the menu that arranges a selection. */
export interface ArrangeMenuEntry extends CanvasArrangeRequest {
  /**
   * Tells entries apart where the command can't: three of them share "sort" and differ in their
   * field.
   */
  readonly id: string;
  readonly label: string;
  readonly icon?: IconName;
}

export const ARRANGE_MENU: readonly ArrangeMenuEntry[] = [
  { id: "row", label: "Row", command: "row" },
  { id: "column", label: "Column", command: "column" },
  { id: "grid", label: "Grid", command: "grid" },
  { id: "stack", label: "Stack", command: "stack" },
  { id: "diagonalStack", label: "Diagonal stack", command: "diagonalStack" },
  { id: "shuffle", label: "Shuffle…", command: "shuffle" },
  { id: "sort-title", label: "Sort by title", command: "sort", sort: { field: "title", direction: "asc" } },
  { id: "sort-newest", label: "Sort by newest first", command: "sort", sort: { field: "modified", direction: "desc" } },
  { id: "sort-property", label: "Sort by property…", command: "sort", sort: { field: "property", direction: "asc" } },
];

/**
 * Keyed by the reason type, so a new reason doesn't compile until it has a sentence here.
 */
export const ARRANGE_REASONS: Readonly<Record<ArrangeBlockedReason, string>> = {
  "too-few": "Select at least two cards that aren't locked.",
  "too-many": "Too many cards are selected to sort them at once.",
  "spans-frames": "Select cards of one frame, or none in a frame, to lay them out together.",
  "unknown-command": "These cards can't be arranged.",
};
