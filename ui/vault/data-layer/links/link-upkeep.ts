import { isFileChangedError } from "../../../../shared/fs/errors";
import { Slices } from "../../../../shared/slices";
import { LinkMaintenance, type LinkMaintenanceOptions } from "../../../note/links/link-maintenance";
import { linkIntentKey } from "../../../note/links/link-text";
import type { LinkRewritePort, LinkRewriteProgress } from "../../../note/links/ports";
import { captureLinkIntents, type LinkIntentMap, resolveLinkNow } from "../../../note/links/source-rewrites";
import { parseWikilinkTarget } from "../../../note/links/wikilinks";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";

/** What the links of other notes meant before some notes got another title or folder. */
export interface RememberedLinks {
  readonly sessionId: string;
  readonly intentMap: LinkIntentMap;
  readonly sourceIds: readonly string[];
  /** Whether links that would come to lead to another note are given a folder. */
  readonly keepsOthers: boolean;
}

/**
 * Remembers where links lead that a change of these notes could touch, and links that name one of `titles`. To be
 * called before the change; null when the person doesn't want links to be rewritten.
 */
export async function rememberLinks(
  data: DataLayerInternals,
  notes: readonly NoteMeta[],
  titles: Iterable<string>,
): Promise<RememberedLinks | null> {
  const { deps, index } = data;
  if (deps.settings?.get("wikilinks.autoUpdate") === false) return null;
  const keepsOthers = deps.settings?.get("wikilinks.preserveLinkIntent") !== false;
  const sources = new Set<string>();
  for (const { id } of notes) {
    for (const source of index.links.getBacklinkSources(id)) sources.add(source);
    // A note's links to itself are no backlinks.
    if (index.links.hasNoteLinks(id)) sources.add(id);
  }
  if (keepsOthers) {
    for (const title of new Set(titles)) {
      for (const source of index.links.linkSourcesForTitle(title)) sources.add(source);
    }
  }
  const port = data._refactorDeps();
  const intentMap = new Map<string, string | null>();
  const slices = new Slices();
  for (const source of sources) {
    for (const [key, target] of captureLinkIntents(index.links, [source], port)) intentMap.set(key, target);
    if (slices.due()) await slices.rest();
  }
  return { sessionId: crypto.randomUUID().slice(0, 8), intentMap, sourceIds: [...sources], keepsOthers };
}

export interface LinkRewrite {
  /** Whether a link that still leads to its note is out of date all the same. */
  isTouched(targetId: string, isQualified: boolean): boolean;
  rewrite(maintenance: LinkMaintenance, port: LinkRewritePort, options: LinkMaintenanceOptions): Promise<unknown>;
  readonly progress?: LinkRewriteProgress | undefined;
}

/** A note that can't be read or written, as while another program replaces it, is tried so often. */
const MAX_TRIES = 4;

/** So many notes are written at the same time. */
const WRITTEN_AT_ONCE = 8;

/**
 * Rewrites links after the change, in one pass over the notes that have such links. Not to be called in a turn of any
 * note. With a batch, the caller commits it. False when some notes could not be written.
 */
export async function rewriteRemembered(
  data: DataLayerInternals,
  remembered: RememberedLinks,
  { isTouched, rewrite, progress }: LinkRewrite,
  changeSet?: IndexChangeBatch,
): Promise<boolean> {
  const { sessionId, intentMap, keepsOthers } = remembered;
  const batch = changeSet ?? createIndexChangeBatch();
  const port = data._refactorDeps(undefined, batch);
  const sources = await sourcesToRewrite(data, remembered, port, isTouched);
  progress?.onStart?.(sources.length);
  if (sources.length === 0) return true;
  const options = { sessionId, intentMap, detectSideEffects: keepsOthers, progress: together(progress) };
  const maintenance = linkMaintenance(data);
  try {
    return await rewriteAll(data, port, sources, async (left, watched) => {
      const lanes = Array.from({ length: WRITTEN_AT_ONCE }, (_, lane) =>
        left.filter((_source, position) => position % WRITTEN_AT_ONCE === lane),
      );
      await Promise.all(lanes.map((sourceIds) => rewrite(maintenance, watched, { ...options, sourceIds })));
    });
  } finally {
    data.history.endHistorySession(sessionId);
    if (!changeSet) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
  }
}

