import { type DeletedFile, type SharedTrash, SharedTrashError } from "../../records/sync/shared-trash";

/** What was deleted from all folders that the owner of a vault shares. */
export class JoinedTrash implements SharedTrash {
  constructor(private readonly parts: () => readonly SharedTrash[]) {}

  async listDeleted(): Promise<readonly DeletedFile[]> {
    const lists = await Promise.all(this.parts().map((part) => part.listDeleted()));
    return lists.flat().sort((a, b) => b.deletedAt - a.deletedAt);
  }

  async restoreDeleted(ref: string): Promise<void> {
    await (await this.partWith(ref)).restoreDeleted(ref);
  }

  async purgeDeleted(ref: string): Promise<void> {
    await (await this.partWith(ref)).purgeDeleted(ref);
  }

  private async partWith(ref: string): Promise<SharedTrash> {
    for (const part of this.parts()) if ((await part.listDeleted()).some((file) => file.ref === ref)) return part;
    throw new SharedTrashError("not-in-trash");
  }
}
