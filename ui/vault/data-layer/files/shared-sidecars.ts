import type { DataLayerInternals } from "../internals";

/** What others put into a shared folder may lead to files that aren't shared. */
export function assertSharedSidecar(data: DataLayerInternals, path: string, value: unknown): void {
  const problem = data.workspace.isPersonal ? null : data.sharedScope?.sidecarProblem?.(path, value);
  if (problem) throw new Error(`Unsafe shared sidecar: ${problem}`);
}
