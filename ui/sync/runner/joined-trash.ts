/*
 * Shows the trash of several shares as one list and sends each restore or purge to the part that
 * holds the file. The parts are fetched anew for each call, and changes in any reach listeners
 * through the onTrash option.
 */
import { type DeletedFile, type SharedTrash, SharedTrashError } from "../../records/sync/shared-trash";

export type TrashPart = Omit<SharedTrash, "onChange">;

/** What was deleted from the folders of some shares. */
export class JoinedTrash implements SharedTrash {
  private readonly listeners = new Set<() => void>();

  constructor(private readonly parts: () => readonly TrashPart[]) {}

  /** What endpoints need for it. */
  readonly options = {
    onTrash: () => {
      for (const listener of [...this.listeners]) listener();
    },
  };

  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  async listDeleted(): Promise<readonly DeletedFile[]> {
    const lists = await Promise.all(this.parts().map((part) => part.listDeleted()));
    // Newest first: times 5 and 9 come out as 9, 5. Sorting changes only the new array that flat
    // made.
    return lists.flat().sort((a, b) => b.deletedAt - a.deletedAt);
  }

  async restoreDeleted(ref: string): Promise<void> {
    await (await this.partWith(ref)).restoreDeleted(ref);
  }

  async purgeDeleted(ref: string): Promise<void> {
    await (await this.partWith(ref)).purgeDeleted(ref);
  }

  private async partWith(ref: string): Promise<TrashPart> {
    // Parts are asked in turn, and the first that lists the ref is used.
    for (const part of this.parts()) if ((await part.listDeleted()).some((file) => file.ref === ref)) return part;
    throw new SharedTrashError("not-in-trash");
  }
}
