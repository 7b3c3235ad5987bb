import { runTask } from "../../import/worker-task";
import type { PasswordDerivation } from "../../records/locked-notes/password-derivation";

/** Works out the key of a password beside the window, which would stand still for half a second. */
export async function derivePasswordKey(request: PasswordDerivation): Promise<Uint8Array> {
  if (typeof Worker === "undefined") return (await import("./argon2id")).argon2idKey(request);
  const start = () => new Worker(new URL("./password-key-worker.ts", import.meta.url), { type: "module" });
  return runTask(start, request);
}
