/*
 * Finds the search queries stored in saved views, the Tasks view, import routines, property
 * definitions, note blocks and canvases, and rewrites them when something they ask for gets
 * another name. Renames queue up, and each walks the vault-wide documents first and then the files
 * beside notes. The rewriting itself is left to a SearchRenamer, which hands back the same object
 * where nothing changed; nearly every step here relies on that identity to decide whether to
 * write. Listing queries takes the same paths with a renamer that only reads.
 */
import { messageOf } from "../../../../shared/error-message";
import { isDiskFullError } from "../../../../shared/fs/errors";
import { isPlainObject, type PlainObject } from "../../../../shared/json/values";
import { Slices } from "../../../../shared/slices";
import { PROPERTY_DEFINITIONS_PATH } from "../../../note/registry-files";
import { SAVED_VIEWS_MARKER_KEY, SAVED_VIEWS_PATH } from "../../../records/search/constants";
import { type NamedBefore, type NewNames, type SearchNames, SearchRenamer } from "../../../records/search/new-names";
import {
  parseTasksViewConfig,
  serializeTasksViewConfig,
  type TasksViewConfig,
} from "../../../records/search/tasks-view";
import { notePath } from "../../index/path-rules";
import { isWithheld } from "../../index/withheld";
import type { ReferenceSource } from "../../references/records";
import type { DataLayerInternals } from "../internals";
import type { SearchRenameScope, StoredQuery } from "../operations/renames";
import { whenKnown } from "../references/reference-follower";
import { REFERENCE_REPAIR_ORIGIN } from "../references/reference-rewrites";
import { IMPORT_ROUTINES_PATH, TASKS_VIEW_PATH } from "../vault-files";
import { PrivateNames } from "../workspace/private-names";
import { unlessUnreadable } from "../writing/vault-documents";

/** Every search that the vault stores, wherever that is: one walk gives them all the new names of what they ask for. */
export class StoredSearches {
  /** The files beside notes that hold no search, by what they were then. */
  private readonly without = new Map<string, string>();
  /**
   * Kept per file path, and handed only to renames of folders and notes.
   */
  private readonly namedBefore = new NamesBefore();
  /** One rename follows after the other. */
  private last: Promise<unknown> = Promise.resolve();

  /**
   * Both memories go by path, and after a reset the same path may stand for another file.
   */
  constructor(private readonly data: DataLayerInternals) {
    data.workspace.onReset(() => {
      this.without.clear();
      this.namedBefore.clear();
    });
  }

  rename(names: NewNames, scope: SearchRenameScope = {}): Promise<void> {
    const renamed = this.last.then(async () => {
      // With no names, or without a loader for the search language, the rename ends here and
      // touches no file.
      const language = names.names.length > 0 ? await this.data.deps.loadSearchNames?.() : null;
      if (language) await this.renameAll(names, language, scope);
    });
    // The queue goes on after a failure because only this copy of the promise swallows the error;
    // the caller still gets it through the one returned.
    this.last = renamed.catch(() => {});
    return renamed;
  }

  /** All queries that are stored, as far as they are known without a long wait. */
  async queries(): Promise<readonly StoredQuery[]> {
    const { data } = this;
    const found: StoredQuery[] = [];
    const readerOf = (place: string) => queryReader((query) => found.push({ place, query }));
    if (data.workspace.isPersonal) {
      for (const { name, config } of await data.listSavedViews()) readerOf(name).config({ ...config });
      const tasks = await data.readVaultTasksViewConfig().catch(() => null);
      if (tasks) readerOf("Tasks").config({ ...tasks });
      const routines = (await data.hasImportRoutines()) ? await data.listImportRoutines().catch(() => []) : [];
      for (const routine of routines) readerOf(routine.name).routine({ ...routine });
      for (const [key, definition] of Object.entries(await data.getPropertyDefs())) {
        readerOf(definition.label || key).definition({ ...definition });
      }
    }
    // Collecting the files beside notes would wait until the references are known. Until they are
    // prepared, the answer holds just the queries from the vault-wide documents.
    if (!data._referenceSources().isPrepared) return found;
    const slices = new Slices();
    for (const { source } of await this.besideNotes()) {
      const stored = await readBeside(data, source);
      if (stored && source.format === "canvas") readerOf(source.title).canvas(stored);
      else if (stored) readerOf(source.title).blocks(stored);
      if (slices.due()) await slices.rest();
    }
    return found;
  }

