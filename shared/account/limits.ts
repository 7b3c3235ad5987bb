const KIB = 1024;
const MIB = 1024 * KIB;
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** What server and clients hold each other to. Lengths are in characters, sizes in bytes. */
export const ACCOUNT_LIMITS = {
  /** The base64 of 12 MiB. Notes and drawings, pictures and all, never travel in any other way. */
  maxInlineContentLength: 16 * MIB,
  /** Has room for the longest content. Whoever sends must allow as much to be under way. */
  maxFrameBytes: 18 * MIB,
  /** A video. Clients hold it as one base64 text, which can't be longer than 512 MiB. */
  maxBlobBytes: 256 * MIB,
  maxShareBlobBytes: 256 * MIB,
  /** Paths, revisions, requests and the like. */
  maxWireIdLength: 4096,
  maxEncryptedMetaLength: 4096,
  maxSubscribeFrameBytes: MIB,
  maxSubscribeEntries: 5000,
  maxSubscribeFieldLength: 1024,
  /** The pages on which a client tells what it has count from 0 to this. */
  maxInventoryPageIndex: 4095,
  maxCapabilities: 32,
  maxCapabilityLength: 100,
  maxBlobControlBytes: 64 * KIB,
  maxBlobRefLength: 256,
  maxLineageAncestors: 500,
  maxHeadsPerRequest: 2,
  /** Revisions on a page, unless the client asks for another number up to the largest. */
  catchUpPageSize: 100,
  maxCatchUpPageSize: 500,
  /** Pages end here, too, unless one revision alone is longer: a slow line must show that it lives. */
  maxCatchUpPageBytes: 2 * MIB,

  maxShareCatchUpRevisions: 100,
  maxShareContentLength: MIB,
  /** A path is in it twice. */
  maxShareMetaLength: 16 * KIB,
  maxPresenceLength: KIB,
  maxKnownHeads: 4000,
  /** Entries of one list, and the most members and roots that a share can have: rotations have no pages. */
  maxShareListItems: 100,
  maxShareDelayMs: HOUR,

  /** The JSON of one call. */
  maxCallBytes: MIB,
  maxVaultNameLength: 256,
  /** A wrapped key, and how it was wrapped. */
  maxKeyWrappingLength: 1024,
} as const;

export const MAX_ID_LENGTH = 128;
export const MAX_EMAIL_LENGTH = 254;

/** How long what the server hands out is good for, in milliseconds. */
export const LIFETIMES = {
  session: HOUR,
  refreshToken: 90 * DAY,
  /**
   * The address to which a blob is sent, or from which it comes. Many proxies keep an upload until they have all of it,
   * and a video may take its hour on a slow line: only then does the server see the address.
   */
  blobGrant: HOUR,
  pairingCode: 15 * MINUTE,
  resetLink: HOUR,
  verificationLink: DAY,
  invitation: 14 * DAY,
} as const;

/** A passphrase gets mistyped, and each try takes the code. */
export const PAIRING_CODE_USES = 5;
