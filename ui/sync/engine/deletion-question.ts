import { FEW_DELETIONS } from "../../records/sync/constants";
import type { AskForDeletions } from "../../records/sync/deletions";

export interface DeletionQuestionPorts {
  /** Missing where nobody can be asked. */
  readonly askForDeletions?: AskForDeletions;
  /** The files that are gone. */
  listGone(): readonly string[];
  /** The files are to be here again. */
  bringBack(): Promise<void>;
  wake(): void;
  onProgress?(): void;
  onError(error: unknown): void;
}

/** Keeps much of a vault from vanishing on all devices because it has on one, unless a person says that it is meant. */
export class DeletionQuestion {
  private state: "unasked" | "due" | "asked" | "put-off" | "agreed" = "unasked";
  private unasked = 0;
  /** Ends the question that is open. */
  private question: AbortController | null = null;

  constructor(private readonly ports: DeletionQuestionPorts) {}

  /** Whether deletions may leave now: so many wait, and so many more files may turn out to be deleted. */
  allows({ gone, missing, total }: Readonly<Record<"gone" | "missing" | "total", number>>): boolean {
    const { askForDeletions } = this.ports;
    if (!askForDeletions) return true;
    // Some of the files may be back by now. The answer is still to come for the others.
    if (this.state === "asked" || this.state === "put-off") return false;
    const count = gone + missing;
    if (this.state !== "due" && (count <= FEW_DELETIONS || count <= total / 10)) {
      this.state = "unasked";
      return true;
    }
    if (this.state !== "agreed" && missing === 0) {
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
  noneGone(missing: number): void {
    if (this.state === "agreed" && missing > 0) return;
    this.question?.abort();
    this.state = "unasked";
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
    this.unasked += 1;
    return this.unasked <= FEW_DELETIONS;
  }

  private async ask(askForDeletions: AskForDeletions): Promise<void> {
    const question = new AbortController();
    this.question = question;
    const answer = await askForDeletions(this.ports.listGone(), undefined, question.signal);
    if (question.signal.aborted) return;
    this.question = null;
    if (answer === "later") {
      // They are asked again when they want to be, or at the next start.
      this.state = "put-off";
      return this.ports.onProgress?.();
    }
    if (answer === "bring-back") await this.ports.bringBack();
    this.state = answer === "delete" ? "agreed" : "unasked";
    this.ports.wake();
  }
}
