/*
 * Pairs frames sent to the server with the frames that answer them. Asking puts a question into a
 * shared set and sends its frame; the owner of the line must then pass incoming frames to `take`
 * and report a break through `lineLost`. A question leaves the set on its answer, a failed send, a
 * timeout or a lost line, whichever comes first.
 */
import {
  type FileHead,
  type FileRevision,
  isFileHeadMessage,
  type VaultClientFrame,
  type VaultServerFrame,
} from "../../../shared/account/vault-frames";
import { ANSWER_TIMEOUT_MS } from "../../records/sync/constants";

/** The line broke, or nobody answered. */
export class LineLostError extends Error {
  override readonly name = "LineLostError";
}

interface Question {
  isAnswer(frame: VaultServerFrame): boolean;
  resolve(frame: VaultServerFrame): void;
  reject(error: Error): void;
}

export interface QuestionsOptions {
  readonly vaultId: string;
  send(frame: VaultClientFrame): Promise<void>;
  readonly setTimer?: (work: () => void, ms: number) => unknown;
  readonly clearTimer?: (timer: unknown) => void;
}

/** What was asked over the present line. Answers come past everything that waits to be applied. */
export class Questions {
  private readonly open = new Set<Question>();

  constructor(private readonly options: QuestionsOptions) {}

  ask<Answer extends VaultServerFrame>(
    frame: VaultClientFrame,
    isAnswer: (answer: VaultServerFrame) => answer is Answer,
  ): Promise<Answer> {
    const { send, setTimer = setTimeout, clearTimer = clearTimeout as (timer: unknown) => void } = this.options;
    return new Promise((resolve, reject) => {
      const timer = setTimer(
        () => end(() => reject(new LineLostError("The server didn't answer."))),
        ANSWER_TIMEOUT_MS,
      );
      // Every outcome goes through here, so no timer or question stays behind. A second call, as
      // when a send fails after the answer came, changes nothing, since a promise settles once.
      const end = (settle: () => void) => {
        this.open.delete(question);
        clearTimer(timer);
        settle();
      };
      const question: Question = {
        isAnswer,
        resolve: (answer) => end(() => resolve(answer as Answer)),
        reject: (error) => end(() => reject(error)),
      };
      // Open before the frame is sent, so that even an answer that comes before `send` has
      // finished finds its question.
      this.open.add(question);
      send(frame).catch((error: Error) => question.reject(error));
    });
  }

  /** What the server has at a path now; null for nothing. */
  async askForHead(path: string): Promise<FileRevision | null> {
    // Two open questions for one path need two frames: the first frame settles only the older one.
    const { revision } = await this.ask(
      { type: "file-heads-get", vaultId: this.options.vaultId, paths: [path] },
      (frame): frame is FileHead => isFileHeadMessage(frame) && frame.path === path,
    );
    return revision;
  }

  /** Whether somebody waits for this frame. It answers the oldest question alone. */
  take(frame: VaultServerFrame): boolean {
    // A set keeps the order of insertion, which is what makes the oldest match come first.
    for (const question of this.open) {
      if (!question.isAnswer(frame)) continue;
      question.resolve(frame);
      return true;
    }
    return false;
  }

  lineLost(): void {
    // Goes through a copy, since each rejection removes its question from the set.
    for (const question of [...this.open]) question.reject(new LineLostError("The line to the server broke."));
  }
}
