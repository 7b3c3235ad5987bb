import { type FileRevisionLineage, isFileRevisionLineage } from "../../../shared/account/vault-frames";
import type { IncomingRevision, RevisionAncestor } from "../records/apply";
import type { ManifestStore } from "../records/manifest";
import { openLineage } from "../safety/payload";
import type { Questions } from "./questions";

/** Asks the server how revisions came about, and believes only what their authors sealed. */
export class Lineages {
  private asked = 0;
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
    { path, revId, parentRevId, meta }: Omit<IncomingRevision, "bytes">,
    stopAtRevId = this.manifest.get(meta.file)?.serverRevId ?? null,
  ): Promise<readonly RevisionAncestor[]> {
    if (parentRevId === null) return [];
    const { vaultId, vaultKey } = this.options;
    this.asked += 1;
    const requestId = String(this.asked);
    const { ancestors } = await this.questions.ask(
      { type: "file-revision-lineage-get", vaultId, requestId, path, headRevId: revId, stopAtRevId },
      (frame): frame is FileRevisionLineage => isFileRevisionLineage(frame) && frame.requestId === requestId,
    );
    const steps = await openLineage(vaultKey, { vaultId, path, parentRevId, ...meta }, ancestors);
    return steps.map(({ revId: ancestor, deleted, meta: { contentHash } }) => ({
      revId: ancestor,
      contentHash: deleted ? null : contentHash,
    }));
  }
}
