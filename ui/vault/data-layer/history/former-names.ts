import { splitPath } from "../../../../shared/fs/paths";
import { hashOf } from "../../../../shared/json/digest";
import { asPlainObject } from "../../../../shared/json/values";
import { inSlices, Slices } from "../../../../shared/slices";
import { baseNameOf, notePath } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import { buildReferenceRecordInSlices, extractInSteps } from "../../references/extract";
import { orderMoves, pathAfterMoves, planReferenceRepair } from "../../references/repair-plan";
import { composeMoves } from "../file-operations/move-outcomes";
import type { DataLayerInternals } from "../internals";
import { followLinks, type NamedFile, planByOldNames } from "../links/link-follower";
import { inLinkTurn } from "../links/link-turns";
import type { FileFollower, FileMove } from "../operations/file-operations";
import type { RenameOptions } from "../operations/renames";
import { referencePathOf } from "../references/reference-sources";
import { VaultBefore } from "../references/vault-before";
import { STATE_FOLDER } from "../vault-files";
import { tellOfKeptLinks } from "../workspace/kept-links";
import { PrivateNames } from "../workspace/private-names";
import { readShowing } from "../workspace/secret-files";
import { readDocument, readOrNull, updateDocument } from "../writing/vault-documents";

// Links follow what is renamed, but not those in texts that only the trash and History have. They follow when their text
// comes back. What files were called until then is noted here.

const FORMER_NAMES_PATH = `${STATE_FOLDER}/former-names.json`;
/** The newest. Whatever came before is forgotten, as old versions are. */
const KEPT_CHANGES = 1000;
const KEPT_MOVES = 5000;

/** What can name files by their paths: a note, and what may lie beside it. */
const SHOWING_FORMATS = ["markdown", "blocks", "canvas", "drawing"] as const;

/** What one operation has renamed or moved. */
interface NameChange {
  readonly at: number;
  readonly moves: readonly FileMove[];
  /** The titles before it, by the ids of the notes that got another one. */
  readonly titles: Readonly<Record<string, string>>;
}

type OldTitles = NameChange["titles"];

/** Notes what every file was called that gets another name or place. */
export function formerNamesFollower(data: DataLayerInternals): FileFollower<{ readonly titles: OldTitles }> {
  return {
    name: "former-names",
    async plan({ moves }) {
      if (moves.length === 0 || !data.workspace.isPersonal) return null;
      const titles = moves.flatMap(({ from, title }) => {
        const note = title === undefined ? null : data.index.getNoteMetaByPath(from);
        return note ? [[note.id, note.title] as const] : [];
      });
      return { titles: Object.fromEntries(titles) };
    },
    planAfter: async () => ({ titles: {} }),
    async apply({ moves }, { titles }) {
      await noteFormerNames(data, moves, titles);
    },
  };
}

/** Notes what files were called that have other names by now. A failure costs only links in texts that may never be restored. */
export async function noteFormerNames(
  data: DataLayerInternals,
  moved: readonly FileMove[],
  before: OldTitles,
): Promise<void> {
  const moves = moved.filter(({ from, to }) => from !== to).map(({ from, to }) => ({ from, to }));
  const titles = Object.entries(before).filter(([id, title]) => {
    const note = data.index.getNoteMeta(id);
    return note !== null && note.title !== title;
  });
  if (moves.length + titles.length === 0 || !data.workspace.isPersonal) return;
  const change: NameChange = { at: data.now(), moves, titles: Object.fromEntries(titles) };
  await updateDocument(data, FORMER_NAMES_PATH, (document) => {
    document["version"] = 1;
    document["changes"] = newest([...readChanges(document), change]);
    return { changed: true, value: undefined };
  }).catch((error) => console.warn("The former names of files could not be noted", error));
}

function newest(changes: readonly NameChange[]): readonly NameChange[] {
  let room = KEPT_MOVES;
  const tooMany = changes.findLastIndex(({ moves }) => {
    room -= moves.length;
    return room < 0;
  });
  return changes.slice(Math.max(tooMany + 1, changes.length - KEPT_CHANGES));
}

/** The oldest first. The file may be anybody's. */
function readChanges({ changes }: { readonly [key: string]: unknown }): readonly NameChange[] {
  return (Array.isArray(changes) ? changes : []).flatMap((given): NameChange[] => {
    const { at, moves, titles } = asPlainObject(given);
    if (typeof at !== "number" || !Array.isArray(moves)) return [];
    const isText = (value: unknown) => typeof value === "string";
    return [
      {
        at,
        moves: moves.map(asPlainObject).filter(({ from, to }) => isText(from) && isText(to)) as unknown as FileMove[],
        titles: Object.fromEntries(
          Object.entries(asPlainObject(titles)).filter(([, title]) => isText(title)),
        ) as OldTitles,
      },
    ];
  });
}

/**
 * Lets the links of a text lead to what they led to when it was written, as after it was restored: that of a note, or of what
 * lies beside one. Only those change that lead nowhere now.
 */
