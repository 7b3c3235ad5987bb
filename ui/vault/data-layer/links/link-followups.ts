import { detectHeadingRenames } from "../../../note/links/heading-renames";
import type { LinkRewriteProgress } from "../../../note/links/ports";
import { HEADING_RENAME_ORIGIN } from "../../../note/links/source-rewrites";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { scanFencesAndHeadings } from "../../../note/text/headings";
import { noteFilenameForTitle } from "../../../note/text/note-filename";
import { historyVersionPath } from "../../../records/history/version-name";
import type { FindUnseen } from "../../../records/sync/synced-vault";
import { baseNameOf, notePath, pathOfFileKey } from "../../index/path-rules";
import { keepUnfinished } from "../file-operations/operation-records";
import type { DataLayerInternals } from "../internals";
import { followHeadings } from "./heading-follower";
import { lateHeadingLinks } from "./late-heading-links";
import { followLinks, type LinkPlan, type NamedFile, numbered, planByOldNames, planLinks } from "./link-follower";
import { inLinkTurn, isLinkTurnFree } from "./link-turns";
import { linkMaintenance } from "./link-upkeep";
import { mayHaveMarkdownLinks, renamedHeadingNames } from "./markdown-heading-links";

/** Changes after which links have followed headings already. */
const OWN_ORIGINS: readonly (string | undefined)[] = [HEADING_RENAME_ORIGIN, "sync"];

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
  /** The last body with a heading that has lost its words, and the same with them. Links wait for its new ones. */
  let emptied: { readonly noteId: string; readonly saved: string; readonly named: string } | null = null;
  return async (noteId: string, savedBody: string, body: string, origin?: string): Promise<void> => {
    if (OWN_ORIGINS.includes(origin) || data.deps.settings?.get("wikilinks.autoUpdate") === false) return;
    // Most changes leave all headings as they are: of a renamed note, thousands of others may be written.
    if (emptied?.noteId !== noteId && headingLines(savedBody) === headingLines(body)) return;
    const oldBody = emptied?.noteId === noteId && emptied.saved === savedBody ? emptied.named : savedBody;
    const isFree = isLinkTurnFree(data);
    const late = lateHeadingLinks(data);
    // While the scan or another change is at work, the index may not know all links to the note.
    if (isFree && !late.mayCome(noteId) && !isLinked(noteId) && !mayHaveMarkdownLinks(data, noteId, body)) return;
    const newBody = withLostWords(oldBody, body);
    emptied = newBody === body ? null : { noteId, saved: body, named: newBody };
    const renames = detectHeadingRenames(oldBody, newBody);
    if (renames.length === 0) return;
    const change = {
      noteId,
      oldBody,
      renames: new Map(renames.map(({ oldText, newText }) => [oldText, newText])),
      names: renamedHeadingNames(oldBody, newBody, renames),
    };
    const followed = inLinkTurn(data, async () => {
      late.renamed(change);
      await followHeadings(data, { ...change, sessionId: sessionOf(noteId) });
      // Somebody else may have renamed the note meanwhile.
      late.expect(change);
    });
    if (isFree) return followed;
    // A save waits for neither of them, and may even be a part of that change.
    followed.catch((error) => console.warn("Links could not follow a renamed heading", error));
  };
}

