import {
  base64Of,
  base64UpTo,
  bytesIn,
  exactly,
  filledTextUpTo,
  holding,
  isCanonicalBase64,
  isFlag,
  isPositive,
  isSha256,
  isWhole,
  listOf,
  oneOf,
  optional,
  orNull,
} from "./checks";
import { ACCOUNT_LIMITS } from "./limits";

/*
 * What the account server tells about shared folders. An owner shares folders of a vault, the roots, with members. Each
 * has the share's key wrapped for a key pair of their own, and whenever somebody leaves, the key changes: that begins
 * a new generation.
 */

export type ShareRole = "owner" | "editor" | "viewer";
export type InviteeRole = "editor" | "viewer";

/** By so much the generations of all shares go on when a server's records were set back. None gets as many keys meanwhile. */
export const SET_BACK_GENERATIONS = 1000;

/** Whether that has happened between two generations of a share, of which a device had the first. */
export function wasSetBack(before: number, now: number): boolean {
  return now < before || now - before >= SET_BACK_GENERATIONS;
}

export interface ShareKeyState {
  readonly status: "active" | "rotation-required" | "rotating";
  readonly activeGeneration: number;
  /** The one that the owner fills while the key rotates. */
  readonly pendingGeneration: number | null;
}

/** A sharing key pair's private half, as the account's password opens it. */
export interface SealedSharingPrivateKey {
  readonly formatVersion: 1;
  readonly algorithm: "ARGON2ID-AES256GCM";
  readonly plaintextEncoding: "PKCS8-DER";
  readonly kdf: "Argon2id";
  readonly kdfParams: {
    readonly memMiB: number;
    readonly iters: number;
    readonly parallelism: number;
    readonly version: 19;
  };
  readonly saltB64: string;
  readonly nonceB64: string;
  readonly ciphertextB64: string;
}

/** An account's own key pair for sharing. */
export interface SharingKeyBundle {
  readonly formatVersion: 1;
  readonly keyVersion: number;
  readonly algorithm: "ECDH-P256";
  readonly publicKeyEncoding: "SPKI-DER";
  readonly publicKeySpkiB64: string;
  /** The SHA-256 of the public key's bytes. People compare it as a security code. */
  readonly fingerprint: string;
  readonly encryptedPrivateKey: SealedSharingPrivateKey;
}

/** Somebody else's public key. */
export interface SharingPublicKey {
  readonly formatVersion: 1;
  readonly userId: string;
  readonly keyVersion: number;
  readonly algorithm: "ECDH-P256";
  readonly encoding: "SPKI-DER";
  readonly publicKeySpkiB64: string;
  readonly fingerprint: string;
  readonly createdAt: number;
  readonly replacedAt: number | null;
}

/** The key of one generation, wrapped for one recipient. */
export interface ShareKeyEnvelope {
  readonly formatVersion: 1;
  readonly algorithm: "P256-HKDF-SHA256-AES256GCM";
  readonly shareSpaceId: string;
  readonly recipientUserId: string;
  readonly recipientPublicKeyVersion: number;
  readonly recipientKeyFingerprint: string;
  readonly keyGeneration: number;
  readonly ephemeralPublicKeySpkiB64: string;
  readonly hkdfSaltB64: string;
  readonly nonceB64: string;
  readonly wrappedShareKeyB64: string;
}

export interface ShareMember {
  readonly shareSpaceId: string;
  readonly userId: string;
  readonly email: string;
  readonly role: ShareRole;
  readonly membershipState: "active" | "removed" | "left";
  readonly publicKeyVersion: number;
  readonly keyFingerprint: string;
  /** Null once the membership has ended. */
  readonly wrappedKeyGeneration: number | null;
  readonly joinedAt: number;
  readonly removedAt: number | null;
  /** The member has a new key, for which nothing was wrapped yet. */
  readonly keyStale?: boolean;
}

/** An invitation as the owner sees it. */
export interface ShareSpaceInvite {
  readonly inviteId: string;
  readonly shareSpaceId: string;
  readonly inviteeUserId: string;
  readonly inviteeEmail: string;
  readonly role: InviteeRole;
  readonly state: "pending" | "accepted" | "declined" | "revoked" | "expired";
  readonly recipientPublicKeyVersion: number;
  readonly recipientKeyFingerprint: string;
  readonly keyGeneration: number;
  readonly expiresAt: number;
  readonly createdAt: number;
  readonly resolvedAt: number | null;
  readonly awaitingApproval?: boolean;
}

/** Somebody who is to be invited once there is a sharing key for their address. */
export interface PendingShareInvite {
  readonly pendingInviteId: string;
  readonly shareSpaceId: string;
  readonly email: string;
  readonly role: InviteeRole;
  readonly expiresAt: number;
  readonly createdAt: number;
}

