import { joinPath, splitPath } from "../../../../shared/fs/paths";
import { moveHistoryVersions } from "../../history/versions";
import type { VaultIndexChangeEvent } from "../../index/changes";
import { keyedChangesOf } from "../../index/file-changes";
import { baseNameOf, notePath, pathOfFileKey } from "../../index/path-rules";
import type { FileKey, NoteMeta } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { DataLayerInternals } from "../internals";
import type { MarkdownFileOperations } from "../operations/markdown-files";
import { favouritesBecomeNotes } from "../settings/favourite-files";
import { canRead, offersChange } from "../workspace/workspace-policies";

export function markdownFileOperations(data: DataLayerInternals): MarkdownFileOperations {
  const running = new Map<string, Promise<string>>();
  const followers = new AdoptionFollowers(data);
  data.index.onVaultIndexChange((event) => followers.hear(event));
  const adopt = async (path: string) => {
    const { subdir, filename } = splitPath(path);
    const id = await data._adoptBareFile(path, subdir, filename);
    await followers.settled;
    return id;
  };
  const lists = new FileLists();
  return {
    listFiles: () => lists.all(data.listAllMeta(), data.listBare()),
    listFilesOfType: (type) => lists.ofType(data.listFiles(), type),
    listClashedFiles: () => {
      const { policy } = data.workspace;
      return data.index.listClashedFiles().filter((file) => offersChange(policy, notePath(file), "update"));
    },
    getFile(key) {
      const meta = data.index.getFile(data.index.currentKeyOf(key));
      if (!meta || pathOfFileKey(meta.id) === null) return meta && data.getDerivedReadableMetaById(meta.id);
      return isReadableWithoutId(data, meta) ? meta : null;
    },
    shownPlaceOf(key, folder) {
      const file = data.getFile(key);
      const isTold = !file || baseNameOf(file.filename) === file.title || !data.index.hasNamesakeBeside(file);
      return isTold ? folder : joinPath(folder, file.filename);
    },
    mayRead: (file, reader) =>
      reader === "owner" ||
      (!tellsOfWithheld(data, file) && !(reader === "outside" && data.index.isDuplicateNoteId(file.id))),
    async openFile(key) {
      try {
        return await data.ensureId(key);
      } catch (error) {
        // As on a full disk, or one that can only be read.
        const file = data.getFile(key);
        if (!file) throw error;
        return file.id;
      }
    },
    onFileChange: (key, listener) =>
      data.onVaultChange((event) => {
        const present = data.index.currentKeyOf(key);
        for (const change of keyedChangesOf(event)) if (change.id === present) listener(change);
      }),
    async ensureId(key) {
      // A copy can come to where its note got its id and then left: the path alone would lead to that note.
      const isCopy = data.listHiddenCopies().some(({ path }) => path === pathOfFileKey(key));
      const present = isCopy ? key : data.index.currentKeyOf(key);
      const path = pathOfFileKey(present);
      if (path === null) return present;
      data.workspace.policy.assertCanMutate(path, "update");
      const adoption = running.get(path) ?? adopt(path).finally(() => running.delete(path));
      running.set(path, adoption);
      return adoption;
    },
  };
}

/** Leftovers may be of leftovers. */
const MAX_MEALS = 10;

/** Whether a note is withheld, or named after one: the title of a meal is that of its recipe. */
function tellsOfWithheld(data: DataLayerInternals, file: Parameters<MarkdownFileOperations["mayRead"]>[0]): boolean {
  let note: typeof file | null = file;
  for (let meals = 0; note !== null && meals < MAX_MEALS; meals += 1) {
    if (isWithheld(note)) return true;
    const { mealRecipeId, mealLeftoversOf } = note.mealPlanning ?? {};
    note = data.index.getFile(mealRecipeId ?? mealLeftoversOf ?? "");
  }
  return false;
}

/** Whether this workspace may read a file that has no id. */
export function isReadableWithoutId(data: DataLayerInternals, file: NoteMeta): boolean {
  return canRead(data.workspace.policy, notePath(file));
}

/** Many ask for the same lists after each change of the vault. */
class FileLists {
  private known: { readonly notes: unknown; readonly files: unknown; readonly all: readonly NoteMeta[] } | null = null;
  private byType: { readonly all: unknown; readonly types: ReadonlyMap<string, readonly NoteMeta[]> } | null = null;

  all(notes: readonly NoteMeta[], files: readonly NoteMeta[]): readonly NoteMeta[] {
    if (files.length === 0) return notes;
    if (this.known?.notes !== notes || this.known.files !== files) {
      this.known = { notes, files, all: [...notes, ...files] };
    }
    return this.known.all;
  }

  ofType(all: readonly NoteMeta[], type: string): readonly NoteMeta[] {
    if (this.byType?.all !== all) {
      const types = new Map<string, NoteMeta[]>();
      for (const meta of all) {
        const group = types.get(meta.type);
        if (group) group.push(meta);
        else types.set(meta.type, [meta]);
      }
      this.byType = { all, types };
    }
    return this.byType.types.get(type) ?? [];
  }
}

/**
 * Where files were kept by their paths, they go by their ids once they have one, whoever gave it to them, and by their new
 * ids where they had one before. Many that get one at the same time are followed together.
 */
class AdoptionFollowers {
  settled: Promise<void> = Promise.resolve();
  private adopted = new Map<FileKey, string>();

  constructor(private readonly data: DataLayerInternals) {}

  hear({ files }: VaultIndexChangeEvent): void {
    const isDue = this.adopted.size > 0;
    for (const change of files) {
      if (change.kind === "adopted") this.adopted.set(change.from, change.id);
    }
    if (!isDue && this.adopted.size > 0) this.settled = this.settled.then(() => this.follow());
  }

  private async follow(): Promise<void> {
    const { data, adopted } = this;
    this.adopted = new Map();
    try {
      await Promise.all([
        data._upgradeFilePlacementTargets(adopted),
        favouritesBecomeNotes(data, adopted),
        // A file without an id has versions, too: the words that it didn't take.
        ...[...adopted].map(([from, id]) => moveHistoryVersions(data.fs, from, id)),
      ]);
    } catch (error) {
      console.warn("What was kept of files by their old keys could not follow them", error);
    }
  }
}
