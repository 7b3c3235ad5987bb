/*
 * Offers the operations on navigation placements: links, Collections, files at the top and ranks.
 * A call first checks its arguments, then runs a mutation that gets the loaded document and the
 * lists parsed from it, and reports whether it changed anything and what to return. The checks
 * that need the index, the file system or the present lists run inside that mutation, so they
 * judge the same state that is changed. Operations with an underscore serve the data layer itself
 * when files move or folders are made, and pass over an unreadable document where direct edits
 * fail.
 */
import { isInFolder, joinPath, splitPath } from "../../../../shared/fs/paths";
import type { PlainObject } from "../../../../shared/json/values";
import { VAULT_CONFIG_FOLDER } from "../../../note/registry-files";
import type {
  FileCollection,
  FileLink,
  PlacementParent,
  PlacementTarget,
} from "../../../records/navigation/placements";
import { sidecarKindOf } from "../../fs/classification";
import type { DataLayerInternals } from "../internals";
import { folderPathOf } from "../moves/folder-listings";
import { isSameEntry } from "../notes/note-names";
import type { DocumentChange, FileLinkResult, PlacementOperations, RankedPlacements } from "../operations/views";
import { PLACEMENTS_PATH } from "../vault-files";
import { readDocument, unlessUnreadable, updateDocument } from "../writing/vault-documents";
import {
  assertCollectionMoveAllowed,
  collectionsWithin,
  FILE_RANK,
  isSameParent,
  parsePlacementParent,
  parsePlacementTarget,
  readFilePlacements,
  removeRecord,
  rewritePlacementFolderPaths,
  storeRecord,
  targetKey,
  upgradePlacementTargetsToNotes,
} from "./placement-document";
import { pruneRanks } from "./placement-ranks";
import { visiblePlacements } from "./shared-placements";

const MAX_NAME_LENGTH = 200;

