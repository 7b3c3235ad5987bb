import type { ShareSpace } from "../../../shared/account/share-records";
import { isAccountError } from "../account/account-error";
import { BlobRefusedError } from "../safety/blobs";
import type { ShareGenerationKeyStore } from "../share/generation-keys";
import { type KeyRotationPorts, type RotationResult, ShareKeyRotationCoordinator } from "../share/key-rotation";
import type { OwnedShareRecords } from "../share/owned-state";
import { OwnerSharingError } from "../share/owner-sharing-error";
import type { ShareEndpoint } from "../share/share-endpoint";
import type { ShareConnection } from "./share-connection";

/** Others may write until they hear of a new key. Their last words come with it, or under the next one. */
const LAST_WORDS_MS = 30_000;
const STAGING_MS = 10 * 60_000;
/** No single file takes longer. */
const SENDING_MS = 60 * 60_000;
const CATCH_UP_MS = 10 * 60_000;
/** People may go while a key is made without them. More often in a row, something else is wrong. */
const MAX_TRIES = 20;

export interface NewKeysPorts extends Omit<KeyRotationPorts, "catchUp" | "stage"> {
  /** Fails for a share that isn't open. */
  connected(shareSpaceId: string): ShareConnection;
  /** `lastKey` is the share under its present key. */
  connect(
    shareSpaceId: string,
    keyGeneration: number,
    keys: ShareGenerationKeyStore,
    lastKey: ShareEndpoint,
  ): Promise<ShareConnection>;
  recordsOf(shareSpaceId: string): OwnedShareRecords;
  /** The ids of the share's folders. */
  rootsOf(shareSpaceId: string): readonly string[];
}

/** Gives the folders that their owner shares new keys, with all of their files. */
export class NewKeys {
  private readonly rotation: ShareKeyRotationCoordinator;
  /** They give the server all files of a share under its next key. */
  private readonly staging = new Set<ShareConnection>();
  /** Shares whose server has taken this device's next key. */
  private readonly begun = new Set<string>();
  private isStopped = false;

  constructor(private readonly ports: NewKeysPorts) {
    this.rotation = new ShareKeyRotationCoordinator({
      ...ports,
      catchUp: (shareSpaceId) => ports.connected(shareSpaceId).until(hasCaughtUp, CATCH_UP_MS),
      stage: (...key) => this.stage(...key),
    });
  }

  /** Resolves with the share's key in order, or with what keeps it from that. */
  async make(shareSpaceId: string): Promise<RotationResult> {
    for (let tries = 1; ; tries += 1) {
      this.begun.delete(shareSpaceId);
      const result = await this.rotation.runToCompletion(shareSpaceId);
      const hasChanged = result.status === "paused" && isAccountError(result.cause, "AccountConflictError");
      if (!hasChanged || this.isStopped) return result;
      // The key that the server has may be this device's own: somebody has gone meanwhile, and must not have it.
      if (!this.begun.has(shareSpaceId) && (await this.isMadeElsewhere(shareSpaceId))) return result;
      if (tries < MAX_TRIES) continue;
      const cause = new OwnerSharingError("new-key-refused", { cause: result.cause });
      return { status: "paused", errorCode: cause.code, retryAfterMs: null, cause };
    }
  }

  /** Fails for a share whose key has to be replaced, but whose server doesn't let it have another one. */
  async requirePossible(share: ShareSpace): Promise<void> {
    await this.rotation.prepare(share);
  }

  /** Another device of the owner is at it, or nobody can tell. */
  private async isMadeElsewhere(shareSpaceId: string): Promise<boolean> {
    const details = await this.ports.people.details(shareSpaceId).catch(() => null);
    return details === null || details.shareSpace.keyState.status === "rotating";
  }

  async stop(): Promise<void> {
    this.isStopped = true;
    await Promise.all([...this.staging].map((share) => share.stop()));
  }

  /** Gives the server all files of a share under its next key. */
  private async stage(shareSpaceId: string, keyGeneration: number, keyCommitment: string): Promise<void> {
    this.begun.add(shareSpaceId);
    const present = this.ports.connected(shareSpaceId);
    await this.fill(present, shareSpaceId, keyGeneration, keyCommitment).catch((error: unknown) => {
      // What was asked over a line that has ended has no answer.
      present.failIfOver();
      throw error;
    });
  }

  private async fill(
    present: ShareConnection,
    shareSpaceId: string,
    keyGeneration: number,
    keyCommitment: string,
  ): Promise<void> {
    // Nobody may write any more. What others wrote before comes before the answer, whatever the server says of the key.
    await present.until(({ line }) => line.state.kind === "open", LAST_WORDS_MS);
    await present.endpoint.hearOut();
    await present.until(hasCaughtUp, LAST_WORDS_MS);
    const known = this.ports.recordsOf(shareSpaceId);
    const roots = this.ports.rootsOf(shareSpaceId);
    await known.beginStaging(present.keyGeneration, keyGeneration, keyCommitment, roots, (root, path) =>
      present.endpoint.isWithheld(root, path),
    );
    const keys = this.ports.keys.on(shareSpaceId).candidates();
    const next = await this.ports.connect(shareSpaceId, keyGeneration, keys, present.endpoint);
    this.staging.add(next);
    try {
      if (this.isStopped) throw new Error("Sync has ended.");
      await next.until(({ line }) => line.state.kind === "open", STAGING_MS);
      await next.untilSent(SENDING_MS);
      await next.until(({ endpoint }) => endpoint.hasSentAll, STAGING_MS);
      // Whatever isn't there counts as deleted for everybody.
      const isFull = next.endpoint.progress().blockedUploads.some(({ reason }) => reason === "storage-full");
      if (isFull) throw new OwnerSharingError("share-has-no-room");
      await present.endpoint.carryAbsentTo(next.endpoint).catch((cause: unknown) => {
        throw cause instanceof BlobRefusedError ? new OwnerSharingError("share-has-no-room", { cause }) : cause;
      });
      await present.endpoint.carryTrashTo(next.endpoint);
      await known.markStaged(keyGeneration);
    } finally {
      this.staging.delete(next);
      await next.stop();
    }
  }
}

const hasCaughtUp = ({ endpoint }: ShareConnection) => endpoint.progress().pendingRemote === 0;
