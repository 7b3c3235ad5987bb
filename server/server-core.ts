import { isShareClientFrame } from "../shared/account/share-frames";
import { isVaultClientFrame } from "../shared/account/vault-frames";
import { Accounts } from "./accounts/accounts";
import { Vaults } from "./accounts/vaults";
import { BlobGrants } from "./blobs/blob-grants";
import type { BlobStore } from "./blobs/blob-store";
import { Calendars } from "./calendar/calendars";
import type { CalendarProviderSettings } from "./calendar/provider-settings";
import { removeReplaced } from "./cleanup";
import type { SendMail } from "./mail/mail";
import type { World } from "./ports";
import { AccountRecords } from "./records/account-records";
import { CleanupRecords } from "./records/cleanup-records";
import type { RecordsDatabase } from "./records/database";
import { InviteRecords } from "./records/invite-records";
import { ShareRecords } from "./records/share-records";
import { SharingKeyRecords } from "./records/sharing-key-records";
import { StreamRecords } from "./records/stream-records";
import { VaultRecords } from "./records/vault-records";
import { Invitations } from "./shares/invitations";
import { KeyRotations } from "./shares/key-rotations";
import { Shares } from "./shares/shares";
import { SharingKeys } from "./shares/sharing-keys";
import { RevisionRules, type RoomFor, type StoragePlace } from "./streams/revision-rules";
import { createRoom } from "./streams/room";
import type { Turns } from "./sync/peer";
import { ShareLines } from "./sync/share-lines";
import type { OpenLine } from "./sync/sync-socket";
import { VaultLines } from "./sync/vault-lines";
import { WriteQueue } from "./sync/write-queue";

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
  /** Whether e-mails reach people. Accounts have little room then until their addresses are confirmed. */
  readonly hasMail?: boolean;
  /** Seals what others gave in trust: without it, the records don't open their calendars. */
  readonly key: Uint8Array;
  /** None unless given. */
  readonly calendarProviders?: CalendarProviderSettings;
  /** What is free on the disk. */
  freeBytes(place: StoragePlace): number;
  /** Told of what must not happen. */
  onError(error: unknown): void;
}

/**
 * All that the server does, without a socket or a port: devices in the same process get the very same answers. Calls go
 * to `accounts`, `vaults` and those beside them, and frames to the lines that `lines` and `shareLines` open.
 */
export interface ServerCore {
  readonly accounts: Accounts;
  readonly vaults: Vaults;
  readonly sharingKeys: SharingKeys;
  readonly shares: Shares;
  readonly invitations: Invitations;
  readonly rotations: KeyRotations;
  readonly calendars: Calendars;
  readonly lines: VaultLines;
  readonly shareLines: ShareLines;
  readonly openLine: OpenLine;
  readonly writes: WriteQueue;
  readonly grants: BlobGrants;
  readonly roomFor: RoomFor;
  readonly blobs: BlobStore;
  readonly streams: StreamRecords;
  readonly world: World;
  /** Ends the lines of whoever may no longer be there. To be called when accounts or vaults have changed. */
  recheck(): void;
}

export function createServerCore(options: CoreOptions): ServerCore {
  const { database, blobs, world, turns, sendMail, address, freeBytes, onError } = options;
  const { hasWaitlist = false, hasMail = false, key, calendarProviders: providers = {} } = options;
  const streams = new StreamRecords(database);
  const accountRecords = new AccountRecords(database);
  const accounts = new Accounts({
    records: accountRecords,
    ...{ world, sendMail, address, hasWaitlist, hasMail },
    onSessionEnd: () => recheck(),
  });
  const vaults = new Vaults({ records: new VaultRecords(database), streams, world });
  const cleanup = new CleanupRecords(database);
  const roomFor = createRoom({
    ...{ records: streams, world, freeBytes },
    makeRoom: (stream, onEnd) => {
      function* steps() {
        yield* removeReplaced(cleanup, stream, world.now());
        onEnd();
      }
      // Not as a part of the write that has found no room.
      turns.soon(() => turns.through(steps(), onEnd));
    },
  });
  const rules = new RevisionRules(streams, world, roomFor);
  const grants = new BlobGrants(address, world);
  const writes = new WriteQueue(streams, turns, onError);
  const context = { records: streams, rules, roomFor, grants, writes, world, turns };
  const lines = new VaultLines({ accounts, vaults, context });
  const keys = new SharingKeys({
    records: new SharingKeyRecords(database),
    accounts: accountRecords,
    world,
    onNewKey: (userId) => {
      // What was sealed for the key before it waits until the owners have confirmed the new one.
      for (const invite of invites.openInvitesFor(userId, world.now(), Number.MAX_SAFE_INTEGER))
        invites.postpone(invite);
      const waiting = invites.sharesAwaiting(accountRecords.byId(userId)!.email, world.now());
      for (const shareId of waiting) shareLines.remindOwner(shareId);
    },
  });
  const shareRecords = new ShareRecords(database);
  const invites = new InviteRecords(database);
  const shares = new Shares({
    records: shareRecords,
    invites,
    streams,
    vaults,
    keys,
    world,
    onChange: (shareId) => shareLines.recheck(shareId),
  });
  const shareLines = new ShareLines({ accounts, shares, context });
  const invitations = new Invitations({
    records: invites,
    accounts: accountRecords,
    shareRecords,
    shares,
    keys,
    world,
    sendMail,
    address,
  });
  const rotations = new KeyRotations({ records: shareRecords, invites, streams, shares, keys, world });
  const ownerOf = (vaultId: string) => vaults.ownerOf(vaultId);
  const calendars = new Calendars({ database, world, key, providers, address, ownerOf, onError });
  const recheck = () => {
    lines.recheck();
    shareLines.recheck();
  };
  const openLine: OpenLine = (peer, frame) => {
    if (isVaultClientFrame(frame) && frame.type === "file-sync-subscribe") return lines.open(peer, frame);
    if (isShareClientFrame(frame) && frame.type === "share-file-sync-subscribe") return shareLines.open(peer, frame);
    peer.close("bad_request");
    return null;
  };
  const books = { accounts, vaults, sharingKeys: keys, shares, invitations, rotations, calendars };
  return { ...books, lines, shareLines, openLine, writes, grants, roomFor, blobs, streams, world, recheck };
}