/** The places that people give files in the navigation. */
export function placementOperations(data: DataLayerInternals): PlacementOperations {
  // Used for changes that people ask for. In a workspace that is not personal, the right to change
  // metadata is asserted before the document is touched.
  const update = <T>(mutate: PlacementMutation<T>) => {
    if (!data.workspace.isPersonal) data._assertWorkspaceMetadataMutation("metadata");
    return withPlacementMutation(data, mutate);
  };
  // Used when placements have to follow files. It asks for no such right, and an unreadable
  // document ends it quietly, so that a folder can still be renamed.
  const follow = (rewrite: (document: PlainObject) => boolean) =>
    unlessUnreadable(
      withPlacementMutation(data, (document) => ({ changed: rewrite(document), value: undefined })),
      undefined,
    );
  // Kept in memory for this set of operations. Null lets the first call of setFileRanks start a
  // pruning.
  let lastPrune: number | null = null;
  return {
    async getFilePlacements() {
      const placements = readFilePlacements(await readPlacementDocument(data));
      return data.workspace.isPersonal ? placements : visiblePlacements(data, placements);
    },
    onFilePlacementsChange: (listener) => data.index.subscribeVaultFile(PLACEMENTS_PATH, listener),
    addFileLinks: async (targets, parent) => {
      // Done before the update begins, so a malformed target or parent rejects the call without
      // the document being opened.
      const [wanted, to] = [targets.map(placementTarget), placementParent(parent)];
      return update((document, placements) => addLinks(data, document, placements, wanted, to));
    },
    moveFileLinks: async (ids, parent) => {
      const to = placementParent(parent);
      return update((document, placements) => moveLinks(data, document, placements, ids, to));
    },
    removeFileLinks: async (ids) =>
      update((document, { links }) => {
        // Ids that match no link are ignored; if none matches, no change is reported.
        const gone = links.filter(({ id }) => ids.includes(id));
        for (const link of gone) removeRecord(document, link);
        return { changed: gone.length > 0, value: undefined };
      }),
    setFilesAtTop: async (targets, atTop) => {
      const wanted = targets.map(placementTarget);
      return update(async (document, { tops }) => {
        let count = 0;
        // Keyed by target, so a file that is given twice is handled and counted once, as with
        // [PLAN, PLAN].
        for (const target of new Map(wanted.map((item) => [targetKey(item), item])).values()) {
          // May hold several: tops are stored by id, so two records can name the same target, and
          // taking the file down has to remove them all.
          const present = tops.filter((top) => targetKey(top.target) === targetKey(target));
          // Reads as atTop === (present.length > 0): the file is already as wanted.
          if (atTop === present.length > 0) continue;
          if (atTop) {
            // Checked only when putting a file up, so one that was deleted can still be taken
            // down.
            await assertTarget(data, target);
            storeRecord(document, { kind: "top", id: data.createId(), target });
          }
          // When atTop is true, present is empty here, so this removes nothing.
          for (const top of present) removeRecord(document, top);
          count += 1;
        }
        return { changed: count > 0, value: count };
      });
    },
    async setFileRanks(entries) {
      // Tested for the whole list first, so one bad rank keeps the others from being written too.
      if (entries.some(({ rank }) => !FILE_RANK.test(rank))) throw new Error("Invalid file rank");
      const wanted = entries.map(
        ({ target, rank }) => ({ kind: "rank", target: placementTarget(target), rank }) as const,
      );
      const count = await update(async (document, { ranks }) => {
        const known = new Map(ranks.map(({ target, rank }) => [targetKey(target), rank]));
        // Keeps what differs from the stored rank. If a file has "m" and is given "m" again, it is
        // dropped, and a call with nothing else returns 0 and reports no change.
        const changed = wanted.filter(({ target, rank }) => known.get(targetKey(target)) !== rank);
        for (const record of changed) {
          await assertTarget(data, record.target);
          storeRecord(document, record);
        }
        return { changed: changed.length > 0, value: changed.length };
      });
      // Not awaited: pruneRanks returns at once with the time to remember, and its own update of
      // the document comes later. It runs after the ranks were stored and does not delay the
      // answer.
      lastPrune = pruneRanks(data, lastPrune, (mutate) => withPlacementMutation(data, mutate));
      return count;
    },
    createFileCollection: async (given, parent) => {
      const [name, to] = [collectionName(given), placementParent(parent)];
      return update(async (document, placements) => {
        await assertParent(data, to, placements);
        await assertNameAvailable(data, name, to, placements);
        const collection: FileCollection = { kind: "collection", id: data.createId(), name, parent: to };
        storeRecord(document, collection);
        return { changed: true, value: collection };
      });
    },
    renameFileCollection: async (id, given) => {
      const name = collectionName(given);
      return update(async (document, placements) => {
        const collection = findCollection(placements, id);
        // The Collection's own id is left out of the comparison, or a change from "later" to
        // "Later" would clash with itself.
        await assertNameAvailable(data, name, collection.parent, placements, id);
        storeRecord(document, { ...collection, name });
        return { changed: collection.name !== name, value: undefined };
      });
    },
    moveFileCollection: async (id, parent) => {
      const to = placementParent(parent);
      return update(async (document, placements) => {
        const collection = findCollection(placements, id);
        await assertParent(data, to, placements);
        // Needs a destination that is known to exist, which assertParent has just made sure of for
        // Collections.
        assertCollectionMoveAllowed(placements, id, to);
        await assertNameAvailable(data, collection.name, to, placements, id);
        storeRecord(document, { ...collection, parent: to });
        return { changed: !isSameParent(collection.parent, to), value: undefined };
      });
    },
    deleteFileCollection: async (id) =>
      update((document, placements) => {
        if (!placements.collections.some((collection) => collection.id === id)) {
          // Deleting something that is already gone counts as done, whereas renaming or moving an
          // unknown Collection throws.
          return { changed: false, value: undefined };
        }
        const gone = collectionsWithin(placements, id);
        for (const record of placements.collections) if (gone.has(record.id)) removeRecord(document, record);
        // Links in nested Collections go too, or they would keep a parent that no longer exists.
        // Tops and ranks have no parent and stay.
        for (const link of placements.links) {
          if (link.parent.kind === "collection" && gone.has(link.parent.id)) removeRecord(document, link);
        }
        return { changed: true, value: undefined };
      }),

    // Uses map and not some, because some would stop at the first move that changes a record and
    // leave the later ones undone. Each move reads the document as the one before it left it.
    _rewriteFilePlacementPaths: (moves) =>
      follow((document) => moves.map((move) => rewritePlacementFolderPaths(document, move)).includes(true)),
    _upgradeFilePlacementTargets: (ids) => follow((document) => upgradePlacementTargetsToNotes(document, ids)),
    async _hasFilePlacementsIn(folder) {
      // An unreadable document counts as an empty one, so the answer is then false.
      const { collections, links } = readFilePlacements(await unlessUnreadable(readPlacementDocument(data), {}));
      return [...collections, ...links].some(
        ({ parent }) => parent.kind === "folder" && isInFolder(parent.path, folder),
      );
    },
    async _assertPhysicalFolderNameAvailable(given) {
      // For "Work/In" this looks for a Collection named "In" whose parent is the folder Work. It
      // is the counterpart to the folder check in assertNameAvailable.
      const { subdir, filename } = splitPath(folderPathOf(given));
      const placements = readFilePlacements(await unlessUnreadable(readPlacementDocument(data), {}));
      assertNoCollectionNamed(filename, { kind: "folder", path: subdir }, placements);
    },
  };
}

