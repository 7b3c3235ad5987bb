import { folderOf, joinPath } from "../../../../shared/fs/paths";
import { hashOf } from "../../../../shared/json/digest";
import { inSlices } from "../../../../shared/slices";
import { inferPropertyDefinitions } from "../../../note/properties/infer";
import { ownValue, recordFrom } from "../../../note/properties/plain-data";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { noteFileText, patchNoteFile } from "../../../note/text/note-file";
import { noteFilenameForTitle } from "../../../note/text/note-filename";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import { getNoteTypeRegistry } from "../../../note/types/shared-registry";
import { canonicalNoteType } from "../../../note/types/type-names";
import { isChecked } from "../../../note/yes-no";
import { buildNoteMeta } from "../../index/build-records";
import {
  createIndexChangeBatch,
  recordAffectedType,
  recordKeyChange,
  recordNoteCreated,
} from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { baseNameOf, fileKeyOf, isNoteId } from "../../index/path-rules";
import { FOLDER_SETTINGS } from "../../settings/folder-settings";
import type { DataLayerInternals } from "../internals";
import { namesOfNewNote } from "../links/link-followups";
import { inLinkTurn, inSharedLinkTurn, isLinkTurnFree } from "../links/link-turns";
import type { CreateNoteOptions, NewNoteFile, NoteFields, NoteOperations } from "../operations/notes";
import { WorkspacePolicyError } from "../workspace/workspace-context";
import { folderForNew } from "../workspace/workspace-policies";
import { ifStill, untilReplaced } from "../writing/replacing";
import { folderSetting, inboxFolder } from "./chosen-folders";
import { assertUtf8, readNoteFile, writeNoteBytesVerified } from "./note-files";
import { knownFolder } from "./note-names";
import { indexWrittenNote } from "./note-store";

/** Whoever makes a note wants to write in it: it waits for a scan or a move only if links may come to mean it. */
export function createNoteInTurn(
  data: DataLayerInternals,
  ...args: Parameters<NoteOperations["create"]>
): Promise<string> {
  return inCreationTurn(data, titleOf(args[1]), () => createNote(data, ...args));
}

export async function inCreationTurn<T>(data: DataLayerInternals, title: string, create: () => Promise<T>): Promise<T> {
  // At the first look at a large vault, reading all of them takes seconds.
  if (await inSlices(data.index.links.mayNameUnread(title))) await data.index.readLinks();
  const { links } = data.index;
  const isTitleInUse = data.index.listNotesByTitle(title).length > 0 || links.linkSourcesForTitle(title).length > 0;
  if (!isTitleInUse && !isLinkTurnFree(data)) return create();
  const isLinked = namesOfNewNote(title).some((name) => links.linkSourcesForTitle(name).length > 0);
  return isLinked ? inLinkTurn(data, create) : inSharedLinkTurn(data, create);
}

export async function createNote(
  data: DataLayerInternals,
  givenType: string,
  fields: NoteFields,
  givenBody = "",
  givenSubdir?: string,
  origin?: string,
  options: CreateNoteOptions = {},
): Promise<string> {
  if (givenType === "ink" || fields["type"] === "ink" || Object.hasOwn(fields, "inkFile")) {
    throw new Error("Ink creation must use the ink pair lifecycle.");
  }
  const type = canonicalNoteType(givenType) ?? givenType;
  const subdir = knownFolder(data, data.getSubdirForType(type, givenSubdir));
  const title = titleOf(fields);
  const plannedPath = joinPath(subdir, options.filename ?? noteFilenameForTitle(title));
  data.workspace.policy.assertCanMutate(plannedPath, "create");
  const givenId = typeof fields["id"] === "string" && fields["id"] !== "" ? fields["id"] : null;
  if (givenId !== null && (data.index.getNoteMeta(givenId) || data.index.isDuplicateNoteId(givenId))) {
    throw new WorkspacePolicyError("duplicate-note-identity", "create", plannedPath);
  }
  const id = givenId ?? data.createId();
  const keepLinkTargets = title === "" ? null : await data._prepareCreateDisambiguation(title, options.goneSince);
  const body = data._normalizeBlockIdsForWrite(givenBody);
  const { changeSet, changeRunId: runId } = options;
  const batch = changeSet ?? createIndexChangeBatch(origin);
  const newTitle = await data._lockedWrite(id, async () => {
    const file = await data._writeNewNote(type, { ...fields, id }, body, subdir, options);
    const meta = buildNoteMeta(file.fm, file.filename, subdir, file.lastModified, body);
    addFolders(data, batch, subdir);
    indexWrittenNote(data, batch, meta, body, file);
    if (body !== "") await data._reconcileLinkBindingsForBodyChange(id, "", body);
    await inSlices(data.index.links.refreshLinksForTitleInSteps(id, null, meta.title));
    recordNoteCreated(batch, meta, { ...(origin !== undefined && { origin }), ...(runId !== undefined && { runId }) });
    if (options.replaces !== undefined) {
      data.index.followNoteId(options.replaces, id);
      recordKeyChange(batch, { kind: "adopted", from: options.replaces, id, meta });
    }
    if (!changeSet) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
    return meta.title;
  });
  try {
    await keepLinkTargets?.(options.progress);
  } catch (error) {
    console.warn("create disambiguation failed; create itself succeeded", error);
  }
  if (!isChecked(fields["private"])) data.deps.onNoteChanged?.(id, newTitle, body);
  data._takeOwnText(id, "markdown", "", {});
  return id;
}

