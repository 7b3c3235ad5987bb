import { hashInSlices } from "../../../../shared/json/digest";
import { INK_LIMITS } from "../../../records/ink/constants";
import { InkFormatError } from "../../../records/ink/errors";
import { parseInkDocumentInSlices } from "../../../records/ink/ink-document";
import { inkSheetId, inkSidecarPaths } from "../../../records/ink/note-paths";
import type { InkSheet } from "../../../records/ink/types";
import type { DataLayerInternals } from "../internals";
import type { InkOwnerStatus, InkReadResult, InkSourceSnapshot } from "../operations/ink";
import { readFileExactly } from "../writing/exact-files";
import { readInkLifecycleRecord } from "./ink-lifecycle";

interface KnownSource {
  readonly path: string;
  readonly size: number;
  readonly modifiedAt: number;
  readonly bytes: Uint8Array;
  readonly sheet: InkSheet;
  readonly revision: string;
}

/** Large pages take long to read anew, and an open one is asked for after each of its saves. */
const MAX_KNOWN = 4;

/** Reads the files of handwriting. Nothing is read twice that hasn't changed. */
export class InkSources {
  private readonly known = new Map<string, KnownSource>();

  constructor(private readonly data: DataLayerInternals) {}

  resolveOwner(noteId: string): InkOwnerStatus {
    const { index } = this.data;
    const note = index.getNoteMeta(noteId);
    if (!note) return { status: "missing", part: "wrapper" };
    if (!this.data.getDerivedReadableMetaById(noteId)) return { status: "inaccessible" };
    if (note.type !== "ink") return { status: "invalid-owner", reason: "not-ink" };
    const pair = inkSidecarPaths(note);
    if (!pair) return { status: "invalid-owner", reason: "invalid-path" };
    if (index.listInkSidecarOwners(pair.sidecarPath).some((owner) => owner !== noteId)) {
      return { status: "invalid-owner", reason: "duplicate-claim" };
    }
    return { status: "resolved", ...pair };
  }

  /** `check` throws to end the reading. */
  async read(noteId: string, check: () => void): Promise<InkReadResult> {
    check();
    const owner = this.resolveOwner(noteId);
    if (owner.status !== "resolved") return owner;
    const { generation, phase } = await readInkLifecycleRecord(this.data, noteId, check);
    if (phase === "pending") return { status: "pending", reason: "lifecycle" };
    try {
      const source = await this.readSource(noteId, owner.sidecarPath, check);
      if (!source) {
        await this.keepLost(noteId);
        return { status: "missing", part: "sidecar" };
      }
      const { sheet, bytes, revision } = source;
      return { status: "ready", sheet, bytes, revision, lifecycleRevision: generation };
    } catch (error) {
      if (!(error instanceof InkFormatError)) throw error;
      await this.keepLost(noteId);
      return { status: "corrupt" };
    }
  }

  /**
   * After a write of this application: what it wrote need not be read. If another program was there right behind it, what
   * was written is here alone, and the next reading puts it into History.
   */
  async remember(noteId: string, path: string, written: InkSourceSnapshot): Promise<void> {
    const stat = await this.data.fs.stat(path).catch(() => null);
    const { sheet, bytes, revision } = written;
    const size = bytes.length;
    const modifiedAt = stat?.size === size ? stat.modifiedAt : Number.NaN;
    this.keep(noteId, { path, size, modifiedAt, sheet, bytes, revision });
  }

  lastRead(noteId: string, path: string) {
    const known = this.known.get(noteId);
    if (known?.path !== path) return null;
    const { sheet, size, modifiedAt, revision } = known;
    return { sheet, size, modifiedAt, hash: revision.slice("sha256:".length) };
  }

  forget(): void {
    this.known.clear();
  }

  private async readSource(noteId: string, path: string, check: () => void): Promise<KnownSource | null> {
    const { fs } = this.data;
    const known = this.known.get(noteId);
    const stat = await fs.stat(path);
    check();
    if (!stat) return null;
    // A write looks at the bytes again, so that a coarse clock costs nobody's words.
    if (known?.path === path && known.size === stat.size && known.modifiedAt === stat.modifiedAt) return known;
    const bytes = await readFileExactly(fs, path, INK_LIMITS.bytes, check);
    if (!bytes) return null;
    const { size, modifiedAt } = stat;
    const revision = `sha256:${await hashInSlices(bytes)}`;
    check();
    const sheet =
      known?.revision === revision
        ? known.sheet
        : await parseInkDocumentInSlices(bytes, { expectedId: inkSheetId(noteId) });
    check();
    if (known && losesStrokes(known.sheet, sheet)) await this.keepVersion(noteId, known);
    const source = { path, size, modifiedAt, bytes, sheet, revision };
    this.keep(noteId, source);
    return source;
  }

  /** Another program has deleted or damaged the file: what it held last is here alone. */
  private async keepLost(noteId: string): Promise<void> {
    const known = this.known.get(noteId);
    if (known && (await this.keepVersion(noteId, known))) this.known.delete(noteId);
  }

  /**
   * Another program has put an older page in place of a newer one, as sync programs do. Nobody else has that now. Tells
   * whether it is a version.
   */
  private async keepVersion(noteId: string, { bytes, revision }: KnownSource): Promise<boolean> {
    const { history, now } = this.data;
    try {
      await history.preserveInkHistory(noteId, bytes, revision, now(), this.data._versionRetentionDays());
      return true;
    } catch (error) {
      console.warn("Replaced handwriting is in no version", noteId, error);
      return false;
    }
  }

  private keep(noteId: string, source: KnownSource): void {
    this.known.delete(noteId);
    this.known.set(noteId, source);
    const [oldest] = this.known.keys();
    if (this.known.size > MAX_KNOWN) this.known.delete(oldest!);
  }
}

function losesStrokes(before: InkSheet, after: InkSheet): boolean {
  if (before === after) return false;
  for (const id in before.strokes) if (!Object.hasOwn(after.strokes, id)) return true;
  return false;
}
