import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { onTestFinished, vi } from "vitest";

/** Whether the tests' own files lie on a disk that ignores letter case. `TMPDIR` names a stick to try them there. */
export const testDiskIgnoresCase = probeTestDisk();

function probeTestDisk(): boolean {
  const probe = fs.mkdtempSync(path.join(os.tmpdir(), "case-"));
  try {
    return fs.existsSync(path.join(path.dirname(probe), path.basename(probe).toUpperCase()));
  } finally {
    fs.rmdirSync(probe);
  }
}

/** Until the test ends, a look at an entry finds it under any letter case, as on a stick. Listings tell its name. */
export function lookAsOnStick(): void {
  const lstat = fs.lstat as (path: string, done: unknown) => void;
  const look = vi.spyOn(fs as { lstat: typeof lstat }, "lstat");
  look.mockImplementation((asked, done) => lstat(storedPath(asked), done));
  onTestFinished(() => look.mockRestore());
}

function storedPath(asked: string): string {
  if (fs.existsSync(asked) || asked === path.dirname(asked)) return asked;
  const folder = storedPath(path.dirname(asked));
  const name = path.basename(asked);
  const names = fs.existsSync(folder) ? fs.readdirSync(folder) : [];
  return path.join(folder, names.find((stored) => stored.toLowerCase() === name.toLowerCase()) ?? name);
}