type PlacementMutation<T> = (
  document: PlainObject,
  placements: RankedPlacements,
) => DocumentChange<T> | Promise<DocumentChange<T>>;

const readPlacementDocument = (data: DataLayerInternals) => readDocument(data, PLACEMENTS_PATH);

/**
 * The lists are parsed once, before the mutation runs. Changes to the document do not show up in
 * them, which is why addLinks and moveLinks keep a list of their own.
 */
function withPlacementMutation<T>(data: DataLayerInternals, mutate: PlacementMutation<T>): Promise<T> {
  return updateDocument(data, PLACEMENTS_PATH, (document) => mutate(document, readFilePlacements(document)));
}

async function addLinks(
  data: DataLayerInternals,
  document: PlainObject,
  placements: RankedPlacements,
  targets: readonly PlacementTarget[],
  parent: PlacementParent,
): Promise<DocumentChange<readonly FileLinkResult[]>> {
  await assertParent(data, parent, placements);
  // A copy that grows with each new link, so that a target given twice in one call is found the
  // second time. The original length later tells whether any was added.
  const links: FileLink[] = [...placements.links];
  const results: FileLinkResult[] = [];
  for (const target of targets) {
    await assertTarget(data, target);
    const present = findLink(links, parent, target);
    // Comes before the check for a present link: where the file itself lies in the folder, the
    // result is "redundant" even if an older link is there.
    if (isFolderOf(data, parent, target)) results.push({ target, linkId: null, status: "redundant" });
    else if (present) results.push({ target, linkId: present.id, status: "existing" });
    else {
      const link: FileLink = { kind: "link", id: data.createId(), parent, target };
      storeRecord(document, link);
      links.push(link);
      results.push({ target, linkId: link.id, status: "created" });
    }
  }
  return { changed: links.length > placements.links.length, value: results };
}

/**
 * A problem with any one link throws out of the mutation, so moves already made to the document in
 * this call do not count.
 */
async function moveLinks(
  data: DataLayerInternals,
  document: PlainObject,
  placements: RankedPlacements,
  ids: readonly string[],
  parent: PlacementParent,
): Promise<DocumentChange<void>> {
  await assertParent(data, parent, placements);
  // Replaced by a new array on each move and never altered in place, so the comparison by identity
  // at the end tells whether anything moved.
  let links = placements.links;
  for (const id of ids) {
    const link = links.find((candidate) => candidate.id === id);
    if (!link) throw new Error("Linked file not found");
    if (isFolderOf(data, parent, link.target)) throw new Error("The original file is already in that folder");
    // Leaves the link itself out, or one that already lies at the destination would be refused
    // instead of skipped below.
    const others = links.filter((other) => other !== link);
    if (findLink(others, parent, link.target)) throw new Error("That file is already linked there");
    if (isSameParent(link.parent, parent)) continue;
    const moved = { ...link, parent };
    // The id stays, and with it the key, so this replaces the stored link and needs no removal.
    storeRecord(document, moved);
    links = [...others, moved];
  }
  return { changed: links !== placements.links, value: undefined };
}

function findLink(links: readonly FileLink[], parent: PlacementParent, target: PlacementTarget): FileLink | null {
  const key = targetKey(target);
  return links.find((link) => isSameParent(link.parent, parent) && targetKey(link.target) === key) ?? null;
}

/** Whether the file itself lies there. */
function isFolderOf(data: DataLayerInternals, parent: PlacementParent, target: PlacementTarget): boolean {
  // A Collection contains links and no files, so a link in it is never redundant.
  if (parent.kind !== "folder") return false;
  if (target.kind === "file") return splitPath(target.path).subdir === parent.path;
  // A note that the index does not know gives undefined, which equals no path, so the answer is
  // false.
  return data.index.getNoteMeta(target.id)?.subdir === parent.path;
}

