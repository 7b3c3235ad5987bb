/*
 * Presents the vault's engine and those of its shares as a single engine. Most calls go to all of
 * them, while calls about one conflict or refused revision go to the engine whose progress lists
 * it. The vault comes first in the common list, and several methods rely on that: progress takes
 * the start state from the first part, and a lookup that finds nobody falls back to the vault.
 * Nothing is cached, so shares that come or go are noticed at the next call.
 */
import type { ConflictResolutionRequest, ConflictResolutionResult } from "../../records/sync/conflict-resolution";
import type { ConflictReview } from "../../records/sync/conflict-review";
import type { FileMark } from "../../records/sync/manifest";
import type { EngineProgress } from "../engine/progress";
import { joinProgress } from "../share/join-progress";
import type { RunningEngine, RunningShares } from "./sync-source";

/** What keeps a vault equal on its owner's devices, and some of its folders on those of others, as one. */
export class JoinedEngine implements RunningEngine {
  constructor(
    private readonly vault: RunningEngine,
    private readonly shares: Pick<RunningShares, "engines" | "health" | "stop">,
  ) {}

  look(paths: readonly string[]): void {
    for (const engine of this.all) engine.look(paths);
  }

  hurry(): void {
    for (const engine of this.all) engine.hurry();
  }

  takeIgnoreRules(): Promise<void> {
    return this.vault.takeIgnoreRules();
  }

  /**
   * One engine finishes its part before the next begins, the vault first.
   */
  async readPart(part: number): Promise<void> {
    for (const engine of this.all) await engine.readPart(part);
  }

  async settled(): Promise<void> {
    await Promise.all(this.all.map((engine) => engine.settled()));
  }

  async stop(): Promise<void> {
    await this.shares.stop();
    await this.vault.stop();
  }

  progress(): EngineProgress {
    const parts = this.all.map((engine) => ({ ...engine.progress(), outside: (path: string) => path }));
    // A share that can't start, such as one whose folder is gone, holds up nothing but itself: its health tells.
    const { startFailure, startup } = parts[0]!;
    // The joined start fields are taken out here, so that only the vault's own can be put back
    // below. They are added only when defined, which leaves the keys absent otherwise.
    const { conflicts, startFailure: _, startup: __, ...progress } = joinProgress(parts);
    // Of a file that both know, the vault's own conflict is settled first.
    const ofPaths = new Map(conflicts.toReversed().map((one) => [one.path, one]));
    // A map keeps the last value set for a path. With the list reversed, a vault's conflict on
    // "a.md" is set after a share's and replaces it.
    return {
      ...progress,
      conflicts: [...ofPaths.values()],
      shares: this.shares.health(),
      ...(startFailure !== undefined && { startFailure }),
      ...(startup !== undefined && { startup }),
    };
  }

  inspectConflict(path: string, conflictId: string, isWhole?: boolean): Promise<ConflictReview> {
    return this.inConflict(path, conflictId).inspectConflict(path, conflictId, isWhole);
  }

  async resolveConflict(request: ConflictResolutionRequest): Promise<ConflictResolutionResult> {
    const { path, conflictId, resolution } = request;
    const engine = this.inConflict(path, conflictId);
    // The lookup is repeated after this, because an engine that has settled its conflict no longer
    // lists it, and the same path and id then lead to another that does.
    const result = await engine.resolveConflict(request);
    // Since a file became private, the vault may ask about the same two versions as the share that had it.
    const other = this.inConflict(path, conflictId);
    if (result.kind === "resolved" && resolution !== "manual" && other !== engine) await other.resolveConflict(request);
    return result;
  }

  retryQuarantinedRevision(path: string): Promise<void> {
    return this.refusing(path).retryQuarantinedRevision(path);
  }

  dismissQuarantinedRevision(path: string): Promise<void> {
    return this.refusing(path).dismissQuarantinedRevision(path);
  }

  async retryUploads(): Promise<void> {
    await Promise.all(this.all.map((engine) => engine.retryUploads()));
  }

  markAt(path: string): FileMark | undefined {
    // A share's mark wins over the vault's. Engines without one add an empty list, which flatMap
    // drops, so the first entry is a real mark.
    return this.shares.engines().flatMap((engine) => engine.markAt(path) ?? [])[0] ?? this.vault.markAt(path);
  }

  async keepSecret(path: string, contentHash?: string): Promise<void> {
    for (const engine of this.all) await engine.keepSecret(path, contentHash);
  }

  async reveal(path: string): Promise<void> {
    // The vault comes last here, unlike in keepSecret. Each step is awaited, so if a share fails,
    // the vault isn't reached.
    for (const engine of [...this.shares.engines(), this.vault]) await engine.reveal(path);
  }

  /**
   * Read afresh on each use. The vault has to stay at index 0 for progress.
   */
  private get all(): readonly RunningEngine[] {
    return [this.vault, ...this.shares.engines()];
  }

  private inConflict(path: string, conflictId: string): RunningEngine {
    return this.find(({ conflicts }) => conflicts.some((one) => one.path === path && one.conflictId === conflictId));
  }

  private refusing(path: string): RunningEngine {
    return this.find(({ quarantinedRevisions }) => quarantinedRevisions.some((one) => one.path === path));
  }

  /**
   * The first match wins, so the vault goes before a share that lists the same thing.
   */
  private find(isRight: (progress: EngineProgress) => boolean): RunningEngine {
    return this.all.find((engine) => isRight(engine.progress())) ?? this.vault;
  }
}
