import { nextTurn } from "../../../shared/fs/next-turn";

const MAX_PATHS = 128;

interface Waiting<Answer> {
  readonly path: string;
  resolve(answer: Answer | Promise<Answer>): void;
  reject(error: unknown): void;
}

/**
 * Asks the host about all paths of one turn together. A call takes longer than reading a note, so that a look at a
 * whole vault would mostly wait for calls.
 */
export class BatchedCalls<Answer> {
  private waiting: Waiting<Answer>[] = [];

  /** `askAll` answers in the order of the paths. */
  constructor(private readonly askAll: (paths: readonly string[]) => Promise<readonly (Answer | Promise<Answer>)[]>) {}

  ask(path: string): Promise<Answer> {
    return new Promise((resolve, reject) => {
      this.waiting.push({ path, resolve, reject });
      if (this.waiting.length === 1) nextTurn().then(() => this.send());
      else if (this.waiting.length === MAX_PATHS) this.send();
    });
  }

  private async send(): Promise<void> {
    const calls = this.waiting;
    if (calls.length === 0) return;
    this.waiting = [];
    try {
      const answers = await this.askAll(calls.map(({ path }) => path));
      for (const [index, { resolve }] of calls.entries()) resolve(answers[index]!);
    } catch (error) {
      for (const { reject } of calls) reject(error);
    }
  }
}
