import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import type { ShareClientFrame, ShareServerFrame } from "../../../shared/account/share-frames";
import { ANSWER_TIMEOUT_MS } from "../../records/sync/constants";
import { LineLostError } from "../engine/questions";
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

/**
 * Some answers of the server name what they are about by its number alone. Each folder's writes have every so manieth,
 * and questions the last of each row.
 */
export const NUMBERS_IN_ROW = ACCOUNT_LIMITS.maxShareListItems + 1;
const OF_QUESTIONS = NUMBERS_IN_ROW - 1;

/** What was asked over the present line of a share. Answers name their question by its number. */
export class ShareQuestions {
  private readonly open = new Map<number, OpenQuestion>();
  private count = 0;
  private isOver = false;

  constructor(private readonly options: ShareQuestionsOptions) {}

  readonly ask = (question: ShareQuestionToAsk): Promise<ShareServerFrame> => {
    if (this.isOver) return Promise.reject(new LineLostError("The line to the server has ended."));
    const { send, setTimer = setTimeout, clearTimer = clearTimeout as (timer: unknown) => void } = this.options;
    this.count += 1;
    const clientSeq = this.count * NUMBERS_IN_ROW + OF_QUESTIONS;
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
    // A new key is news for everybody.
    if (!("clientSeq" in frame) || frame.type === "share-file-key-generation-mismatch") return false;
    const { clientSeq } = frame;
    if (clientSeq === null || clientSeq % NUMBERS_IN_ROW !== OF_QUESTIONS) return false;
    this.open.get(clientSeq)?.resolve(frame);
    return true;
  }

  lineLost(): void {
    for (const question of [...this.open.values()]) question.reject(new LineLostError("The line to the server broke."));
  }

  /** There is no further line that could bring an answer. */
  end(): void {
    this.isOver = true;
    this.lineLost();
  }
}
