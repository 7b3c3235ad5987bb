import { ACCOUNT_LIMITS, LIFETIMES } from "../shared/account/limits";
import type { BlobStore } from "./blobs/blob-store";
import type { Calendars } from "./calendar/calendars";
import type { World } from "./ports";
import { AccountRecords } from "./records/account-records";
import { CleanupRecords } from "./records/cleanup-records";
import type { RecordsDatabase } from "./records/database";
import { InviteRecords } from "./records/invite-records";
import { StreamRecords } from "./records/stream-records";
import { VaultRecords } from "./records/vault-records";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** Devices may still ask for what was just replaced. */
const CONTENT_MS = DAY;
/** Clients may still refer to a blob that they sent long ago. */
const BLOB_MS = 30 * DAY;
/** An account that is full keeps what it has replaced only as long as that may be on its way to a device. */
const CONTENT_MS_WHEN_FULL = 3 * MINUTE;
/** Blobs take longer to fetch, and a backup that has the older revision needs its blob, too. */
const BLOB_MS_WHEN_FULL = 3 * HOUR;
/** A file that is still coming has no record yet. The server gives it an hour. */
const UPLOAD_MS = 2 * HOUR;
/** A device that was away for longer counts on there being so many. */
const REVISIONS_PER_PATH = ACCOUNT_LIMITS.maxLineageAncestors;

export interface CleanupOptions {
  readonly database: RecordsDatabase;
  readonly blobs: BlobStore;
  readonly world: World;
  readonly calendars: Pick<Calendars, "feeds">;
  /** Goes through steps while others get their turns. */
  inTurns(steps: Iterable<unknown>): Promise<void>;
}

/** Makes room in the account of a stream, which is full. */
export function removeReplaced(records: CleanupRecords, stream: number, now: number): Generator<void, void> {
  return records.removeReplaced(stream, { contents: now - CONTENT_MS_WHEN_FULL, blobs: now - BLOB_MS_WHEN_FULL });
}

/** Takes away what nobody needs any more. It runs every hour. */
export async function cleanUp({ database, blobs, world, calendars, inTurns }: CleanupOptions): Promise<void> {
  const records = new CleanupRecords(database);
  const streams = new StreamRecords(database);
  const now = world.now();
  new AccountRecords(database).removeExpired(now);
  new VaultRecords(database).removeExpired(now);
  await inTurns(calendars.feeds.tidy());
  // Until then whoever follows an old invitation hears that it has expired.
  new InviteRecords(database).removeExpired(now - LIFETIMES.invitation);
  await inTurns(records.removeStreams());
  await inTurns(records.removeUnsharedFiles(now));
  await inTurns(records.shortenHistories(REVISIONS_PER_PATH));
  await inTurns(records.removeContents(now - CONTENT_MS));
  await inTurns(records.removeBlobs(now - BLOB_MS));
  await blobs.sweep(now - UPLOAD_MS, (stream, hash) => streams.blobSize(stream, hash) !== undefined);
}