/** An invitation as the invited person sees it. */
export interface ShareInvite {
  readonly inviteId: string;
  readonly shareSpaceId: string;
  readonly ownerEmail: string;
  readonly role: InviteeRole;
  readonly expiresAt: number;
  readonly createdAt: number;
  /** The owner's words, sealed for the invited person alone. */
  readonly sealedNote: string | null;
}

export interface ShareSpace {
  readonly shareSpaceId: string;
  readonly originVaultId: string;
  readonly ownerUserId: string;
  readonly ownerEmail: string;
  readonly callerRole: ShareRole;
  readonly keyState: ShareKeyState;
  readonly rootCount: number;
  readonly memberCount: number;
  readonly createdAt: number;
  readonly updatedAt: number;
}

/** A shared folder. Its name is sealed under the key of the generation. */
export interface ShareRoot {
  readonly shareSpaceId: string;
  readonly rootScopeId: string;
  readonly keyGeneration: number;
  readonly encryptedMetadataB64: string;
}

export interface ShareSpaceDetails {
  readonly shareSpace: ShareSpace;
  readonly roots: readonly ShareRoot[];
  readonly members: readonly ShareMember[];
  readonly invites: readonly ShareSpaceInvite[];
  readonly membersNextCursor?: string | null;
  readonly invitesNextCursor?: string | null;
}

/** What a member needs to show the shared folders. */
export interface ShareWorkspaceControl {
  readonly shareSpaceId: string;
  readonly originVaultId: string;
  readonly ownerEmail: string;
  readonly originVaultName: string;
  readonly callerRole: ShareRole;
  readonly keyState: ShareKeyState;
  readonly controlGeneration: number;
  readonly roots: readonly ShareRoot[];
}

export interface CallerShareWrapping {
  readonly shareSpace: ShareSpace;
  readonly member: ShareMember;
  readonly wrapping: ShareKeyEnvelope;
}

/** Whom the owner's device wraps the next key for. */
export interface ShareKeyRotationPreparation {
  readonly shareSpaceId: string;
  readonly keyState: ShareKeyState;
  readonly nextGeneration: number;
  readonly memberPublicKeys: readonly SharingPublicKey[];
}

const { maxShareListItems } = ACCOUNT_LIMITS;
export const isShareId = filledTextUpTo(ACCOUNT_LIMITS.maxWireIdLength);
export const isShareCursor = filledTextUpTo(ACCOUNT_LIMITS.maxBlobRefLength);
const isKeyText = base64UpTo(ACCOUNT_LIMITS.maxKeyWrappingLength);
const isShareRole = oneOf<ShareRole>("owner", "editor", "viewer");
const isInviteeRole = oneOf<InviteeRole>("editor", "viewer");

const isShareKeyState = exactly<ShareKeyState>({
  status: oneOf("active", "rotation-required", "rotating"),
  activeGeneration: isPositive,
  pendingGeneration: orNull(isPositive),
});

export const isSealedSharingPrivateKey = exactly<SealedSharingPrivateKey>({
  formatVersion: oneOf(1),
  algorithm: oneOf("ARGON2ID-AES256GCM"),
  plaintextEncoding: oneOf("PKCS8-DER"),
  kdf: oneOf("Argon2id"),
  kdfParams: exactly<SealedSharingPrivateKey["kdfParams"]>({
    memMiB: isPositive,
    iters: isPositive,
    parallelism: isPositive,
    version: oneOf(19),
  }),
  saltB64: base64Of(16),
  nonceB64: base64Of(12),
  // A tag of 16 bytes stands behind what is sealed.
  ciphertextB64: (text) => isCanonicalBase64(text, ACCOUNT_LIMITS.maxKeyWrappingLength) && bytesIn(text) > 16,
});

export const isSharingKeyBundle = exactly<SharingKeyBundle>({
  formatVersion: oneOf(1),
  keyVersion: isPositive,
  algorithm: oneOf("ECDH-P256"),
  publicKeyEncoding: oneOf("SPKI-DER"),
  publicKeySpkiB64: isKeyText,
  fingerprint: isSha256,
  encryptedPrivateKey: isSealedSharingPrivateKey,
});

export const isSharingPublicKeyRecord = exactly<SharingPublicKey>({
  formatVersion: oneOf(1),
  userId: isShareId,
  keyVersion: isPositive,
  algorithm: oneOf("ECDH-P256"),
  encoding: oneOf("SPKI-DER"),
  publicKeySpkiB64: isKeyText,
  fingerprint: isSha256,
  createdAt: isWhole,
  replacedAt: orNull(isWhole),
});

export const isShareKeyEnvelope = exactly<ShareKeyEnvelope>({
  formatVersion: oneOf(1),
  algorithm: oneOf("P256-HKDF-SHA256-AES256GCM"),
  shareSpaceId: isShareId,
  recipientUserId: isShareId,
  recipientPublicKeyVersion: isPositive,
  recipientKeyFingerprint: isSha256,
  keyGeneration: isPositive,
  ephemeralPublicKeySpkiB64: isKeyText,
  hkdfSaltB64: isKeyText,
  nonceB64: base64Of(12),
  wrappedShareKeyB64: isKeyText,
});

