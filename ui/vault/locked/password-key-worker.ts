/*
 * Derives password keys with `argon2idKey` inside the worker that `derivePasswordKey` starts.
 */
import { answerTasks } from "../../import/worker-task";
import type { PasswordDerivation } from "../../records/locked-notes/password-derivation";
import { argon2idKey } from "./argon2id";

answerTasks<PasswordDerivation, Uint8Array>(argon2idKey);
