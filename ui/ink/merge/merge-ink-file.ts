/*
 * Merges page files as bytes: it parses them, has the sheets merged and returns one of the given
 * files, a newly encoded one with the versions to back up, or a conflict. What goes wrong while
 * parsing, merging or encoding becomes a conflict as well, so callers get an answer instead of an
 * exception.
 */
import { InkFormatError } from "../../records/ink/errors";
import { encodeInkDocument, parseInkDocument } from "../../records/ink/ink-document";
import type { HandwritingMerger, MergeOutcome, MergeRequest } from "../../records/sync/merge-outcome";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { mergeInkSheets } from "./merge-sheets";
import { sameInk } from "./same-ink";

/** Brings two versions of a page's file together. */
export function mergeInkFile({ base, ours, theirs, isBaseUnknown }: MergeRequest): MergeOutcome {
  const conflict = (codes: readonly string[]): MergeOutcome => {
    return { kind: "conflict", reason: `ink: ${[...new Set(codes)].join(", ")}`, conflictBytes: theirs };
  };
  try {
    // Without a base, only two pages with the same content can still come out clean.
    const before = base.length === 0 || isBaseUnknown ? null : parseInkDocument(base);
    const [left, right] = [parseInkDocument(ours), parseInkDocument(theirs)];
    const merged = mergeInkSheets(before, left, right);
    if (merged.status === "conflict") return conflict(merged.reasons.map(({ code }) => code));
    // If the result equals one side, that file's own bytes are returned: nothing is encoded anew
    // and no backup is asked for.
    if (sameInk(merged.sheet, right)) return { kind: "clean", bytes: theirs };
    if (sameInk(merged.sheet, left)) return { kind: "clean", bytes: ours };
    const versions = [ours, theirs, base].filter((bytes) => bytes.length > 0);
    // Ours leads the list and becomes the main backup; the others follow as additional ones, with
    // equal bytes listed once.
    const [first, ...others] = versions.filter(
      (bytes, at) => !versions.slice(0, at).some((one) => sameBytes(one, bytes)),
    );
    const additional = others.map((bytes) => ({ bytes, reason: "Preserve exact ink merge evidence" }));
    const localBackup = {
      bytes: first!,
      reason: "Preserve exact ink branch before semantic merge",
      required: true,
      ...(additional.length > 0 && { additional }),
    };
    return { kind: "clean", bytes: encodeInkDocument(merged.sheet), localBackup };
  } catch (error) {
    return conflict([error instanceof InkFormatError ? error.code : "invalid-input"]);
  }
}

/** Why these versions may not take each other's place unseen: one is no page, or they are different ones. */
export function checkInkContent(...versions: readonly (Uint8Array | null)[]): string | null {
  const ids = new Set<string>();
  for (const bytes of versions) {
    // A null version is passed over, so it neither fails the check nor counts as another page.
    if (!bytes) continue;
    try {
      ids.add(parseInkDocument(bytes).id);
    } catch (error) {
      return `ink: ${error instanceof InkFormatError ? error.code : "invalid-input"}`;
    }
  }
  return ids.size > 1 ? "ink: sheet-identity" : null;
}

export const handwritingMerger: HandwritingMerger = { check: checkInkContent, merge: mergeInkFile };
