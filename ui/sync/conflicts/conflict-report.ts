import { toBase64 } from "../../../shared/base64";
import type { SyncConflictRecord } from "../records/conflict";
import { REPORT_ID_LINE, REPORT_SECTION_START } from "../records/conflict";
import type { ConflictEvidenceSide } from "../records/conflict-inspection";
import type { ConflictVersions } from "./evidence";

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
    "",
    "### Exact recovery evidence",
    "",
    "Available branch bytes are stored as base64 so they can be recovered exactly.",
    ...branch("Base", versions.ancestor),
    ...branch("Local", versions.local),
    ...branch("Incoming", versions.incoming),
    "",
  ];
  return REPORT_SECTION_START + lines.join("\n");
}

function branch(label: string, side: ConflictEvidenceSide): string[] {
  const lines = ["", `#### ${label}`, "", `- Availability: \`${side.availability}\``];
  if (side.availability === "absent") return lines;
  if (side.availability === "unavailable") {
    return [...lines, `- Reason: \`${side.reason}\``, `- Byte length: \`${side.byteLength ?? "unknown"}\``];
  }
  const content = toBase64(side.bytes).match(new RegExp(`.{1,${BASE64_LINE_LENGTH}}`, "g")) ?? [];
  const form = ["- Encoding: `base64`", `- Byte length: \`${side.bytes.length}\``];
  return [...lines, ...form, "", "```base64", ...content, "```"];
}
