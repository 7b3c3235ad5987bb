/** Stands for a change of a file that nobody named: whoever hears of the vault's root looks at all of it. */
export const ROOT_MARKER = "";

const SHARED_STORAGE_TREE = /^content:\/\/com\.android\.externalstorage\.documents\/tree\/([^/]+)/;

/** The file that an address below a granted folder names; the root where it names no single one. */
export function mapSafUriToVaultPath(treeUri: string, changedUri: string | undefined): string {
  if (changedUri === undefined || changedUri === treeUri) return ROOT_MARKER;
  const tree = documentId(treeUri, "tree");
  const changed = documentId(changedUri, "document") ?? documentId(changedUri, "tree");
  if (tree !== null && changed !== null) {
    const path = restBelow(tree, changed);
    return path.includes("\0") ? ROOT_MARKER : path;
  }
  const path = restBelow(treeUri, changedUri);
  return /:\/\/|^(?:document|tree)\//.test(path) ? ROOT_MARKER : path;
}

/** The name of a granted folder. */
export function displayNameFromSafUri(uri: string): string {
  const decoded = tryDecode(uri) ?? "";
  const tree = decoded.split("/tree/").at(-1) || decoded;
  const path = tree.split(":").at(-1) || tree;
  return path.split("/").filter(Boolean).at(-1) ?? "Connected vault";
}

/** Where a granted folder lies, as Android's own file manager says it; null for the folders of other providers. */
export function locationFromSafUri(uri: string): string | null {
  const id = tryDecode(SHARED_STORAGE_TREE.exec(uri)?.[1]);
  if (id === null) return null;
  const [volume = "", ...rest] = id.split(":");
  const label = volume === "primary" ? "Internal storage" : `Storage ${volume}`;
  return [label, ...rest.join(":").split("/").filter(Boolean)].join("/");
}

function documentId(uri: string, kind: "tree" | "document"): string | null {
  return tryDecode(new RegExp(`/${kind}/([^/]+)`).exec(uri)?.[1]);
}

function restBelow(folder: string, path: string): string {
  const prefix = folder.endsWith("/") ? folder : `${folder}/`;
  return path.startsWith(prefix) ? path.slice(prefix.length) : ROOT_MARKER;
}

function tryDecode(text: string | undefined): string | null {
  try {
    return text === undefined ? null : decodeURIComponent(text);
  } catch {
    return null;
  }
}
