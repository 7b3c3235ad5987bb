/*
 * Checks paths of unknown type and lists folder trees as one flat, sorted list. The walk keeps a
 * stack of folders still to open and gathers entries in a map keyed by path. They are sorted once
 * more at the end, so visit sees them in walking order and the caller gets them in path order.
 */
import { isHiddenVaultPath, isInFolder, validateVaultRelativePath } from "../../../shared/fs/paths";
import type { IVaultFs, VaultFsEntry } from "../../../shared/fs/types";
import { type WorkspaceOperation, WorkspacePolicyError } from "../data-layer/workspace/workspace-context";

/** The path itself when it may travel between devices. */
export function assertVaultRelativePath(path: unknown, allowEmpty: boolean, operation: WorkspaceOperation): string {
  const valid = validateVaultRelativePath(path, allowEmpty);
  if (valid === null) throw new WorkspacePolicyError("invalid-path", operation, String(path));
  return valid;
}

const collator = new Intl.Collator();
const byPath = (a: VaultFsEntry, b: VaultFsEntry) => collator.compare(a.path, b.path);

/**
 * Everything below some folders, each entry once and in the order of the paths. Symbolic links are listed, but never
 * followed, and folders that no vault shows are not entered.
 */
export async function listVaultEntriesRecursive(
  fs: Pick<IVaultFs, "list">,
  roots: readonly string[],
  signal?: AbortSignal,
  visit?: (entry: VaultFsEntry, root: string) => void,
): Promise<VaultFsEntry[]> {
  const found = new Map<string, VaultFsEntry>();
  // Of the roots "A" and "A/B" only "A" stays, and visit gets "A" for what lies in both. Equal
  // roots don't rule each other out here; the Set below makes them one.
  const outermost = roots.filter((root) => !roots.some((other) => other !== root && isInFolder(root, other)));
  for (const root of new Set(outermost)) {
    const waiting = [root];
    while (waiting.length > 0) {
      signal?.throwIfAborted();
      for (const entry of await listQuietly(fs, waiting.pop()!)) {
        signal?.throwIfAborted();
        if (found.has(entry.path)) continue;
        found.set(entry.path, entry);
        visit?.(entry, root);
        // Hidden is judged from the root down, so a hidden folder can itself be a root. For the
        // root "A/B", "A/B/c" is judged as "c".
        const below = root === "" ? entry.path : entry.path.slice(root.length + 1);
        if (entry.kind === "dir" && !entry.symbolicLink && !isHiddenVaultPath(below)) waiting.push(entry.path);
      }
    }
  }
  return [...found.values()].sort(byPath);
}

async function listQuietly(fs: Pick<IVaultFs, "list">, folder: string): Promise<VaultFsEntry[]> {
  const entries: VaultFsEntry[] = [];
  try {
    for await (const entry of fs.list(folder, { includeSymbolicLinks: true })) entries.push(entry);
  } catch {
    // Entries read before the failure are dropped too, and the walk goes on with the other
    // folders.
    return [];
  }
  return entries.sort(byPath);
}