export function subdirForType(data: DataLayerInternals, type: string, wanted?: string | null): string {
  return folderForNew(data.workspace.policy, wanted ?? usualFolder(data, type));
}

function usualFolder(data: DataLayerInternals, type: string): string {
  const { deps, workspace } = data;
  if (deps.getSubdirForType) return deps.getSubdirForType(type);
  const setting = ownValue(FOLDER_SETTINGS, type);
  const chosen = setting === undefined ? null : folderSetting(data, setting);
  if (chosen !== null) return chosen;
  const { folder, unknown } = getNoteTypeRegistry().resolve(type);
  if (folder !== null) return folder;
  // Nobody has said where notes of a type go that the vault doesn't know.
  return !unknown && workspace.context.kind === "personal" ? inboxFolder(data) : "";
}

export async function writeNewNote(
  data: DataLayerInternals,
  type: string,
  fields: NoteFields,
  body: string,
  subdir: string,
  {
    reuseSameIdFile = false,
    failIfExists = false,
    madeFrom,
    filename: givenName,
  }: Parameters<NoteOperations["_writeNewNote"]>[4] = {},
): Promise<NewNoteFile> {
  const id = typeof fields["id"] === "string" && fields["id"] !== "" ? fields["id"] : data.createId();
  data._assertLockedForNote(id);
  const fm = newNoteHeader(type, fields, id, new Date(data.now()).toISOString());
  const bytes = new TextEncoder().encode(
    madeFrom === undefined ? noteFileText(fm, body) : patchNoteFile(madeFrom, fm, body),
  );
  const wanted = givenName ?? noteFilenameForTitle(titleOf(fields));
  const hash = await hashOf(bytes);
  const options = { failIfExists, ...(reuseSameIdFile && { noteId: id }) };
  data.index.markNoteWriteStarted(id);
  try {
    return await data._withFreeFilename(subdir, wanted, options, async ({ path, filename, isOwnFile }) => {
      if (isOwnFile) await data.keepNoteVersion(id, decodeNoteText(await data.fs.read(path)), "create");
      const lastModified = await data._mutateSynced([path], async () => {
        if (isOwnFile) return (await writeNoteBytesVerified(data.fs, path, bytes, hash)).lastModified;
        await data.fs.writeNew(path, bytes);
        return (await data.fs.stat(path).catch(() => null))?.modifiedAt ?? data.now();
      });
      data.index.recordNoteWriteTime(id, lastModified);
      return { id, filename, lastModified, size: bytes.length, hash, fm };
    });
  } catch (error) {
    data.index.markNoteWriteFailed(id);
    throw error;
  }
}

function newNoteHeader(type: string, fields: NoteFields, id: string, now: string): NoteFrontmatter {
  const { title: _title, created = now, updated = now, type: ownType, content: _content, ...others } = fields;
  const declaredType = type === "note" ? ownType : type;
  const entries: [string, FrontmatterValue | undefined][] = [
    ...Object.entries(others),
    ["id", id],
    ["title", titleOf(fields)],
    ["created", created],
    ["updated", updated],
    ["type", declaredType],
  ];
  return recordFrom(entries.filter(([, value]) => value !== undefined));
}

function titleOf(fields: NoteFields): string {
  return typeof fields["title"] === "string" ? fields["title"] : "";
}

/** Makes folders that a new file brought with it known. */
export function addFolders(data: DataLayerInternals, batch: IndexChangeBatch, subdir: string): void {
  const known = new Set(data.index.listFolders());
  for (let folder = subdir; folder !== ""; folder = folderOf(folder)) {
    if (known.has(folder)) return;
    data.index.addFolder(folder);
    batch.folderStructureChanged = true;
  }
}

