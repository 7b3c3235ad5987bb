import { ACCOUNT_LIMITS } from "../../shared/account/limits";
import type { NewShareRoot, NewShareSpace, RegisteredSharingKey } from "../../shared/account/share-calls";
import type {
  CallerShareWrapping,
  InviteeRole,
  ShareKeyEnvelope,
  ShareMember,
  ShareRole,
  ShareRoot,
  ShareSpace,
  ShareSpaceDetails,
  ShareWorkspaceControl,
  SharingKeyBundle,
  SharingPublicKey,
} from "../../shared/account/share-records";
import type { Vaults } from "../accounts/vaults";
import { CallError } from "../call-error";
import type { World } from "../ports";
import type { InviteRecords } from "../records/invite-records";
import type { KnownMember, ShareRecords, StoredRoot, StoredShare } from "../records/share-records";
import type { StreamRecords } from "../records/stream-records";
import type { SharingKeys } from "./sharing-keys";
import { ownerOf, toInvite, toKeyState, toMember, toRoot, toShareSpace } from "./views";

/** More than anybody keeps, and too few to fill a disk with. */
const MAX_SHARES = 200;

/** Of the shares that somebody is in. */
const MAX_JOINED = 10_000;

export interface SharesOptions {
  readonly records: ShareRecords;
  readonly invites: InviteRecords;
  readonly streams: StreamRecords;
  readonly vaults: Vaults;
  readonly keys: SharingKeys;
  readonly world: World;
  /** Told of each share that is no longer what it was, once that is on the disk. */
  onChange(shareId: string): void;
}

/** A share as one of those who are in it sees it. */
export interface JoinedShare {
  readonly share: StoredShare;
  readonly member: KnownMember;
}

/** Who shares which folders with whom. What becomes of the key when somebody goes is up to the owner's device. */
export class Shares {
  private readonly records: ShareRecords;

  constructor(private readonly options: SharesOptions) {
    this.records = options.records;
  }

  /** The shares that somebody is in, and where the next page begins. */
  list(userId: string, cursor: string | null): { shareSpaces: readonly ShareSpace[]; nextCursor: string | null } {
    const { maxShareListItems } = ACCOUNT_LIMITS;
    const shares = this.records.sharesWith(userId, cursor ?? "", maxShareListItems + 1);
    const page = shares.slice(0, maxShareListItems);
    return {
      shareSpaces: page.map((share) => this.view(share, userId)),
      nextCursor: shares.length > page.length ? page.at(-1)!.shareId : null,
    };
  }

  create(userId: string, { shareSpaceId: shareId, originVaultId, ownerWrapping }: NewShareSpace): void {
    const { streams, vaults, keys, world } = this.options;
    const { vaultId } = vaults.own(userId, originVaultId);
    const wrapping = JSON.stringify(ownerWrapping);
    const existing = this.records.share(shareId);
    // The answer got lost on its way.
    if (existing?.userId === userId && this.records.member(shareId, userId)?.wrapping === wrapping) return;
    if (existing) throw new CallError("state_changed", "This share's id is taken.");
    if (this.records.sharesOwnedBy(userId).length >= MAX_SHARES) {
      throw new CallError("forbidden", `An account has room for ${MAX_SHARES} shared folders.`);
    }
    keys.checkEnvelope(ownerWrapping, { userId, shareId, generation: 1 });
    const now = world.now();
    this.change(shareId, () => {
      this.records.addShare({
        shareId,
        userId,
        vaultId,
        status: "active",
        generation: 1,
        streamId: streams.createStream(userId),
        nextGeneration: 2,
        nextStreamId: null,
        keyCommitment: null,
        begunAt: null,
        controlVersion: 1,
        createdAt: now,
        updatedAt: now,
      });
      this.addMember(shareId, userId, "owner", ownerWrapping);
    });
  }

  /** Nobody gets at it any more. The owner and the members keep the files that they have. */
  remove(userId: string, shareId: string): void {
    const share = this.own(userId, shareId);
    this.change(shareId, () => {
      this.records.removeShare(shareId);
      this.options.invites.removeAllOf(shareId);
      this.disownStreams(share);
    });
  }

