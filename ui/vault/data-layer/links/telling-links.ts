/*
 * Finds out, before files move, which notes would give away a new name through a link or another
 * reference. For links it rehearses the usual update: `FilesAfter` describes each file as it will
 * be, and a resolution port looks names up among those descriptions. `LinkMaintenance` then
 * decides twice, with and without the guard for private names, and `findKeptLinks` works out from
 * both which links have to stay as they are. Other references are passed to `PrivateNames`, which
 * gathers their notes in `kept`. The moves themselves aren't carried out here.
 */
import { messageOf } from "../../../../shared/error-message";
import { fileNameOf, folderOf } from "../../../../shared/fs/paths";
import { Slices } from "../../../../shared/slices";
import { LinkMaintenance } from "../../../note/links/link-maintenance";
import type { LinkResolutionPort } from "../../../note/links/ports";
import { resolveLinkNow } from "../../../note/links/source-rewrites";
import { parseWikilinkTarget, readTitleFirst } from "../../../note/links/wikilinks";
import { noteTitleKey } from "../../../note/title-key";
import { FileNames } from "../../index/file-names";
import { baseNameOf, notePath } from "../../index/path-rules";
import type { FileKey, NoteMeta } from "../../index/records";
import { pathAfterMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { PlannedMove } from "../operations/file-operations";
import { areReferencesUnknown } from "../references/late-references";
import { withTargets } from "../references/other-targets";
import { whenKnown } from "../references/reference-follower";
import { PrivateNames } from "../workspace/private-names";
import { linkMaintenancePorts } from "./link-upkeep";
import { findKeptLinks, guardedPort, type Intent } from "./private-links";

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
  const folders = new Set(data.index.listFolders());
  // Of single files, it is known what links to them. Many files of a folder may have no link from where others see it.
  const isFolder = moves.some(({ from }) => folders.has(from));
  const kept = await findTellingLinks(data, moves, names, isFolder);
  if (!areReferencesUnknown(data)) await findTellingReferences(data, moves, names, isFolder);
  // A note can turn up through its links and through its references, and several times among the
  // links, so duplicates are removed here.
  return [...new Set([...kept, ...names.kept])];
}

/** `names` hears of them. */
async function findTellingReferences(
  data: DataLayerInternals,
  moves: readonly PlannedMove[],
  names: PrivateNames,
  isFolder: boolean,
): Promise<void> {
  const references = data._referenceSources();
  // If the lookup fails, the work goes on with the references known so far, and the answer may
  // lack some notes.
  await whenKnown(references).catch((error: unknown) => {
    console.warn("Not all references to files that are about to move are known", messageOf(error));
  });
  const { index } = references;
  const places = moves.flatMap(({ from }) => [from, ...data.namesInNotes(from)]);
  const slices = new Slices();
  // For a folder every record is examined, otherwise just those that the moved paths affect. The
  // records are copied first, because the index may change while the loop rests.
  for (const record of isFolder ? [...index.records()] : index.affectedByMoves(places.map((from) => ({ from })))) {
    if (slices.due()) await slices.rest();
    // A reference in a file that others don't see can't tell them anything.
    if (!names.seenOwnerOf(record.source)) continue;
    // The result isn't needed. The call is made for what `names` notes down in `kept` while it
    // checks the targets.
    await names.without(withTargets(record, (path) => data.fileMeantBy(record.source.ownerPath, path)));
  }
}

