/*
 * Checks the server's answer to an accepted invitation, reduces it to a small record, and keeps
 * such records in the sync state under a name that the caller picks.
 * `pendingMembershipFromAcceptance` builds the record or throws, but stores nothing: the caller
 * has to `put` it. `get` later returns it to the same user, and `isPendingWrappingCurrent` tells
 * whether a given wrapping still fits it.
 */
import { exactly, isPositive, oneOf } from "../../../shared/account/checks";
import { type CallerShareWrapping, type InviteeRole, isShareId } from "../../../shared/account/share-records";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { OwnShareWrapping } from "../account/share-client";
import { RecipientSharingError } from "./recipient-sharing-error";

/** A share that this account has joined, and which has no folder on this device yet. */
export interface PendingShareMembership {
  readonly version: 1;
  readonly shareSpaceId: string;
  readonly originVaultId: string;
  readonly role: InviteeRole;
  readonly keyGeneration: number;
  readonly userId: string;
}

const isPendingShareMembership = exactly<PendingShareMembership>({
  version: oneOf(1),
  shareSpaceId: isShareId,
  originVaultId: isShareId,
  role: oneOf("editor", "viewer"),
  keyGeneration: isPositive,
  userId: isShareId,
});

const SCOPE = "share-memberships";

/** Remembers what was accepted, so that an interrupted set-up goes on instead of accepting once more. */
export class PendingMemberships {
  constructor(private readonly state: Pick<SyncStateStore, "get" | "write">) {}

  async get(name: string, userId: string): Promise<PendingShareMembership | null> {
    const stored = await this.state.get(SCOPE, name);
    // A record of another shape, or one that belongs to another account, counts as none. It stays
    // stored, since nothing is deleted here.
    return isPendingShareMembership(stored) && stored.userId === userId ? stored : null;
  }

  put(name: string, membership: PendingShareMembership): Promise<void> {
    return this.state.write(SCOPE, new Map([[name, membership]]));
  }

  delete(name: string): Promise<void> {
    return this.state.write(SCOPE, new Map([[name, undefined]]));
  }
}

/** What an accepted invitation has made of this account. The server's answer isn't believed where it contradicts itself. */
export function pendingMembershipFromAcceptance(
  { shareSpace, member, wrapping }: CallerShareWrapping,
  userId: string,
): PendingShareMembership {
  const { shareSpaceId, originVaultId, callerRole, keyState } = shareSpace;
  const { role } = member;
  const isMember =
    member.userId === userId &&
    member.membershipState === "active" &&
    member.shareSpaceId === shareSpaceId &&
    callerRole === role;
  // An owner passes the comparison above if both fields say so, hence the second test, which also
  // narrows `role` to an `InviteeRole`.
  if (!isMember || role === "owner") throw new RecipientSharingError("membership-invalid");
  // This comes before the wrapping is compared, so a key change under way gets its own error
  // instead of `wrapping-invalid`.
  if (keyState.status !== "active") throw new RecipientSharingError("rotation-pending");
  const { keyGeneration } = wrapping;
  // With an active generation of 4, a wrapping for 3 is refused even if the member's entry says 3
  // as well.
  const isWrapped =
    wrapping.shareSpaceId === shareSpaceId &&
    wrapping.recipientUserId === userId &&
    keyGeneration === keyState.activeGeneration &&
    keyGeneration === member.wrappedKeyGeneration;
  if (!isWrapped) throw new RecipientSharingError("wrapping-invalid");
  return { version: 1, shareSpaceId, originVaultId, role, keyGeneration, userId };
}

/** Whether a wrapped key is still the one of a membership. */
export function isPendingWrappingCurrent(current: OwnShareWrapping, pending: PendingShareMembership): boolean {
  const { wrapping, keyState } = current;
  // A change from generation 4 to 5, or from viewer to editor, makes this false.
  return (
    current.shareSpaceId === pending.shareSpaceId &&
    current.membershipState === "active" &&
    current.role === pending.role &&
    keyState.status === "active" &&
    keyState.activeGeneration === pending.keyGeneration &&
    wrapping.shareSpaceId === pending.shareSpaceId &&
    wrapping.recipientUserId === pending.userId &&
    wrapping.keyGeneration === pending.keyGeneration
  );
}
