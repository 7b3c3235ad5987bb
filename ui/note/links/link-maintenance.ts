import { withoutMarkdownEnding } from "../../../shared/fs/paths";
import { headingFinder, linkableHeading } from "../text/headings";
import { noteTitleKey } from "../title-key";
import type { HeadingRename } from "./heading-renames";
import {
  isLinkableTitle,
  replaceLinkAlias,
  replaceLinkBlock,
  replaceLinkHeading,
  replaceLinkTarget,
} from "./link-text";
import type {
  LinkedNotes,
  LinkIndex,
  LinkResolutionPort,
  LinkRewritePort,
  LinkRewriteProgress,
  LinkRewriteResult,
} from "./ports";
import type { LinkedNoteMeta, WikilinkOccurrence } from "./records";
import {
  captureLinkIntents,
  emptyRewriteResult,
  HEADING_RENAME_ORIGIN,
  type LinkIntentMap,
  type LinkRewriteDecision,
  type LinkRewriteFunction,
  type LinkWarning,
  resolveLinkNow,
  rewriteLinksInSources,
} from "./source-rewrites";
import { parseWikilinkTarget, readTitleFirst, shortestFolderQualifier } from "./wikilinks";

export interface LinkMaintenancePorts {
  readonly index: LinkIndex;
  readonly notes: LinkedNotes;
  readonly warn: LinkWarning;
  readonly createSessionId: () => string;
}

export interface LinkMaintenanceOptions {
  readonly sessionId?: string;
  readonly progress?: LinkRewriteProgress;
  /** Where the links led before the change. Without it they are looked up now, which is too late after a rename. */
  readonly intentMap?: LinkIntentMap;
  /** Notes to look at besides those that link to the changed one. */
  readonly extraSources?: Iterable<string>;
  readonly sourceAllowlist?: Iterable<string>;
  /** Looks at exactly these notes. The caller knows them from before the change. */
  readonly sourceIds?: readonly string[];
  /** Gives a folder to links that would now lead to another note than they did. */
  readonly detectSideEffects?: boolean;
}

export interface NoteMove {
  readonly targetId: string;
  readonly oldSubdir: string;
  readonly newSubdir: string;
}

/** A file that has another title, name or folder now, as it was before. Its id is the one it has now. */
export type ChangedFile = Pick<LinkedNoteMeta, "id" | "title" | "subdir" | "filename">;

/** The links that a new note could capture by its title, as they were before it was there. */
export interface CreateDisambiguationSnapshot {
  readonly newId: string;
  readonly newTitle: string;
  readonly newSubdir: string;
  readonly intentMap: LinkIntentMap;
  readonly candidates: readonly string[];
}

/** Keeps the links of other notes leading to the notes they mean, through renames, moves and new notes. */
export class LinkMaintenance {
  constructor(private readonly ports: LinkMaintenancePorts) {}

  /** Remembers where the links of some notes lead now. To be called before a change. */
  captureLinkIntents(sourceIds: Iterable<string>, resolver: LinkResolutionPort): Map<string, string | null> {
    return captureLinkIntents(this.ports.index, sourceIds, resolver);
  }

  captureTitleLinkIntents(
    newId: string,
    newTitle: string,
    newSubdir: string,
    resolver: LinkResolutionPort,
  ): CreateDisambiguationSnapshot {
    const candidates = this.ports.index.linkSourcesForTitle(newTitle);
    return { newId, newTitle, newSubdir, intentMap: this.captureLinkIntents(candidates, resolver), candidates };
  }

  /** The note has its new title already; the index tells it. */
  rewriteLinksForRename(
    targetId: string,
    oldTitle: string,
    newTitle: string,
    port: LinkRewritePort,
    options: LinkMaintenanceOptions = {},
  ): Promise<LinkRewriteResult> {
    const { subdir } = this.ports.notes.getNoteMeta(targetId) ?? { subdir: "" };
    return this.rewriteLinksForChangedFiles([{ id: targetId, title: oldTitle, subdir }], port, options, newTitle);
  }

  rewriteLinksForMove(
    targetId: string,
    oldSubdir: string,
    newSubdir: string,
    port: LinkRewritePort,
    options: LinkMaintenanceOptions = {},
  ): Promise<LinkRewriteResult> {
    return this.rewriteLinksForBatchMove([{ targetId, oldSubdir, newSubdir }], port, options);
  }

  rewriteLinksForRenameAndMove(
    targetId: string,
    change: { oldTitle: string; newTitle: string; oldSubdir: string; newSubdir: string },
    port: LinkRewritePort,
    options: LinkMaintenanceOptions = {},
  ): Promise<LinkRewriteResult> {
    const before = { id: targetId, title: change.oldTitle, subdir: change.oldSubdir };
    return this.rewriteLinksForChangedFiles([before], port, options, change.newTitle);
  }

