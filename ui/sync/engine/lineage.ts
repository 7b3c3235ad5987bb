import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { type FileRevisionLineage, isFileRevisionLineage } from "../../../shared/account/vault-frames";
import type { IncomingRevision, RevisionAncestor } from "../../records/sync/apply";
import type { ManifestStore } from "../../records/sync/manifest";
import { isNewer } from "../safety/manifest-entry";
import { openLineage } from "../safety/payload";
import type { Questions } from "./questions";

/** Asks the server how revisions came about, and believes only what their authors sealed. */
export class Lineages {
  private last: { readonly revId: string; readonly ancestors: Promise<readonly RevisionAncestor[]> } | null = null;

  constructor(
    private readonly options: { readonly vaultId: string; readonly vaultKey: Uint8Array },
    private readonly manifest: ManifestStore,
    private readonly questions: Questions,
  ) {}

  of(revision: IncomingRevision): Promise<readonly RevisionAncestor[]> {
    if (this.last?.revId === revision.revId) return this.last.ancestors;
    const asked = { revId: revision.revId, ancestors: this.ask(revision) };
    this.last = asked;
    asked.ancestors.catch(() => {
      if (this.last === asked) this.last = null;
    });
    return asked.ancestors;
  }

  /** Also those before what this device has accepted. */
  whole(revision: Omit<IncomingRevision, "bytes">): Promise<readonly RevisionAncestor[]> {
    return this.ask(revision, null);
  }

  private async ask(
    { path, revId, parentRevId, meta, isAnswer }: Omit<IncomingRevision, "bytes">,
    stopAtRevId = this.manifest.get(meta.file)?.serverRevId ?? null,
  ): Promise<readonly RevisionAncestor[]> {
    if (parentRevId === null) return [];
    const { vaultId, vaultKey } = this.options;
    // The same each time: an answer that was late over a slow line is one to whoever asks again.
    const requestId = `${revId} ${stopAtRevId}`;
    const answer = await this.questions.ask(
      { type: "file-revision-lineage-get", vaultId, requestId, path, headRevId: revId, stopAtRevId },
      (frame): frame is FileRevisionLineage => isFileRevisionLineage(frame) && frame.requestId === requestId,
    );
    const steps = await openLineage(vaultKey, { vaultId, path, parentRevId, ...meta }, answer.ancestors);
    const ancestors = steps.map(
      ({
        revId: ancestor,
        parentRevId: parent,
        deleted,
        meta: { file, contentHash, after, inShare, moved, movedTo },
      }) => ({
        revId: ancestor,
        parentRevId: parent,
        file,
        contentHash: deleted ? null : contentHash,
        ...(after !== undefined && { after }),
        ...(inShare && { inShare }),
        ...(moved && { moved }),
        ...(movedTo !== undefined && { movedTo }),
      }),
    );
    // Some minutes of typing are more revisions than the server remembers. What was accepted before all of these counts
    // as the one before them, unless the server has lost it, as it says by itself, and the others came about without it.
    const { serverRevId = null, baseHash = null, mustSend } = this.manifest.get(meta.file) ?? {};
    const isCutShort = steps.length >= ACCOUNT_LIMITS.maxLineageAncestors - 1 && !isAnswer && !mustSend;
    if (!isCutShort || serverRevId === null || !isNewer(steps.at(-1)!.revId, serverRevId)) return ancestors;
    return [...ancestors, { revId: serverRevId, contentHash: baseHash }];
  }
}