export async function renewLinks(
  data: DataLayerInternals,
  path: string,
  writtenAt: number,
  // Whoever brings an old text back hasn't renamed anything: nobody need hear of the names in it.
  options: RenameOptions = { tellsOthers: false },
): Promise<void> {
  if (!data.workspace.isPersonal || data.deps.settings?.get("wikilinks.autoUpdate") === false) return;
  try {
    const changes = readChanges(await readDocument(data, FORMER_NAMES_PATH)).filter(({ at }) => at >= writtenAt);
    if (changes.length === 0) return;
    const moves = await joinChanges(changes);
    await inLinkTurn(data, async () => {
      const file = data.index.getFile(data.index.getFileKey(path) ?? "");
      if (file?.locked) return;
      const links = file && planByOldNames(data, renamedFiles(data, changes, moves), (source) => source === file.id);
      if (links) await followLinks(data, links, [], options);
      await renewPaths(data, path, changes, moves, options);
    });
  } catch (error) {
    console.warn("The links of a restored text could not be renewed", path, error);
  }
}

/** The same for words that undo has brought back in an editor. */
export async function renewUndoneLinks(data: DataLayerInternals, key: FileKey, writtenAt: number): Promise<void> {
  const file = data.getFile(key);
  if (!file || !data.workspace.isPersonal) return;
  const changes = readChanges(await readDocument(data, FORMER_NAMES_PATH));
  if (!changes.some(({ at }) => at >= writtenAt)) return;
  // The index knows the links of a file, which the editor may not have saved yet.
  if (data._text(key).isOpen) await data.reviseNote(key, "manual", (body) => ({ body }));
  await renewLinks(data, notePath(file), writtenAt);
}

/** Tells of the notes in which paths don't follow what moved since a time, as others see them. */
export function tellOfKeptPaths(data: DataLayerInternals, notes: ReadonlySet<FileKey>, since: number): void {
  if (!data.workspace.isPersonal) return;
  tellOfKeptLinks(data, notes, async () => {
    for (const key of notes) {
      const file = data.index.getFile(data.index.currentKeyOf(key));
      const places = file ? SHOWING_FORMATS.map((format) => referencePathOf(data, file, format)) : [];
      for (const path of places) if (path !== null) await renewLinks(data, path, since, { tellsOthers: true });
    }
  });
}

/** Where each file went in all the changes. Of two that had one name, the first had it when the text was written. */
async function joinChanges(changes: readonly NameChange[]): Promise<readonly FileMove[]> {
  const slices = new Slices();
  let joined: readonly FileMove[] = [];
  for (const { moves } of changes) {
    if (slices.due()) await slices.rest();
    joined = composeMoves(joined, orderMoves(moves));
  }
  const first = new Map([...joined].reverse().map((move) => [move.from, move]));
  return joined.filter((move) => first.get(move.from) === move);
}

/** The Markdown files that have another name or place by now, as they were. */
function renamedFiles(
  data: DataLayerInternals,
  changes: readonly NameChange[],
  moves: readonly FileMove[],
): readonly NamedFile[] {
  const titles = new Map([...changes].reverse().flatMap((change) => Object.entries(change.titles)));
  const back = orderMoves(moves.map(({ from, to }) => ({ from: to, to: from })));
  return data.listFiles().flatMap((file) => {
    const path = notePath(file);
    const before = pathAfterMoves(path, back);
    const { subdir, filename } = splitPath(before);
    // Without a title of its own, a file is called after its name.
    const isNamedByFile = file.title === baseNameOf(file.filename);
    const title = titles.get(file.id) ?? (isNamedByFile ? baseNameOf(filename) : file.title);
    return before === path && title === file.title ? [] : [{ id: file.id, title, subdir, filename }];
  });
}

/** The same for pictures, Markdown links and whatever else names a file by its path. */
async function renewPaths(
  data: DataLayerInternals,
  path: string,
  changes: readonly NameChange[],
  moves: readonly FileMove[],
  { tellsOthers }: RenameOptions,
): Promise<void> {
  const bytes = await readOrNull(data.fs, path);
  const showing = bytes && readShowing(data, path, bytes);
  if (!showing) return;
  const { source, text } = showing;
  const context = await data._referenceResolution();
  const extract = await inSlices(extractInSteps(source.format, text));
  const record = await buildReferenceRecordInSlices(source, extract, await hashOf(bytes), context);
  const lost = new Set(record.references.flatMap(({ resolution, raw }) => (resolution === "missing" ? [raw] : [])));
  if (lost.size === 0) return;
  const past = new VaultBefore(
    context,
    changes.map((change) => orderMoves(change.moves)),
  ).recordOf(record);
  const names = await PrivateNames.of(data, moves);
  const plan = planReferenceRepair(tellsOthers ? past : await names.without(past), moves);
  const edits = plan.edits.filter(({ before }) => lost.has(before));
  if (edits.length > 0) await data._applyReferenceRewrite({ ...plan, edits }, moves, undefined, { names });
}