  private async renameAll(names: NewNames, language: SearchNames, scope: SearchRenameScope): Promise<void> {
    const { data } = this;
    const assertOpen = data.workspace.guard();
    // Names of places whose searches kept the old name, either because writing failed or because
    // the new name would tell others too much. As a set, it lists two files of the same title
    // once.
    const left = new Set<string>();
    const mayBeUndone = names.of === "folder" || names.of === "note";
    /** A file that can't be written keeps the others from nothing. A full disk takes them another time. */
    const tryToRename = async (name: string, path: string, rename: (renamer: SearchRenamer) => Promise<unknown>) => {
      // Only an explicit false skips the file; without a mayFollow in the scope every place is
      // tried.
      if (scope.mayFollow?.(path) === false) return;
      try {
        await rename(new SearchRenamer(names, language, mayBeUndone ? this.namedBefore.in(path) : undefined));
      } catch (error) {
        // Asked before the error is judged: if the guard throws, the walk ends and the failure is
        // neither logged nor listed as a file left behind.
        assertOpen();
        // A full disk ends the whole walk: later places aren't tried, nothing is reported as left,
        // and the caller's promise rejects.
        if (isDiskFullError(error)) throw error;
        console.warn(`Searches in ${path} could not follow a new name:`, messageOf(error));
        left.add(name);
      }
      assertOpen();
    };
    if (data.workspace.isPersonal) {
      await tryToRename("Saved Views", SAVED_VIEWS_PATH, (renamer) => renameInSavedViews(data, renamer));
      await tryToRename("Tasks", TASKS_VIEW_PATH, (renamer) => renameInTasks(data, renamer));
      await tryToRename("Import routines", IMPORT_ROUTINES_PATH, (renamer) =>
        data._reviseImportRoutines((stored) => renamer.routine(stored)),
      );
      await tryToRename("Properties", PROPERTY_DEFINITIONS_PATH, (renamer) => renameInProperties(data, renamer));
    }
    // Worked out once for the whole walk. Where the scope already accepts telling others, no
    // search is held back.
    const tells = scope.tellsOthers ? () => false : await whatTellsOthers(data, names);
    const slices = new Slices();
    for (const { source, revision } of await this.besideNotes()) {
      const { path, title } = source;
      await tryToRename(title, path, async (renamer) => {
        if (await this.renameBeside(source, revision, renamer, tells(source))) left.add(title);
      });
      if (slices.due()) await slices.rest();
    }
    if (left.size > 0) data.deps.onSearchesLeft?.([...left]);
  }

  /** The files beside notes that may hold a search. */
  private async besideNotes() {
    const references = this.data._referenceSources();
    await whenKnown(references);
    const found: { readonly source: ReferenceSource; readonly revision: string }[] = [];
    for (const { source, revision } of references.index.records()) {
      const mayHave = source.format === "blocks" || source.format === "canvas";
      // A file is passed over only while its revision is the one that was found to hold no search.
      // Any later revision gets read again.
      if (mayHave && this.without.get(source.path) !== revision) found.push({ source, revision });
    }
    return found;
  }

  /** True where a search stays as it is, since others would read a name in it that is none of theirs. */
  private async renameBeside(
    source: ReferenceSource,
    revision: string,
    renamer: SearchRenamer,
    tellsOthers: boolean,
  ): Promise<boolean> {
    const { data } = this;
    const { path, noteId, format } = source;
    const stored = await readBeside(data, source);
    if (!stored || noteId === undefined) return false;
    const isCanvas = format === "canvas";
    const rename = (document: PlainObject) => (isCanvas ? renamer.canvas(document) : renamer.blocks(document));
    // A cheap test on the JSON text for the quoted words "search", "aggregate", "search-widget"
    // and "aggregate-widget". A match elsewhere in the text merely costs a closer look, while a
    // file with none is remembered under this revision.
    if (!/"(?:search|aggregate)(?:-widget)?"/.test(JSON.stringify(stored))) this.without.set(path, revision);
    else if (rename(stored) !== stored) {
      // Reached only if the rename would change something, so files that don't ask for the name
      // aren't reported as left.
      if (tellsOthers) return true;
      // Runs on the document as it is at the time of writing, which may differ from the one read
      // above. Null says that there is nothing to change.
      const revise = (present: unknown) => {
        const next = isPlainObject(present) ? rename(present) : present;
        return next === present ? null : next;
      };
      const by = { source: REFERENCE_REPAIR_ORIGIN };
      if (isCanvas) await data.reviseCanvas(noteId, revise, by);
      else {
        // Before the list is shown with its new query.
        const after = queriesIn(rename(stored));
        for (const [at, query] of queriesIn(stored).entries()) {
          // Queries are matched by position, which holds because a rename changes them in place:
          // ["a", "b"] turned into ["a", "c"] tells only of "b" becoming "c".
          if (after[at] !== query) data.deps.onQueryRenamed?.(noteId, query, after[at]!);
        }
        await data.reviseNoteBlocks(noteId, revise, by);
      }
    }
    return false;
  }
}