  /** One run for several notes that changed their folder, so that a note with links to many is written once. */
  rewriteLinksForBatchMove(
    moves: readonly NoteMove[],
    port: LinkRewritePort,
    options: LinkMaintenanceOptions = {},
  ): Promise<LinkRewriteResult> {
    const files = moves.map(({ targetId, oldSubdir }) => {
      const { title = "" } = this.ports.notes.getNoteMeta(targetId) ?? {};
      return { id: targetId, title, subdir: oldSubdir };
    });
    return this.rewriteLinksForChangedFiles(files, port, options);
  }

  /**
   * Lets links follow files to what they are called now, and keeps others from being caught by them. Where the index
   * doesn't know a file, `title` is the new one.
   */
  rewriteLinksForChangedFiles(
    files: readonly ChangedFile[],
    port: LinkRewritePort,
    options: LinkMaintenanceOptions = {},
    title?: string,
  ): Promise<LinkRewriteResult> {
    const decide = this.decideForChangedFiles(files, port, options.detectSideEffects === true, title);
    return this.rewrite(
      files.map(({ id }) => id),
      port,
      options,
      decide,
    );
  }

  /** What becomes of each link. With `preserves`, those that mean other files may be given folders. */
  decideForChangedFiles(
    files: readonly ChangedFile[],
    port: LinkResolutionPort,
    preserves: boolean,
    title?: string,
  ): LinkRewriteFunction {
    const changed = new Map(files.map((file) => [file.id, file]));
    return (occurrence, sourceId, intent) => {
      const before = changed.get(intent ?? "");
      if (before) {
        const after = this.ports.notes.getNoteMeta(before.id) ?? { ...before, title: title ?? before.title };
        const link = readAsLinkTo(before, occurrence);
        const decision = ownRewrite(link, before, after, sourceId, port, preserves);
        if (decision) return decision;
      }
      if (!preserves || intent === null || resolveLinkNow(port, sourceId, occurrence) === intent) return null;
      return this.qualifyForPreservedTarget(occurrence, sourceId, intent, port);
    };
  }

  /** A new note took a title that links already used: they keep leading to the notes they meant. */
  preserveLinksForNewTitle(
    { newId, newTitle, intentMap, candidates }: CreateDisambiguationSnapshot,
    port: LinkRewritePort,
    options: Pick<LinkMaintenanceOptions, "sessionId" | "progress"> = {},
  ): Promise<LinkRewriteResult> {
    return this.rewriteLinksForRename(newId, newTitle, newTitle, port, {
      ...options,
      intentMap,
      extraSources: candidates,
      sourceAllowlist: candidates,
      detectSideEffects: true,
    });
  }

  async rewriteLinksForHeadingRenames(
    targetId: string,
    headings: readonly HeadingRename[],
    port: LinkRewritePort,
    options: Pick<LinkMaintenanceOptions, "sessionId" | "progress" | "sourceAllowlist"> & {
      /** By which links find their headings. Without it, they have to name them alone. */
      readonly oldBody?: string;
    } = {},
  ): Promise<LinkRewriteResult> {
    const sessionId = options.sessionId ?? this.ports.createSessionId();
    const renames = new Map(headings.map(({ oldText, newText }) => [oldText, newText]));
    const find = headingFinder(options.oldBody ?? headings.map(({ oldText }) => `# ${oldText}`).join("\n"));
    const linking = renames.size > 0 ? [...this.ports.index.getHeadingSources(targetId)] : [];
    // A note's links to itself are no backlinks.
    if (renames.size > 0 && this.linksToOwnHeading(targetId)) linking.push(targetId);
    const sourceIds = allowedOnly(new Set(linking), options.sourceAllowlist);
    if (sourceIds.length === 0) return emptyRewriteResult(sessionId);
    const { progress } = options;
    const { warn } = this.ports;
    return rewriteLinksInSources(
      { sourceIds, intentMap: new Map(), port, sessionId, progress, origin: HEADING_RENAME_ORIGIN, warn },
      (occurrence, sourceId) => {
        const link = readAsLinkTo(this.ports.notes.getNoteMeta(targetId) ?? { title: "" }, occurrence);
        const { heading, block } = link;
        if (heading === undefined || block !== undefined) return null;
        const named = find(heading).map(({ text }) => text);
        if (!named.some((text) => renames.has(text)) || resolveLinkNow(port, sourceId, occurrence) !== targetId) {
          return null;
        }
        const written = named.length > 1 ? heading.split("#") : [heading];
        const follow = (toText: (newText: string) => string) =>
          written.map((part, at) => (renames.has(named[at]!) ? toText(renames.get(named[at]!)!) : part)).join("#");
        const newRaw =
          replaceLinkHeading(
            link.raw,
            follow((text) => text),
            link,
          ) ?? replaceLinkHeading(link.raw, follow(linkableHeading), link);
        return newRaw === null ? null : { newRaw, isSideEffect: false };
      },
    );
  }

