import { detectHeadingRenames, type HeadingRename } from "../../../note/links/heading-renames";
import type { LinkRewriteProgress } from "../../../note/links/ports";
import { HEADING_RENAME_ORIGIN, LINK_MAINTENANCE_ORIGIN } from "../../../note/links/source-rewrites";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { DataLayerInternals } from "../internals";
import { keepLinkMeanings } from "./link-journal";
import { inLinkTurn, isLinkTurnFree } from "./link-turns";
import { linkMaintenance, rewriteAll } from "./link-upkeep";

/** Changes that write links themselves. What they do to headings was already meant so. */
const OWN_ORIGINS: readonly (string | undefined)[] = [LINK_MAINTENANCE_ORIGIN, HEADING_RENAME_ORIGIN, "sync"];

/** A heading is typed letter by letter: so long, the notes that link to it keep one version of their old text. */
const VERSION_EVERY_MS = 10 * 60_000;

/** Renames headings in the links to them, as they were renamed in the note. */
export function headingRenames(data: DataLayerInternals) {
  let lastSession: string | null = null;
  const sessionOf = (noteId: string) => {
    const session = `heading-${noteId}-${Math.floor(data.now() / VERSION_EVERY_MS).toString(36)}`;
    if (lastSession !== null && lastSession !== session) data.history.endHistorySession(lastSession);
    lastSession = session;
    return session;
  };
  const isLinked = (noteId: string) =>
    data.index.links.getBacklinkSources(noteId).size > 0 || linkMaintenance(data).linksToOwnHeading(noteId);
  const follow = async (noteId: string, renames: readonly HeadingRename[]): Promise<void> => {
    const maintenance = linkMaintenance(data);
    const batch = createIndexChangeBatch();
    try {
      const port = data._refactorDeps(HEADING_RENAME_ORIGIN, batch);
      const options = { sessionId: sessionOf(noteId) };
      const writeBody: typeof port.writeBody = async (sourceId, body, ...about) => {
        const session = sourceId === noteId ? data._openBodySession(noteId) : null;
        // The heading may have been typed on meanwhile. Saved from here, nobody would follow those letters.
        if (session?.editBody) session.editBody(body);
        else await port.writeBody(sourceId, body, ...about);
      };
      await maintenance.rewriteLinksForHeadingRenames(noteId, renames, { ...port, writeBody }, options);
    } catch (error) {
      console.warn("heading rename refactor failed; note update itself succeeded", error);
    } finally {
      await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
    }
  };
  return async (noteId: string, oldBody: string, newBody: string, origin?: string): Promise<void> => {
    if (OWN_ORIGINS.includes(origin) || data.deps.settings?.get("wikilinks.autoUpdate") === false) return;
    const isFree = isLinkTurnFree(data);
    // While the scan or another change is at work, the index may not know all links to the note.
    if (isFree && !isLinked(noteId)) return;
    const renames = detectHeadingRenames(oldBody, newBody);
    if (renames.length === 0) return;
    const followed = inLinkTurn(data, () => follow(noteId, renames));
    if (isFree) return followed;
    // A save waits for neither of them, and may even be a part of that change.
    followed.catch((error) => console.warn("Links could not follow a renamed heading", error));
  };
}

/**
 * Links that name the title of a note to come keep leading to the notes they mean now. Null when there are none. To be
 * called before the note is created; the answer once it is there.
 */
export async function prepareCreateDisambiguation(
  data: DataLayerInternals,
  title: string,
  subdir: string,
  noteId: string,
): Promise<((progress?: LinkRewriteProgress) => Promise<void>) | null> {
  const { settings } = data.deps;
  if (settings?.get("wikilinks.autoUpdate") === false || settings?.get("wikilinks.preserveLinkIntent") === false) {
    return null;
  }
  const maintenance = linkMaintenance(data);
  const before = maintenance.captureTitleLinkIntents(noteId, title, subdir, data._refactorDeps());
  // A link that led nowhere has waited for this note.
  if (![...before.intentMap.values()].some((intent) => intent !== null)) return null;
  const sessionId = `create-${noteId}`;
  const { intentMap, candidates: sourceIds } = before;
  // Without a title of its own yet, it counts as renamed to this one should the application end before the links follow.
  const forget = await keepLinkMeanings(
    data,
    [{ id: noteId, title: "", subdir }],
    { sessionId, intentMap, sourceIds, keepsOthers: true },
    title,
  );
  return async (progress) => {
    const batch = createIndexChangeBatch();
    try {
      const port = data._refactorDeps(undefined, batch);
      const isDone = await rewriteAll(data, port, before.candidates, (candidates, watched) =>
        maintenance.preserveLinksForNewTitle({ ...before, candidates }, watched, {
          sessionId,
          ...(progress && { progress }),
        }),
      );
      if (isDone) await forget();
    } finally {
      data.history.endHistorySession(sessionId);
      await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
    }
  };
}
