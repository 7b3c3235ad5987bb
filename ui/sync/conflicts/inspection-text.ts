/*
 * Turns the result of an inspection into plain sentences: one summary, and one line for each entry
 * that was kept. The conflict report prints both. Everything is derived from the inspection passed
 * in, so the wording can change without touching how versions are compared. Strings taken from the
 * compared files go through quote, which keeps them short and on one line.
 */
import { countOf } from "../../../shared/count-of";
import {
  CANVAS_CHANGE_CATEGORIES,
  type ConflictInspection,
  type ConflictInspectionEntry,
  type OpaqueReason,
} from "../../records/sync/conflict-inspection";

const OPAQUE: Readonly<Record<OpaqueReason, string>> = {
  "evidence-unavailable": "One of the versions is not kept on this device.",
  "input-too-large": "The versions are too large to be compared here.",
  "invalid-utf8": "One of the versions is no text.",
  "malformed-json": "One of the versions is damaged.",
  "unsupported-format": "Files of this kind can't be compared word by word.",
  "invalid-ink": "One of the versions is no page of handwriting.",
};

const CHANGES = ["added", "removed", "changed", "type-changed"] as const;

const NO_DIFFERENCES = "No differences were found.";

/** What differs, in one sentence. */
export function summarizeInspection(inspection: ConflictInspection): string {
  if (inspection.kind === "opaque") return OPAQUE[inspection.reason];
  if (inspection.kind === "ink") {
    // A null count stands for a side without a file and is shown as "none"; a page with 0 strokes
    // keeps its 0.
    const [local, incoming] = [inspection.localStrokes, inspection.incomingStrokes].map((count) => count ?? "none");
    return `Ink review: local ${local} strokes; incoming ${incoming} strokes. Incompatible edits need review.`;
  }
  const { kind, entries, total } = inspection;
  // Counts entries by name in the order of the given list, and leaves out names that don't occur.
  const parts = (names: readonly string[], nameOf: (entry: ConflictInspectionEntry) => string | null) =>
    names.flatMap((name) => {
      const count = entries.filter((entry) => nameOf(entry) === name).length;
      return count > 0 ? [`${count} ${name}`] : [];
    });
  if (kind === "canvas") {
    const found = parts(CANVAS_CHANGE_CATEGORIES, (entry) => (entry.kind === "canvas-change" ? entry.category : null));
    return found.length > 0 ? `Canvas differences: ${found.join(", ")}.` : NO_DIFFERENCES;
  }
  // The first differences are kept before any are dropped, so no entries means that none were
  // counted.
  if (entries.length === 0) return NO_DIFFERENCES;
  const found = parts(CHANGES, ({ change }) => change).join(", ");
  // The total covers all counted differences, but the parts cover the kept entries: with 75
  // differences and 60 entries, the parts add up to 60.
  return `${total} ${total === 1 ? "difference" : "differences"} (${found}).`;
}

/** One difference as a line of a report about a note, or about another file. */
export function describeInspectionEntry(entry: ConflictInspectionEntry, isNote: boolean): string {
  switch (entry.kind) {
    case "file-presence":
      return `The ${isNote ? "note" : "file"} itself: ${entry.change}`;
    case "markdown-property":
      return `Markdown property ${quote(entry.property)}: ${entry.change}`;
    case "body-hunk": {
      const { oursStartLine, theirsStartLine, lineCount } = entry;
      return `Text near line ${oursStartLine} of your version and line ${theirsStartLine} of the other one (${countOf(lineCount, "line")})`;
    }
    case "json-change":
      // The pointer of the whole document is the empty string, which is shown as "/".
      return `JSON ${quote(entry.pointer || "/")}: ${entry.change}`;
    case "json-array-summary":
      return `JSON array ${quote(entry.pointer || "/")}: ${entry.reason}`;
    case "canvas-change":
      return `Canvas ${entry.category} ${quote(entry.pointer || "/")}`;
  }
}

const MAX_SHOWN = 200;

/** Names come from files: whatever they hold, they stay in their line. */
function quote(text: string): string {
  // JSON.stringify escapes line breaks and quotation marks, so a name can't begin a new line in
  // the report. A cut name ends in an ellipsis.
  return JSON.stringify(text.length > MAX_SHOWN ? `${text.slice(0, MAX_SHOWN)}…` : text);
}
