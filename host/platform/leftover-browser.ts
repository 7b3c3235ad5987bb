import { execFileSync } from "node:child_process";
import { readFileSync, readlinkSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";

/** Only a browser that hangs takes this long to end. */
const PATIENCE_MS = 10_000;

/**
 * Sees the browser out that a killed host left on its profile: until it has ended, a new browser would hand its
 * window over to it. It ends by itself, and a signal would cut short its writing of what the page stored last, such
 * as the open tabs. The caller must hold the instance lock.
 */
export async function endLeftoverBrowser(profile: string): Promise<void> {
  if (process.platform === "win32") return; // The profile's lock is no file there.
  const pid = browserOn(profile);
  const started = Date.now();
  while (pid !== null && runsOn(pid, profile)) {
    try {
      if (Date.now() - started > PATIENCE_MS) process.kill(pid, "SIGKILL");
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

/** The process of the browser that has the profile open, if one has. */
export function browserOn(profile: string): number | null {
  let owner: string;
  try {
    owner = readlinkSync(path.join(profile, "SingletonLock"));
  } catch {
    return null;
  }
  const dash = owner.lastIndexOf("-");
  const pid = Number(owner.slice(dash + 1));
  return owner.slice(0, dash) === os.hostname() && runsOn(pid, profile) ? pid : null;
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
