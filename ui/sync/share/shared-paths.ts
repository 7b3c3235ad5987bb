import { classifyVaultPath } from "../../vault/fs/classification";

/** Whether the trash of a share keeps what a file held before it was replaced. Notes have a History instead. */
export function hasEarlierVersions(path: string): boolean {
  return classifyVaultPath(path).category === "ordinary-asset";
}
