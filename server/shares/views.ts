/*
 * Turns stored rows into the shapes that clients receive, and reads nothing itself: the caller
 * fetches the share, its members and its roots, and has to pass rows that belong together. The
 * view of a share builds on the key state and on the search for the owner; the other views stand
 * alone.
 */
import type {
  ShareKeyEnvelope,
  ShareKeyState,
  ShareMember,
  ShareRole,
  ShareRoot,
  ShareSpace,
  ShareSpaceInvite,
} from "../../shared/account/share-records";
import type { KnownInvite } from "../records/invite-records";
import type { KnownMember, StoredRoot, StoredShare } from "../records/share-records";

/*
 * Stored shares as clients get them.
 */

export function toKeyState({ status, generation, nextGeneration }: StoredShare): ShareKeyState {
  // With generation 3 and nextGeneration 4, clients see 4 as pending only while the status is
  // "rotating", and null otherwise.
  return {
    status,
    activeGeneration: generation,
    pendingGeneration: status === "rotating" ? nextGeneration : null,
  };
}

/**
 * Both counts are lengths of the lists passed in, so a filtered list gives a smaller count.
 */
export function toShareSpace(
  share: StoredShare,
  callerRole: ShareRole,
  members: readonly KnownMember[],
  roots: readonly StoredRoot[],
): ShareSpace {
  return {
    shareSpaceId: share.shareId,
    originVaultId: share.vaultId,
    ownerUserId: share.userId,
    ownerEmail: ownerOf(members).email,
    callerRole,
    keyState: toKeyState(share),
    rootCount: roots.length,
    memberCount: members.length,
    createdAt: share.createdAt,
    updatedAt: share.updatedAt,
  };
}

/** Every share has its owner among its members. */
export function ownerOf(members: readonly KnownMember[]): KnownMember {
  // The `!` checks nothing at run time: for a list without an owner, `toShareSpace` would throw on
  // reading the email.
  return members.find(({ role }) => role === "owner")!;
}

export function toRoot({ shareId, generation }: StoredShare, { rootId, metadata }: StoredRoot): ShareRoot {
  return {
    shareSpaceId: shareId,
    rootScopeId: rootId,
    keyGeneration: generation,
    encryptedMetadataB64: metadata,
  };
}

export function toMember({ generation }: StoredShare, member: KnownMember): ShareMember {
  // A member's wrapping counts as made for the share's current generation; without one, the
  // generation is null.
  return {
    shareSpaceId: member.shareId,
    userId: member.userId,
    email: member.email,
    role: member.role,
    membershipState: member.state,
    publicKeyVersion: member.keyVersion,
    keyFingerprint: member.fingerprint,
    wrappedKeyGeneration: member.wrapping === null ? null : generation,
    joinedAt: member.joinedAt,
    removedAt: member.endedAt,
    keyStale: member.newestKeyVersion !== member.keyVersion,
  };
}

/** An invitation as the owner sees it. */
export function toInvite(invite: KnownInvite): ShareSpaceInvite {
  const { inviteId, shareId, inviteeId, email, role, state, expiresAt, createdAt, resolvedAt } = invite;
  // Text that isn't JSON throws here, and the cast checks no fields. The generation comes from the
  // envelope, not from the share as in `toMember`.
  const envelope = JSON.parse(invite.wrapping) as ShareKeyEnvelope;
  return {
    inviteId,
    shareSpaceId: shareId,
    inviteeUserId: inviteeId,
    inviteeEmail: email,
    role,
    state,
    recipientPublicKeyVersion: envelope.recipientPublicKeyVersion,
    recipientKeyFingerprint: envelope.recipientKeyFingerprint,
    keyGeneration: envelope.keyGeneration,
    expiresAt,
    createdAt,
    resolvedAt,
  };
}
