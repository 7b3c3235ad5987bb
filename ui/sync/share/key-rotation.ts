import type { SharingPublicKey } from "../../../shared/account/share-records";
import type { AuthSessionStore } from "../../records/sync/auth-session";
import type { AccountApiClient } from "../account/account-client";
import { AccountError } from "../account/account-error";
import { wrapShareKeyForRecipient } from "./key-envelopes";
import type { OwnerShareKeys } from "./owner-keys";
import type { OwnerPeople } from "./owner-people";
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
   * Gives the server all files of the share, sealed with the candidate key of the generation. It is called once nobody
   * may write any more, and first takes in what others have written until then.
   */
  stage(shareSpaceId: string, keyGeneration: number): Promise<void>;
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
 * Nothing but the key itself is remembered in between: each step can be repeated, and what the server says tells which
 * one is next.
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

  private async rotate(shareSpaceId: string): Promise<RotationResult> {
    const { keys, people } = this.ports;
    const details = await people.details(shareSpaceId);
    await people.requireKey(details);
    const { status, activeGeneration } = details.shareSpace.keyState;
    if (status === "active") {
      await keys.forgetBefore(shareSpaceId, activeGeneration);
      return { status, keyGeneration: activeGeneration };
    }
    await this.ports.catchUp(shareSpaceId);
    await people.forgetAbsent(shareSpaceId);
    const { nextGeneration: keyGeneration, memberPublicKeys } = await this.call((shares, token) =>
      shares.getShareKeyRotationPreparation(token, shareSpaceId),
    );
    await people.approveMemberKeys(shareSpaceId, memberPublicKeys);
    const keyCommitment = await keys.prepare(shareSpaceId, keyGeneration);
    const start = { shareSpaceId, nextGeneration: keyGeneration, keyCommitment };
    await this.call((shares, token) => shares.beginShareKeyRotation(token, start));
    await this.ports.stage(shareSpaceId, keyGeneration);

    const candidates = keys.on(shareSpaceId).candidates();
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
          const { name } = await openRootMetadata(keys.on(shareSpaceId), root);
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
