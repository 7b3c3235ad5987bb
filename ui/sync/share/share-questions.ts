import type { ShareClientFrame, ShareServerFrame } from "../../../shared/account/share-frames";
import { LineLostError } from "../engine/questions";
import { ANSWER_TIMEOUT_MS } from "../records/constants";
import type { ShareQuestionToAsk } from "./share-remote";

export interface ShareQuestionsOptions {
  send(frame: ShareClientFrame): Promise<void>;
  readonly setTimer?: (work: () => void, ms: number) => unknown;
  readonly clearTimer?: (timer: unknown) => void;
}

interface OpenQuestion {
  resolve(answer: ShareServerFrame): void;
  reject(error: Error): void;
}

const ANSWERS = new Set(["share-file-head", "share-file-blob-upload", "share-file-blob-download"]);
const OPERATIONS = new Set(["head-get", "blob-upload", "blob-download"]);

/** What was asked over the present line of a share. Answers name their question by its number. */
export class ShareQuestions {
  private readonly open = new Map<number, OpenQuestion>();
  private count = 0;

  constructor(private readonly options: ShareQuestionsOptions) {}

  readonly ask = (question: ShareQuestionToAsk): Promise<ShareServerFrame> => {
    const { send, setTimer = setTimeout, clearTimer = clearTimeout as (timer: unknown) => void } = this.options;
    this.count += 1;
    const clientSeq = this.count;
    return new Promise((resolve, reject) => {
      const end = (settle: () => void) => {
        this.open.delete(clientSeq);
        clearTimer(timer);
        settle();
      };
      const fail = (error: Error) => end(() => reject(error));
      const timer = setTimer(() => fail(new LineLostError("The server didn't answer.")), ANSWER_TIMEOUT_MS);
      this.open.set(clientSeq, { resolve: (answer) => end(() => resolve(answer)), reject: fail });
      send({ ...question, clientSeq }).catch(fail);
    });
  };

  /** Whether the frame is about a question, also about one that nobody waits for any more. */
  take(frame: ShareServerFrame): boolean {
    const isRefusal = frame.type === "share-file-error" || frame.type === "share-file-rate-limited";
    if (isRefusal ? !OPERATIONS.has(frame.operation) : !ANSWERS.has(frame.type)) return false;
    const { clientSeq } = frame as { readonly clientSeq: number | null };
    this.open.get(clientSeq ?? 0)?.resolve(frame);
    return true;
  }

  lineLost(): void {
    for (const question of [...this.open.values()]) question.reject(new LineLostError("The line to the server broke."));
  }
}
