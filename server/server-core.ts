import { Accounts } from "./accounts/accounts";
import { Vaults } from "./accounts/vaults";
import { BlobGrants } from "./blobs/blob-grants";
import type { BlobStore } from "./blobs/blob-store";
import { Calendars } from "./calendar/calendars";
import type { CalendarProviderSettings } from "./calendar/provider-settings";
import type { SendMail } from "./mail/mail";
import type { World } from "./ports";
import { AccountRecords } from "./records/account-records";
import type { RecordsDatabase } from "./records/database";
import { StreamRecords } from "./records/stream-records";
import { VaultRecords } from "./records/vault-records";
import { RevisionRules } from "./streams/revision-rules";
import { createRoom } from "./streams/room";
import type { Turns } from "./sync/peer";
import { VaultLines } from "./sync/vault-lines";

export interface CoreOptions {
  /** `openRecords(":memory:")` where nothing has to last. */
  readonly database: RecordsDatabase;
  readonly blobs: BlobStore;
  readonly world: World;
  readonly turns: Turns;
  readonly sendMail: SendMail;
  /** Where people reach the server. */
  readonly address: string;
  readonly hasWaitlist?: boolean;
  /** Seals what others gave in trust: without it, the records don't open their calendars. */
  readonly key: Uint8Array;
  /** None unless given. */
  readonly calendarProviders?: CalendarProviderSettings;
  /** What is free on the disk. */
  freeBytes(): number;
  /** Told of what must not happen. */
  onError(error: unknown): void;
}

/**
 * All that the server does, without a socket or a port: devices in the same process get the very same answers. Calls go
 * to `accounts` and `vaults`, and frames to the lines that `lines` opens.
 */
export interface ServerCore {
  readonly accounts: Accounts;
  readonly vaults: Vaults;
  readonly calendars: Calendars;
  readonly lines: VaultLines;
  readonly grants: BlobGrants;
  readonly blobs: BlobStore;
  readonly streams: StreamRecords;
  readonly world: World;
}

export function createServerCore(options: CoreOptions): ServerCore {
  const { database, blobs, world, turns, sendMail, address, hasWaitlist = false, freeBytes, onError } = options;
  const { key, calendarProviders: providers = {} } = options;
  const streams = new StreamRecords(database);
  const accounts = new Accounts({ records: new AccountRecords(database), world, sendMail, address, hasWaitlist });
  const vaults = new Vaults({ records: new VaultRecords(database), streams, world });
  const roomFor = createRoom({ records: streams, world, freeBytes });
  const rules = new RevisionRules(streams, world, roomFor);
  const grants = new BlobGrants(address, world);
  const context = { records: streams, rules, roomFor, grants, world, turns };
  const lines = new VaultLines({ accounts, vaults, context, onError });
  const ownerOf = (vaultId: string) => vaults.ownerOf(vaultId);
  const calendars = new Calendars({ database, world, key, providers, address, ownerOf, onError });
  return { accounts, vaults, calendars, lines, grants, blobs, streams, world };
}
