import { joinPath, splitPath } from "../../../../shared/fs/paths";
import { declaredTypeOfMeta } from "../../../note/types/type-names";
import { classifyVaultPath } from "../../fs/classification";
import type { VaultChange, VaultIndexChangeEvent } from "../../index/changes";
import { subscribeNoteList } from "../../index/note-list";
import { notePath } from "../../index/path-rules";
import type { BareFileMeta, NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { sharedBodySessions } from "../notes/shared-body-sessions";
import type { FeedOperations } from "../operations/lifecycle";
import { canRead } from "../workspace/workspace-policies";
import { applySyncedPathChanges } from "./synced-changes";

/** How the rest of the interface follows the vault, and how files of other programs become notes. */
export function feedOperations(data: DataLayerInternals): FeedOperations {
  const adoptions = new Map<string, Promise<string>>();
  return {
    onVaultChange: (listener) =>
      data.index.onVaultIndexChange((event) => {
        const visible = data.workspace.isPersonal ? event : visiblePart(data, event);
        if (visible) listener(visible);
      }),
    subscribeWithHints: (filter, listener) =>
      subscribeNoteList(
        data.index,
        filter,
        listener,
        (meta) => data.workspace.isPersonal || data.getDerivedReadableMetaById(meta.id) !== null,
        (file) => isReadableBareFile(data, file),
      ),
    listAllMeta: () => {
      const notes = data.index.listNoteMeta();
      return data.workspace.isPersonal ? notes : notes.filter(({ id }) => data.getDerivedReadableMetaById(id));
    },
    applySyncedPathChanges: (changes) => applySyncedPathChanges(data, changes),
    listBare: readableBareFiles(data),
    listHiddenCopies: () =>
      data.index
        .listDuplicateNoteIds()
        .flatMap(({ candidates }) =>
          candidates.filter(({ indexed, path }) => !indexed && canRead(data.workspace.policy, path)),
        ),
    async adoptAndOpen(bare) {
      const path = joinPath(bare.subdir, bare.filename);
      data.workspace.policy.assertCanMutate(path, "update");
      const running = adoptions.get(path) ?? adopt(data, path).finally(() => adoptions.delete(path));
      adoptions.set(path, running);
      return running;
    },
    listNotesByDeclaredType: (type) => notesByDeclaredType(data, type),
    ...sharedBodySessions(data),
  };
}

const VISIBLE_CATEGORIES: readonly string[] = ["ordinary-note", "ordinary-asset", "note-sidecar"];

/** What of an event may be seen in a shared workspace; null when nothing is left of it. */
function visiblePart(data: DataLayerInternals, event: VaultIndexChangeEvent): VaultIndexChangeEvent | null {
  const { sharedScope } = data;
  const isVisible = (change: VaultChange) => sharedScope?.isVisibleChange(change) ?? false;
  const known = (change: VaultChange) =>
    change.meta
      ? { path: notePath(change.meta), type: change.meta.type }
      : (sharedScope?.rememberedNote(change.id) ?? null);
  const changes = event.changes.filter(isVisible);
  const hidden = new Set(event.changes.filter((change) => !isVisible(change)).map((change) => known(change)?.path));
  const paths = event.paths.filter(
    (path) =>
      !hidden.has(path) &&
      canRead(data.workspace.policy, path) &&
      VISIBLE_CATEGORIES.includes(classifyVaultPath(path).category),
  );
  const { fullReset, assetIndexChanged } = event;
  if (!fullReset && !assetIndexChanged && changes.length === 0 && paths.length === 0) return null;
  return {
    paths,
    changes,
    affectedTypes: [...new Set(changes.flatMap((change) => known(change)?.type ?? []))],
    assetIndexChanged,
    indexChanged: fullReset || assetIndexChanged || changes.length > 0,
    folderStructureChanged: event.folderStructureChanged && paths.length > 0,
    fullReset,
  };
}

export function isReadableBareFile(data: DataLayerInternals, file: BareFileMeta): boolean {
  return (data.workspace.isPersonal || !file.private) && canRead(data.workspace.policy, notePath(file));
}

/** Many ask after each change of the vault, so the answer is kept until the files or the workspace are others. */
function readableBareFiles(data: DataLayerInternals): () => readonly BareFileMeta[] {
  let known: { readonly files: unknown; readonly policy: unknown; readonly readable: readonly BareFileMeta[] } | null =
    null;
  return () => {
    const files = data.index.listBareFiles();
    const { policy } = data.workspace;
    if (known?.files !== files || known.policy !== policy) {
      known = { files, policy, readable: files.filter((file) => isReadableBareFile(data, file)) };
    }
    return known.readable;
  };
}

async function adopt(data: DataLayerInternals, path: string): Promise<string> {
  const note = data.index.getNoteMetaByPath(path);
  if (note) return note.id;
  const { subdir, filename } = splitPath(path);
  const id = await data._adoptBareFile(path, subdir, filename);
  try {
    await data._upgradeFilePlacementTarget(path, id);
  } catch (error) {
    console.warn("could not upgrade linked bare file to stable note identity", path, id, error);
  }
  return id;
}

function notesByDeclaredType(data: DataLayerInternals, type: string): NoteMeta[] {
  const notes: NoteMeta[] = [];
  if (typeof type !== "string" || type === "") return notes;
  data.index.visitScalarPropertyBucket("type", type, 0, (meta) => {
    if (data.getDerivedReadableMetaById(meta.id) && declaredTypeOfMeta(meta) === type) notes.push(meta);
    return true;
  });
  return notes;
}
