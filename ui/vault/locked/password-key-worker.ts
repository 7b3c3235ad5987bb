import { answerTasks } from "../../import/worker-task";
import { argon2idKey } from "./argon2id";
import type { PasswordDerivation } from "./records/password-derivation";

answerTasks<PasswordDerivation, Uint8Array>(argon2idKey);
