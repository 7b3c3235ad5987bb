import type { StoredRevision, StreamRecords } from "../records/stream-records";

/** Room for the members of a revision and a frame besides the long ones. */
export const FRAME_OVERHEAD = 1024;

/** The sealed content of a revision as frames carry it. */
export function readContent(records: StreamRecords, { contentId }: StoredRevision): string | null {
  return contentId === null ? null : (records.content(contentId)?.toString("base64") ?? null);
}
