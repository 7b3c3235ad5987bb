import { PathIdentityError, type PathIdentityOperation } from "../../../shared/fs/errors";
import { isPortableVaultPath, normalizeVaultFilename } from "../../../shared/fs/paths";

/** Whether a path has the one form under which these storages are asked for it. The root has none. */
export function isCanonicalPath(path: string): boolean {
  return path === normalizeVaultFilename(path) && !/(?:^|\/)\.{0,2}(?:\/|$)|\\/.test(path);
}

/** Whether a file made under this path keeps its name on every kind of Android's shared storage. */
export function isAndroidPath(path: string): boolean {
  return isCanonicalPath(path) && isPortableVaultPath(path);
}

export function assertCanonicalPath(operation: PathIdentityOperation, path: string, storage: string): void {
  if (isCanonicalPath(path)) return;
  throw new PathIdentityError({
    operation,
    requestedPath: path,
    actualPath: normalizeVaultFilename(path),
    message: `${storage} path is not canonical: ${path}`,
  });
}
