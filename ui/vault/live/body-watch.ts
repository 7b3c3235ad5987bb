import type * as Y from "yjs";
import { isWrittenOrigin } from "./transaction-origins";

/** How long a body rests before the rest of the vault hears what was typed. */
const RECONCILE_DELAY_MS = 1000;

export interface BodyWatch {
  /** Hands over at once what still waits, and stops watching. */
  end(): void;
}

/**
 * Tells of local edits once the typing pauses, with the body as it was told last and as it is now. Changes that
 * come from the file or another device are told by whoever brings them.
 */
export function watchLiveBody(body: Y.Text, reconcile: (oldBody: string, newBody: string) => void): BodyWatch {
  let snapshot = body.toString();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const run = () => {
    timer = undefined;
    const before = snapshot;
    snapshot = body.toString();
    if (snapshot !== before) reconcile(before, snapshot);
  };
  const observe = (_: Y.YTextEvent, transaction: Y.Transaction) => {
    clearTimeout(timer);
    if (isWrittenOrigin(transaction.origin)) {
      timer = undefined;
      snapshot = body.toString();
    } else {
      timer = setTimeout(run, RECONCILE_DELAY_MS);
    }
  };
  body.observe(observe);
  return {
    end() {
      body.unobserve(observe);
      if (timer === undefined) return;
      clearTimeout(timer);
      run();
    },
  };
}