  addRoot(userId: string, shareId: string, root: NewShareRoot): void {
    const { rootScopeId: rootId, encryptedMetadataB64: metadata, keyGeneration } = root;
    const share = this.own(userId, shareId);
    const roots = this.records.roots(shareId);
    const existing = roots.find((other) => other.rootId === rootId);
    if (share.status === "rotating" || keyGeneration !== share.generation || existing?.isRemoved === 1) {
      throw new CallError("state_changed", "The shared folder is getting a new key. Please try again in a minute.");
    }
    if (!root.acknowledgeAllMembersGainAccess && this.records.members(shareId).length > 1) {
      throw new CallError("state_changed", "Others are in this share, who would see the folder.");
    }
    if (!existing && roots.length >= ACCOUNT_LIMITS.maxShareListItems) {
      throw new CallError("forbidden", `A share has room for ${ACCOUNT_LIMITS.maxShareListItems} folders.`);
    }
    this.change(shareId, () => this.records.putRoot(shareId, rootId, metadata));
  }

  removeRoot(userId: string, shareId: string, rootId: string): void {
    this.own(userId, shareId);
    this.change(shareId, () => this.records.markRootRemoved(shareId, rootId));
  }

  details(userId: string, shareId: string): ShareSpaceDetails {
    const share = this.own(userId, shareId);
    return {
      shareSpace: this.view(share, userId),
      roots: this.roots(share),
      members: this.members(userId, shareId),
      invites: this.options.invites.openInvitesOf(shareId, this.options.world.now()).map(toInvite),
      membersNextCursor: null,
      invitesNextCursor: null,
    };
  }

  /** What a member's device needs to show the folders. */
  control(userId: string, shareId: string): ShareWorkspaceControl {
    const { share, member } = this.joined(userId, shareId);
    return {
      shareSpaceId: shareId,
      originVaultId: share.vaultId,
      ownerEmail: ownerOf(this.records.members(shareId)).email,
      originVaultName: this.options.vaults.own(share.userId, share.vaultId).name,
      callerRole: member.role,
      keyState: toKeyState(share),
      controlGeneration: share.controlVersion,
      roots: this.roots(share),
    };
  }

  wrapping(userId: string, shareId: string): CallerShareWrapping {
    const { share, member } = this.joined(userId, shareId);
    return {
      shareSpace: this.view(share, userId),
      member: toMember(share, member),
      wrapping: JSON.parse(member.wrapping!) as ShareKeyEnvelope,
    };
  }

  members(userId: string, shareId: string): readonly ShareMember[] {
    const share = this.own(userId, shareId);
    return this.records.members(shareId).map((member) => toMember(share, member));
  }

  setRole(userId: string, shareId: string, memberId: string, role: InviteeRole): void {
    this.requireGuest(userId, shareId, memberId);
    this.change(shareId, () => this.records.setRole(shareId, memberId, role));
  }

  removeMember(userId: string, shareId: string, memberId: string): void {
    this.requireGuest(userId, shareId, memberId);
    this.endMembership(shareId, memberId, "removed");
  }

  leave(userId: string, shareId: string): void {
    if (this.joined(userId, shareId).member.role === "owner") {
      throw new CallError("forbidden", "The owner can’t leave. Stop sharing the folder instead.");
    }
    this.endMembership(shareId, userId, "left");
  }

  /** For an account that is to go. What it shares goes with it. */
  leaveAll(userId: string): void {
    for (const { shareId, userId: ownerId } of this.records.sharesWith(userId, "", MAX_JOINED)) {
      if (ownerId === userId) this.remove(userId, shareId);
      else this.leave(userId, shareId);
    }
  }

  /**
   * The records were set back. With new keys the owners' devices also bring back all files. Generations that came after
   * the copy must not come again.
   */
  renewAllKeys(): void {
    this.records.liftAllGenerations(this.options.world.now());
    for (const shareId of this.records.allShares()) this.change(shareId, () => this.requireNewKey(shareId));
  }

  /** The key that a member has now, for the owner to compare and to wrap for. */
  memberKey(userId: string, shareId: string, memberId: string): SharingPublicKey {
    this.own(userId, shareId);
    const key = this.records.member(shareId, memberId)?.endedAt === null && this.options.keys.publicKey(memberId);
    if (!key) throw new CallError("not_found", "There is no such member.");
    return key;
  }

  /** Whoever has a new sharing key gets nothing with it before the owners' devices have wrapped new keys for it. */
  replaceSharingKey(userId: string, bundle: SharingKeyBundle): RegisteredSharingKey {
    const { keys } = this.options;
    const { keyVersion } = keys.own(userId).bundle;
    const shareIds = this.records.sharesWith(userId, "", MAX_JOINED).map(({ shareId }) => shareId);
    return this.changeAll(shareIds, () => {
      const registered = keys.replace(userId, bundle);
      // The answer got lost on its way.
      if (registered.bundle.keyVersion === keyVersion) return registered;
      for (const shareId of shareIds) this.requireNewKey(shareId);
      return registered;
    });
  }

