/*
 * Reads and changes one JSON document that maps a view's id to its stored record, beside a marker
 * entry that is not a view. An edit of an existing view names the revision its caller last saw; it
 * is compared within the document's update, and the callback then edits the document in place and
 * reports whether it changed. Conversion to a note takes its own path: it holds the locked write
 * of the document while the note is made, and takes the entry out last.
 */
import { asPlainObject, isPlainObject, jsonEqual, type PlainObject } from "../../../../shared/json/values";
import {
  MAX_SAVED_VIEWS,
  SAVED_VIEWS_MARKER_KEY,
  SAVED_VIEWS_MARKER_VALUE,
  SAVED_VIEWS_PATH,
} from "../../../records/search/constants";
import {
  createSavedViewRecord,
  createSearchWidgetBlock,
  normalizeSavedViewParent,
  parseSavedViewDocument,
  parseSavedViewRecord,
  rewriteSavedViewFolderParents,
  SavedViewError,
  type SavedViewInput,
  type SavedViewParent,
  type SavedViewRecord,
  type StoredSavedView,
  updateSavedViewRecord,
} from "../../../records/search/saved-views";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { inLinkTurn } from "../links/link-turns";
import type { SavedViewOperations } from "../operations/views";
import { SAVED_VIEW_TRASH_FOLDER } from "../vault-files";
import { readDocument, unlessUnreadable, updateDocument, updateInTurn } from "../writing/vault-documents";
import { assertParent } from "./placements";

/** Searches that people keep. They belong to the person's own vault. */
export function savedViewOperations(data: DataLayerInternals): SavedViewOperations {
  const list = async () => {
    // Outside a personal workspace there are no saved views to show, so the document isn't read at
    // all.
    if (!data.workspace.isPersonal) return [];
    return parseSavedViewDocument(await readDocument(data, SAVED_VIEWS_PATH)).views;
  };
  const now = () => new Date(data.now()).toISOString();
  const mutate = (id: string, revision: string, patch: Partial<SavedViewInput>, checksParent: boolean) =>
    data._withSavedViewMutation(async (document) => {
      requireView(document, id, revision);
      if (checksParent && patch.parent !== undefined) await assertViewParent(data, patch.parent);
      // Builds on the raw stored entry, not on the parsed view that `requireView` returns. The
      // cast holds because that call has just parsed this entry.
      const next = updateSavedViewRecord(document[id] as StoredSavedView, patch, now());
      return { changed: true, value: store(document, next, "Saved View update is invalid.") };
    });
  return {
    listSavedViews: list,
    async getSavedView(id) {
      const view = (await list()).find((each) => each.id === id);
      if (view || !data.workspace.isPersonal) return view ?? null;
      // The list has only what could be parsed, so an id missing from it is looked up in the raw
      // document: an absent entry gives null, one that is there but didn't parse throws.
      // `Object.hasOwn` keeps an id such as "toString" from matching an inherited property.
      if (!Object.hasOwn(await readDocument(data, SAVED_VIEWS_PATH), id)) return null;
      throw new SavedViewError(
        "saved-view-invalid",
        "It is still there, but can't be read: it is damaged, or was saved by a newer version of Quimbel.",
      );
    },
    onSavedViewsChange: (listener) => data.index.subscribeVaultFile(SAVED_VIEWS_PATH, listener),
    createSavedView: (input) =>
      data._withSavedViewMutation(async (document) => {
        // Counted on the document that this change is handed, not on an earlier listing, and
        // before a parent is looked up or an id is made.
        assertRoom(document);
        await assertViewParent(data, input.parent);
        const view = createSavedViewRecord(data.createId(), input, now());
        return { changed: true, value: store(document, view, "Saved View could not be normalized.") };
      }),
    updateSavedView: (id, revision, patch) => mutate(id, revision, patch, true),
    // A move is an update whose patch holds the parent alone, so a stale revision or a bad parent
    // stops it in the same way.
    moveSavedView: (id, revision, parent) => mutate(id, revision, { parent }, true),
    duplicateSavedView: (id, revision, options = {}) =>
      data._withSavedViewMutation(async (document) => {
        // The revision is that of the original, which stays as it is; the copy gets an id of its
        // own.
        const view = requireView(document, id, revision);
        assertRoom(document);
        const parent = options.parent ?? view.parent;
        // Checked even when the parent is merely taken over from the original.
        await assertViewParent(data, parent);
        // The stored config is preferred, and the parsed one steps in only where the entry has
        // none.
        const { config = view.config } = document[id] as Partial<StoredSavedView>;
        const { defaultPresentationId } = view;
        const name = options.name ?? `${view.name} copy`;
        const copy = createSavedViewRecord(data.createId(), { name, parent, config, defaultPresentationId }, now());
        return { changed: true, value: store(document, copy, "Saved View could not be duplicated.") };
      }),
    deleteSavedView: (id, revision) =>
      data._withSavedViewMutation((document) => {
        // Comes before the delete, so that a caller with an old revision can't remove a view that
        // has changed since.
        requireView(document, id, revision);
        delete document[id];
        return { changed: true, value: undefined };
      }),
    // The turn of links comes first, as for a folder that moves and takes its views along.
    convertSavedViewToFile: (id, revision) =>
      inLinkTurn(data, () =>
        data._lockedVaultConfigWrite(SAVED_VIEWS_PATH, async () => {
          // This path doesn't go through `_withSavedViewMutation`, so it has to ask for permission
          // itself.
          assertCanChange(data);
          const stored = await readDocument(data, SAVED_VIEWS_PATH);
          const note = await convertToNote(data, stored, requireView(stored, id, revision));
          // Runs inside the locked write of the same path, hence `updateInTurn` where other
          // changes use `updateDocument`. It comes after the note is complete: if the conversion
          // throws, the view is still there.
          await updateInTurn(data, SAVED_VIEWS_PATH, (document) => {
            // What another program has made of it meanwhile isn't in the note.
            const isSame = jsonEqual(document[id], stored[id]);
            // An entry that differs from the converted one stays, and the note is returned all the
            // same, so both exist afterwards.
            if (isSame) delete document[id];
            return { changed: isSame, value: undefined };
          });
          return note;
        }),
      ),
    async _withSavedViewMutation(change) {
      assertCanChange(data);
      return updateDocument(data, SAVED_VIEWS_PATH, async (document) => {
        // The callback may throw to give up the change, and the marker is then not set; nor is it
        // when nothing changed.
        const result = await change(document);
        // A later version's number tells it how to read what it wrote.
        if (result.changed) document[SAVED_VIEWS_MARKER_KEY] ??= SAVED_VIEWS_MARKER_VALUE;
        return result;
      });
    },
    async _rewriteSavedViewFolderPaths(from, to) {
      // Returns quietly where the other changes would ask for permission, since a folder's move
      // outside a personal workspace has no views to take along.
      if (!data.workspace.isPersonal) return;
      const rewrite = data._withSavedViewMutation((document) => ({
        changed: rewriteSavedViewFolderParents(document, from, to, now()),
        value: undefined,
      }));
      // A document that can't be read counts as nothing to rewrite, so it doesn't fail the caller.
      await unlessUnreadable(rewrite, undefined);
    },
  };
}

