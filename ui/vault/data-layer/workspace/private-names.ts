import { isInFolder } from "../../../../shared/fs/paths";
import { notePath } from "../../index/path-rules";
import { isWithheld } from "../../index/withheld";
import type { ReferenceSourceRecord } from "../../references/records";
import { pathAfterMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { FileMove } from "../operations/moves";
import { foldersWithOthers, isForOthers, isNoteForOthers } from "./audience";

/**
 * Links in notes that others see don't follow private files: what those are called now, and their headings, would go to
 * everybody with the note.
 */
export class PrivateNames {
  private readonly secrets = new Map<string, Promise<boolean>>();

  private constructor(
    private readonly data: DataLayerInternals,
    readonly shared: readonly string[],
  ) {}

  static async of(data: DataLayerInternals): Promise<PrivateNames> {
    return new PrivateNames(data, await foldersWithOthers(data));
  }

  /** Whether people who see one note must not learn what another one is called. */
  hidesNote(source: string, target: string): boolean {
    const { data, shared } = this;
    if (shared.length === 0 || source === target) return false;
    const [from, to] = [data.index.getFile(source), data.index.getFile(target)];
    return from !== null && to !== null && isWithheld(to) && isNoteForOthers(data, shared, from);
  }

  /** Whether some of them don't have it at all, so that they can't see what it says either. */
  hidesText(source: string, target: string): boolean {
    const { data, shared } = this;
    const [from, to] = [data.index.getFile(source), data.index.getFile(target)];
    if (!from || !to || source === target || !isNoteForOthers(data, shared, from)) return false;
    const folders = shared.filter((folder) => isInFolder(notePath(from), folder));
    return isWithheld(to) || folders.some((folder) => !isInFolder(notePath(to), folder));
  }

  /**
   * The source without its references to private files, which are named by their paths before some moves. On a canvas, others
   * have put them: its owner's choice would have ended that they are private.
   */
  async without(record: ReferenceSourceRecord, moves: readonly FileMove[]): Promise<ReferenceSourceRecord> {
    if (!isForOthers(this.data, this.shared, record.source)) return record;
    const references: ReferenceSourceRecord["references"][number][] = [];
    for (const entry of record.references) {
      const { target } = entry;
      const now = target.kind === "path" ? pathAfterMoves(target.path, moves) : null;
      const isMoved = target.kind === "path" && now !== target.path;
      if (!isMoved || !(await this.isHidden(target.path, now!))) references.push(entry);
    }
    return references.length === record.references.length ? record : { ...record, references };
  }

  /** Whether what moves, or has moved, is its owner's alone. */
  private async isHidden(from: string, to: string): Promise<boolean> {
    const { index } = this.data;
    const there = [from, to].filter((path) => (index.getFileKey(path) ?? index.getAssetMeta(path)) !== null);
    // Others have named a private file that has another name by now, or is deleted. Its folder may be as private.
    if (there.length === 0) return this.data.isOthersWish(from).catch(() => true);
    for (const path of there) if (await this.isPrivate(path)) return true;
    return false;
  }

  private isPrivate(path: string): Promise<boolean> {
    const known = this.secrets.get(path) ?? this.ask(path);
    this.secrets.set(path, known);
    return known;
  }

  private async ask(path: string): Promise<boolean> {
    const { index } = this.data;
    const note = index.getNoteMetaByPath(path) ?? index.getBareFile(path);
    if (note) return isWithheld(note);
    if (!index.getAssetMeta(path) || !this.shared.some((folder) => isInFolder(path, folder))) return false;
    // What isn't known yet may be private.
    return this.data.isSecretFile(path).catch(() => true);
  }
}
