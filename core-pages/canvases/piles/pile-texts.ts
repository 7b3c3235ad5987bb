/*
 * Holds the sentences that tell people about piles: why a plan was refused, and what an action has
 * done. The reasons are typed as a complete record, so a new PileReason doesn't compile until it
 * has its sentence here.
 */
import { countOf } from "../../../shared/count-of";
import type { PileAction } from "../contracts/node-data";
import type { PileReason } from "../contracts/patch";

export const PILE_REASONS: Readonly<Record<PileReason, string>> = {
  "too-few": "Select at least two cards that aren't locked.",
  "spans-frames": "Select cards of one frame, or none in a frame, to pile them.",
  missing: "This pile is no longer on the canvas.",
  "locked-pile": "This pile is locked. Unlock it first.",
  "already-expanded": "This pile is already expanded.",
  "already-collapsed": "This pile is already collapsed.",
  "nothing-to-add": "None of these cards can join the pile.",
};

/** What people who listen to the screen hear once something was done with a pile. */
export function pileAnnouncement(action: PileAction, count: number): string {
  // The caller passes the number of members from before the action.
  const cards = countOf(count, "card");
  switch (action) {
    case "expand":
      return `Pile expanded, ${cards}`;
    case "grid":
      return `Pile laid out in a grid, ${cards}`;
    case "collapse":
      return `Pile collapsed, ${cards}`;
    case "dissolve":
      return `Pile dissolved, ${cards} on the canvas`;
    case "take":
      return "Top card taken out of the pile";
    case "remove-member":
      return "Card taken out of the pile";
    // Fanning out and exporting have no sentence here: runCanvasPileAction returns before it would
    // ask for one.
    default:
      return "";
  }
}