function headingLines(body: string): string {
  return (body.match(/^ {0,3}#.*$/gm) ?? []).join("\n");
}

/** The new body with the old words in headings that have none now, as while somebody thinks of others. */
function withLostWords(oldBody: string, newBody: string): string {
  if (!/^ {0,3}#{1,6}[ \t]*\r?$/m.test(newBody)) return newBody;
  const before = scanFencesAndHeadings(oldBody).headings;
  const { lines, headings } = scanFencesAndHeadings(newBody);
  if (before.length !== headings.length) return newBody;
  const named = [...lines];
  for (const [index, { text, lineStart, hashTo }] of headings.entries()) {
    const words = text === "" ? before[index]!.text : "";
    if (words !== "") named[lineStart] = `${lines[lineStart]!.slice(0, hashTo)} ${words}`;
  }
  return named.join("\n");
}

/**
 * Whoever has renamed files elsewhere has let the links follow that they have. These are the files as they were; where
 * nobody else has seen a link, it follows here. Never waits, since sync has the turns of the files.
 */
export function followRenamesElsewhere(
  data: DataLayerInternals,
  files: readonly NamedFile[],
  findUnseen: FindUnseen,
): void {
  const { index } = data;
  const renamed = files.flatMap((file) => {
    const now = index.getFile(index.currentKeyOf(file.id));
    const isSame = now?.title === file.title && notePath(now) === notePath(file);
    return now && !isSame ? [{ ...file, id: now.id }] : [];
  });
  if (renamed.length === 0) return;
  const late = lateHeadingLinks(data);
  late.noteRenamed(renamed);
  const follow = async () => {
    const isUnseen = await findUnseen();
    const findLinks = () =>
      planByOldNames(data, renamed, (source) => {
        const file = index.getFile(source);
        return file !== null && isUnseen(notePath(file));
      });
    // Before the scan of a start, not all links are known.
    if (!data._isScanOwed() && !findLinks()) return;
    await inLinkTurn(data, async () => {
      const plan = findLinks();
      if (!plan) return;
      await followLinks(data, plan, []);
      late.follow(plan.intents.map(([source]) => source));
    });
  };
  follow().catch((error) => console.warn("Links could not follow what was renamed elsewhere", error));
}

/** By which links may mean a note that is about to get this title. */
export function namesOfNewNote(title: string): readonly string[] {
  return [title, ...numbered(baseNameOf(noteFilenameForTitle(title)))];
}

/**
 * Links that name the title of a note to come keep leading to the files they mean now. Null when there are none. To be
 * called before the note is created; the answer once it is there. Where the note comes back and was gone since a time,
 * older links have meant it, and mean it again.
 */
export async function prepareCreateDisambiguation(
  data: DataLayerInternals,
  title: string,
  goneSince?: number,
): Promise<((progress?: LinkRewriteProgress) => Promise<void>) | null> {
  if (data.deps.settings?.get("wikilinks.preserveLinkIntent") === false) return null;
  const found = await planLinks(data, [], namesOfNewNote(title));
  const plan = found && goneSince !== undefined ? await withNewLinks(data, found, goneSince) : found;
  if (!plan) return null;
  const forget = await keepUnfinished(data, { links: plan });
  return async (progress) => {
    if (await followLinks(data, plan, [], { ...(progress && { progress }) })) await forget();
  };
}

/** A plan for those of its links alone that were written after a time. */
async function withNewLinks(data: DataLayerInternals, plan: LinkPlan, time: number): Promise<LinkPlan | null> {
  const texts = new Map<string, string | null>();
  const intents: LinkPlan["intents"][number][] = [];
  for (const intent of plan.intents) {
    const [source, raw] = intent;
    if (!texts.has(source)) texts.set(source, await textAt(data, source, time));
    if (texts.get(source)?.includes(`[[${raw}]]`) === false) intents.push(intent);
  }
  return intents.length === 0 ? null : { ...plan, intents };
}

/** What a file held at a time, as far as it is known. */
async function textAt(data: DataLayerInternals, source: string, time: number): Promise<string | null> {
  const file = data.index.getFile(source);
  if (!file || file.lastModified <= time) return null;
  const isWithoutId = pathOfFileKey(source) !== null;
  const madeAt = isWithoutId ? (file.seenSince ?? file.lastModified) : Date.parse(file.created ?? "");
  if (madeAt > time) return "";
  try {
    const versions = await data.getVersions(source);
    const replaced = versions.findLast(({ timestamp, artifact }) => !artifact && Date.parse(timestamp) > time);
    return replaced ? decodeNoteText(await data.fs.read(historyVersionPath(source, replaced.filename))) : null;
  } catch {
    // A note comes back also where the History of others can't be read.
    return null;
  }
}
