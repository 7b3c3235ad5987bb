import { ownMemory, runTask } from "../../import/worker-task";
import type { EmailRequest } from "./email-worker";
import type { EmailNotePlan } from "./note-plan";
import type { ShownEmail } from "./shown-body";

function run<Result>(kind: EmailRequest["kind"], path: string, given: Uint8Array, signal?: AbortSignal) {
  const bytes = ownMemory(given);
  return runTask<EmailRequest, Result>(
    () => new Worker(new URL("./email-worker.ts", import.meta.url), { type: "module" }),
    { kind, path, bytes },
    { signal, transfer: [bytes.buffer] },
  );
}

/** Reads a message beside the window's own thread. The bytes are gone afterwards: a copy of 50 MB would take too long. */
export const readEmail = (path: string, bytes: Uint8Array, signal?: AbortSignal): Promise<ShownEmail> =>
  run("show", path, bytes, signal);

export const readEmailNotePlan = (path: string, bytes: Uint8Array): Promise<EmailNotePlan> => run("plan", path, bytes);
