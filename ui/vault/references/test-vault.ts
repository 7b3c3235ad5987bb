/*
 * Implements FileReferenceSourcePort on maps and sets, so that code using the port runs without a
 * disk. Tests steer it through public fields: which paths are live, which fail to read, and what
 * happens during a read. A path is a source only if its ending is known and its owner note exists,
 * and listing, readability and note targets all go by that one rule in source().
 */
import { fileNameOf, folderOf, normalizePathSegments } from "../../../shared/fs/paths";
import { sha256Hex } from "../../../shared/json/digest";
import type { FileReferenceSourcePort, ReferenceResolutionContext } from "./ports";
import type { ReferenceSource, ReferenceSourceFormat, ReferenceSourceRecord } from "./records";

const FORMATS: readonly [ending: string, format: ReferenceSourceFormat][] = [
  [".blocks.json", "blocks"],
  [".canvas.json", "canvas"],
  [".md", "markdown"],
];

/** A small vault in memory. Each note has its path as id, and may have a canvas beside it. */
export class TestVault implements FileReferenceSourcePort {
  readonly files = new Map<string, string>();
  /**
   * Counts the writes of each path instead of using a clock, so results don't depend on timing.
   */
  readonly times = new Map<string, number>();
  readonly live = new Set<string>();
  readonly unreadable = new Set<string>();
  readonly stored = new Map<string, ReferenceSourceRecord>();
  storedProgress: readonly string[] | null = null;
  definitions: Record<string, { type: string }> = {};
  /**
   * Paths in the order they were asked for, failed reads included.
   */
  reads: string[] = [];
  workspace = 1;
  trustPersistedFreshness = false;
  /** Runs in the middle of each read. */
  whileReading: ((path: string) => void | Promise<void>) | null = null;

  constructor(files: Readonly<Record<string, string>> = {}) {
    for (const [path, text] of Object.entries(files)) this.write(path, text);
  }

  /**
   * Use this instead of setting `files` directly, as it moves the time on too. Writing "ab" and
   * then "cd" keeps the size at 2 but takes the time from 1 to 2, so the change shows.
   */
  write(path: string, text: string): void {
    this.files.set(path, text);
    this.times.set(path, (this.times.get(path) ?? 0) + 1);
  }

  *sources(): Iterable<ReferenceSource> {
    // Works on a copy of the keys: a file added during the walk isn't visited.
    for (const path of [...this.files.keys()]) {
      // "a.md" gives itself and "a.canvas.json", even if there is no such canvas. Files with other
      // endings give nothing here.
      const owned = path.endsWith(".md") ? [path, path.replace(/md$/, "canvas.json")] : [];
      for (const source of owned.map((name) => this.source(name))) if (source) yield source;
    }
  }

  source(path: string): ReferenceSource | null {
    const [ending, format] = FORMATS.find(([ending]) => path.endsWith(ending)) ?? [];
    if (!ending || !format) return null;
    const ownerPath = `${path.slice(0, -ending.length)}.md`;
    // Asks for the owner note, not for the file itself. A source can therefore have no file, and
    // sourceMetadata then answers null.
    return this.files.has(ownerPath) ? { path, ownerPath, noteId: ownerPath, title: ownerPath, format } : null;
  }

  readable = (source: ReferenceSource) => this.source(source.path) !== null;
  hasLiveSource = (source: ReferenceSource) => this.live.has(source.path);
  targetIdentity: FileReferenceSourcePort["targetIdentity"] = (target) =>
    target.kind === "note" ? target.id : target.path;
  targetSource: FileReferenceSourcePort["targetSource"] = (target) =>
    target.kind === "note" ? this.source(target.id) : null;
  epoch = () => this.workspace;
  revision = async (text: string) => sha256Hex(text);
  readBody = (source: ReferenceSource) => this.read(source);

  async sourceMetadata({ path }: ReferenceSource) {
    const text = this.files.get(path);
    return text === undefined ? null : { size: text.length, modifiedAt: this.times.get(path)! };
  }

  async read({ path }: ReferenceSource): Promise<string | null> {
    this.reads.push(path);
    // The text is taken before the hook runs, so a write made by the hook leaves this read with
    // the old text. Failure is checked after it, so the hook can still make this read fail.
    const text = this.files.get(path) ?? null;
    await this.whileReading?.(path);
    if (this.unreadable.has(path)) throw new Error("The disk failed.");
    return text;
  }

  async *loadRecords() {
    yield* this.stored.values();
  }

  async save(records: readonly ReferenceSourceRecord[], deleted: readonly string[]): Promise<void> {
    // The round trip through JSON stores a separate copy and drops undefined fields, as a file
    // would. Deletions come last and win over a record of the same path.
    for (const record of records) this.stored.set(record.source.path, JSON.parse(JSON.stringify(record)));
    for (const path of deleted) this.stored.delete(path);
  }

  /**
   * An empty list counts as saved progress; only null means there is none.
   */
  loadProgress = async () => (this.storedProgress ? { pending: this.storedProgress } : null);
  saveProgress = async (pending: readonly string[]) => {
    this.storedProgress = pending;
  };

  async resolution(): Promise<ReferenceResolutionContext> {
    // The context looks into the live map and sees later files, but keeps the definitions object
    // it was given.
    return testContext(this.files, this.definitions);
  }
}

export function testContext(
  files: { has(path: string): boolean; keys(): Iterable<string> },
  propertyDefinitions: ReferenceResolutionContext["propertyDefinitions"] = {},
): ReferenceResolutionContext {
  const nameOf = (path: string) => fileNameOf(path).toLowerCase();
  return {
    exists: (path) => files.has(path),
    noteExists: (id) => files.has(id),
    // Ignores case and the folder of the file: "plan" finds "Projects/Plan.md". Of several
    // matches, the first one added wins.
    resolveNote: (spec) => [...files.keys()].find((path) => nameOf(path) === `${spec.toLowerCase()}.md`) ?? null,
    // A bare name matches in any folder. With a folder, the file's folder must end in it:
    // "img/a.png" matches "x/img/a.png" but not "myimg/a.png", thanks to the leading slash. Paths
    // with fewer parts come first.
    assetCandidates: (path) =>
      [...files.keys()]
        .filter((file) => !file.endsWith(".md") && nameOf(file) === nameOf(path))
        .filter((file) =>
          `/${folderOf(file)}`.endsWith(path.includes("/") ? `/${folderOf(normalizePathSegments(path))}` : ""),
        )
        .sort((a, b) => a.split("/").length - b.split("/").length || a.localeCompare(b)),
    propertyDefinitions,
  };
}