  /** Lets links to parts of a note name them by ids. `idOf` gives the id for a link, or null where it stays. */
  rewriteLinksToParts(
    targetId: string,
    idOf: (link: WikilinkOccurrence) => string | null,
    port: LinkRewritePort,
    { sessionId }: { readonly sessionId: string },
  ): Promise<LinkRewriteResult> {
    const { index, notes, warn } = this.ports;
    // A note's links to itself are no backlinks.
    const sourceIds = new Set([...index.getBacklinkSources(targetId), targetId]);
    return rewriteLinksInSources({ sourceIds, intentMap: new Map(), port, sessionId, warn }, (occurrence, sourceId) => {
      const link = readAsLinkTo(notes.getNoteMeta(targetId) ?? { title: "" }, occurrence);
      const id = idOf(link);
      if (id === null || resolveLinkNow(port, sourceId, occurrence) !== targetId) return null;
      return { newRaw: replaceLinkBlock(link.raw, id, link), isSideEffect: false };
    });
  }

  linksToOwnHeading(noteId: string): boolean {
    const links = this.ports.index.getOutgoingLinks(noteId);
    return links.some(({ targetId, fragment }) => targetId === noteId && fragment.kind === "heading");
  }

  private rewrite(
    targetIds: readonly string[],
    port: LinkRewritePort,
    options: LinkMaintenanceOptions,
    decide: LinkRewriteFunction,
  ): Promise<LinkRewriteResult> {
    const sourceIds = options.sourceIds ?? this.sourcesOf(targetIds, options);
    const intentMap = options.intentMap ?? this.captureLinkIntents(sourceIds, port);
    const { progress, sessionId = this.ports.createSessionId() } = options;
    const { warn } = this.ports;
    const given = { sourceIds, intentMap, needsIntent: true, port, sessionId, progress, warn };
    return rewriteLinksInSources(given, decide);
  }

  private sourcesOf(targetIds: readonly string[], options: LinkMaintenanceOptions): string[] {
    const linking = targetIds.flatMap((targetId) => [...this.ports.index.getBacklinkSources(targetId)]);
    return allowedOnly(new Set([...linking, ...(options.extraSources ?? [])]), options.sourceAllowlist);
  }

  /**
   * Gives a link that would no longer lead where it did the shortest folder that tells its note from its namesakes.
   * Those in its own folder it can only be told from by the name of its file.
   */
  private qualifyForPreservedTarget(
    occurrence: WikilinkOccurrence,
    sourceId: string,
    intent: string,
    port: LinkResolutionPort,
  ): LinkRewriteDecision | null {
    const { notes, warn } = this.ports;
    const note = notes.getNoteMeta(intent);
    if (!note) return null;
    const link = readAsLinkTo(note, occurrence);
    const namesakes = notes.listNotesByTitle(note.title).filter(({ id }) => id !== intent);
    const folder = shortestFolderQualifier(note, namesakes);
    const nameForm = nameFormOf(link, note);
    const short = folder === null || nameForm !== "title" ? [] : [`${folder}/${note.title}`];
    const paths = [...short, ...pathsTo(note, nameForm, 0)];
    const leadsThere = (each: string) => leadsTo(each, note, sourceId, port);
    const mayBeSaid = maySay(port, sourceId, intent, link);
    const path = paths.find((each) => mayBeSaid(each) && leadsThere(each));
    if (path === undefined) {
      if (paths.some(leadsThere)) return null;
      warn("no folder tells the link's note from its namesakes; link unchanged", { noteId: intent, title: note.title });
      return null;
    }
    const newRaw = replaceLinkTarget(link.raw, path, link);
    return newRaw === null ? null : { newRaw, isSideEffect: true };
  }
}

/** Whether a link names this title or file name, with or without folders before it. A title may hold slashes itself. */
function isNamed(target: string, name: string): boolean {
  const own = target.split("/").slice(-name.split("/").length);
  return noteTitleKey(own.join("/")) === noteTitleKey(name);
}

type NamedFile = Pick<LinkedNoteMeta, "title" | "filename">;

/** A link whose note is known, read with the whole of its name: that may hold "#" or "^" itself. */
function readAsLinkTo({ title, filename = "" }: NamedFile, occurrence: WikilinkOccurrence): WikilinkOccurrence {
  const names = [title, filename, withoutMarkdownEnding(filename)];
  return readTitleFirst(occurrence, (target) => names.some((name) => isNamed(target, name)));
}

