// Loaded before the host that a test drives. No window outlasts its test's process, however that ended.
import { isMainThread } from "node:worker_threads";

if (isMainThread) {
  process.stdin.once("end", () => process.exit(1));
  process.stdin.resume().unref();
}
