/*
 * Describes each call of shared folders as data: a method, a path and the checks for what goes in
 * and what comes back. Nothing is sent from here. The interfaces give the shape of the bodies, and
 * `holding` ties a check to each of them, so a member has to change in the interface and in its
 * check together. `call` infers the types of body and answer from those checks and puts null where
 * a call has none.
 */
import {
  base64UpTo,
  filledTextUpTo,
  holding,
  isFlag,
  isId,
  isPositive,
  isSha256,
  isText,
  isWhole,
  listOf,
  oneOf,
  orNull,
} from "./checks";
import { call } from "./define-call";
import { ACCOUNT_LIMITS } from "./limits";
import {
  type InviteeRole,
  isCallerShareWrapping,
  isShareCursor,
  isShareInviteRecord,
  isShareKeyEnvelope,
  isShareKeyRotationPreparation,
  isShareMemberRecord,
  isShareSpaceDetails,
  isShareSpaceInvite,
  isShareSpaceRecord,
  isShareWorkspaceControl,
  isSharingKeyBundle,
  isSharingPublicKeyRecord,
  type PendingShareInvite,
  type ShareInvite,
  type ShareKeyEnvelope,
  type ShareMember,
  type ShareSpace,
  type ShareSpaceDetails,
  type ShareSpaceInvite,
  type SharingKeyBundle,
  type SharingPublicKey,
} from "./share-records";

/**
 * What all three calls on `/sharing-key` answer with. The bodies carry the bundle alone, so
 * `createdAt` is known only from an answer.
 */
export interface RegisteredSharingKey {
  readonly bundle: SharingKeyBundle;
  readonly createdAt: number;
}

/**
 * The caller chooses `shareSpaceId` itself: `createShareSpace` has no answer from which an id
 * could be learned.
 */
export interface NewShareSpace {
  readonly shareSpaceId: string;
  readonly originVaultId: string;
  /** The key of the first generation, for the owner's own devices. */
  readonly ownerWrapping: ShareKeyEnvelope;
}

export interface NewShareRoot {
  readonly rootScopeId: string;
  readonly encryptedMetadataB64: string;
  /**
   * The generation of the key with which the metadata was sealed. Its check wants a positive
   * number, as in `completeShareKeyRotation`.
   */
  readonly keyGeneration: number;
  /** Whoever is in the share sees the new folder, too. Without this, a share with others in it gets none. */
  readonly acknowledgeAllMembersGainAccess: boolean;
}

/**
 * For somebody who has a sharing key already: the body brings the folder's key wrapped, so the
 * public key must be fetched first, with `resolveShareInviteeKey`. Where that finds none,
 * `NewPendingInvite` is the form that needs no key.
 */
export interface NewShareInvite {
  readonly inviteeUserId: string;
  readonly role: InviteeRole;
  /**
   * Set by whoever invites. A pending invite has no such member in its body and shows its
   * `expiresAt` only in the answer.
   */
  readonly expiresAt: number;
  readonly wrapping: ShareKeyEnvelope;
  /**
   * Null stands for no note. The member is never left out, as its check is `orNull` and not
   * `optional`.
   */
  readonly sealedNote: string | null;
}

/**
 * Has neither a user's id nor a wrapping, only the address. The key has to reach this person in a
 * later step.
 */
export interface NewPendingInvite {
  readonly email: string;
  readonly role: InviteeRole;
}

/**
 * The first of two steps. It commits to the new key by its hash alone; the wrapped keys follow in
 * `CompletedKeyRotation`.
 */
export interface KeyRotationStart {
  readonly nextGeneration: number;
  /** The SHA-256 of the new key. */
  readonly keyCommitment: string;
}

/**
 * Ties a sealed name to its root, because the list in a rotation has no other key to tell the
 * entries apart.
 */
export interface SealedRootMetadata {
  readonly rootScopeId: string;
  readonly encryptedMetadataB64: string;
}

/**
 * Brings everything in one body, as there are no pages for it. Both lists therefore stop at 100
 * entries, which is also why a share can't grow beyond that many members or roots.
 */
