import { setTimeout as pause } from "node:timers/promises";
import { codeOf } from "./lstat-many";

/** What Windows answers about a file that somebody has open. */
const HELD: ReadonlySet<unknown> = new Set(["EACCES", "EBUSY", "EPERM"]);
const PAUSES_MS = [10, 30, 100, 300];

/**
 * Replaces, moves or removes a file. Windows refuses that while another program has it open, as virus scanners do for a
 * moment with each file that was just written. Whoever holds it for longer keeps it.
 */
export async function onceLetGo(change: () => void | Promise<void>, platform = process.platform): Promise<void> {
  const pauses = platform === "win32" ? PAUSES_MS : [];
  for (const ms of pauses) {
    try {
      return await change();
    } catch (error) {
      if (!HELD.has(codeOf(error))) throw error;
    }
    await pause(ms);
  }
  await change();
}
