import { linkIntentKey } from "../../../note/links/link-text";
import { noteTitleKey } from "../../../note/title-key";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { STATE_FOLDER } from "../vault-files";
import { listStateRecords } from "../writing/state-records";
import type { RememberedLinks } from "./link-upkeep";

const LINKS_FOLDER = `${STATE_FOLDER}/links`;

/** Records from before know no file names. */
type ChangedNote = Pick<NoteMeta, "id" | "title" | "subdir"> & Partial<Pick<NoteMeta, "filename">>;

/** A change of notes whose links in other notes are still to follow. */
export interface InterruptedLinks {
  /** As they were before it. */
  readonly notes: readonly ChangedNote[];
  readonly links: RememberedLinks;
}

/**
 * Keeps on the disk what links mean, before notes change their titles or folders: afterwards nobody could tell. The
 * answer is to be called once the links have followed.
 */
export async function keepLinkMeanings(
  data: DataLayerInternals,
  notes: readonly ChangedNote[],
  links: RememberedLinks,
  newTitle?: string,
): Promise<() => Promise<void>> {
  const intents = meaningsAtStake(data, notes, links, newTitle);
  if (intents.length === 0) return async () => {};
  const { sessionId, keepsOthers } = links;
  const changed = notes.map(({ id, title, subdir, filename }) => ({ id, title, subdir, filename }));
  const path = `${LINKS_FOLDER}/${crypto.randomUUID()}.json`;
  const text = JSON.stringify({ notes: changed, sessionId, keepsOthers, intents });
  await data.fs.writeNew(path, new TextEncoder().encode(text));
  return () => data.fs.delete(path).catch(() => {});
}

type Meaning = readonly [sourceId: string, raw: string, targetId: string];

/** Most links name a moved note by a title that no other note has. They lead there whatever happens. */
function meaningsAtStake(
  { index }: DataLayerInternals,
  notes: readonly ChangedNote[],
  { sourceIds, intentMap }: RememberedLinks,
  newTitle: string | undefined,
): Meaning[] {
  const changed = new Set(notes.map(({ id }) => id));
  const isShared = (title: string) =>
    newTitle === undefined ? index.listNotesByTitle(title).length > 1 : title === noteTitleKey(newTitle);
  const found: Meaning[] = [];
  for (const sourceId of sourceIds) {
    for (const [raw, { qualified, normalized }] of index.links.getOutgoingLinkMap(sourceId)) {
      const target = intentMap.get(linkIntentKey(sourceId, raw)) ?? null;
      if (target === null) continue;
      const follows = changed.has(target) && (qualified || newTitle !== undefined);
      if (follows || isShared(normalized.slice(normalized.lastIndexOf("/") + 1))) found.push([sourceId, raw, target]);
    }
  }
  return found;
}

/** The records of changes that a crash interrupted. To be asked before anything changes in this run. */
export function listInterruptedLinks(data: DataLayerInternals): Promise<readonly string[]> {
  return listStateRecords(data, LINKS_FOLDER);
}

/** Hands over the changes of these records, one by one. Each stays for the next start unless `follow` is done with it. */
export async function followInterruptedLinks(
  data: DataLayerInternals,
  records: readonly string[],
  follow: (interrupted: InterruptedLinks) => Promise<boolean>,
): Promise<void> {
  // Where the notes are now, only the vault tells.
  await data.reconcileStartupSources();
  // The vault was closed before that was known.
  if (data._isScanOwed()) return;
  for (const path of records) {
    const interrupted = await readRecord(data, path);
    if (!interrupted || (await follow(interrupted))) await data.fs.delete(path);
  }
}

async function readRecord({ fs }: DataLayerInternals, path: string): Promise<InterruptedLinks | null> {
  try {
    const { notes, sessionId, keepsOthers, intents } = JSON.parse(new TextDecoder().decode(await fs.read(path))) as {
      notes: ChangedNote[];
      sessionId: string;
      keepsOthers: boolean;
      intents: Meaning[];
    };
    const intentMap = new Map(intents.map(([source, raw, target]) => [linkIntentKey(source, raw), target]));
    const sourceIds = [...new Set(intents.map(([source]) => source))];
    return {
      notes: notes.map(({ id, title, subdir, filename }) => ({ id, title, subdir, ...(filename && { filename }) })),
      links: { sessionId, keepsOthers, intentMap, sourceIds },
    };
  } catch {
    // It was being written when the application ended, so nothing had changed yet.
    return null;
  }
}
