import { runTask } from "../../import/worker-task";

/** Finds what a module would load, without holding up the window. */
export function findEntryImports(source: string): Promise<readonly string[]> {
  const start = () => new Worker(new URL("./entry-imports-worker.ts", import.meta.url), { type: "module" });
  return runTask<string, readonly string[]>(start, source);
}
