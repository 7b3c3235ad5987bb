/*
 * Bundles the server's parts that lines have in common: `ShareLine` takes this one object from its
 * hub, so that its lines share the same records, write queue and grants.
 */
import type { BlobGrants } from "../blobs/blob-grants";
import type { World } from "../ports";
import type { StreamRecords } from "../records/stream-records";
import type { RevisionRules, RoomFor } from "../streams/revision-rules";
import type { Turns } from "./peer";
import type { WriteQueue } from "./write-queue";

/** What every line has of the server. */
export interface LineContext {
  readonly records: StreamRecords;
  readonly rules: RevisionRules;
  readonly roomFor: RoomFor;
  readonly grants: BlobGrants;
  readonly writes: WriteQueue;
  readonly world: World;
  readonly turns: Turns;
}
