/*
 * Renders a sync conflict as Markdown: a header for a new report, and for each conflict a section
 * with its metadata, a readable list of differences and the bytes of its versions. reportSection
 * lets inspection.ts compare the versions and inspection-text.ts put the result in words. The id
 * line is built in one function because record-conflict.ts and report-file.ts look for exactly
 * that text to find a section again. No files are read or written here; callers append the
 * returned strings.
 */
import { toBase64 } from "../../../shared/base64";
import { countOf } from "../../../shared/count-of";
import type { SyncConflictRecord } from "../../records/sync/conflict";
import { REPORT_ID_LINE, REPORT_SECTION_START } from "../../records/sync/conflict";
import type { ConflictEvidenceSide } from "../../records/sync/conflict-inspection";
import { syncedFileKind } from "../../records/sync/path-kinds";
import type { ConflictVersions } from "./evidence";
import { inspectConflictEvidence } from "./inspection";
import { describeInspectionEntry, summarizeInspection } from "./inspection-text";

const BASE64_LINE_LENGTH = 76;

/** How a section of a report names the conflict that it is about. */
export function idLineOf(conflictId: string): string {
  return `${REPORT_ID_LINE}\`${conflictId}\``;
}

export function reportHeader(path: string): string {
  return `# Sync conflicts of ${path}\n\nTwo devices changed this file in ways that can't be joined by themselves. Both versions are kept below until you choose.\n`;
}

/** One conflict as people read it, and the exact bytes of its versions. */
export function reportSection(path: string, conflict: SyncConflictRecord, versions: ConflictVersions): string {
  const lines = [
    new Date(conflict.createdAt).toISOString(),
    "",
    idLineOf(conflict.conflictId),
    `- Kind: \`${conflict.kind}\``,
    `- Reason: \`${conflict.reason}\``,
    `- Remote revision: \`${conflict.remoteRevId}\``,
    `- Source path: \`${path}\``,
    ...inspectionLines(path, versions),
    "",
    "### Exact recovery evidence",
    "",
    "Available branch bytes are stored as base64 so they can be recovered exactly.",
    ...branch("Base", versions.ancestor),
    ...branch("Local", versions.local),
    ...branch("Incoming", versions.incoming),
    "",
  ];
  // The marker stands directly before the date, and the last empty line ends the section with a
  // newline, so sections can be appended one after another and split at the marker again.
  return REPORT_SECTION_START + lines.join("\n");
}

/** What differs, for whoever reads the report without the application. */
function inspectionLines(path: string, versions: ConflictVersions): string[] {
  // A local or incoming version that evidenceForReport left out makes this opaque with
  // "evidence-unavailable", and the section then lists no changes.
  const inspection = inspectConflictEvidence(path, versions);
  const { kind } = inspection;
  // Opaque and ink results carry no entries, so they are reported as 0 of 0 and not truncated.
  const { entries, total, truncated } =
    "entries" in inspection ? inspection : { entries: [], total: 0, truncated: false };
  const phrases = [
    evidencePhrase("Base", versions.ancestor),
    evidencePhrase("Ours", versions.local),
    evidencePhrase("Theirs", versions.incoming),
  ];
  return [
    `- Adapter route: \`${syncedFileKind(path)}\``,
    `- Format: \`${kind}\``,
    `- Semantic review: \`${kind === "opaque" ? "unavailable" : "available"}\``,
    `- Evidence: ${phrases.join("; ")}`,
    `- Summary: ${summarizeInspection(inspection)}`,
    `- Inspection truncated: \`${truncated ? "yes" : "no"}\``,
    `- Report entries: ${entries.length} of ${total}`,
    ...(entries.length > 0 ? ["", "### Changes", ""] : []),
    ...entries.map((entry) => `- ${describeInspectionEntry(entry, kind === "markdown")}`),
    ...(truncated ? ["- Additional bounded inspection entries are available in the app."] : []),
  ];
}

function evidencePhrase(label: string, side: ConflictEvidenceSide): string {
  // An available version shows its size; otherwise the availability word itself is shown, as in
  // "Base absent".
  return `${label} ${side.availability === "available" ? countOf(side.bytes.length, "byte") : side.availability}`;
}

function branch(label: string, side: ConflictEvidenceSide): string[] {
  const lines = ["", `#### ${label}`, "", `- Availability: \`${side.availability}\``];
  // An absent version has nothing more to tell. An unavailable one still gives its reason, and
  // "unknown" where its length is null.
  if (side.availability === "absent") return lines;
  if (side.availability === "unavailable") {
    return [...lines, `- Reason: \`${side.reason}\``, `- Byte length: \`${side.byteLength ?? "unknown"}\``];
  }
  // Cuts the base64 text into lines of at most 76 characters: 136 characters become lines of 76
  // and 60. An empty version matches nothing, so the fallback leaves an empty block.
  const content = toBase64(side.bytes).match(new RegExp(`.{1,${BASE64_LINE_LENGTH}}`, "g")) ?? [];
  const form = ["- Encoding: `base64`", `- Byte length: \`${side.bytes.length}\``];
  return [...lines, ...form, "", "```base64", ...content, "```"];
}
