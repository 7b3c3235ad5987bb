import { messageOf } from "../../../../shared/error-message";
import { fileNameOf, isInFolder, isMarkdownPath } from "../../../../shared/fs/paths";
import { keepLast } from "../../../../shared/keep-last";
import type { SyncedPathChange } from "../../../records/sync/synced-vault";
import { createIndexChangeBatch } from "../../index/change-batch";
import { isWithheld } from "../../index/withheld";
import type { ReferenceResolutionContext } from "../../references/ports";
import type { ReferenceSource, ReferenceSourceRecord } from "../../references/records";
import { planReferenceRepair } from "../../references/repair-plan";
import { resolveRecordReferences } from "../../references/resolve-target";
import type { DataLayerInternals } from "../internals";
import { inLinkTurn } from "../links/link-turns";
import { applyReferenceRewrite, REFERENCE_REPAIR_ORIGIN } from "./reference-rewrites";

/** A file that somebody else has put into a shared folder, or given another name there, and when. */
interface Newcomer {
  readonly path: string;
  readonly since: number;
}

/** By then, what was typed is in the note's file. */
const SAVED_MS = 5000;
/** So many notes that came last are remembered. */
const MAX_ARRIVALS = 1000;

/** Which notes sync has written since the vault was opened, and when. Everything else in them was written here. */
class Arrivals {
  private readonly notes = new Map<string, number>();

  constructor(private readonly begunAt: number) {}

  note(path: string, at: number): void {
    keepLast(this.notes, path, at, MAX_ARRIVALS);
  }

  /** Whether nothing has come of a note since a time. False if nobody knows any more. */
  hasNone(path: string, since: number): boolean {
    return since >= this.begunAt && this.notes.size < MAX_ARRIVALS && !((this.notes.get(path) ?? 0) >= since);
  }
}

const arrivals = new WeakMap<DataLayerInternals, Arrivals>();

/** To be called when a vault opens, and whenever sync has written in it. */
function arrivalsOf(data: DataLayerInternals): Arrivals {
  const known = arrivals.get(data) ?? new Arrivals(data.now());
  arrivals.set(data, known);
  return known;
}

/**
 * Somebody else's picture may have the name of another one here, which notes show by that name alone. Those that only
 * their owner sees go on to show theirs. Never waits, since sync has the turns of the files.
 */
export function keepFilesShown(data: DataLayerInternals, changes: readonly SyncedPathChange[]): void {
  const arrived = arrivalsOf(data);
  for (const change of changes) {
    if (change.kind === "upsert" && isMarkdownPath(change.path)) arrived.note(change.path, data.now());
  }
  const newcomers = changes.flatMap((change): Newcomer[] => {
    if (change.kind === "delete" || change.othersSince === undefined) return [];
    const path = change.kind === "move" ? change.to : change.path;
    if (isMarkdownPath(path) || !data.index.hasAssetNamesake(path)) return [];
    return [{ path, since: change.othersSince }];
  });
  if (newcomers.length === 0 || !data.workspace.isPersonal || !data.deps.listSharedFolders) return;
  const keep = () =>
    inLinkTurn(data, () => nameOwnFilesInFull(data, newcomers)).catch((error) =>
      console.warn("Notes may show files of others that are called like theirs:", messageOf(error)),
    );
  // Somebody may have shown theirs a moment ago, in a note that is yet to be saved.
  void keep().then(() => setTimeout(keep, SAVED_MS));
}

async function nameOwnFilesInFull(data: DataLayerInternals, newcomers: readonly Newcomer[]): Promise<void> {
  const folders = (await data.deps.listSharedFolders?.(data)) ?? [];
  const references = data._referenceSources();
  await references.ensurePrepared();
  const context = await data._referenceResolution();
  const batch = createIndexChangeBatch(REFERENCE_REPAIR_ORIGIN);
  for (const { path, since } of newcomers) {
    const before = vaultWithout(path, context);
    for (const source of references.index.dependingOnPath(path)) {
      const record = references.index.get(source);
      if (!record || !isOwnSince(data, record.source, folders, since)) continue;
      const past = resolveRecordReferences(record, before);
      if (!past) continue;
      const moves = filesCalledLike(path, past).map((own) => ({ from: own, to: own }));
      await applyReferenceRewrite(data, planReferenceRepair(past, moves), [], batch).catch((error: unknown) =>
        console.warn(`Links in ${source} may lead to another file: ${messageOf(error)}`),
      );
    }
  }
  await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
}

/** The vault as it was before a file came. */
function vaultWithout(file: string, now: ReferenceResolutionContext): ReferenceResolutionContext {
  return {
    ...now,
    exists: (path) => path !== file && now.exists(path),
    findInAnyCase(path) {
      const found = now.findInAnyCase?.(path) ?? null;
      return found === file ? null : found;
    },
    assetCandidates: (name) => now.assetCandidates(name).filter((path) => path !== file),
  };
}

/**
 * Whether a note is its owner's alone, and nothing has come of it since before the file was anywhere: what was written later on
 * another computer may mean the file.
 */
function isOwnSince(
  data: DataLayerInternals,
  { ownerPath }: ReferenceSource,
  folders: readonly string[],
  since: number,
): boolean {
  const note = data.index.getNoteMetaByPath(ownerPath);
  if (!note || (note.lastModified >= since && !arrivalsOf(data).hasNone(ownerPath, since))) return false;
  return isWithheld(note) || !folders.some((folder) => isInFolder(ownerPath, folder));
}

function filesCalledLike(path: string, { references }: ReferenceSourceRecord): readonly string[] {
  const name = fileNameOf(path).toLowerCase();
  const files = references.flatMap(({ target, resolution }) =>
    target.kind === "path" && resolution !== "missing" && fileNameOf(target.path).toLowerCase() === name
      ? [target.path]
      : [],
  );
  return [...new Set(files)];
}