/** By what a link names its file. A title that is also the name of the file counts as the title. */
type NameForm = "title" | "file" | "file with ending";

function nameFormOf({ target }: WikilinkOccurrence, { title, filename }: NamedFile): NameForm {
  if (filename === undefined || isNamed(target, title)) return "title";
  if (isNamed(target, filename)) return "file with ending";
  return isNamed(target, withoutMarkdownEnding(filename)) ? "file" : "title";
}

/**
 * What a link can write to reach a file, the best first: named as before, after as many folders as the link had, and
 * more of them where that leads elsewhere. In the last ones, a slash in front stands for the root of the vault.
 */
function pathsTo({ title, subdir, filename }: LinkedNoteMeta, form: NameForm, depth: number): string[] {
  const folders = subdir.split("/").filter((segment) => segment !== "");
  const fileNames = filename === undefined ? [] : [withoutMarkdownEnding(filename), filename];
  const names = {
    title: [title, ...(isLinkableTitle(title) ? [] : fileNames)],
    file: fileNames,
    "file with ending": fileNames.toReversed(),
  }[form];
  const paths = names.flatMap((name) => {
    const counts = Array.from({ length: Math.max(1, folders.length - depth + 1) }, (_, more) => depth + more);
    return counts.map((count) => [...(count > 0 ? folders.slice(-count) : []), name].join("/"));
  });
  return [...paths, ...fileNames.map((name) => `${subdir}/${name}`)];
}

/** Tells what a link may say of its note. */
function maySay(
  port: LinkResolutionPort,
  sourceId: string,
  targetId: string,
  link: WikilinkOccurrence,
): (text: string) => boolean {
  return (text) => port.maySay?.(sourceId, targetId, link, text) ?? true;
}

/** Whether a link of a file leads there. Of several notes of one title, that depends on who sees the file. */
function leadsTo(path: string, { id }: LinkedNoteMeta, sourceId: string, port: LinkResolutionPort): boolean {
  return isLinkableTitle(path) && resolveLinkNow(port, sourceId, parseWikilinkTarget(path)) === id;
}

/** Lets a link follow its file. Null where it names it rightly already, or may not say where that is. */
function ownRewrite(
  link: WikilinkOccurrence,
  before: ChangedFile,
  after: LinkedNoteMeta,
  sourceId: string,
  port: LinkResolutionPort,
  preserves: boolean,
): LinkRewriteDecision | null {
  // `[[#Heading]]` leads into its own note under any title.
  if (link.target.trim() === "") return null;
  const depth = depthOf(link, before);
  const form = nameFormOf(link, before);
  const paths = pathsTo(after, form, depth);
  const first = paths[0]!;
  const leadsThere = (each: string) => leadsTo(each, after, sourceId, port);
  // Without leave to give links folders, a title stands alone, whichever note it leads to.
  const mayStandAlone = depth === 0 && !preserves && isLinkableTitle(first) && !first.includes("/");
  const wanted = mayStandAlone ? first : (paths.find(leadsThere) ?? first);
  const mayBeSaid = maySay(port, sourceId, before.id, link);
  // The name alone may do, without its folders.
  const path = mayBeSaid(wanted) ? wanted : pathsTo(after, form, 0).find((each) => mayBeSaid(each) && leadsThere(each));
  if (path === undefined) return null;
  const isSameName = form === "title" ? before.title === after.title : before.filename === after.filename;
  // How somebody wrote a name that stays is theirs.
  if (isSameName && noteTitleKey(path) === noteTitleKey(link.target)) return null;
  const newRaw = replaceLinkTarget(link.raw, path, link);
  if (newRaw === null) return null;
  // A link that has to name the file, as with a slash in the title, shows the title as its alias.
  const showsTitle = link.alias === before.title && mayBeSaid(after.title);
  return { newRaw: showsTitle ? replaceLinkAlias(newRaw, after.title) : newRaw, isSideEffect: false };
}

/** How many folders a link names before its file. */
function depthOf({ target }: WikilinkOccurrence, { title }: NamedFile): number {
  return segmentsOf(target) - (isNamed(target, title) ? segmentsOf(title) : 1);
}

function segmentsOf(name: string): number {
  return name.split("/").filter((segment) => segment.trim() !== "").length;
}

function allowedOnly(sourceIds: ReadonlySet<string>, allowlist: Iterable<string> | undefined): string[] {
  const allowed = allowlist && new Set(allowlist);
  return [...sourceIds].filter((sourceId) => allowed?.has(sourceId) ?? true);
}
