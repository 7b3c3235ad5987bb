import { fileNameOf, folderOf, splitPath } from "../../../../shared/fs/paths";
import { Slices } from "../../../../shared/slices";
import type { ChangedFile } from "../../../note/links/link-maintenance";
import { linkIntentKey } from "../../../note/links/link-text";
import type { LinkRewritePort } from "../../../note/links/ports";
import type { OutgoingLink, WikilinkTarget } from "../../../note/links/records";
import { type LinkRewriteFunction, resolveLinkNow } from "../../../note/links/source-rewrites";
import { extractWikilinks, parseWikilinkTarget, signedTitles } from "../../../note/links/wikilinks";
import { noteTitleKey } from "../../../note/title-key";
import { createIndexChangeBatch, hasIndexChanges, takeChanges } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { baseNameOf, canonicalPath, fileKeyOf, pathOfFileKey } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import { pathAfterMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { FileFollower, FileMove, FileOperationOptions, PlannedMove } from "../operations/file-operations";
import type { RenameOptions } from "../operations/renames";
import { tellOfKeptLinks } from "../workspace/kept-links";
import { PrivateNames } from "../workspace/private-names";
import { inLinkTurn } from "./link-turns";
import { linkMaintenance, rewriteAll, together } from "./link-upkeep";
import { findKeptLinks, guardedPort, type Intent } from "./private-links";

/** A Markdown file by all that links can name it by. */
export type NamedFile = Pick<NoteMeta, "id" | "title" | "subdir" | "filename">;

/** What links mean, before files get other names: afterwards nobody could tell. */
export interface LinkPlan {
  /** The Markdown files that change, as they were. */
  readonly files: readonly ChangedFile[];
  readonly sessionId: string;
  /** Whether links that would come to lead to another file are given a folder. */
  readonly keepsOthers: boolean;
  /** Only of links that the change can touch. */
  readonly intents: readonly Intent[];
}

/** Wikilinks name Markdown files by title, name and folder. */
export function linkFollower(data: DataLayerInternals): FileFollower<LinkPlan> {
  return {
    name: "links",
    async plan({ moves, options }) {
      if (options.links === false || moves.length === 0) return null;
      const files: ChangedFile[] = [];
      const names: string[] = [];
      const isRenamed = moves.some(({ title }) => title !== undefined) || moves.some(isFileRename);
      for (const { from, to, title } of movedFiles(data, moves)) {
        const key = data.index.getFileKey(from);
        const file = key === null ? null : data.index.getFile(key);
        if (!file) continue;
        const { id, title: oldTitle, subdir, filename } = file;
        files.push({ id, title: oldTitle, subdir, ...(filename !== undefined && { filename }) });
        const name = baseNameOf(splitPath(to).filename);
        if (title !== undefined) names.push(title);
        // A taken name gets a number.
        if (name !== baseNameOf(filename ?? "")) names.push(...numbered(name));
        else if (splitPath(to).subdir !== subdir && !isInFolderMove(moves, from))
          names.push(...numbered(name).slice(1));
      }
      return planLinks(data, files, names, isRenamed);
    },
    planAfter: async ({ moves }) => planByOldFolders(data, moves),
    async apply({ moves, options }, plan) {
      const links = linkOptionsOf(moves, options);
      if (!(await followLinks(data, plan, moves, links, options.changeSet))) {
        throw new Error("Some files with links could not be written.");
      }
    },
  };
}

/** How links follow. Another device of the owner has asked there, or told of what stayed. */
export function linkOptionsOf(moves: readonly PlannedMove[], { links }: FileOperationOptions): RenameOptions {
  const isElsewhere = moves.some((move) => move.isElsewhere);
  return links || (isElsewhere ? { tellsOthers: false } : {});
}

/** The links that named files by a folder which has another name or place by now, and lead nowhere since. */
function planByOldFolders(data: DataLayerInternals, moves: readonly FileMove[]): LinkPlan | null {
  const back = moves.map(({ from, to }) => ({ from: to, to: from }));
  const files = data.listFiles().flatMap((file) => {
    const subdir = pathAfterMoves(file.subdir, back);
    return subdir === file.subdir ? [] : [{ ...file, subdir }];
  });
  return planByOldNames(data, files);
}

/** The links that named these files as they were, and lead nowhere since. Only those in some files, if told so. */
export function planByOldNames(
  data: DataLayerInternals,
  files: readonly NamedFile[],
  mayFollow: (source: string) => boolean = () => true,
): LinkPlan | null {
  const { index, deps } = data;
  if (deps.settings?.get("wikilinks.autoUpdate") === false) return null;
  const port = data._refactorDeps();
  const intents: Intent[] = [];
  for (const { id, title, subdir, filename } of files) {
    const names = new Set([title, filename, baseNameOf(filename)].map(noteTitleKey));
    const sources = new Set([...names].flatMap((name) => index.links.linkSourcesForTitle(name)));
    for (const source of sources) {
      if (!mayFollow(source)) continue;
      for (const [raw, { normalized, qualified }] of index.links.getOutgoingLinkMap(source)) {
        if (!names.has(fileNameOf(normalized))) continue;
        const isOldFolder = !qualified || `/${noteTitleKey(subdir)}`.endsWith(`/${folderOf(normalized)}`);
        if (isOldFolder && resolveLinkNow(port, source, parseWikilinkTarget(raw)) === null)
          intents.push([source, raw, id]);
      }
    }
  }
  if (intents.length === 0) return null;
  const changed = files.map(({ id, title, subdir, filename }) => ({ id, title, subdir, filename }));
  return { files: changed, sessionId: crypto.randomUUID().slice(0, 8), keepsOthers: true, intents };
}

/** The names that a file may get: the wanted one, or with one of the first numbers. */
export function numbered(name: string): string[] {
  return [name, ...[2, 3, 4, 5, 6, 7, 8, 9].map((number) => `${name}-${number}`)];
}

function isFileRename({ from, to }: PlannedMove): boolean {
  return splitPath(from).filename !== splitPath(to).filename;
}

function isInFolderMove(moves: readonly PlannedMove[], path: string): boolean {
  return !moves.some(({ from }) => from === path);
}

/** Each Markdown file that is about to move, also those in folders. */
function* movedFiles({ index }: DataLayerInternals, moves: readonly PlannedMove[]): Iterable<PlannedMove> {
  const others: PlannedMove[] = [];
  for (const move of moves) {
    if (index.getFileKey(move.from) !== null) yield move;
    else others.push(move);
  }
  if (others.length === 0) return;
  // The files beside a note move with it, and hold no others.
  const known = new Set(index.listFolders());
  const folders = others.filter(({ from }) => known.has(canonicalPath(from)));
  if (folders.length === 0) return;
  for (const path of index.listIndexedPaths()) {
    const to = pathAfterMoves(path, folders);
    if (to !== path) yield { from: path, to };
  }
}

/**
 * Remembers where links lead that a change of these files could touch, and links that name one of `names`, which files
 * get by it. Null when no links have to follow.
 */
export async function planLinks(
  data: DataLayerInternals,
  files: readonly ChangedFile[],
  names: readonly string[],
  isRenamed = false,
): Promise<LinkPlan | null> {
  const { deps, index } = data;
  if (deps.settings?.get("wikilinks.autoUpdate") === false) return null;
  const keepsOthers = deps.settings?.get("wikilinks.preserveLinkIntent") !== false;
  const changed = new Map(files.map(({ id, title }) => [id, noteTitleKey(title)]));
  const taken = new Set(names.map(noteTitleKey));
  const sources = new Set<string>();
  for (const { id } of files) {
    for (const source of index.links.getBacklinkSources(id)) sources.add(source);
    // A note's links to itself are no backlinks.
    if (index.links.hasNoteLinks(id)) sources.add(id);
  }
  if (keepsOthers) {
    const contested = files.flatMap(({ title, filename = "" }) => [title, baseNameOf(filename)]);
    for (const name of new Set([...names, ...contested])) {
      for (const source of index.links.linkSourcesForTitle(name)) sources.add(source);
    }
  }
  /** Most links name a moved note by a title that no other file has. They lead there whatever happens. */
  const isAtStake = (link: WikilinkTarget, { normalized, qualified }: OutgoingLink, target: string) => {
    const name = fileNameOf(normalized);
    const title = changed.get(target);
    if (title !== undefined && (qualified || isRenamed || name !== title)) return true;
    const isContested = (name: string) =>
      taken.has(name) || taken.has(baseNameOf(name)) || index.countFilesNamed(name) > 1;
    return isContested(name) || [...signedTitles(link)].some((signed) => isContested(noteTitleKey(fileNameOf(signed))));
  };
  const port = data._refactorDeps();
  const intents: Intent[] = [];
  const slices = new Slices();
  for (const source of sources) {
    for (const [raw, outgoing] of index.links.getOutgoingLinkMap(source)) {
      if (slices.due()) await slices.rest();
      const link = parseWikilinkTarget(raw);
      const target = resolveLinkNow(port, source, link);
      if (target !== null && isAtStake(link, outgoing, target)) intents.push([source, raw, target]);
    }
  }
  if (intents.length === 0) return null;
  return { files, sessionId: crypto.randomUUID().slice(0, 8), keepsOthers, intents };
}

/** So many files are read and written at the same time, which the storage does together. */
const WRITTEN_AT_ONCE = 32;
/** Thousands of changed notes in one event would hold up the window. */
const TOLD_AT_ONCE = 1_000;

/**
 * Lets links follow the files that have changed by now, in one pass. Not to be called in a turn of any note. With a
 * batch, the caller commits it. False when some files could not be written.
 */
export async function followLinks(
  data: DataLayerInternals,
  plan: LinkPlan,
  moves: readonly FileMove[],
  { progress, skipSources, tellsOthers }: RenameOptions = {},
  changeSet?: IndexChangeBatch,
): Promise<boolean> {
  const { index } = data;
  const { sessionId, keepsOthers } = plan;
  const present = (key: string) => {
    const path = index.getNoteMeta(key) ? null : pathOfFileKey(key);
    if (path === null) return key;
    const place = pathAfterMoves(path, moves);
    // It may have got an id since.
    return index.getFileKey(place) ?? fileKeyOf(place);
  };
  const files = plan.files.map((file) => ({ ...file, id: present(file.id) }));
  const names = tellsOthers ? null : await PrivateNames.of(data, moves);
  const intents = plan.intents.map(([source, raw, target]): Intent => [present(source), raw, present(target)]);
  const intentMap = new Map(intents.map(([source, raw, target]) => [linkIntentKey(source, raw), target]));
  const batch = changeSet ?? createIndexChangeBatch();
  const mayTell = !hasIndexChanges(batch);
  const plainPort = data._refactorDeps(undefined, batch);
  const guard = names?.areNeeded && { names, port: plainPort, fileOf: (key: string) => index.getFile(key) };
  const port: LinkRewritePort = {
    ...(guard ? guardedPort(plainPort, guard) : plainPort),
    async writeBody(...args) {
      await plainPort.writeBody(...args);
      if (mayTell && batch.changes.length >= TOLD_AT_ONCE) index.commitIndexChanges(takeChanges(batch));
    },
  };
  const maintenance = linkMaintenance(data);
  const options = { sessionId, intentMap, detectSideEffects: keepsOthers, progress: together(progress) };
  const decide = maintenance.decideForChangedFiles(files, port, keepsOthers);
  const wanted = intents.filter(([source]) => !skipSources?.has(source));
  const sources = await sourcesToRewrite(wanted, decide);
  if (guard && tellsOthers === undefined) {
    const follow = maintenance.decideForChangedFiles(files, plainPort, keepsOthers);
    const kept = await findKeptLinks(wanted, guard, { decide, follow });
    const left = { ...plan, files, intents: kept };
    tellOfKeptLinks(data, new Set(kept.map(([source]) => source)), () =>
      inLinkTurn(data, () => followLinks(data, left, [], { tellsOthers: true })),
    );
  }
  progress?.onStart?.(sources.length);
  if (sources.length === 0) return true;
  const rewrite = async (left: readonly string[], watched: LinkRewritePort) => {
    const lanes = Array.from({ length: WRITTEN_AT_ONCE }, (_, lane) =>
      left.filter((_source, position) => position % WRITTEN_AT_ONCE === lane),
    );
    await Promise.all(
      lanes.map((sourceIds) => maintenance.rewriteLinksForChangedFiles(files, watched, { ...options, sourceIds })),
    );
  };
  try {
    return await rewriteAll(data, port, sources, rewrite);
  } finally {
    data.history.endHistorySession(sessionId);
    if (!changeSet) await index.commitAndSaveIndexChanges(batch, { deferSave: true });
  }
}

/** Most files that link to a moved one name it by its title alone, and need not even be read. */
async function sourcesToRewrite(intents: readonly Intent[], decide: LinkRewriteFunction): Promise<string[]> {
  const found = new Set<string>();
  const slices = new Slices();
  for (const [source, raw, target] of intents) {
    if (slices.due()) await slices.rest();
    if (found.has(source)) continue;
    const [link] = extractWikilinks(`[[${raw}]]`);
    if (link && decide(link, source, target)) found.add(source);
  }
  return [...found];
}
