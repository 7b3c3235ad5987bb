import { joinPath } from "../../../shared/fs/paths";
import type { AskForDeletions } from "../../records/sync/deletions";
import type { SyncedVault } from "../../records/sync/synced-vault";
import type { OwnedShareRecords } from "../share/owned-state";
import { isStopping, type OwnerShareEntry } from "../share/owner-shares";

/** Another program may have renamed the folder. Whoever follows that says so within this time. */
export const RENAMING_MS = 15_000;

export interface GoneFoldersOptions {
  readonly vault: Pick<SyncedVault, "fs">;
  readonly askForDeletions: AskForDeletions;
  now(): number;
  /** To be kept first: what lies in the folder by now, or will, is for nobody else. */
  noteDeleted(root: string): Promise<void>;
  /** Somebody has decided. */
  onDecision(): void;
}

type KnownFiles = Pick<OwnedShareRecords, "listFiles" | "pathsIn" | "forget" | "leaveUndecided">;

/**
 * Shared folders that are gone from their owner's vault. One that had no files is made anew, also on a device that has
 * just got the vault. Of any other the owner says what it means for those who share it.
 */
export class GoneFolders {
  private readonly since = new Map<string, number>();
  /** What was decided; null until then. */
  private readonly answers = new Map<string, Awaited<ReturnType<AskForDeletions>> | null>();
  /** Ends the questions that are open. */
  private readonly questions = new Map<string, AbortController>();

  constructor(private readonly options: GoneFoldersOptions) {}

  /** Whether a share can work: its folders are here. */
  async areHere(share: OwnerShareEntry, records: KnownFiles): Promise<boolean> {
    let areHere = true;
    for (const [root, { sourcePath }] of Object.entries(share.roots)) {
      // Nobody else has its files by then.
      if (isStopping(share)) this.answers.set(root, "delete");
      const isHere = sourcePath === "" || (await this.isThere(root, sourcePath, records));
      if (isHere) {
        this.since.delete(root);
        this.answers.delete(root);
        this.questions.get(root)?.abort();
      } else if (!(await this.make(root, sourcePath, records))) areHere = false;
    }
    return areHere;
  }

  /** Whether the owner has just said that the files of a folder are to be deleted. */
  takeConsent(roots: readonly string[]): boolean {
    const root = roots.find((id) => this.answers.get(id) === "delete");
    return root !== undefined && this.answers.delete(root);
  }

  /** Whether somebody has also deleted the empty folders that were left of a share. */
  async areDeletedAgain({ roots }: OwnerShareEntry, records: Pick<KnownFiles, "pathsIn">): Promise<boolean> {
    for (const [root, { sourcePath }] of Object.entries(roots)) {
      if ((await this.options.vault.fs.stat(sourcePath)) !== null) return false;
      if ((await records.pathsIn(root)).length > 0) return false;
    }
    return true;
  }

  /**
   * Whether a share's engine has noticed all files that are gone from its folders. On another device than the one that has
   * deleted them, they are here until the others have heard.
   */
  async hasNotedAll(
    { roots }: OwnerShareEntry,
    records: Pick<KnownFiles, "listFiles">,
    isDeletedHere: boolean,
  ): Promise<boolean> {
    for (const [root, { sourcePath }] of Object.entries(roots)) {
      for await (const { path, serverRevId } of records.listFiles(root)) {
        if (serverRevId === null) continue;
        if (!isDeletedHere || (await this.options.vault.fs.stat(joinPath(sourcePath, path!))) === null) return false;
      }
    }
    return true;
  }

  /** Once a folder was gone, private notes that the vault brings there make none of its other files deleted. */
  private async isThere(root: string, folder: string, records: KnownFiles): Promise<boolean> {
    const { fs } = this.options.vault;
    if ((await fs.stat(folder)) === null) return false;
    if (!this.since.has(root)) return true;
    let wasEmpty = true;
    for await (const { path, serverRevId, isWithdrawn } of records.listFiles(root)) {
      if (serverRevId === null || isWithdrawn) continue;
      if (await fs.stat(joinPath(folder, path!))) return true;
      wasEmpty = false;
    }
    return wasEmpty;
  }

  private async make(root: string, folder: string, records: KnownFiles): Promise<boolean> {
    const { vault, now } = this.options;
    const paths = await records.pathsIn(root);
    const answer = this.answers.get(root);
    if (paths.length > 0 && answer !== "delete" && answer !== "bring-back") {
      const since = this.since.get(root) ?? now();
      this.since.set(root, since);
      if (answer === undefined && now() - since >= RENAMING_MS) await this.ask(root, folder, paths, records);
      return false;
    }
    if (answer === "bring-back") {
      await records.forget(root);
      this.answers.delete(root);
    }
    this.since.delete(root);
    await vault.fs.mkdir(folder);
    return true;
  }

  /**
   * Nothing else waits for the answer. Whoever decides later is asked again at the next start. If only a part of the
   * files comes back before, as with a copy that takes its time, the share's engine asks about the others.
   */
  private async ask(root: string, folder: string, paths: readonly string[], records: KnownFiles): Promise<void> {
    await records.leaveUndecided(root);
    this.answers.set(root, null);
    const question = new AbortController();
    this.questions.set(root, question);
    const decide = async () => {
      const answer = await this.options.askForDeletions(
        paths.map((path) => joinPath(folder, path)),
        { folder, isGone: true },
        question.signal,
      );
      // Somebody may have put the folder back meanwhile.
      if (!this.since.has(root)) return;
      if (answer === "delete") await this.options.noteDeleted(root);
      this.answers.set(root, answer);
      this.options.onDecision();
    };
    decide().catch((error: unknown) => {
      this.answers.delete(root);
      console.warn("[sync]", error);
    });
  }
}