export interface CompletedKeyRotation {
  readonly keyGeneration: number;
  /** One for each member. */
  readonly memberWrappings: readonly ShareKeyEnvelope[];
  /** The names of all roots, sealed with the new key. */
  readonly rootMetadata: readonly SealedRootMetadata[];
}

/** One page of a list. */
export type Page<Name extends string, Item> = { readonly [Key in Name]: readonly Item[] } & {
  /**
   * Stands beside the one list that `Name` names: `Page<"members", ShareMember>` is `{ members,
   * nextCursor }`.
   */
  readonly nextCursor: string | null;
};

/**
 * One limit for the lists in answers and for those in a rotation's body. If the bodies allowed
 * less than the lists of members and roots do, a full share could no longer change its key.
 */
const { maxShareListItems } = ACCOUNT_LIMITS;
/**
 * Used both when a root is added and when a rotation seals its name again, so what fits the first
 * time fits later, too. The limit counts characters of base64: 16,384 of them hold 12,288 bytes.
 */
const isRootMetadata = base64UpTo(ACCOUNT_LIMITS.maxShareMetaLength);
/**
 * Has the same limit as the metadata of a root, but isn't held to base64.
 */
const isSealedNote = filledTextUpTo(ACCOUNT_LIMITS.maxShareMetaLength);
/**
 * Leaves out "owner". As `setShareMemberRole` uses it as well, none of these calls can make
 * somebody an owner.
 */
const isInviteeRole = oneOf<InviteeRole>("editor", "viewer");

/**
 * Kept as a plain record of checks, so that it can be the whole body of two calls and also be
 * spread into the answer below.
 */
const bundle = { bundle: isSharingKeyBundle };
const isRegisteredKey = holding<RegisteredSharingKey>({ ...bundle, createdAt: isWhole });
/**
 * The same answer whether a key is asked for by address, before an invitation, or by the id of a
 * member.
 */
const isPublicKeyAnswer = holding<{ publicKey: SharingPublicKey }>({ publicKey: isSharingPublicKeyRecord });
/**
 * Serves as the answer to a new pending invite and as the check of each entry in their list, so
 * both have the same members.
 */
const isPendingInvite = holding<PendingShareInvite>({
  pendingInviteId: isId,
  shareSpaceId: isId,
  email: isText,
  role: isInviteeRole,
  expiresAt: isWhole,
  createdAt: isWhole,
});

