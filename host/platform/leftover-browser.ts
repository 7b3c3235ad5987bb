import { execFileSync } from "node:child_process";
import { readFileSync, readlinkSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";

const PATIENCE_MS = 3_000;

/**
 * Ends the browser that a killed host left on its profile. It would end by itself a moment later, but until
 * then a new browser would hand its window over to it. The caller must hold the instance lock.
 */
export async function endLeftoverBrowser(profile: string): Promise<void> {
  if (process.platform === "win32") return; // The profile's lock is no file there.
  let owner: string;
  try {
    owner = readlinkSync(path.join(profile, "SingletonLock"));
  } catch {
    return;
  }
  const dash = owner.lastIndexOf("-");
  const pid = Number(owner.slice(dash + 1));
  const started = Date.now();
  while (owner.slice(0, dash) === os.hostname() && runsOn(pid, profile)) {
    const late = Date.now() - started > PATIENCE_MS;
    try {
      process.kill(pid, late ? "SIGKILL" : "SIGTERM");
    } catch {
      break;
    }
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  // A machine that has changed its name since would find its own old lock and refuse to start.
  for (const name of ["SingletonLock", "SingletonSocket", "SingletonCookie"]) {
    rmSync(path.join(profile, name), { force: true });
  }
}

/** Whether the process lives and is a browser on this profile, and not a newer one with the same number. */
function runsOn(pid: number, profile: string): boolean {
  if (!Number.isSafeInteger(pid) || pid <= 1) return false;
  try {
    const command =
      process.platform === "linux"
        ? readFileSync(`/proc/${pid}/cmdline`, "utf8").replaceAll("\0", " ")
        : execFileSync("ps", ["-o", "command=", "-p", String(pid)], { encoding: "utf8" });
    return command.includes(`--user-data-dir=${profile} `);
  } catch {
    return false;
  }
}
