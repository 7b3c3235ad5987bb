/*
 * Tries the record checks and the shared-file frame checks on hand-made objects, with no server or
 * real keys involved. Each fixture is a value that its check accepts. The tables spread one small
 * change over a fixture, so a refused row points to the rule that the change broke. Checks that
 * tie several records together, such as a wrapped key with its member, get objects put together
 * inside the test. The fixtures share ids like "s1" and "u2", and changing one of them in a single
 * fixture can make unrelated rows fail.
 */
import { describe, expect, it } from "vitest";
import { isShareFileRevision, isShareServerMessage, type ShareFileRevision } from "./share-frames";
import {
  isCallerShareWrapping,
  isSealedSharingPrivateKey,
  isShareKeyRotationPreparation,
  isShareMemberRecord,
  isShareSpaceInvite,
  type SealedSharingPrivateKey,
  type ShareKeyEnvelope,
  type ShareMember,
  type ShareSpace,
  type ShareSpaceInvite,
  type SharingPublicKey,
} from "./share-records";

/**
 * As long as a SHA-256 in hex. The checks here never compare it with the key's bytes, so it need
 * not be a true digest.
 */
const fingerprint = "a".repeat(64);
/**
 * Counts bytes, not characters: 16 and 17 bytes both become 24 characters and differ in their
 * padding.
 */
const base64 = (bytes: number) => Buffer.alloc(bytes).toString("base64");

/**
 * With 17 bytes the ciphertext is the shortest that passes: one byte more than the tag of 16.
 */
const sealedKey: SealedSharingPrivateKey = {
  formatVersion: 1,
  algorithm: "ARGON2ID-AES256GCM",
  plaintextEncoding: "PKCS8-DER",
  kdf: "Argon2id",
  kdfParams: { memMiB: 64, iters: 3, parallelism: 1, version: 19 },
  saltB64: base64(16),
  nonceB64: base64(12),
  ciphertextB64: base64(17),
};
/**
 * An active member must have a wrapped generation and no removal time, so a row that changes the
 * state has to change both to stay valid.
 */
const member: ShareMember = {
  shareSpaceId: "s1",
  userId: "u2",
  email: "bert@example.org",
  role: "editor",
  membershipState: "active",
  publicKeyVersion: 1,
  keyFingerprint: fingerprint,
  wrappedKeyGeneration: 1,
  joinedAt: 1,
  removedAt: null,
};
/**
 * Ends just one after it was created, the smallest gap that passes. While it is pending,
 * `resolvedAt` has to be null.
 */
const invite: ShareSpaceInvite = {
  inviteId: "i1",
  shareSpaceId: "s1",
  inviteeUserId: "u2",
  inviteeEmail: "bert@example.org",
  role: "viewer",
  state: "pending",
  recipientPublicKeyVersion: 1,
  recipientKeyFingerprint: fingerprint,
  keyGeneration: 1,
  expiresAt: 2,
  createdAt: 1,
  resolvedAt: null,
};
const publicKey: SharingPublicKey = {
  formatVersion: 1,
  userId: "u2",
  keyVersion: 1,
  algorithm: "ECDH-P256",
  encoding: "SPKI-DER",
  publicKeySpkiB64: base64(91),
  fingerprint,
  createdAt: 1,
  replacedAt: null,
};

// The member who left has a removal time, as the rule asks, so that row fails only because
// `wrappedKeyGeneration` is still 1. The invitation with `expiresAt` 1 fails because it must be
// larger than `createdAt`, not equal.
it.each<[string, (value: unknown) => boolean, object, object, boolean]>([
  ["a sealed private key", isSealedSharingPrivateKey, sealedKey, {}, true],
  ["one with nothing but a tag", isSealedSharingPrivateKey, sealedKey, { ciphertextB64: base64(16) }, false],
  ["one with a short salt", isSealedSharingPrivateKey, sealedKey, { saltB64: base64(15) }, false],
  ["a member", isShareMemberRecord, member, {}, true],
  ["a member with one more field", isShareMemberRecord, member, { note: "" }, false],
  ["an active member who was removed", isShareMemberRecord, member, { removedAt: 3 }, false],
  ["a removed member who has the key", isShareMemberRecord, member, { membershipState: "left", removedAt: 3 }, false],
  ["an invitation", isShareSpaceInvite, invite, {}, true],
  ["one that was over at once", isShareSpaceInvite, invite, { expiresAt: 1 }, false],
  ["an open one that was answered", isShareSpaceInvite, invite, { resolvedAt: 2 }, false],
])("looks at %s", (_, check, record, change, accepted) => {
  expect(check({ ...record, ...change })).toBe(accepted);
});

it("takes a wrapped key only for the member that it was asked for", () => {
  // Without `as const` the status would widen to a plain string and no longer fit `ShareKeyState`.
  const keyState = { status: "active", activeGeneration: 1, pendingGeneration: null } as const;
  const shareSpace: ShareSpace = {
    shareSpaceId: "s1",
    originVaultId: "v1",
    ownerUserId: "u1",
    ownerEmail: "anna@example.org",
    callerRole: "editor",
    keyState,
    rootCount: 1,
    memberCount: 2,
    createdAt: 1,
    updatedAt: 1,
  };
  const wrapping: ShareKeyEnvelope = {
    formatVersion: 1,
    algorithm: "P256-HKDF-SHA256-AES256GCM",
    shareSpaceId: "s1",
    recipientUserId: "u2",
    recipientPublicKeyVersion: 1,
    recipientKeyFingerprint: fingerprint,
    keyGeneration: 1,
    ephemeralPublicKeySpkiB64: base64(91),
    hkdfSaltB64: base64(32),
    nonceB64: base64(12),
    wrappedShareKeyB64: base64(48),
  };
  expect(isCallerShareWrapping({ shareSpace, member, wrapping })).toBe(true);
  // All share ids still agree here, so only the recipient can cause the refusal.
  expect(isCallerShareWrapping({ shareSpace, member, wrapping: { ...wrapping, recipientUserId: "u3" } })).toBe(false);
  expect(isCallerShareWrapping({ shareSpace, member: { ...member, shareSpaceId: "s2" }, wrapping })).toBe(false);
});

