import { readFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import type { RunProgram } from "./run-program";

/**
 * The name of the application that the system opens such files with. Empty when none is set up for them, null where
 * the system doesn't tell.
 */
export async function defaultApplicationName(
  run: RunProgram,
  mimeType: string,
  env: NodeJS.ProcessEnv = process.env,
): Promise<string | null> {
  const answer = await run("xdg-mime", ["query", "default", mimeType]);
  if (answer?.code !== 0) return null;
  const entry = answer.output.trim().split(";")[0] ?? "";
  if (entry === "") return "";
  const own = env.XDG_DATA_HOME || path.join(env.HOME || os.homedir(), ".local/share");
  const folders = [own, ...(env.XDG_DATA_DIRS || "/usr/local/share:/usr/share").split(":")];
  for (const folder of folders) {
    const text = await readFile(path.join(folder, "applications", path.basename(entry)), "utf8").catch(() => "");
    const name = /^Name=(.+)$/m.exec(text)?.[1]?.trim();
    if (name) return name;
  }
  return null;
}
