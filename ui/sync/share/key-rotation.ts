import type { ShareKeyRotationPreparation, ShareSpace, SharingPublicKey } from "../../../shared/account/share-records";
import type { AuthSessionStore } from "../../records/sync/auth-session";
import type { AccountApiClient } from "../account/account-client";
import { AccountError, isAccountError } from "../account/account-error";
import { wrapShareKeyForRecipient } from "./key-envelopes";
import type { OwnerShareKeys } from "./owner-keys";
import type { OwnerPeople } from "./owner-people";
import { offeredName } from "./owner-shares";
import { OwnerSharingError } from "./owner-sharing-error";
import { RecipientSharingError } from "./recipient-sharing-error";
import { SharingKeyError } from "./sharing-key-error";
import { openRootMetadata } from "./workspace-metadata";

export interface KeyRotationPorts {
  readonly client: Pick<AccountApiClient, "shares">;
  readonly session: Pick<AuthSessionStore, "withSession">;
  readonly keys: OwnerShareKeys;
  readonly people: OwnerPeople;
  /** Resolves once this device has what the others wrote so far, however much that is. They go on writing meanwhile. */
  catchUp(shareSpaceId: string): Promise<void>;
  /**
   * Gives the server all files of the share, sealed with the candidate key of the generation, whose SHA-256 is given. It is
   * called once nobody may write any more, and first takes in what others have written until then.
   */
  stage(shareSpaceId: string, keyGeneration: number, keyCommitment: string): Promise<void>;
}

export type RotationResult =
  | { readonly status: "active"; readonly keyGeneration: number }
  | {
      readonly status: "paused";
      /** Only the owner can go on after "member-key-unconfirmed", or "password-required" on this device. */
      readonly errorCode: string;
      readonly retryAfterMs: number | null;
      readonly cause: unknown;
    };

/**
 * Gives a share a new key once somebody has left, or has another sharing key. Only a device of the owner can do so.
 * Nothing but the keys, and who has them, is remembered in between: each step can be repeated, and what the server says
 * tells which one is next. Whether there has to be a new key, it doesn't decide alone (`OwnerPeople.needsNewKey`).
 */
export class ShareKeyRotationCoordinator {
  private readonly running = new Map<string, Promise<RotationResult>>();

  constructor(private readonly ports: KeyRotationPorts) {}

  /** Resolves with the share's key in order, or with what keeps it from that. Calls at the same time share one run. */
  runToCompletion(shareSpaceId: string): Promise<RotationResult> {
    const running =
      this.running.get(shareSpaceId) ??
      this.rotate(shareSpaceId)
        .catch(pausedBy)
        .finally(() => this.running.delete(shareSpaceId));
    this.running.set(shareSpaceId, running);
    return running;
  }

  /**
   * What the server says of the share's next key. Somebody may have the present one who was removed: a server that lets
   * the share have no other is told apart from one that only waits for something.
   */
  async prepare({ shareSpaceId, keyState }: ShareSpace): Promise<ShareKeyRotationPreparation> {
    const { people } = this.ports;
    const { status, activeGeneration } = keyState;
    if (await people.needsNewKey(shareSpaceId, activeGeneration)) await people.removeAgain(shareSpaceId);
    const next = await this.call((shares, token) => shares.getShareKeyRotationPreparation(token, shareSpaceId)).catch(
      (cause: unknown) => {
        const isRefused = status === "active" && isAccountError(cause, "AccountConflictError");
        throw isRefused ? new OwnerSharingError("new-key-refused", { cause }) : cause;
      },
    );
    // It was made for somebody who has gone since. A server that holds on to it takes no other one.
    const { nextGeneration, keyState: now } = next;
    const isStuck = now.status === "rotating" && (await people.isNextKeySpent(shareSpaceId, nextGeneration));
    if (isStuck) throw new OwnerSharingError("new-key-refused");
    return next;
  }

  private async rotate(shareSpaceId: string): Promise<RotationResult> {
    const { keys, people } = this.ports;
    const details = await people.details(shareSpaceId);
    await people.requireKey(details);
    const { status, activeGeneration } = details.shareSpace.keyState;
    if (status === "active" && !(await people.needsNewKey(shareSpaceId, activeGeneration))) {
      await keys.forgetBefore(shareSpaceId, activeGeneration);
      return { status, keyGeneration: activeGeneration };
    }
    await this.ports.catchUp(shareSpaceId);
    await people.forgetAbsent(shareSpaceId);
    const { nextGeneration: keyGeneration, memberPublicKeys } = await this.prepare(details.shareSpace);
    const approve = () =>
      people.approveMemberKeys(shareSpaceId, memberPublicKeys).catch((cause: unknown) => {
        // The owner has just removed one of them, on any device. Without them, it has to begin anew.
        const isOutdated = cause instanceof OwnerSharingError && cause.code === "member-removed";
        throw isOutdated ? new AccountError("AccountConflictError", "state_changed", undefined, { cause }) : cause;
      });
    const known = await approve();
    const keyCommitment = await keys.prepare(shareSpaceId, keyGeneration, known);
    const start = { shareSpaceId, nextGeneration: keyGeneration, keyCommitment };
    await this.call((shares, token) => shares.beginShareKeyRotation(token, start));
    await this.ports.stage(shareSpaceId, keyGeneration, keyCommitment);
    await keys.giveTo(shareSpaceId, keyGeneration, await approve());

    const candidates = keys.on(shareSpaceId).candidates();
    const folders = await people.rootsOf(shareSpaceId);
    const [memberWrappings, rootMetadata] = await Promise.all([
      candidates.withKey(keyGeneration, (shareKey) =>
        Promise.all(
          memberPublicKeys.map((recipient: SharingPublicKey) =>
            wrapShareKeyForRecipient({
              shareSpaceId,
              recipientUserId: recipient.userId,
              keyGeneration,
              shareKey,
              recipient,
            }),
          ),
        ),
      ),
      Promise.all(
        details.roots.map(async (root) => {
          const { rootScopeId } = root;
          const known = folders[rootScopeId];
          const name = known ? offeredName(known) : (await openRootMetadata(keys.on(shareSpaceId), root)).name;
          const next = { shareSpaceId, rootScopeId, keyGeneration };
          return { rootScopeId, encryptedMetadataB64: await keys.sealRoot(next, name, candidates) };
        }),
      ),
    ]);
    // The server refuses when anybody has come or gone meanwhile, and counts on to another generation.
    const rotation = { shareSpaceId, keyGeneration, memberWrappings, rootMetadata };
    await this.call((shares, token) => shares.completeShareKeyRotation(token, rotation));
    await keys.on(shareSpaceId).promote(keyGeneration);
    await keys.forgetBefore(shareSpaceId, keyGeneration);
    return { status: "active", keyGeneration };
  }

  private call<T>(call: (shares: AccountApiClient["shares"], token: string) => Promise<T>): Promise<T> {
    const { session, client } = this.ports;
    return session.withSession((token) => call(client.shares, token));
  }
}

function pausedBy(cause: unknown): RotationResult {
  const isKnown =
    cause instanceof OwnerSharingError ||
    cause instanceof RecipientSharingError ||
    cause instanceof AccountError ||
    cause instanceof SharingKeyError;
  const retryAfterMs = cause instanceof AccountError ? cause.retryAfterMs : null;
  return { status: "paused", errorCode: isKnown ? cause.code : "rotation-failed", retryAfterMs, cause };
}
