import { fileNameOf } from "../../../../shared/fs/paths";
import type { ShareContentPreview } from "../../../vault/data-layer/operations/sharing";

const REASONS: Readonly<Record<string, string>> = {
  "private-note": "private",
  "personal-inbox": "in your Inbox",
  "kept-here": "named by .quimbelignore",
  "duplicate-note-identity": "another note has the same id",
  "sidecar-owner-unavailable": "its note isn’t shared",
  "out-of-scope-target": "shows a note that isn’t shared",
  "private-sidecar-target": "shows a private note",
  "invalid-collaborative-links": "leads to notes that aren’t shared",
  "unsafe-asset": "shows a file that isn’t shared",
  "unsafe-url": "has a link that could start something",
  "unsafe-cache": "remembers words of a note that isn’t shared",
  "note-identity-changed": "its id has changed",
  "malformed-note": "can’t be read",
  "mime-mismatch": "isn’t what its name says",
  oversized: "too large",
  "sidecar-too-large": "too large",
  unreadable: "can’t be read",
};
const MOST_NAMES = 5;

/** In a few words, why a file of a shared folder isn't shared. */
export function reasonForStaying(code: string): string {
  return REASONS[code] ?? "a kind of file that isn’t shared";
}

/** Says what of a folder stays on the owner's devices, and why. */
export function describeHeldBack(heldBack: ShareContentPreview["heldBack"]): string {
  const names = heldBack
    .slice(0, MOST_NAMES)
    .map(({ path, code }) => `${fileNameOf(path)} (${reasonForStaying(code)})`);
  const more = heldBack.length - names.length;
  if (more > 0) names.push(more === 1 ? "one more" : `${more} more`);
  return `These stay with you: ${names.join(", ")}.`;
}