export const isShareMemberRecord = exactly<ShareMember>(
  {
    shareSpaceId: isShareId,
    userId: isShareId,
    email: isShareId,
    role: isShareRole,
    membershipState: oneOf("active", "removed", "left"),
    publicKeyVersion: isPositive,
    keyFingerprint: isSha256,
    wrappedKeyGeneration: orNull(isPositive),
    joinedAt: isWhole,
    removedAt: orNull(isWhole),
    keyStale: optional(isFlag),
  },
  ({ membershipState, wrappedKeyGeneration, removedAt }) => {
    const isActive = membershipState === "active";
    return (wrappedKeyGeneration !== null) === isActive && (removedAt === null) === isActive;
  },
);

export const isShareSpaceInvite = exactly<ShareSpaceInvite>(
  {
    inviteId: isShareId,
    shareSpaceId: isShareId,
    inviteeUserId: isShareId,
    inviteeEmail: isShareId,
    role: isInviteeRole,
    state: oneOf("pending", "accepted", "declined", "revoked", "expired"),
    recipientPublicKeyVersion: isPositive,
    recipientKeyFingerprint: isSha256,
    keyGeneration: isPositive,
    expiresAt: isWhole,
    createdAt: isWhole,
    resolvedAt: orNull(isWhole),
    awaitingApproval: optional(isFlag),
  },
  ({ state, expiresAt, createdAt, resolvedAt }) =>
    expiresAt > createdAt && (resolvedAt === null) === (state === "pending"),
);

export const isShareInviteRecord = exactly<ShareInvite>({
  inviteId: isShareId,
  shareSpaceId: isShareId,
  ownerEmail: isShareId,
  role: isInviteeRole,
  expiresAt: isWhole,
  createdAt: isWhole,
  sealedNote: orNull(filledTextUpTo(ACCOUNT_LIMITS.maxShareMetaLength)),
});

export const isShareSpaceRecord = exactly<ShareSpace>({
  shareSpaceId: isShareId,
  originVaultId: isShareId,
  ownerUserId: isShareId,
  ownerEmail: isShareId,
  callerRole: isShareRole,
  keyState: isShareKeyState,
  rootCount: isWhole,
  memberCount: isPositive,
  createdAt: isWhole,
  updatedAt: isWhole,
});

const isShareRoot = holding<ShareRoot>({
  shareSpaceId: isShareId,
  rootScopeId: isShareId,
  keyGeneration: isPositive,
  encryptedMetadataB64: base64UpTo(ACCOUNT_LIMITS.maxShareMetaLength),
});

export const isShareSpaceDetails = exactly<ShareSpaceDetails>(
  {
    shareSpace: isShareSpaceRecord,
    roots: listOf(isShareRoot, maxShareListItems),
    members: listOf(isShareMemberRecord, maxShareListItems),
    invites: listOf(isShareSpaceInvite, maxShareListItems),
    membersNextCursor: optional(orNull(isShareCursor)),
    invitesNextCursor: optional(orNull(isShareCursor)),
  },
  ({ shareSpace, roots, members, invites }) => [...roots, ...members, ...invites].every(isOfShare(shareSpace)),
);

export const isShareWorkspaceControl = exactly<ShareWorkspaceControl>(
  {
    shareSpaceId: isShareId,
    originVaultId: isShareId,
    ownerEmail: isShareId,
    originVaultName: isShareId,
    callerRole: isShareRole,
    keyState: isShareKeyState,
    controlGeneration: isPositive,
    roots: listOf(isShareRoot, maxShareListItems),
  },
  (control) => control.roots.every(isOfShare(control)),
);

export const isCallerShareWrapping = exactly<CallerShareWrapping>(
  { shareSpace: isShareSpaceRecord, member: isShareMemberRecord, wrapping: isShareKeyEnvelope },
  ({ shareSpace, member, wrapping }) =>
    [member, wrapping].every(isOfShare(shareSpace)) && wrapping.recipientUserId === member.userId,
);

export const isShareKeyRotationPreparation = exactly<ShareKeyRotationPreparation>(
  {
    shareSpaceId: isShareId,
    keyState: isShareKeyState,
    nextGeneration: isPositive,
    memberPublicKeys: listOf(isSharingPublicKeyRecord, maxShareListItems),
  },
  ({ keyState: { status, activeGeneration, pendingGeneration }, nextGeneration, memberPublicKeys }) => {
    const members = new Set(memberPublicKeys.map(({ userId }) => userId));
    const isNext =
      status === "rotating"
        ? pendingGeneration === nextGeneration
        : pendingGeneration === null && nextGeneration > activeGeneration;
    return isNext && members.size > 0 && members.size === memberPublicKeys.length;
  },
);

function isOfShare(share: { readonly shareSpaceId: string }) {
  return (record: { readonly shareSpaceId: string }) => record.shareSpaceId === share.shareSpaceId;
}
