// Loaded before the host or server that a test drives. Neither outlasts the test's process, however that ended.
import { isMainThread } from "node:worker_threads";

if (isMainThread) {
  process.stdin.once("end", () => process.exit(1));
  process.stdin.resume().unref();
}
