/*
 * Tells what deleting a selection would break, before anything is deleted. Each selected file is
 * resolved to its current path, checked against the policy and the disk, and widened to the files
 * that go with it. The references to all of these are then counted, and those from locked notes
 * are added. The result also carries a key made of the state of the files, by which a later change
 * to them can be noticed.
 */
import { compareText } from "../../../../shared/json/values";
import { inkSidecarPaths } from "../../../records/ink/note-paths";
import { notePath, pathOfFileKey } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { ReferenceTarget } from "../../references/records";
import type { DataLayerInternals } from "../internals";
import type { FileDeletionPreview } from "../operations/references";
import { ATTACHED_SIDECAR_SUFFIXES, pathBesideNote } from "../vault-files";

/** Counts the references that would lead nowhere without these files. References between them don't count. */
export async function previewFileDeletion(
  data: DataLayerInternals,
  selection: readonly ReferenceTarget[],
): Promise<FileDeletionPreview> {
  const { index, workspace, fs } = data;
  const targets: ReferenceTarget[] = [];
  const owners = new Set<string>();
  const keys: string[] = [];
  for (const selected of selection) {
    const key = selected.kind === "note" ? index.currentKeyOf(selected.id) : null;
    const place = selected.kind === "note" ? pathOfFileKey(key!) : selected.path;
    // A note may be selected by its path as well, and is then treated like one selected by its ID.
    const note = key === null ? index.getNoteMetaByPath(place!) : index.getNoteMeta(key);
    const path = note ? notePath(note) : place;
    if (path === null) throw new Error("A selected file no longer exists");
    workspace.policy.assertCanMutate(path, "delete");
    // One file selected twice, say by ID and by path, ends up at the same path and counts once.
    if (owners.has(path)) continue;
    const stat = await fs.stat(path);
    if (stat?.kind !== "file") throw new Error("A selected file no longer exists or is not a file");
    owners.add(path);
    // Size and modification time are part of the key, so a file written since then gives another
    // one.
    keys.push(JSON.stringify([note?.id ?? null, path, stat.size, stat.modifiedAt]));
    targets.push({ kind: "path", path });
    if (!note) {
      data._assertRawInkFileMutation(path);
      continue;
    }
    // References may name a note by its path or its ID, so it is a target both ways.
    targets.push({ kind: "note", id: note.id });
    // These become targets without a look at the disk. Only the handwriting below must exist, as
    // its state goes into the key.
    const beside = ATTACHED_SIDECAR_SUFFIXES.map((suffix) => pathBesideNote(path, suffix));
    if (note.type === "drawing") beside.push(data._drawingPathOf(note));
    if (note.type === "ink") {
      const ink = await inkFileOf(data, note);
      if (ink) {
        beside.push(ink.path);
        keys.push(ink.key);
      }
    }
    for (const owned of beside) targets.push({ kind: "path", path: owned });
  }

  const deletedOwnerPaths = [...owners];
  // A limit of 0 asks for the counts without any rows.
  const count = () => data.getFileReferences(targets, { deletedOwnerPaths, limit: 0 });
  let result = await count();
  // If the index doesn't cover everything, changes from outside are looked for and the count is
  // made again. Should that fail, the first result stands and the preview still appears.
  if (result.status.state === "ready" && result.status.coverage !== "covered") {
    try {
      await data.discoverExternalChanges();
      result = await count();
    } catch (error) {
      console.warn("References made outside the application may be missing", error);
    }
  }
  // Two locked notes that show 2 and 1 of these files give [2, 1]: 3 more references from 2 more
  // sources.
  const shown = shownByLockedNotes(data, owners);
  return {
    ...result,
    count: result.count + shown.reduce((sum, files) => sum + files, 0),
    sourceCount: result.sourceCount + shown.length,
    targets,
    deletedOwnerPaths,
    selectionKey: keys.sort(compareText).join("\n"),
  };
}

/** How many of the files each locked note shows that stays. Its text is sealed, but it tells of them. */
function shownByLockedNotes({ index }: DataLayerInternals, paths: ReadonlySet<string>): readonly number[] {
  return index.listNoteMeta().flatMap((note) => {
    // A locked note that is itself being deleted loses nothing, so it is left out.
    if (!note.lockedAssets || paths.has(notePath(note))) return [];
    const count = note.lockedAssets.filter((path) => paths.has(path)).length;
    return count > 0 ? [count] : [];
  });
}

/** Where no handwriting is, the note goes alone. */
async function inkFileOf(
  { fs, workspace }: DataLayerInternals,
  note: NoteMeta,
): Promise<{ readonly path: string; readonly key: string } | null> {
  const path = inkSidecarPaths(note)?.sidecarPath;
  const stat = path === undefined ? null : await fs.stat(path);
  if (path === undefined || stat?.kind !== "file") return null;
  // The check in the loop was for the note's own path; the handwriting lies at another and needs
  // its own.
  workspace.policy.assertCanMutate(path, "delete");
  return { path, key: JSON.stringify([note.id, path, stat.size, stat.modifiedAt]) };
}
