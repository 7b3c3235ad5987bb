import { fileNameOf } from "../../../../shared/fs/paths";
import type { ShareContentPreview } from "../../../vault/data-layer/operations/sharing";

const REASONS: Readonly<Record<string, string>> = {
  "private-note": "private",
  "duplicate-note-identity": "another note has the same id",
  "sidecar-owner-unavailable": "its note isn’t shared",
  "out-of-scope-target": "shows a note that isn’t shared",
  "private-sidecar-target": "shows a private note",
  "invalid-collaborative-links": "leads to notes that aren’t shared",
  "unsafe-asset": "shows a file that isn’t shared",
  "unsafe-url": "has a link that could start something",
  "unsafe-cache": "remembers words of a note that isn’t shared",
  oversized: "too large",
  "sidecar-too-large": "too large",
  unreadable: "can’t be read",
};
const MOST_NAMES = 5;

/** Says what of a folder stays on the owner's devices, and why. */
export function describeHeldBack(heldBack: ShareContentPreview["heldBack"]): string {
  const names = heldBack
    .slice(0, MOST_NAMES)
    .map(({ path, code }) => `${fileNameOf(path)} (${REASONS[code] ?? "a kind of file that isn’t shared"})`);
  const more = heldBack.length - names.length;
  if (more > 0) names.push(more === 1 ? "one more" : `${more} more`);
  return `These stay with you: ${names.join(", ")}.`;
}
