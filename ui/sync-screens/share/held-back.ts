import { fileNameOf } from "../../../shared/fs/paths";
import { SHARE_REFUSALS } from "../../records/sync/share-refusals";
import type { ShareContentPreview } from "../../vault/data-layer/operations/sharing";

const MOST_NAMES = 5;

/** Says what sharing writes into notes that other programs made. */
export function describeAdopted(count: number): string {
  if (count === 0) return "";
  const subject = count === 1 ? "One note of another program gets" : `${count} notes of other programs get`;
  return `${subject} an id, a title and dates among their properties, so that everybody has the same note.`;
}

/** Says what of a folder stays on the owner's devices, and why. */
export function describeHeldBack(heldBack: ShareContentPreview["heldBack"]): string {
  if (heldBack.length === 0) return "";
  const names = heldBack
    .slice(0, MOST_NAMES)
    .map(({ path, code }) => `${fileNameOf(path)} (${SHARE_REFUSALS[code].text})`);
  const more = heldBack.length - names.length;
  if (more > 0) names.push(more === 1 ? "one more" : `${more} more`);
  return `These stay with you: ${names.join(", ")}.`;
}