function findCollection({ collections }: RankedPlacements, id: string): FileCollection {
  const collection = collections.find((candidate) => candidate.id === id);
  if (!collection) throw new Error("Collection not found");
  return collection;
}

function placementParent(value: unknown): PlacementParent {
  const parent = parsePlacementParent(value);
  if (!parent) throw new Error("Invalid destination");
  return parent;
}

function placementTarget(value: unknown): PlacementTarget {
  const target = parsePlacementTarget(value);
  if (!target) throw new Error("Invalid file");
  return target;
}

function collectionName(given: string): string {
  // Normalized to NFC so that an accented letter typed as one character or as two gives the same
  // name. This has to happen before the length is measured and names are compared.
  const name = given.trim().normalize("NFC");
  if (name === "") throw new Error("Enter a name for the Collection");
  // Control characters, line breaks and tabs among them, are refused; the length counts UTF-16
  // units, so many emoji take two.
  if (name.length > MAX_NAME_LENGTH || /\p{Cc}/u.test(name)) throw new Error("A Collection can't have this name");
  return name;
}

export async function assertParent(
  data: DataLayerInternals,
  parent: PlacementParent,
  placements: RankedPlacements,
): Promise<void> {
  if (parent.kind === "collection") {
    findCollection(placements, parent.id);
    return;
  }
  // The root needs no lookup. Other folders must be outside the internal one, readable under the
  // policy and present on disk, in that order.
  if (parent.path === "") return;
  if (isInternal(parent.path)) throw new Error("Cannot place links or Collections in internal vault folders");
  data.workspace.policy.assertCanRead(parent.path, "folder");
  if ((await data.fs.stat(parent.path))?.kind !== "dir") throw new Error("Destination folder not found");
}

async function assertTarget(data: DataLayerInternals, target: PlacementTarget): Promise<void> {
  // A note is known by its id, so the index decides; a file is known by its path, so the disk is
  // asked below.
  if (target.kind === "note") {
    if (!data.index.getNoteMeta(target.id)) throw new Error("File not found");
    return;
  }
  const kind = sidecarKindOf(target.path);
  // Files of these sidecar kinds are refused wherever they lie, not just in the internal folder.
  if (isInternal(target.path) || kind === "canvas" || kind === "blocks" || kind === "outline") {
    throw new Error("Cannot link internal vault files");
  }
  data.workspace.policy.assertCanRead(target.path, "asset");
  if ((await data.fs.stat(target.path))?.kind !== "file") throw new Error("File not found");
}

function isInternal(path: string): boolean {
  // Lower-cased so that another spelling of the folder's name counts as well, which matters on
  // file systems that ignore case.
  return isInFolder(path.toLowerCase(), VAULT_CONFIG_FOLDER);
}

async function assertNameAvailable(
  data: DataLayerInternals,
  name: string,
  parent: PlacementParent,
  placements: RankedPlacements,
  exceptId?: string,
): Promise<void> {
  assertNoCollectionNamed(name, parent, placements, exceptId);
  // Inside a Collection there are no folders to clash with. A name like "a/b" or ".." can't be the
  // name of one folder, and joined to the parent it would lead to a different place.
  if (parent.kind !== "folder" || name.includes("/") || name === "." || name === "..") return;
  const path = joinPath(parent.path, name);
  const isFolder = data.index.listFolders().some((folder) => isSameEntry(folder, path));
  // The disk is asked when the index lists no such folder, since one that was just made there may
  // not be known yet.
  if (isFolder || (await data.fs.stat(path))?.kind === "dir") {
    throw new Error("A folder already exists with that name");
  }
}

function assertNoCollectionNamed(
  name: string,
  parent: PlacementParent,
  { collections }: RankedPlacements,
  exceptId?: string,
): void {
  const wanted = name.toLocaleLowerCase();
  // Looks at one parent only, so Collections in different places may share a name; "later" and
  // "LATER" in the same place may not.
  const isTaken = collections.some(
    (other) => other.id !== exceptId && isSameParent(other.parent, parent) && other.name.toLocaleLowerCase() === wanted,
  );
  if (isTaken) throw new Error("A Collection already exists with that name");
}
