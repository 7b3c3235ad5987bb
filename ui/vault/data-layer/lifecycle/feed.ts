/*
 * Shows the vault index to the rest of the interface, cut down to what the workspace lets be read.
 * In a personal workspace, index events and the list of notes pass through whole. In any other,
 * each event goes through visiblePart, which builds a smaller event or swallows it, and lists are
 * filtered by the derived readable record or by the workspace policy. Only the list of bare files
 * keeps state between calls.
 */
import { declaredTypeOfMeta } from "../../../note/types/type-names";
import { classifyVaultPath } from "../../fs/classification";
import type { VaultChange, VaultIndexChangeEvent } from "../../index/changes";
import { subscribeNoteList } from "../../index/note-list";
import { notePath, pathOfFileKey } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { isReadableWithoutId } from "../notes/markdown-files";
import type { FeedOperations } from "../operations/lifecycle";
import { followFilesRenamedOutside } from "../references/renamed-elsewhere";
import { canRead } from "../workspace/workspace-policies";
import { applySyncedPathChanges } from "./synced-changes";

/** How the rest of the interface follows the vault. */
export function feedOperations(data: DataLayerInternals): FeedOperations {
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
        (file) => isReadableWithoutId(data, file),
      ),
    listAllMeta: () => {
      const notes = data.index.listNoteMeta();
      return data.workspace.isPersonal ? notes : notes.filter(({ id }) => data.getDerivedReadableMetaById(id));
    },
    applySyncedPathChanges: (...args) => applySyncedPathChanges(data, ...args),
    followFilesRenamedOutside: (moves) => followFilesRenamedOutside(data, moves),
    listBare: readableBareFiles(data),
    // Files that share one note id are candidates, and only those the index left out are listed.
    // With two files of one id, one of them indexed, the other alone comes back.
    listHiddenCopies: () =>
      data.index
        .listDuplicateNoteIds()
        .flatMap(({ candidates }) =>
          candidates.filter(({ indexed, path }) => !indexed && canRead(data.workspace.policy, path)),
        ),
    listNotesByDeclaredType: (type) => notesByDeclaredType(data, type),
  };
}

const VISIBLE_CATEGORIES: readonly string[] = ["ordinary-note", "ordinary-asset", "note-sidecar"];

/** What of an event may be seen in a shared workspace; null when nothing is left of it. */
function visiblePart(data: DataLayerInternals, event: VaultIndexChangeEvent): VaultIndexChangeEvent | null {
  const { sharedScope } = data;
  // Without a shared scope no change counts as visible, so a missing scope hides rather than
  // shows.
  const isVisible = (change: VaultChange) => sharedScope?.isVisibleChange(change) ?? false;
  // A change may come without its record. Then path and type are those the shared scope remembered
  // under its id, or null if it knows none.
  const known = (change: VaultChange) =>
    change.meta
      ? { path: notePath(change.meta), type: change.meta.type }
      : (sharedScope?.rememberedNote(change.id) ?? null);
  const changes = event.changes.filter(isVisible);
  const files = event.files.filter((change) => {
    const path =
      pathOfFileKey("from" in change ? change.from : change.id) ?? (change.meta ? notePath(change.meta) : "");
    return canRead(data.workspace.policy, path);
  });
  // A withheld change takes its path out of the list too, even if the policy would let that path
  // be read. Otherwise the path alone would tell that something hidden had changed.
  const hidden = new Set(event.changes.filter((change) => !isVisible(change)).map((change) => known(change)?.path));
  const paths = event.paths.filter(
    (path) =>
      !hidden.has(path) &&
      canRead(data.workspace.policy, path) &&
      VISIBLE_CATEGORIES.includes(classifyVaultPath(path).category),
  );
  const { fullReset, assetIndexChanged } = event;
  const hasChanges = changes.length > 0 || files.length > 0;
  // A full reset or a change of the asset index is passed on even with empty lists.
  if (!fullReset && !assetIndexChanged && !hasChanges && paths.length === 0) return null;
  const typesOfFiles = files.flatMap((change) => ("meta" in change && change.meta ? change.meta.type : []));
  // The flags are worked out from what is left, not copied. If only paths remain, indexChanged is
  // false, and a changed folder structure is told only together with a visible path.
  return {
    paths,
    changes,
    files,
    affectedTypes: [...new Set([...changes.flatMap((change) => known(change)?.type ?? []), ...typesOfFiles])],
    assetIndexChanged,
    indexChanged: fullReset || assetIndexChanged || hasChanges,
    folderStructureChanged: event.folderStructureChanged && paths.length > 0,
    fullReset,
  };
}

/** Many ask after each change of the vault, so the answer is kept until the files or the workspace are others. */
function readableBareFiles(data: DataLayerInternals): () => readonly NoteMeta[] {
  let known: { readonly files: unknown; readonly policy: unknown; readonly readable: readonly NoteMeta[] } | null =
    null;
  return () => {
    const files = data.index.listBareFiles();
    const { policy } = data.workspace;
    // Both are compared by identity, so a list changed in place would go unnoticed. On the first
    // call the left side is already true, and the right one never reads from null.
    if (known?.files !== files || known.policy !== policy) {
      known = { files, policy, readable: files.filter((file) => isReadableWithoutId(data, file)) };
    }
    return known.readable;
  };
}

function notesByDeclaredType(data: DataLayerInternals, type: string): NoteMeta[] {
  const notes: NoteMeta[] = [];
  if (typeof type !== "string" || type === "") return notes;
  data.index.visitScalarPropertyBucket("type", type, 0, (meta) => {
    // The bucket only offers candidates. A note counts when its declared type is exactly the one
    // asked for.
    if (data.getFile(meta.id) && declaredTypeOfMeta(meta) === type) notes.push(meta);
    return true;
  });
  return notes;
}
