/*
 * Lets an editor read, save and watch a note in one way, whether it is locked or not. The index
 * decides at each call: unlocked notes go to the ordinary operations, locked ones to the locked
 * note service, where a save is a function over the stored text. A watch reads the note again when
 * a vault change may concern it, and passes the text on only when its revision is new.
 */
import { fileNameOf } from "../../../../shared/fs/paths";
import { recordFrom } from "../../../note/properties/plain-data";
import type { FrontmatterValue } from "../../../note/text/records";
import type { LockedNoteService } from "../../locked/locked-note-service";
import type { LockedNoteText, WrittenNoteText } from "../../locked/ports";
import type { DataLayerInternals } from "../internals";
import { noteRecordOf, requireNote } from "../notes/note-store";
import type { LockedNoteOperations } from "../operations/locked";
import type { UpdateOptions } from "../operations/notes";

type EditingOperations = Pick<LockedNoteOperations, "getForEditor" | "updateFromEditor" | "watchLockedForEditor">;

/** Lets editors work on opened locked notes as on any other. */
export function lockedEditing(data: DataLayerInternals, service: LockedNoteService): EditingOperations {
  const isLocked = (noteId: string) => data.index.getNoteMeta(noteId)?.locked === true;
  return {
    async getForEditor(noteId) {
      if (!isLocked(noteId)) return data.get(noteId);
      return noteRecordOf(await service.read(noteId), requireNote(data, noteId));
    },
    async updateFromEditor(noteId, fields, body, { precondition } = {}) {
      if (!isLocked(noteId)) {
        const options: UpdateOptions | undefined = precondition && {
          precondition: (_, frontmatter, text) => precondition(text, frontmatter),
        };
        return data.update(noteId, fields, body, "manual", undefined, options);
      }
      const revise = ({ frontmatter, content }: LockedNoteText) => {
        // Sees the stored text before anything is merged, so a throw here ends the save.
        precondition?.(content, frontmatter);
        const merged = Object.entries({ ...frontmatter, ...fields });
        // A field given as undefined removes its property, while one that isn't given stays as
        // stored.
        const present = merged.filter((entry): entry is [string, FrontmatterValue] => entry[1] !== undefined);
        return { frontmatter: recordFrom(present), content: body ?? content };
      };
      await service.write(noteId, revise, { isTyping: body !== undefined });
    },
    watchLockedForEditor: (noteId, listener) => new LockedNoteWatch(data, service, noteId, listener).start(),
  };
}

/** Reads a note again after each change, one reading at a time. */
class LockedNoteWatch {
  /**
   * "stale" means that a change came during a reading. "ended" is final: no later step may set it
   * back.
   */
  private state: "idle" | "reading" | "stale" | "ended" = "idle";
  private revision: string | null = null;

  constructor(
    private readonly data: DataLayerInternals,
    private readonly service: LockedNoteService,
    private readonly noteId: string,
    private readonly listener: (note: WrittenNoteText) => void,
  ) {}

  start(): () => void {
    // That a note is gone, its editor hears as for any other.
    const stop = this.data.onVaultChange(({ changes, fullReset, paths }) => {
      const isChanged = changes.some(({ id, kind }) => id === this.noteId && kind !== "deleted");
      if (fullReset || isChanged || this.areFilesNamedLike(paths)) void this.refresh();
    });
    return () => {
      this.state = "ended";
      stop();
    };
  }

  /** Another file may have come that a link of the note finds in place of its own. Reading the note sets that right. */
  private areFilesNamedLike(paths: readonly string[]): boolean {
    const { lockedAssets = [] } = this.data.index.getNoteMeta(this.noteId) ?? {};
    if (lockedAssets.length === 0) return false;
    const names = new Set(lockedAssets.map((path) => fileNameOf(path).toLowerCase()));
    return paths.some((path) => names.has(fileNameOf(path).toLowerCase()));
  }

  private async refresh(): Promise<void> {
    if (this.state !== "idle") {
      // Three changes during one reading still cause a single further one.
      if (this.state === "reading") this.state = "stale";
      return;
    }
    this.state = "reading";
    await this.read().catch(() => {
      // Closed or damaged meanwhile: the editor keeps what it shows.
    });
    // The casts are needed because TypeScript takes the state to be "reading" still, though other
    // calls can change it during the await.
    const isStale = this.state === ("stale" as typeof this.state);
    // Must come before the next call of `refresh`, which returns at once unless the state is
    // "idle".
    if (this.state !== ("ended" as typeof this.state)) this.state = "idle";
    if (isStale) await this.refresh();
  }

  private async read(): Promise<void> {
    const { data, noteId } = this;
    if (!data.index.getNoteMeta(noteId)?.locked || !data.getLockerStatus().isOpen) return;
    const { content, frontmatter, rawText, revision } = await this.service.read(noteId);
    // Checked after the await, as the watch may have been stopped meanwhile.
    if (this.state === "ended" || revision === this.revision) return;
    this.revision = revision;
    this.listener({ content, frontmatter, rawText });
  }
}