async function findTellingLinks(
  data: DataLayerInternals,
  moves: readonly PlannedMove[],
  names: PrivateNames,
  isFolder: boolean,
): Promise<readonly FileKey[]> {
  const { index, deps } = data;
  // Without automatic updates no link follows a move, so none can give a name away. A setting that
  // is absent counts as on.
  if (deps.settings?.get("wikilinks.autoUpdate") === false) return [];
  const after = new FilesAfter(data, moves);
  const present = data._refactorDeps();
  const files = new Map<FileKey, NoteMeta>();
  const intents: Intent[] = [];
  const slices = new Slices();
  const linked = moves.map(({ from }) => index.links.getBacklinkSources(index.getFileKey(from) ?? ""));
  // For single files the backlinks are enough. With a folder among the moves, every file is
  // searched for links.
  const sources = isFolder ? data.listFiles().map(({ id }) => id) : new Set(linked.flatMap((keys) => [...keys]));
  for (const source of sources) {
    if (slices.due()) await slices.rest();
    // Judged by where the source lies after the moves, since it may itself be moved into or out of
    // sight.
    if (!names.isSeen(after.file(source)!)) continue;
    for (const raw of index.links.getOutgoingLinkMap(source).keys()) {
      if (slices.due()) await slices.rest();
      const target = resolveLinkNow(present, source, parseWikilinkTarget(raw));
      const file = target === null ? null : index.getFile(target);
      // `file` returns the index's own object when a move changes neither path nor title, so
      // identity means that this target stays as it is and its links need no update.
      if (!file || after.file(file.id) === file) continue;
      files.set(file.id, file);
      intents.push([source, raw, file.id]);
    }
  }
  if (intents.length === 0) return [];
  // Has to come before any lookup, as `names` finds just what it has learned. Old names matter
  // because another file may answer to them after the move, new ones because another file may
  // already bear them.
  await after.learn([...files.keys()].flatMap((key) => [...namesOf(index.getFile(key)), ...namesOf(after.file(key))]));
  const port: LinkResolutionPort = {
    resolveTitleNow: (name) => after.names.lookup(name),
    resolveWikilinkNow(source, link) {
      const { target } = readTitleFirst(link, (name) => after.names.lookup(name) !== null);
      const found = after.names.lookup(target.trim());
      // A target that those who see the source don't have gives way to a namesake that they do
      // have. If two notes are called "Plan" and the lookup finds the one they lack, the link is
      // taken to mean the other; without such a namesake the first find stands.
      const isTheirs = (key: FileKey) => names.has(after.file(source)!, after.file(key)!);
      return found === null || isTheirs(found) ? found : (after.names.lookupAmong(target.trim(), isTheirs) ?? found);
    },
  };
  const ports = linkMaintenancePorts(data);
  // The maintenance must read titles and places as they will be, so these two lookups replace
  // those of the live index.
  const notes = {
    ...ports.notes,
    getNoteMeta: after.file,
    listNotesByTitle: (title: string) => [...after.names.withTitle(title)].flatMap((key) => after.file(key) ?? []),
  };
  const maintenance = new LinkMaintenance({ ...ports, notes, warn: () => {} });
  const links = { names, port, fileOf: after.file };
  const preserves = deps.settings?.get("wikilinks.preserveLinkIntent") !== false;
  const decideWith = (each: LinkResolutionPort) =>
    maintenance.decideForChangedFiles([...files.values()], each, preserves);
  // The same files are decided under both ports: `decide` with private names guarded, `follow` as
  // if nobody had to be kept from them.
  const decisions = { decide: decideWith(guardedPort(port, links)), follow: decideWith(port) };
  return (await findKeptLinks(intents, links, decisions)).map(([source]) => source);
}

/** The Markdown files of the vault as they are after some moves. */
class FilesAfter {
  /** Finds those files by what links call them of which `learn` has heard. */
  readonly names = new FileNames((key) => this.file(key));
  /**
   * Keyed by the path before the move. Moves without a title aren't in it, and their files keep
   * the title they have.
   */
  private readonly titles: ReadonlyMap<string, string>;

  constructor(
    private readonly data: DataLayerInternals,
    private readonly moves: readonly PlannedMove[],
  ) {
    this.titles = new Map(moves.flatMap(({ from, title }) => (title === undefined ? [] : [[from, title] as const])));
  }

  /**
   * A moved file is described by a copy, so the index keeps its own record. If the folder "Work"
   * moves to "Archive", "Work/Plan.md" gets the subdir "Archive" and keeps the filename "Plan.md".
   * It is an arrow function because it is handed on without its object.
   */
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
    // Compared by title key, as links are, so a different spelling of the same key is learned as
    // well.
    const keys = new Set(wanted.map(noteTitleKey));
    const slices = new Slices();
    for (const { id } of this.data.listFiles()) {
      if (slices.due()) await slices.rest();
      const file = this.file(id);
      if (namesOf(file).some((name) => keys.has(noteTitleKey(name)))) this.names.replace(id, null, file);
    }
  }
}

/**
 * A link can call a file by its title or by its filename without extension, and the two may
 * differ. No file gives no names.
 */
function namesOf(file: NoteMeta | null): readonly string[] {
  return file ? [file.title, baseNameOf(file.filename)] : [];
}
