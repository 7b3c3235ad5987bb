import { fileNameOf, folderOf } from "../../../../shared/fs/paths";
import { Slices } from "../../../../shared/slices";
import { LinkMaintenance } from "../../../note/links/link-maintenance";
import type { LinkResolutionPort } from "../../../note/links/ports";
import { readTitleFirst } from "../../../note/links/wikilinks";
import { noteTitleKey } from "../../../note/title-key";
import { FileNames } from "../../index/file-names";
import { baseNameOf, notePath } from "../../index/path-rules";
import type { FileKey, NoteMeta } from "../../index/records";
import { pathAfterMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { PlannedMove } from "../operations/file-operations";
import { areReferencesUnknown } from "../references/late-references";
import { affectedSources } from "../references/reference-follower";
import { PrivateNames } from "../workspace/private-names";
import { changesOf, planLinks } from "./link-follower";
import { linkMaintenancePorts } from "./link-upkeep";
import { findKeptLinks, guardedPort } from "./private-links";

/**
 * The notes that others see, and whose links would tell them new names of what they don't have if they followed these moves.
 * While the references of a large vault are being looked up, some may be missing.
 */
export async function findTellingNotes(
  data: DataLayerInternals,
  moves: readonly PlannedMove[],
): Promise<readonly FileKey[]> {
  const names = await PrivateNames.of(data, moves);
  if (!names.areNeeded || moves.length === 0) return [];
  const kept = await findTellingLinks(data, moves, names);
  if (!areReferencesUnknown(data)) {
    for (const record of await affectedSources(data, moves, ({ source }) => names.seenOwnerOf(source) !== null)) {
      await names.without(record);
    }
  }
  return [...new Set([...kept, ...names.kept])];
}

async function findTellingLinks(
  data: DataLayerInternals,
  moves: readonly PlannedMove[],
  names: PrivateNames,
): Promise<readonly FileKey[]> {
  const { files, names: given, isRenamed } = changesOf(data, moves);
  const after = new FilesAfter(data, moves);
  const isSeen = (key: FileKey) => {
    const file = after.file(key);
    return file !== null && names.isSeen(file);
  };
  const plan = await planLinks(data, files, given, isRenamed, isSeen);
  const changed = new Set(files.map(({ id }) => id));
  // Links to other files may need a folder to go on leading there. That is no matter of this question.
  const intents = plan?.intents.filter(([, , target]) => changed.has(target)) ?? [];
  if (!plan || intents.length === 0) return [];
  await after.learn([...given, ...intents.flatMap(([, , target]) => namesOf(data.index.getFile(target)))]);
  const port: LinkResolutionPort = {
    resolveTitleNow: (name) => after.names.lookup(name),
    resolveWikilinkNow(source, link) {
      const { target } = readTitleFirst(link, (name) => after.names.lookup(name) !== null);
      const found = after.names.lookup(target.trim());
      const isTheirs = (key: FileKey) => names.has(after.file(source)!, after.file(key)!);
      return found === null || isTheirs(found) ? found : (after.names.lookupAmong(target.trim(), isTheirs) ?? found);
    },
  };
  const ports = linkMaintenancePorts(data);
  const notes = {
    ...ports.notes,
    getNoteMeta: after.file,
    listNotesByTitle: (title: string) => [...after.names.withTitle(title)].flatMap((key) => after.file(key) ?? []),
  };
  const maintenance = new LinkMaintenance({ ...ports, notes, warn: () => {} });
  const links = { names, port, fileOf: after.file };
  const decideWith = (each: LinkResolutionPort) => maintenance.decideForChangedFiles(files, each, plan.keepsOthers);
  const decisions = { decide: decideWith(guardedPort(port, links)), follow: decideWith(port) };
  return (await findKeptLinks(intents, links, decisions)).map(([source]) => source);
}

/** The Markdown files of the vault as they are after some moves. */
class FilesAfter {
  /** Finds those files by what links call them of which `learn` has heard. */
  readonly names = new FileNames((key) => this.file(key));
  private readonly titles: ReadonlyMap<string, string>;

  constructor(
    private readonly data: DataLayerInternals,
    private readonly moves: readonly PlannedMove[],
  ) {
    this.titles = new Map(moves.flatMap(({ from, title }) => (title === undefined ? [] : [[from, title] as const])));
  }

  readonly file = (key: FileKey): NoteMeta | null => {
    const file = this.data.index.getFile(key);
    if (!file) return null;
    const path = notePath(file);
    const to = pathAfterMoves(path, this.moves);
    const title = this.titles.get(path) ?? file.title;
    return to === path && title === file.title
      ? file
      : { ...file, title, subdir: folderOf(to), filename: fileNameOf(to) };
  };

  /** All files that bear one of these names then. */
  async learn(wanted: readonly string[]): Promise<void> {
    const keys = new Set(wanted.map(noteTitleKey));
    const slices = new Slices();
    for (const { id } of this.data.listFiles()) {
      if (slices.due()) await slices.rest();
      const file = this.file(id);
      if (namesOf(file).some((name) => keys.has(noteTitleKey(name)))) this.names.replace(id, null, file);
    }
  }
}

function namesOf(file: NoteMeta | null): readonly string[] {
  return file ? [file.title, baseNameOf(file.filename)] : [];
}
