import { joinPath, normalizePathSegments, splitPath } from "../../../shared/fs/paths";
import { IdBuckets } from "../../note/id-buckets";
import type { LocalLinkDestination } from "../../note/links/link-destinations";
import { noteTitleKey } from "../../note/title-key";
import { baseNameOf, notePath } from "./path-rules";
import type { IndexLookups } from "./ports";

/** What links can name a Markdown file by. */
export interface NamedFile {
  readonly title: string;
  readonly subdir: string;
  readonly filename: string;
}

/**
 * The Markdown files by their titles and by the names of their files, whether or not they have an id: opening a file
 * gives it one, and must not change where links lead.
 */
export class FileNames {
  private readonly titles = new IdBuckets<string>();
  private readonly names = new IdBuckets<string>();
  /** Where links lead, by their text: most are written like others. Good until a file gets another name or place. */
  private readonly lookedUp = new Map<string, string | null>();

  constructor(private readonly fileOf: (key: string) => NamedFile | null) {}

  clear(): void {
    for (const table of [this.titles, this.names, this.lookedUp]) table.clear();
  }

  withTitle(title: string): Iterable<string> {
    return this.titles.ids(noteTitleKey(title));
  }

  /** How many files have this title, or a file of this name. */
  count(name: string): number {
    const key = baseNameOf(noteTitleKey(name));
    return new Set([...this.titles.ids(noteTitleKey(name)), ...this.names.ids(key)]).size;
  }

  /** A file keeps its place among those of the same title, or links would lead elsewhere after every save. */
  replace(key: string, before: NamedFile | null, after: NamedFile | null): void {
    if (!before && after) {
      if (this.lookedUp.size > 0) this.lookedUp.clear();
      const [title, name] = [after.title, baseNameOf(after.filename)];
      const titleKey = noteTitleKey(title);
      this.titles.add(titleKey, key);
      this.names.add(title === name ? titleKey : noteTitleKey(name), key);
      return;
    }
    const move = (buckets: IdBuckets<string>, nameOf: (file: NamedFile) => string) => {
      const [old, current] = [before && nameOf(before), after && nameOf(after)];
      if (old === current && before?.subdir === after?.subdir) return;
      if (this.lookedUp.size > 0) this.lookedUp.clear();
      if (old !== null) buckets.delete(old, key);
      if (current !== null) buckets.add(current, key);
    };
    move(this.titles, ({ title }) => noteTitleKey(title));
    move(this.names, ({ filename }) => noteTitleKey(baseNameOf(filename)));
  }

  /**
   * The file that a link means: by path when it names a folder, else by title, and by file name when no title fits. A
   * title may hold a slash itself, as in "Tea w/o milk".
   */
  lookup(target: string): string | null {
    let key = this.lookedUp.get(target);
    if (key === undefined) {
      key = this.lookupAmong(target, () => true);
      this.lookedUp.set(target, key);
    }
    return key;
  }

  /** The same as if there were no other files than some. */
  lookupAmong(target: string, isAmong: (key: string) => boolean): string | null {
    const written = target.trim().normalize("NFC");
    const isTitled = ({ title }: NamedFile) => Number(title === written);
    const isNamed = ({ filename }: NamedFile) => Number(baseNameOf(filename) === baseNameOf(written));
    const byTitle = () => this.shallowest([...this.withTitle(target)].filter(isAmong), isTitled);
    if (target.includes("/")) return this.lookupPath(target, isAmong) ?? byTitle();
    const named = this.names.ids(baseNameOf(noteTitleKey(target)));
    return byTitle() ?? this.shallowest([...named].filter(isAmong), isNamed);
  }

  /** The file at a path, whose letter case doesn't count. */
  atPath(path: string): string | null {
    const wanted = noteTitleKey(path);
    const named = [...this.names.ids(baseNameOf(splitPath(wanted).filename))];
    return this.shallowest(named.filter((key) => noteTitleKey(notePath(this.fileOf(key)!)) === wanted));
  }

  /** By its whole path, or by its name and the end of its folder. */
  private lookupPath(target: string, isAmong: (key: string) => boolean): string | null {
    const path = normalizePathSegments(target.trim());
    if (path === "") return null;
    const { subdir, filename } = splitPath(noteTitleKey(path));
    const name = baseNameOf(filename);
    const named = new Set([...this.titles.ids(filename), ...this.titles.ids(name), ...this.names.ids(name)]);
    const folders = [...named].filter(isAmong).map((key) => [key, noteTitleKey(this.fileOf(key)!.subdir)] as const);
    const exact = folders.filter(([, folder]) => folder === subdir);
    const ending = folders.filter(([, folder]) => folder.endsWith(`/${subdir}`));
    // Files of one title can lie in one folder. Then their names tell them apart.
    const namesFile = filename !== name;
    const rank = (file: NamedFile) => {
      if (baseNameOf(notePath(file)) === baseNameOf(path)) return namesFile ? 7 : 4;
      const title = noteTitleKey(file.title);
      const isFile = noteTitleKey(baseNameOf(file.filename)) === name;
      const isSpelled = baseNameOf(file.filename) === baseNameOf(splitPath(path).filename);
      return (
        (title === filename || title === name ? 2 : 0) + (isFile ? (namesFile ? 3 : 1) : 0) + Number(isSpelled) / 2
      );
    };
    return this.shallowest(
      (exact.length > 0 ? exact : ending).map(([key]) => key),
      rank,
    );
  }

  /** Of several at the same depth, and of the same rank, always the same, whichever was there first. */
  private shallowest(keys: Iterable<string>, rank: (file: NamedFile) => number = () => 0): string | null {
    let best: { readonly key: string; readonly file: NamedFile } | null = null;
    for (const key of keys) {
      const file = this.fileOf(key)!;
      const order =
        best && (depthOf(file) - depthOf(best.file) || rank(best.file) - rank(file) || comparePaths(file, best.file));
      if (order === null || order < 0) best = { key, file };
    }
    return best?.key ?? null;
  }
}

function depthOf({ subdir }: NamedFile): number {
  return subdir === "" ? 0 : subdir.split("/").length;
}

/** "Plan.md" comes before "Plan-2.md". */
function comparePaths(a: NamedFile, b: NamedFile): number {
  const [first, second] = [a, b].map(({ subdir, filename }) => joinPath(subdir, baseNameOf(filename)));
  return first! < second! ? -1 : 1;
}

/** The Markdown file that a Markdown link of another one means: as seen from its folder, else from the vault's root. */
export function resolveLinkPath(
  index: Pick<IndexLookups, "getFile" | "getFileKey" | "findFileKey">,
  sourceKey: string,
  { path, root }: LocalLinkDestination,
): string | null {
  const { subdir = "" } = index.getFile(sourceKey) ?? {};
  const folders = root ? [""] : path.startsWith(".") ? [subdir] : [subdir, ""];
  const paths = folders.map((folder) => normalizePathSegments(`${folder}/${path}`));
  return firstFound(paths, (each) => index.getFileKey(each)) ?? firstFound(paths, (each) => index.findFileKey(each));
}

function firstFound(paths: readonly string[], find: (path: string) => string | null): string | null {
  for (const path of paths) {
    const key = find(path);
    if (key !== null) return key;
  }
  return null;
}