  /** For a vault that is to go. Nobody loses a folder that way: those who are in its shares have to leave first. */
  removeAllOf(userId: string, vaultId: string): void {
    const shares = this.records.sharesOwnedBy(userId).filter((share) => share.vaultId === vaultId);
    const isJoined = ({ shareId }: StoredShare) => this.records.members(shareId).length > 1;
    if (shares.some(isJoined)) {
      throw new CallError("vault_is_shared", "Others have folders of this vault. Take them out of the folders first.");
    }
    for (const { shareId } of shares) this.remove(userId, shareId);
  }

  /** The account's own share. */
  own(userId: string, shareId: string): StoredShare {
    const share = this.records.share(shareId);
    if (share?.userId !== userId) throw new CallError("not_found", "There is no such share.");
    return share;
  }

  /** A share for whoever is in it. */
  joined(userId: string, shareId: string): JoinedShare {
    const share = this.records.share(shareId);
    const member = share && this.records.member(shareId, userId);
    if (!member) throw new CallError("not_found", "There is no such share.");
    if (member.endedAt !== null) throw new CallError("membership_ended", "You are no longer in this share.");
    return { share, member };
  }

  /** The same without a failure. */
  find(userId: string, shareId: string): JoinedShare | null {
    const share = this.records.share(shareId);
    const member = share && this.records.member(shareId, userId);
    return member?.endedAt === null ? { share: share!, member } : null;
  }

  roots(share: StoredShare): readonly ShareRoot[] {
    return this.openRoots(share.shareId).map((root) => toRoot(share, root));
  }

  view(share: StoredShare, userId: string): ShareSpace {
    const members = this.records.members(share.shareId);
    const { role } = members.find((member) => member.userId === userId)!;
    return toShareSpace(share, role, members, this.openRoots(share.shareId));
  }

  /** Belongs into a `change`. */
  addMember(shareId: string, userId: string, role: ShareRole, envelope: ShareKeyEnvelope): void {
    this.records.putMember({
      shareId,
      userId,
      role,
      state: "active",
      wrapping: JSON.stringify(envelope),
      keyVersion: envelope.recipientPublicKeyVersion,
      fingerprint: envelope.recipientKeyFingerprint,
      joinedAt: this.options.world.now(),
      endedAt: null,
    });
  }

  /** Writes all or nothing, and tells of it. */
  change<Result>(shareId: string, work: () => Result): Result {
    return this.changeAll([shareId], work);
  }

  /**
   * The share's key is to be replaced. What the owner's device has prepared was for other members, or for other keys of
   * them: its generation's number is used up. Belongs into a `change`.
   */
  requireNewKey(shareId: string): void {
    const share = this.records.share(shareId)!;
    if (share.nextStreamId !== null) this.options.streams.disown(share.nextStreamId);
    this.records.setKeyState(shareId, {
      ...share,
      status: "rotation-required",
      nextGeneration: share.nextGeneration + 1,
      nextStreamId: null,
      keyCommitment: null,
      begunAt: null,
    });
  }

  private changeAll<Result>(shareIds: readonly string[], work: () => Result): Result {
    const result = this.options.streams.transaction(() => {
      const result = work();
      for (const shareId of shareIds) this.records.countChange(shareId, this.options.world.now());
      return result;
    });
    for (const shareId of shareIds) this.options.onChange(shareId);
    return result;
  }

  private endMembership(shareId: string, memberId: string, state: "removed" | "left"): void {
    this.change(shareId, () => {
      this.records.endMembership(shareId, memberId, state, this.options.world.now());
      this.requireNewKey(shareId);
    });
  }

  /** The owner says who else is in the share, and stays in it. */
  private requireGuest(userId: string, shareId: string, memberId: string): void {
    this.own(userId, shareId);
    const member = this.records.member(shareId, memberId);
    if (member?.endedAt !== null) throw new CallError("not_found", "There is no such member.");
    if (member.role === "owner") throw new CallError("forbidden", "The owner of a share stays its owner.");
  }

  private openRoots(shareId: string): readonly StoredRoot[] {
    return this.records.roots(shareId).filter(({ isRemoved }) => isRemoved === 0);
  }

  private disownStreams({ streamId, nextStreamId }: StoredShare): void {
    for (const stream of [streamId, nextStreamId]) if (stream !== null) this.options.streams.disown(stream);
  }
}