/** The calls of shared folders, by the names that they have in the client. */
export const SHARE_CALLS = {
  fetchAccountSharingKeyBundle: call("GET", "/sharing-key", { answer: isRegisteredKey }),
  registerAccountSharingKeyBundle: call("POST", "/sharing-key", {
    body: holding<{ bundle: SharingKeyBundle }>(bundle),
    answer: isRegisteredKey,
  }),
  /** Once a new password no longer opens the old one. */
  replaceAccountSharingKeyBundle: call("PUT", "/sharing-key", {
    body: holding<{ bundle: SharingKeyBundle }>(bundle),
    answer: isRegisteredKey,
  }),

  listShareSpaces: call("GET", "/shares", {
    answer: holding<Page<"shareSpaces", ShareSpace>>({
      shareSpaces: listOf(isShareSpaceRecord, maxShareListItems),
      nextCursor: orNull(isShareCursor),
    }),
  }),
  createShareSpace: call("POST", "/shares", {
    body: holding<NewShareSpace>({ shareSpaceId: isId, originVaultId: isId, ownerWrapping: isShareKeyEnvelope }),
  }),
  getShareSpace: call("GET", "/shares/:shareSpaceId", {
    answer: holding<{ details: ShareSpaceDetails }>({ details: isShareSpaceDetails }),
  }),
  /** Nobody else gets at it any more. The owner's files stay. */
  deleteShareSpace: call("DELETE", "/shares/:shareSpaceId"),
  addShareRoot: call("POST", "/shares/:shareSpaceId/roots", {
    body: holding<NewShareRoot>({
      rootScopeId: isId,
      encryptedMetadataB64: isRootMetadata,
      keyGeneration: isPositive,
      acknowledgeAllMembersGainAccess: isFlag,
    }),
  }),
  removeShareRoot: call("DELETE", "/shares/:shareSpaceId/roots/:rootScopeId"),
  getShareWorkspaceControl: call("GET", "/shares/:shareSpaceId/control", { answer: isShareWorkspaceControl }),
  getCallerShareWrapping: call("GET", "/shares/:shareSpaceId/wrapping", {
    answer: isCallerShareWrapping,
  }),

  listShareMembers: call("GET", "/shares/:shareSpaceId/members", {
    answer: holding<Page<"members", ShareMember>>({
      members: listOf(isShareMemberRecord, maxShareListItems),
      nextCursor: orNull(isShareCursor),
    }),
  }),
  setShareMemberRole: call("PATCH", "/shares/:shareSpaceId/members/:userId", {
    body: holding<{ role: InviteeRole }>({ role: isInviteeRole }),
  }),
  removeShareMember: call("DELETE", "/shares/:shareSpaceId/members/:userId"),
  getShareMemberKey: call("GET", "/shares/:shareSpaceId/members/:userId/key", { answer: isPublicKeyAnswer }),
  leaveShareSpace: call("POST", "/shares/:shareSpaceId/leave"),

  /** Not found while there is no sharing key for this address. */
  resolveShareInviteeKey: call("POST", "/shares/:shareSpaceId/invitee-key", {
    body: holding<{ email: string }>({ email: isText }),
    answer: isPublicKeyAnswer,
  }),
  listShareInvites: call("GET", "/shares/:shareSpaceId/invites", {
    answer: holding<Page<"invites", ShareSpaceInvite>>({
      invites: listOf(isShareSpaceInvite, maxShareListItems),
      nextCursor: orNull(isShareCursor),
    }),
  }),
  createShareInvite: call("POST", "/shares/:shareSpaceId/invites", {
    body: holding<NewShareInvite>({
      inviteeUserId: isId,
      role: isInviteeRole,
      expiresAt: isWhole,
      wrapping: isShareKeyEnvelope,
      sealedNote: orNull(isSealedNote),
    }),
    answer: holding<{ invite: ShareSpaceInvite }>({ invite: isShareSpaceInvite }),
  }),
  revokeShareInvite: call("DELETE", "/shares/:shareSpaceId/invites/:inviteId"),
  listPendingShareInvites: call("GET", "/shares/:shareSpaceId/pending-invites", {
    answer: holding<{ pendingInvites: readonly PendingShareInvite[] }>({
      pendingInvites: listOf(isPendingInvite, maxShareListItems),
    }),
  }),
  createPendingShareInvite: call("POST", "/shares/:shareSpaceId/pending-invites", {
    body: holding<NewPendingInvite>({ email: isText, role: isInviteeRole }),
    answer: isPendingInvite,
  }),
  deletePendingShareInvite: call("DELETE", "/shares/:shareSpaceId/pending-invites/:pendingInviteId"),

  listReceivedShareInvites: call("GET", "/invites", {
    answer: holding<{ invites: readonly ShareInvite[] }>({ invites: listOf(isShareInviteRecord, maxShareListItems) }),
  }),
  acceptShareInviteById: call("POST", "/invites/:inviteId/accept", { answer: isCallerShareWrapping }),
  declineShareInvite: call("POST", "/invites/:inviteId/decline"),

  getShareKeyRotationPreparation: call("GET", "/shares/:shareSpaceId/key-rotation", {
    answer: isShareKeyRotationPreparation,
  }),
  beginShareKeyRotation: call("POST", "/shares/:shareSpaceId/key-rotation", {
    body: holding<KeyRotationStart>({ nextGeneration: isPositive, keyCommitment: isSha256 }),
  }),
  completeShareKeyRotation: call("POST", "/shares/:shareSpaceId/key-rotation/complete", {
    body: holding<CompletedKeyRotation>({
      keyGeneration: isPositive,
      memberWrappings: listOf(isShareKeyEnvelope, maxShareListItems),
      rootMetadata: listOf(
        holding<SealedRootMetadata>({ rootScopeId: isId, encryptedMetadataB64: isRootMetadata }),
        maxShareListItems,
      ),
    }),
  }),
} as const;