export async function adoptBareFile(
  data: DataLayerInternals,
  path: string,
  subdir: string,
  filename: string,
  changeSet?: IndexChangeBatch,
): Promise<string> {
  let newId: string | undefined;
  let keptFor: string | undefined;
  return untilReplaced(path, async () => {
    const file = await readNoteFile(data.fs, path);
    assertUtf8(file, path);
    const ownId = usableId(data, file.frontmatter["id"]) ?? usableId(data, data.index.getFormerNote(path)?.id);
    newId ??= usableId(data, await data.idOfFile(path, file.rawText)) ?? data.createId();
    const id = ownId ?? newId;
    await registerMissingDefinitions(data, file.frontmatter);
    const titled = withTitle(file.frontmatter, baseNameOf(filename));
    await data._lockedWrite(id, async () => {
      // What another program adds meanwhile stays in the file. The version tells the note's name: it may be all that is
      // left of it one day.
      if (keptFor !== id) await data.keepNoteVersion(id, patchNoteFile(file.rawText, titled, file.content), "adopt");
      keptFor = id;

      const { ink } = file.frontmatter["type"] === "ink" ? data : {};
      const header = ink ? await ink.claimInkOfCopy(path, titled, id) : titled;
      const updated = file.lastModified || data.now();
      // The index may not have heard yet that the file was written again, and still knows its time from before.
      const { seenSince, lastModified } = data.index.getBareFile(path) ?? {};
      const created = Math.min(seenSince ?? updated, lastModified || updated, updated);
      const frontmatter = adoptedHeader(header, id, { created, updated });
      const bytes = new TextEncoder().encode(patchNoteFile(file.rawText, frontmatter, file.content));
      const [hash, condition] = await Promise.all([hashOf(bytes), ifStill(file.rawText)]);
      data.index.markNoteWriteStarted(id);
      const written = await data
        ._mutateSynced([path], () => writeNoteBytesVerified(data.fs, path, bytes, hash, condition))
        .catch((error) => {
          data.index.markNoteWriteFailed(id);
          throw error;
        });
      const batch = changeSet ?? createIndexChangeBatch();
      const bare = data.index.getBareFile(path);
      const meta = buildNoteMeta(frontmatter, filename, subdir, written.lastModified, file.content, file.inner);
      data.index.promoteBareFile(subdir, filename, meta);
      indexWrittenNote(data, batch, meta, file.content, { ...written, hash });
      data.index.links.refreshLinksForTitle(id, null, meta.title);
      if (bare) recordAffectedType(batch, bare.type);
      recordKeyChange(batch, { kind: "adopted", from: fileKeyOf(path), id, meta });
      recordNoteCreated(batch, meta);
      if (!changeSet) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
      data.deps.onNoteChanged?.(id, meta.title, file.content);
    });
    return id;
  });
}

/** The id a file has already, unless a note has it or it can't be one. */
function usableId(data: DataLayerInternals, id: unknown): string | null {
  const text = typeof id === "number" ? String(id) : id;
  return typeof text === "string" && isNoteId(text) && !data.index.getNoteMeta(text) ? text : null;
}

/** A file without a title goes by its name. One that is no text means something to another program. */
function withTitle(current: NoteFrontmatter, name: string): NoteFrontmatter {
  const { title } = current;
  const isUntitled = typeof title === "string" ? title.trim() === "" : !Object.hasOwn(current, "title");
  return isUntitled ? recordFrom<FrontmatterValue | undefined>([...Object.entries(current), ["title", name]]) : current;
}

/** What the file lacks is added; what it says stays, also where another program means something else by it. */
function adoptedHeader(
  current: NoteFrontmatter,
  id: string,
  times: { readonly created: number; readonly updated: number },
): NoteFrontmatter {
  const missingTimes = Object.entries(times).filter(([key]) => !Object.hasOwn(current, key));
  return recordFrom<FrontmatterValue | undefined>([
    ...Object.entries(current),
    ["id", id],
    ...missingTimes.map(([key, time]) => [key, new Date(time).toISOString()] as const),
  ]);
}

export async function registerPathDefinitions(data: DataLayerInternals, path: string): Promise<readonly string[]> {
  if (!data.workspace.isPersonal) return [];
  const { frontmatter } = await readNoteFile(data.backgroundFs, joinPath(data.deps.vaultRoot ?? "", path));
  return registerMissingDefinitions(data, frontmatter);
}

/** The note matters more than the definitions of its properties: without them it still opens. */
async function registerMissingDefinitions(
  data: DataLayerInternals,
  frontmatter: NoteFrontmatter,
): Promise<readonly string[]> {
  if (Object.keys(frontmatter).length === 0) return [];
  try {
    const known = await data.getPropertyDefs();
    const missing = inferPropertyDefinitions(frontmatter, known);
    return Object.keys(missing).length === 0 ? [] : await data.registerPropertyDefs(missing);
  } catch (error) {
    console.warn("The properties of a file could not be defined", error);
    return [];
  }
}
