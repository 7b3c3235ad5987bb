import { messageOf } from "../../../../shared/error-message";
import { isInFolder } from "../../../../shared/fs/paths";
import { inSlices } from "../../../../shared/slices";
import type { VaultChange } from "../../index/changes";
import type { FileKey, NoteMeta } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { DataLayerInternals } from "../internals";
import { seenFolders } from "../workspace/seen-folders";

/**
 * Of several notes of one name, others may have but one. A link in a note that they see, too, means that one: at theirs it
 * leads nowhere else.
 */
export class SeenNamesakes {
  private readonly folders: ReturnType<typeof seenFolders>;

  constructor(private readonly data: DataLayerInternals) {
    this.folders = seenFolders(data);
    this.folders.onChange((changed) => {
      const isConcerned = ({ subdir }: NoteMeta) => changed.some((folder) => isInFolder(subdir, folder));
      return inSlices(this.findLinksAnew(data.index.listNoteMeta().filter(isConcerned)));
    });
    data.index.onIndexChangeList((changes) => {
      if (this.folders.current.length > 0) this.follow(changes);
    });
  }

  /** What a link by `name` in the file `source` means that would lead to `found`. */
  readonly meantBy = (source: FileKey, name: string, found: FileKey): FileKey => {
    const { index } = this.data;
    const folders = this.folders.current;
    const from = folders.length > 0 ? index.getFile(source) : null;
    const folder = from && !isWithheld(from) ? folders.find((each) => isInFolder(from.subdir, each)) : undefined;
    if (folder === undefined) return found;
    const isSeen = (key: FileKey) => {
      const file = index.getFile(key);
      return file !== null && !isWithheld(file) && isInFolder(file.subdir, folder);
    };
    return isSeen(found) ? found : (index.lookupFile(name, isSeen) ?? found);
  };

  /** Links may lead elsewhere once a note is private, or no longer so, or lies in another folder. */
  private follow(changes: readonly VaultChange[]): void {
    const { links } = this.data.index;
    const moved = changes.flatMap(({ kind, meta, wasWithheld, oldPath }) =>
      kind === "updated" && meta && (wasWithheld !== undefined || oldPath !== undefined) ? meta : [],
    );
    if (moved.length === 0) return;
    const names = (id: FileKey) => [...links.getOutgoingLinkMap(id).values()].map(({ normalized }) => normalized);
    const own = moved.flatMap(({ id }) => [...new Set(names(id))].map((title) => ({ id, title })));
    inSlices(this.findLinksAnew([...moved, ...own])).catch((error: unknown) => {
      console.warn("Links may count as leading to other notes:", messageOf(error));
    });
  }

  private *findLinksAnew(files: Iterable<Pick<NoteMeta, "id" | "title">>): Generator<void, void> {
    const { index } = this.data;
    for (const { id, title } of files) {
      yield;
      if (index.countFilesNamed(title) > 1) yield* index.links.refreshLinksForTitleInSteps(id, title, title);
    }
  }
}