/** Runs `rewrite` again with the notes that it failed on. False when some are left in the end. */
export async function rewriteAll(
  data: DataLayerInternals,
  port: LinkRewritePort,
  sourceIds: readonly string[],
  rewrite: (sourceIds: readonly string[], port: LinkRewritePort) => Promise<unknown>,
): Promise<boolean> {
  let left = sourceIds;
  const failures = new Map<string, unknown>();
  for (let tries = 1; left.length > 0 && tries <= MAX_TRIES; tries += 1) {
    for (const sourceId of left) failures.delete(sourceId);
    await rewrite(left, withFailures(data, port, failures));
    // A file that never rests has had its tries.
    left = [...failures].flatMap(([sourceId, error]) => (isFileChangedError(error) ? [] : [sourceId]));
  }
  return failures.size === 0;
}

/** Takes note of the notes that can't be read or written, but for those where that won't change. */
function withFailures(
  { index }: DataLayerInternals,
  port: LinkRewritePort,
  failures: Map<string, unknown>,
): LinkRewritePort {
  const watch = async <T>(sourceId: string, work: Promise<T>): Promise<T> => {
    try {
      return await work;
    } catch (error) {
      const file = index.getLinkedFile(sourceId);
      if (file && !index.getNoteMeta(sourceId)?.locked) failures.set(sourceId, error);
      throw error;
    }
  };
  return {
    ...port,
    readBody: (sourceId) => watch(sourceId, port.readBody(sourceId)),
    writeBody: (sourceId, ...change) => watch(sourceId, port.writeBody(sourceId, ...change)),
  };
}

/** Several runs at the same time, told as one. */
function together(progress: LinkRewriteProgress | undefined): LinkRewriteProgress {
  let written = 0;
  return {
    shouldCancel: () => progress?.shouldCancel?.() ?? false,
    onProgress(_written, sourceId) {
      written += 1;
      progress?.onProgress?.(written, sourceId);
    },
  };
}

/** Most notes that link to a moved one name it by its title alone, and need not even be read. */
async function sourcesToRewrite(
  { index }: DataLayerInternals,
  { intentMap, sourceIds }: RememberedLinks,
  port: LinkRewritePort,
  isTouched: LinkRewrite["isTouched"],
): Promise<string[]> {
  const found: string[] = [];
  const slices = new Slices();
  for (const sourceId of sourceIds) {
    if (slices.due()) await slices.rest();
    for (const [raw, { qualified }] of index.links.getOutgoingLinkMap(sourceId)) {
      const intent = intentMap.get(linkIntentKey(sourceId, raw)) ?? null;
      if (intent === null) continue;
      const isCurrent = () => resolveLinkNow(port, sourceId, parseWikilinkTarget(raw)) === intent;
      if (!isTouched(intent, qualified) && isCurrent()) continue;
      found.push(sourceId);
      break;
    }
  }
  return found;
}

const maintenances = new WeakMap<DataLayerInternals, LinkMaintenance>();

export function linkMaintenance(data: DataLayerInternals): LinkMaintenance {
  let maintenance = maintenances.get(data);
  if (!maintenance) {
    const { index } = data;
    maintenance = new LinkMaintenance({
      index: index.links,
      notes: {
        getNoteMeta: (key) => index.getLinkedFile(key),
        listNotesByTitle: (title) => index.listFilesByTitle(title),
        listIndexedNotes: () => index.listNoteMeta(),
        lookupNoteIdByTitle: (target) => index.lookupFile(target),
        findBareFileForTarget(target) {
          const file = data.resolveBare(target);
          return file && { title: file.title ?? file.filename, subdir: file.subdir, filename: file.filename };
        },
      },
      warn: (message, details) => console.warn(message, details),
      createSessionId: () => crypto.randomUUID().slice(0, 8),
    });
    maintenances.set(data, maintenance);
  }
  return maintenance;
}
