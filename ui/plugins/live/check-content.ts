import { runTask } from "../../import/worker-task";
import type { LiveContentRequest } from "./refuse-content";

/**
 * Reads the code and the styles of a live plug-in without running them. Fails with the first thing that no such plug-in
 * may hold. It takes long, so a worker does it.
 */
export async function checkLiveContent(content: LiveContentRequest): Promise<void> {
  const start = () => new Worker(new URL("./check-worker.ts", import.meta.url), { type: "module" });
  const { pluginId, javascript, css } = content;
  await runTask<LiveContentRequest, null>(start, { pluginId, javascript, css });
}
