import type { FileItem, FolderItem } from "./panel-items";

/** What of the tree a search shows. */
export interface SearchScope {
  /** "match": found by its own name, with nothing found in it. "contains": something in it was found. */
  readonly folders: ReadonlyMap<string, "match" | "contains">;
  /** Keys of the files that were found. */
  readonly files: ReadonlySet<string>;
}

export interface PanelMatcher {
  folder(folder: FolderItem): boolean;
  file(file: FileItem): boolean;
}

export function computeSearchScope(root: FolderItem, matcher: PanelMatcher): SearchScope {
  const folders = new Map<string, "match" | "contains">();
  const files = new Set<string>();
  const hasMatch = (folder: FolderItem): boolean => {
    let found = false;
    for (const file of folder.files) {
      if (!matcher.file(file)) continue;
      files.add(file.key);
      found = true;
    }
    for (const child of folder.folders) {
      const below = hasMatch(child);
      if (below) folders.set(child.path, "contains");
      else if (matcher.folder(child)) folders.set(child.path, "match");
      found ||= folders.has(child.path);
    }
    return found;
  };
  hasMatch(root);
  return { folders, files };
}

/** Finds what has every word somewhere in its name, whatever the case and the accents. */
export function namesMatcher(given: readonly string[]): PanelMatcher {
  const words = given.map(foldName);
  const matches = (item: { readonly name: string }) => {
    const name = foldedNameOf(item);
    return words.every((word) => name.includes(word));
  };
  return { folder: matches, file: matches };
}

const foldedNames = new WeakMap<object, string>();

function foldedNameOf(item: { readonly name: string }): string {
  const name = foldedNames.get(item) ?? foldName(item.name);
  foldedNames.set(item, name);
  return name;
}

function foldName(name: string): string {
  const lower = name.toLocaleLowerCase();
  // Accents only: the marks of other scripts make other letters.
  return /^[\0-\x7f]*$/.test(lower)
    ? lower
    : lower
        .normalize("NFD")
        .replace(/[\u0300-\u036f]/g, "")
        .normalize("NFC");
}
