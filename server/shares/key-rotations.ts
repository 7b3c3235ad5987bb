import type { CompletedKeyRotation, KeyRotationStart } from "../../shared/account/share-calls";
import type { ShareKeyRotationPreparation } from "../../shared/account/share-records";
import { CallError } from "../call-error";
import type { World } from "../ports";
import type { InviteRecords } from "../records/invite-records";
import type { ShareRecords, StoredShare } from "../records/share-records";
import type { StreamRecords } from "../records/stream-records";
import type { Shares } from "./shares";
import type { SharingKeys } from "./sharing-keys";
import { toKeyState } from "./views";

/** So long nobody waits for an owner's device that was closed in the middle. */
const IDLE_MS = 60 * 60_000;

export interface KeyRotationsOptions {
  readonly records: ShareRecords;
  readonly invites: InviteRecords;
  readonly streams: StreamRecords;
  readonly shares: Shares;
  readonly keys: SharingKeys;
  readonly world: World;
}

/**
 * How a share gets a new key. The owner's device fills a stream of the next generation with all files, sealed anew,
 * while nobody writes into the old one. Then everybody changes over at once.
 */
export class KeyRotations {
  constructor(private readonly options: KeyRotationsOptions) {}

  /** Whom the next key is to be wrapped for. The owner's devices may know of a reason for one that nobody here does. */
  prepare(userId: string, shareId: string): ShareKeyRotationPreparation {
    const { shares, records, keys } = this.options;
    const share = shares.own(userId, shareId);
    return {
      shareSpaceId: shareId,
      keyState: toKeyState(share),
      nextGeneration: share.nextGeneration,
      memberPublicKeys: records.members(shareId).map((member) => keys.publicKey(member.userId)!),
    };
  }

  begin(userId: string, shareId: string, { nextGeneration, keyCommitment }: KeyRotationStart): void {
    const { shares, records, streams, world } = this.options;
    const share = shares.own(userId, shareId);
    if (share.nextGeneration !== nextGeneration) throw changed();
    // Another of the owner's devices is at it, with another key.
    if (share.status === "rotating" && share.keyCommitment !== keyCommitment) throw changed();
    shares.change(shareId, () => {
      const nextStreamId = share.nextStreamId ?? streams.createStream(userId);
      const begunAt = world.now();
      records.setKeyState(shareId, { ...share, status: "rotating", nextStreamId, keyCommitment, begunAt });
    });
  }

  complete(userId: string, shareId: string, rotation: CompletedKeyRotation): void {
    const { shares, records, invites, streams, world } = this.options;
    const share = shares.own(userId, shareId);
    const { keyGeneration, memberWrappings, rootMetadata } = rotation;
    if (this.isRepeated(share, rotation)) return;
    if (share.status !== "rotating" || share.nextGeneration !== keyGeneration) throw changed();
    const members = records.members(shareId);
    const wrappings = new Map(memberWrappings.map((wrapping) => [wrapping.recipientUserId, wrapping]));
    const roots = new Map(rootMetadata.map((root) => [root.rootScopeId, root.encryptedMetadataB64]));
    const openRoots = shares.roots(share);
    const isWhole =
      wrappings.size === members.length &&
      memberWrappings.length === members.length &&
      members.every((member) => wrappings.has(member.userId)) &&
      roots.size === openRoots.length &&
      openRoots.every((root) => roots.has(root.rootScopeId));
    if (!isWhole) throw changed();
    for (const member of members) {
      const expected = { userId: member.userId, shareId, generation: keyGeneration };
      this.options.keys.checkEnvelope(wrappings.get(member.userId)!, expected);
    }
    shares.change(shareId, () => {
      for (const [recipient, wrapping] of wrappings) {
        const { recipientPublicKeyVersion: keyVersion, recipientKeyFingerprint: fingerprint } = wrapping;
        const text = JSON.stringify(wrapping);
        records.setMemberKey({ shareId, userId: recipient, wrapping: text, keyVersion, fingerprint });
      }
      for (const [rootId, metadata] of roots) records.putRoot(shareId, rootId, metadata);
      records.forgetRemovedRoots(shareId);
      for (const invite of invites.openInvitesOf(shareId, world.now())) invites.postpone(invite);
      streams.disown(share.streamId);
      records.setKeyState(shareId, {
        status: "active",
        generation: keyGeneration,
        streamId: share.nextStreamId!,
        nextGeneration: keyGeneration + 1,
        nextStreamId: null,
        keyCommitment: null,
        begunAt: null,
      });
    });
  }

  /** Lets members write again where the owner's device hasn't gone on for an hour. */
  dropIdle(): void {
    const { records, streams, shares, world } = this.options;
    const before = world.now() - IDLE_MS;
    for (const { shareId, nextStreamId } of records.sharesRotatingSince(before)) {
      if ((streams.newest(nextStreamId!)?.createdAt ?? 0) > before) continue;
      shares.change(shareId, () => shares.requireNewKey(shareId));
    }
  }

  /** Whether the same call came before, and its answer got lost. */
  private isRepeated({ shareId, userId, generation }: StoredShare, rotation: CompletedKeyRotation): boolean {
    const own = rotation.memberWrappings.find(({ recipientUserId }) => recipientUserId === userId);
    const stored = this.options.records.member(shareId, userId)?.wrapping;
    return generation === rotation.keyGeneration && own !== undefined && stored === JSON.stringify(own);
  }
}

function changed(): CallError {
  return new CallError("state_changed", "The share has changed meanwhile. Please try again.");
}
