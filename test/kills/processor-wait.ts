import { readdirSync, readFileSync } from "node:fs";

/**
 * How long an application has waited for a processor that a busy machine gave to others. Only Linux tells, by the main
 * threads of host and page, through which everything goes that is saved.
 */
export class ProcessorWait {
  private threads: readonly string[] = [];
  private earlierMs = 0;
  private latestMs = 0;

  /** Goes on with the processes of the next start, once its page is there. */
  follow(host: number, profile: string): void {
    const soFar = this.ms;
    this.threads = [host, ...pagesOn(profile)].map((process) => `/proc/${process}/schedstat`);
    this.earlierMs = 0;
    this.earlierMs = soFar - this.ms;
  }

  get ms(): number {
    try {
      const waits = this.threads.map((file) => Number(readFileSync(file, "utf8").split(" ")[1]) / 1e6);
      this.latestMs = waits.reduce((sum, wait) => sum + wait, 0);
    } catch {
      // The processes are gone, and what was read last counts.
    }
    return this.earlierMs + this.latestMs;
  }
}

function pagesOn(profile: string): string[] {
  if (process.platform !== "linux") return [];
  return readdirSync("/proc").filter((name) => {
    try {
      const command = readFileSync(`/proc/${name}/cmdline`, "utf8");
      return command.includes("--type=renderer") && command.includes(`--user-data-dir=${profile}`);
    } catch {
      return false;
    }
  });
}