function assertCanChange(data: DataLayerInternals): void {
  if (!data.workspace.isPersonal) data._assertWorkspaceMetadataMutation("metadata");
}

/** The view as the caller knows it. */
function requireView(document: PlainObject, id: string, revision: string): SavedViewRecord {
  // An entry that can't be parsed counts as not found, just like a missing one, so it can't be
  // edited, duplicated, converted or deleted by these operations.
  const view = Object.hasOwn(document, id) ? parseSavedViewRecord(id, document[id]) : null;
  if (!view) throw new SavedViewError("saved-view-not-found", "Saved View not found.");
  if (view.revision !== revision) {
    // The error carries the present view, so the caller can compare without reading again.
    throw new SavedViewError("saved-view-stale", "The Saved View changed since it was opened.", view);
  }
  return view;
}

function store(document: PlainObject, view: StoredSavedView, problem: string): SavedViewRecord {
  // Parsed before it is put in, so a record that couldn't be read back never enters the document.
  // What is stored is the record as given; the caller gets the parsed form.
  const parsed = parseSavedViewRecord(view.id, view);
  if (!parsed) throw new SavedViewError("saved-view-invalid", problem);
  document[view.id] = view;
  return parsed;
}

function assertRoom(document: PlainObject): void {
  // The marker isn't a view and doesn't count, but entries that can't be parsed do.
  const count = Object.keys(document).filter((key) => key !== SAVED_VIEWS_MARKER_KEY).length;
  if (count >= MAX_SAVED_VIEWS) {
    throw new SavedViewError("saved-view-limit", "The Saved View limit has been reached.");
  }
}

async function assertViewParent(data: DataLayerInternals, given: unknown): Promise<SavedViewParent> {
  const parent = normalizeSavedViewParent(given);
  if (!parent) throw new SavedViewError("saved-view-invalid", "Saved View parent is invalid.");
  await assertParent(data, parent, await data.getFilePlacements());
  return parent;
}

async function convertToNote(
  data: DataLayerInternals,
  document: PlainObject,
  view: SavedViewRecord,
): Promise<{ readonly id: string; readonly path: string }> {
  const source = "saved-view-conversion";
  // Checked before anything is written. The steps after the note's creation all need its id.
  const parent = await assertViewParent(data, view.parent);
  const { config = view.config } = asPlainObject(document[view.id]);
  const { markdown, blocks } = createSearchWidgetBlock(config, view.defaultPresentationId);
  // Only a folder can hold the new file. For a Collection the note is made without a given folder
  // and linked to the Collection further down.
  const folder = parent.kind === "folder" ? parent.path : undefined;
  const id = await data._createNote("note", { title: view.name }, markdown, folder, source, { failIfExists: true });
  await data.putNoteBlocks(id, blocks, { source });
  if (parent.kind === "collection") await data.addFileLinks([{ kind: "note", id }], parent);
  // The returned path is derived from the index entry, so the note must be indexed by now.
  const meta = data.index.getNoteMeta(id);
  if (!meta) throw new Error("Converted Saved View file was not indexed.");
  const stored = document[view.id];
  // The copy is the raw entry where there is one, so it also keeps what parsing may leave out.
  const bytes = new TextEncoder().encode(JSON.stringify(isPlainObject(stored) ? stored : view, null, 2));
  await data.fs.write(`${SAVED_VIEW_TRASH_FOLDER}/${view.id}.json`, bytes);
  return { id, path: notePath(meta) };
}