// The active generation is 1 throughout. While rotating, the next generation must equal the
// pending one, so 3 against 2 fails. Otherwise nothing may be pending and the next must be above
// 1. A user named twice leaves a set of one beside a list of two, which is refused, as is an empty
// list.
it.each([
  ["rotation-required", null, 2, ["u1", "u2"], true],
  ["rotating", 2, 2, ["u1"], true],
  ["rotating", 3, 2, ["u1"], false],
  ["rotation-required", null, 1, ["u1"], false],
  ["active", null, 2, ["u1"], true],
  ["rotating", 2, 2, ["u1", "u1"], false],
  ["rotating", 2, 2, [], false],
])(
  "prepares a new key when it is %s with %s, for generation %i and %j: %s",
  (status, pending, next, users, accepted) => {
    // Everybody gets the same key here, which is fine because only user ids are compared for
    // duplicates.
    const preparation = {
      shareSpaceId: "s1",
      keyState: { status, activeGeneration: 1, pendingGeneration: pending },
      nextGeneration: next,
      memberPublicKeys: users.map((userId) => ({ ...publicKey, userId })),
    };
    expect(isShareKeyRotationPreparation(preparation)).toBe(accepted);
  },
);

const revision: ShareFileRevision = {
  shareSpaceId: "s1",
  rootScopeId: "r1",
  pathToken: "t1",
  keyGeneration: 1,
  revId: "c",
  parentRevId: "b",
  mergeParentRevId: null,
  encryptedContent: "AAAA",
  blobRef: null,
  encryptedMeta: "AAAA",
  deleted: false,
  serverClock: 5,
  createdAt: 1,
};

// The base has a parent and inline content. A deletion therefore has to clear the content as well
// as set the flag.
it.each<[string, object, boolean]>([
  ["as it is", {}, true],
  ["with its author's role", { authorRole: "editor" }, true],
  ["by a viewer", { authorRole: "viewer" }, false],
  ["with one more field", { path: "Road.md" }, false],
  ["that is its own parent", { parentRevId: "c" }, false],
  ["of a merge", { mergeParentRevId: "a" }, true],
  ["of a merge with itself", { mergeParentRevId: "b" }, false],
  ["of a merge without a parent", { parentRevId: null, mergeParentRevId: "a" }, false],
  ["without content", { encryptedContent: null }, false],
  ["with its content in two places", { blobRef: "b" }, false],
  ["that deletes", { encryptedContent: null, deleted: true }, true],
])("takes a shared revision %s: %s", (_, change, accepted) => {
  expect(isShareFileRevision({ ...revision, ...change })).toBe(accepted);
});

describe("what a share's server says", () => {
  const scope = { shareSpaceId: "s1", keyGeneration: 1 };
  const address = { ...scope, rootScopeId: "r1", pathToken: "t1", clientSeq: 1 };
  // The clock equals that of the revision inside, so lowering it to 4 puts the page behind its own
  // content and gets it refused.
  const page = { ...scope, revisions: [revision], nextCursor: null, done: true, serverClock: 5 };
  const rejected = { shareSpaceId: "s1", supportedCapabilities: ["share-files-v1"] };
  const mismatch = { shareSpaceId: "s1", requestedKeyGeneration: 1, activeKeyGeneration: 2 };
  // A head for "t2" is refused with a revision of "t1" but passes with null, where there is no
  // path to compare. A mismatch must name two different generations, and carries a `clientSeq` for
  // a put but null for a subscribe.
  it.each<[string, object, boolean]>([
    ["sync-catch-up", page, true],
    ["sync-catch-up", { ...page, done: false }, false],
    ["sync-catch-up", { ...page, serverClock: 4 }, false],
    ["sync-catch-up", { ...page, keyGeneration: 2 }, false],
    ["sync-rejected", { ...rejected, reason: "rate-limited", retryAfterMs: 5 }, true],
    ["sync-rejected", { ...rejected, reason: "rate-limited", retryAfterMs: null }, false],
    ["sync-rejected", { ...rejected, reason: "membership-ended", retryAfterMs: 5 }, false],
    ["head", { ...address, revision }, true],
    ["head", { ...address, pathToken: "t2", revision }, false],
    ["head", { ...address, pathToken: "t2", revision: null }, true],
    ["key-generation-mismatch", { ...mismatch, operation: "subscribe", clientSeq: null }, true],
    ["key-generation-mismatch", { ...mismatch, operation: "subscribe", clientSeq: 1 }, false],
    ["key-generation-mismatch", { ...mismatch, operation: "put", clientSeq: 1, activeKeyGeneration: 1 }, false],
    ["nothing-known", scope, false],
  ])("%s %j: %s", (type, frame, accepted) => {
    expect(isShareServerMessage({ type: `share-file-${type}`, ...frame })).toBe(accepted);
  });
});
