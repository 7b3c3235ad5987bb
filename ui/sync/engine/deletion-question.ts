import { isText, listOf } from "../../../shared/account/checks";
import { FEW_DELETIONS, STATE_KEYS } from "../../records/sync/constants";
import type { AskForDeletions } from "../../records/sync/deletions";
import type { SyncStateStore } from "../../records/sync/state-store";

/** What somebody deletes after that has nothing to do with what they deleted before. */
const PAUSE_MS = 60_000;

/** Some files, by their numbers. */
type Files = Pick<ReadonlySet<string>, "size" | "has">;

export interface DeletionQuestionPorts {
  readonly vaultId: string;
  readonly state: SyncStateStore;
  /** Missing where nobody can be asked. */
  readonly askForDeletions?: AskForDeletions;
  /** The files that are gone, by their numbers. */
  readonly gone: ReadonlySet<string>;
  placeOf(file: string): string;
  /** The files are to be here again. */
  bringBack(): Promise<void>;
  wake(): void;
  now(): number;
  onProgress?(): void;
  onError(error: unknown): void;
}

/** Keeps much of a vault from vanishing on all devices because it has on one, unless a person says that it is meant. */
export class DeletionQuestion {
  private state: "unasked" | "due" | "asked" | "put-off" | "agreed" = "unasked";
  /** What somebody was asked about and hasn't decided yet, also before this start. */
  private undecided: readonly string[] = [];
  /** Whether it is clear since this start which of them are back. */
  private areKnown = false;
  private unasked = 0;
  private lastUnaskedAt = 0;
  /** Ends the question that is open. */
  private question: AbortController | null = null;

  constructor(private readonly ports: DeletionQuestionPorts) {}

  async load(): Promise<void> {
    const { vaultId, state, askForDeletions } = this.ports;
    if (!askForDeletions) return;
    const files = await state.get(vaultId, STATE_KEYS.undecidedDeletions);
    if (areFiles(files)) this.undecided = files;
  }

  /**
   * All files here were looked at. Those are back that are neither gone nor `missing`: if another program deletes one
   * of them some day, that is another deletion.
   */
  looked(missing: Files): void {
    if (this.areKnown || this.undecided.some((file) => missing.has(file))) return;
    this.areKnown = true;
    this.remember(this.undecided.filter((file) => this.ports.gone.has(file)));
  }

  /** Whether deletions may leave now: these files wait, and the `missing` ones may turn out to be deleted. */
  allows({ missing, total }: { readonly missing: Files; readonly total: number }): boolean {
    const { askForDeletions, gone } = this.ports;
    if (!askForDeletions) return true;
    // Some of the files may be back by now. The answer is still to come for the others.
    if (this.state === "asked" || this.state === "put-off") return false;
    const count = gone.size + missing.size;
    const areFew = count <= FEW_DELETIONS || count <= total / 10;
    if (this.state !== "due" && areFew && !this.undecided.some((file) => gone.has(file) || missing.has(file))) {
      this.state = "unasked";
      return true;
    }
    if (this.state !== "agreed" && missing.size === 0) {
      this.state = "asked";
      this.ask(askForDeletions).catch((error: unknown) => {
        // What they wanted can't be done now, as on a full disk: they see that it waits.
        this.state = "put-off";
        this.ports.onError(error);
        this.ports.onProgress?.();
      });
    }
    return this.state === "agreed";
  }

  /**
   * None of the files is gone any more: they are back, or were deleted elsewhere, too. What somebody agreed to was about
   * these alone. More of them may be `missing`, of which that isn't known yet.
   */
  noneGone(missing: Files): void {
    if (this.state === "agreed" && missing.size > 0) return;
    this.question?.abort();
    this.state = "unasked";
    this.remember(this.undecided.filter((file) => missing.has(file)));
  }

  /** Whether somebody has yet to decide. */
  get isPutOff(): boolean {
    return this.state === "put-off";
  }

  /** They want to decide now. */
  askAgain(): void {
    if (this.isPutOff) this.state = "due";
  }

  /** The same for one file of a folder that moves to a share. Nobody is asked: beyond a few, other devices bring them back. */
  allowsUnasked(): boolean {
    const now = this.ports.now();
    if (now - this.lastUnaskedAt > PAUSE_MS) this.unasked = 0;
    this.lastUnaskedAt = now;
    this.unasked += 1;
    return this.unasked <= FEW_DELETIONS;
  }

  private async ask(askForDeletions: AskForDeletions): Promise<void> {
    const question = new AbortController();
    this.question = question;
    const { gone, placeOf } = this.ports;
    this.remember([...gone]);
    const answer = await askForDeletions([...gone].map(placeOf), undefined, question.signal);
    if (question.signal.aborted) return;
    this.question = null;
    if (answer === "later") {
      // They are asked again when they want to be, or at the next start.
      this.state = "put-off";
      return this.ports.onProgress?.();
    }
    if (answer === "bring-back") await this.ports.bringBack();
    this.state = answer === "delete" ? "agreed" : "unasked";
    this.remember([]);
    this.ports.wake();
  }

  /** The next start asks about these files once more, however few of them are still gone by then. */
  private remember(files: readonly string[]): void {
    if (files.length === 0 && this.undecided.length === 0) return;
    this.undecided = files;
    const { state, vaultId, onError } = this.ports;
    const stored = files.length > 0 ? files : undefined;
    state.write(vaultId, new Map([[STATE_KEYS.undecidedDeletions, stored]])).catch(onError);
  }
}

const areFiles = listOf(isText);