/** Goes through searches and changes nothing. */
function queryReader(read: (query: string) => unknown): SearchRenamer {
  const renameInQuery = (query: string) => {
    read(query);
    return query;
  };
  // The list of names is empty and each query is returned as it came, so walking a document with
  // this renamer leaves it unchanged while read sees its queries.
  return new SearchRenamer({ of: "tag", names: [] }, { renameInQuery, isBuiltinColumn: () => true });
}

/** In the order in which a note's blocks hold them. */
function queriesIn(blocks: PlainObject): readonly string[] {
  const queries: string[] = [];
  queryReader((query) => queries.push(query)).blocks(blocks);
  return queries;
}

/** Null for a damaged file: nobody else finds a search in it either. */
async function readBeside(data: DataLayerInternals, { noteId, format }: ReferenceSource): Promise<PlainObject | null> {
  if (noteId === undefined) return null;
  const reading = format === "canvas" ? data.getCanvas(noteId) : data.getNoteBlocks(noteId);
  const stored = await reading.catch(() => null);
  return isPlainObject(stored) ? stored : null;
}

async function renameInSavedViews(data: DataLayerInternals, renamer: SearchRenamer): Promise<void> {
  const rename = data._withSavedViewMutation((document) => {
    let changed = false;
    for (const [id, view] of Object.entries(document)) {
      // The marker entry is no view, and anything without a plain config has no query to rename.
      if (id === SAVED_VIEWS_MARKER_KEY || !isPlainObject(view) || !isPlainObject(view["config"])) continue;
      const config = renamer.config(view["config"]);
      if (config === view["config"]) continue;
      // Only views whose config changed get a new time; the others keep their entries untouched.
      document[id] = { ...view, config, updated: new Date(data.now()).toISOString() };
      changed = true;
    }
    return { changed, value: undefined };
  });
  await unlessUnreadable(rename, undefined);
}

function renameInTasks(data: DataLayerInternals, renamer: SearchRenamer): Promise<void> {
  return data._updateSettings(TASKS_VIEW_PATH, (bytes) => {
    let stored: PlainObject = {};
    try {
      if (bytes) stored = { ...parseTasksViewConfig(bytes) };
    } catch {
      // The page shows none of it either, and says so.
    }
    // A missing or damaged file leaves an empty object here. If the renamer hands that same object
    // back, null is returned for the bytes instead of a config made from nothing.
    const next = renamer.config(stored);
    return { bytes: next === stored ? null : serializeTasksViewConfig(next as TasksViewConfig), value: undefined };
  });
}

async function renameInProperties(data: DataLayerInternals, renamer: SearchRenamer): Promise<void> {
  const rename = data.changePropertyDefs((definitions) => {
    let changed = false;
    for (const [key, definition] of Object.entries(definitions)) {
      const next = isPlainObject(definition) ? renamer.definition(definition) : definition;
      if (next === definition) continue;
      // Definitions are replaced within the document that was passed in, and the returned flag
      // tells whether any was.
      definitions[key] = next;
      changed = true;
    }
    return changed;
  });
  await unlessUnreadable(rename, {});
}

/** Whether a search in a file would tell those who see it of a name that they don't have. */
async function whatTellsOthers(
  data: DataLayerInternals,
  names: NewNames,
): Promise<(source: ReferenceSource) => boolean> {
  const isFolder = names.of === "folder";
  const note = names.of === "note" ? data.index.getFile(names.note) : null;
  // Private names matter only for folders and for notes that the index knows. For other kinds of
  // names, or a note that is gone, no search is held back.
  const hidden = isFolder || note ? await PrivateNames.of(data, isFolder ? names.names : []) : null;
  if (!hidden?.areNeeded) return () => false;
  return (source) =>
    names.names.some(({ from, to }) =>
      hidden.tellsInSearch(source, note ? notePath(note) : to, note !== null && isWithheld(note), from, to),
    );
}

/** Of the searches that had a new name already, while the window is open: only an undo takes names back. */
class NamesBefore {
  private readonly known = new Set<string>();

  in(path: string): NamedBefore {
    // The key is built from content, so equal names match even in a new object, and the same query
    // in another file gets a key of its own. The isMeantIn function of a note's names drops out in
    // JSON.
    const keyOf = (names: NewNames, item: unknown) => JSON.stringify([path, names, item]);
    return {
      has: (names, item) => this.known.has(keyOf(names, item)),
      add: (names, item) => void this.known.add(keyOf(names, item)),
    };
  }

  clear(): void {
    this.known.clear();
  }
}
