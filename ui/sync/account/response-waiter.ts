import { RESPONSE_TIMEOUT_MS } from "./constants";

interface Wait<Message> {
  readonly isMeant: (message: Message) => boolean;
  readonly timer: ReturnType<typeof setTimeout>;
  resolve(message: Message): void;
  reject(error: Error): void;
}

/** Brings the answers of a socket to the requests that wait for them. */
export class ResponseWaiter<Message> {
  private readonly waits = new Set<Wait<Message>>();

  /** The next message that is the answer. */
  waitForResponse<Answer extends Message>(
    isMeant: (message: Message) => message is Answer,
    timeoutMs = RESPONSE_TIMEOUT_MS,
  ): Promise<Answer> {
    return new Promise((resolve, reject) => {
      const wait: Wait<Message> = {
        isMeant,
        timer: setTimeout(() => {
          this.waits.delete(wait);
          reject(new Error(`ws-rpc: response timed out after ${timeoutMs}ms`));
        }, timeoutMs),
        resolve: (message) => resolve(message as Answer),
        reject,
      };
      this.waits.add(wait);
    });
  }

  /** True when somebody had waited for this message. It answers the oldest request alone. */
  dispatch(message: Message): boolean {
    for (const wait of this.waits) {
      if (!wait.isMeant(message)) continue;
      this.end(wait);
      wait.resolve(message);
      return true;
    }
    return false;
  }

  rejectAll(error: Error): void {
    for (const wait of [...this.waits]) {
      this.end(wait);
      wait.reject(error);
    }
  }

  private end(wait: Wait<Message>): void {
    clearTimeout(wait.timer);
    this.waits.delete(wait);
  }
}
