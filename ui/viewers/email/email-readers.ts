import { runTask } from "../../import/worker-task";
import type { EmailRequest, ShownEmail } from "./email-worker";
import type { EmailNotePlan } from "./note-plan";

const run = <Result>(request: EmailRequest, signal?: AbortSignal) =>
  runTask<EmailRequest, Result>(
    () => new Worker(new URL("./email-worker.ts", import.meta.url), { type: "module" }),
    request,
    { signal },
  );

/** Reads a message beside the window's own thread. */
export const readEmail = (path: string, bytes: Uint8Array, signal?: AbortSignal): Promise<ShownEmail> =>
  run({ kind: "show", path, bytes }, signal);

export const readEmailNotePlan = (path: string, bytes: Uint8Array): Promise<EmailNotePlan> =>
  run({ kind: "plan", path, bytes });
