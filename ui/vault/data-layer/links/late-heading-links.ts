import { decodeReadable } from "../../../../shared/decode-readable";
import { notePath } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { followHeadings, type HeadingChange } from "./heading-follower";
import { type NamedFile, planByOldNames } from "./link-follower";
import { inLinkTurn } from "./link-turns";
import { markdownHeadingSources } from "./markdown-heading-links";

type Names = ReadonlyMap<string, string>;
type HeadingRenames = Pick<HeadingChange, "noteId" | "oldBody" | "renames" | "names">;

/** Links that are still to come from others, with the note's text that they know and what was renamed in it since. */
interface LateLinks {
  readonly oldBody: string;
  readonly sources: Set<FileKey>;
  renames: Names;
  names: Names;
}

/**
 * Whoever renames a note lets its links follow, but other devices hear of the links later than of the name. Until then
 * they lead nowhere there. Headings that are renamed meanwhile are renamed in these links once they have come.
 */
class LateHeadingLinks {
  /** What notes were called before others renamed them. */
  private readonly former = new Map<FileKey, NamedFile[]>();
  /** By the note to whose headings they lead. */
  private readonly awaited = new Map<FileKey, readonly LateLinks[]>();

  constructor(private readonly data: DataLayerInternals) {}

  /** The files as they were, with the ids that they have now. */
  noteRenamed(files: readonly NamedFile[]): void {
    for (const { id, title, subdir, filename } of files) {
      this.former.set(id, [...(this.former.get(id) ?? []), { id, title, subdir, filename }]);
    }
  }

  /** Whether links to headings of the note may still be to come. */
  mayCome(noteId: FileKey): boolean {
    return this.former.has(noteId);
  }

  /** Headings of a note are renamed. The caller has the turn of all links. */
  renamed(change: HeadingRenames): void {
    for (const links of this.awaited.get(change.noteId) ?? []) {
      links.renames = joinNames(links.renames, change.renames);
      links.names = joinNames(links.names, change.names);
    }
    this.expect(change);
  }

  /** Takes note of the links that could not follow these renames, as they lead nowhere now. */
  expect({ noteId, oldBody, renames, names }: HeadingRenames): void {
    const awaited = this.awaited.get(noteId) ?? [];
    const late = [...this.findLate(noteId)].filter((source) => !awaited.some(({ sources }) => sources.has(source)));
    if (late.length > 0) this.awaited.set(noteId, [...awaited, { oldBody, renames, names, sources: new Set(late) }]);
  }

  /** Files have changed, and may name notes as they are called now. Never waits, since sync has their turns. */
  follow(changed: readonly FileKey[]): void {
    const isAwaited = [...this.awaited.values()].flat().some(({ sources }) => changed.some((key) => sources.has(key)));
    if (!isAwaited) return;
    inLinkTurn(this.data, async () => {
      for (const noteId of [...this.awaited.keys()]) await this.followTo(noteId, changed);
    }).catch((error) => console.warn("Links that came late could not follow a renamed heading", error));
  }

  private async followTo(noteId: FileKey, changed: readonly FileKey[]): Promise<void> {
    const { data, awaited } = this;
    const references = data._referenceSources();
    if (references.isPrepared) await references.flush();
    const late = this.findLate(noteId);
    const sessionId = `late-heading-${crypto.randomUUID().slice(0, 8)}`;
    for (const { sources, oldBody, renames, names } of awaited.get(noteId) ?? []) {
      const come = new Set(changed.filter((key) => sources.has(key) && !late.has(key)));
      for (const key of come) sources.delete(key);
      if (come.size === 0) continue;
      // Some had followed a few letters when the note got its name.
      const known = [oldBody, ...[...renames.keys()].map((text) => `# ${text}`)].join("\n");
      await followHeadings(data, { noteId, oldBody: known, renames, names, sessionId, sources: come });
    }
    data.history.endHistorySession(sessionId);
    const left = (awaited.get(noteId) ?? []).filter(({ sources }) => sources.size > 0);
    if (left.length > 0) awaited.set(noteId, left);
    else awaited.delete(noteId);
  }

  /** The files that link to a heading by a name which leads nowhere by now. */
  private findLate(noteId: FileKey): ReadonlySet<FileKey> {
    const { data } = this;
    const former = this.former.get(noteId) ?? [];
    const links = planByOldNames(data, former)?.intents.filter(([, raw]) => raw.includes("#")) ?? [];
    const paths = former.map(notePath).filter((path) => data.index.getFileKey(path) === null);
    const inMarkdown = paths.flatMap((path) => markdownHeadingSources(data, path));
    return new Set([...links.map(([source]) => source), ...inMarkdown]);
  }
}

/** What each old name has become after both changes. */
function joinNames(first: Names, next: Names): Names {
  const joined = [...first].map(
    ([old, name]) => [old, next.get(name) ?? next.get(decodeReadable(name)) ?? name] as const,
  );
  return new Map([...next, ...joined]);
}

const lateLinks = new WeakMap<DataLayerInternals, LateHeadingLinks>();

export function lateHeadingLinks(data: DataLayerInternals): LateHeadingLinks {
  const late = lateLinks.get(data) ?? new LateHeadingLinks(data);
  lateLinks.set(data, late);
  return late;
}
