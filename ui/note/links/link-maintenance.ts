import { fileNameOf } from "../../../shared/fs/paths";
import { noteTitleKey } from "../title-key";
import type { HeadingRename } from "./heading-renames";
import { replaceLinkHeading, replaceLinkTarget } from "./link-text";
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
import { readTitleFirst, shortestFolderQualifier } from "./wikilinks";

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
    const note = this.ports.notes.getNoteMeta(targetId) ?? { id: targetId, title: newTitle, subdir: "" };
    const qualify = options.detectSideEffects === true ? this.makeSideEffectQualifier(targetId, newTitle, port) : null;
    return this.rewrite([targetId], port, options, (occurrence, sourceId, intent) => {
      if (intent !== targetId) return qualify?.(occurrence, sourceId, intent) ?? null;
      const link = readAsLinkTo(oldTitle, occurrence);
      return ownRewrite(link, this.pathTo(note, depthOf(link), port, options));
    });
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
    { oldTitle, newTitle, newSubdir }: { oldTitle: string; newTitle: string; oldSubdir: string; newSubdir: string },
    port: LinkRewritePort,
    options: LinkMaintenanceOptions = {},
  ): Promise<LinkRewriteResult> {
    const note = { id: targetId, title: newTitle, ...this.ports.notes.getNoteMeta(targetId), subdir: newSubdir };
    const qualify = options.detectSideEffects === true ? this.makeSideEffectQualifier(targetId, newTitle, port) : null;
    return this.rewrite([targetId], port, options, (occurrence, sourceId, intent) => {
      if (intent !== targetId) return qualify?.(occurrence, sourceId, intent) ?? null;
      const link = readAsLinkTo(oldTitle, occurrence);
      return ownRewrite(link, this.pathTo(note, depthOf(link), port, options));
    });
  }

  /** One run for several notes that changed their folder, so that a note with links to many is written once. */
  rewriteLinksForBatchMove(
    moves: readonly NoteMove[],
    port: LinkRewritePort,
    options: LinkMaintenanceOptions = {},
  ): Promise<LinkRewriteResult> {
    const moved = new Map<string, LinkedNoteMeta>();
    /** By title: thousands of notes may move, and every link is asked for its namesakes. */
    const qualifiers = new Map<string, LinkRewriteFunction>();
    for (const { targetId, newSubdir } of moves) {
      const { title = "", filename } = this.ports.notes.getNoteMeta(targetId) ?? {};
      moved.set(targetId, { id: targetId, title, subdir: newSubdir, ...(filename !== undefined && { filename }) });
      if (options.detectSideEffects !== true || title === "") continue;
      qualifiers.set(noteTitleKey(title), this.makeSideEffectQualifier(targetId, title, port, false));
    }
    return this.rewrite([...moved.keys()], port, options, (occurrence, sourceId, intent) => {
      const own = moved.get(intent ?? "");
      // A link by title alone doesn't care where its note is.
      const follows = own && occurrence.qualified && own.title !== "";
      const link = follows ? readAsLinkTo(own.title, occurrence) : occurrence;
      const decision = follows ? ownRewrite(link, this.pathTo(own, depthOf(link), port, options)) : null;
      return decision ?? qualifiers.get(namedTitleKey(occurrence))?.(occurrence, sourceId, intent) ?? null;
    });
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
    options: Pick<LinkMaintenanceOptions, "sessionId" | "progress" | "sourceAllowlist"> = {},
  ): Promise<LinkRewriteResult> {
    const sessionId = options.sessionId ?? this.ports.createSessionId();
    const renames = new Map(headings.map(({ oldText, newText }) => [oldText, newText]));
    const linking = [...renames.keys()].flatMap((heading) =>
      this.ports.index.listFragmentBacklinks(targetId, "heading", heading).map(({ source }) => source.id),
    );
    // A note's links to itself are no backlinks.
    if (renames.size > 0 && this.linksToOwnHeading(targetId)) linking.push(targetId);
    const sourceIds = allowedOnly(new Set(linking), options.sourceAllowlist);
    if (sourceIds.length === 0) return emptyRewriteResult(sessionId);
    const { progress } = options;
    const { warn } = this.ports;
    return rewriteLinksInSources(
      { sourceIds, intentMap: new Map(), port, sessionId, progress, origin: HEADING_RENAME_ORIGIN, warn },
      (occurrence, sourceId) => {
        const link = readAsLinkTo(this.ports.notes.getNoteMeta(targetId)?.title ?? "", occurrence);
        const newHeading = link.block === undefined ? renames.get(link.heading ?? "") : undefined;
        if (newHeading === undefined || resolveLinkNow(port, sourceId, occurrence) !== targetId) return null;
        const newRaw = replaceLinkHeading(link.raw, newHeading, link);
        return newRaw === null ? null : { newRaw, isSideEffect: false };
      },
    );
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
    return rewriteLinksInSources({ sourceIds, intentMap, port, sessionId, progress, warn: this.ports.warn }, decide);
  }

  private sourcesOf(targetIds: readonly string[], options: LinkMaintenanceOptions): string[] {
    const linking = targetIds.flatMap((targetId) => [...this.ports.index.getBacklinkSources(targetId)]);
    return allowedOnly(new Set([...linking, ...(options.extraSources ?? [])]), options.sourceAllowlist);
  }

  /**
   * What a link writes to reach a note: its title after as many folders as the link had. More of them are added
   * when that leads elsewhere and links may be given folders.
   */
  private pathTo(
    note: LinkedNoteMeta,
    depth: number,
    port: LinkRewritePort,
    { detectSideEffects }: LinkMaintenanceOptions,
  ): string {
    const folders = note.subdir.split("/").filter((segment) => segment !== "");
    const pathOf = (count: number) => [...(count > 0 ? folders.slice(-count) : []), note.title].join("/");
    const first = pathOf(depth);
    if (depth === 0 && detectSideEffects !== true) return first;
    for (let count = depth; count <= folders.length; count += 1) {
      if (port.resolveTitleNow(pathOf(count)) === note.id) return pathOf(count);
    }
    const exact = pathsOfFile(note).find((path) => port.resolveTitleNow(path) === note.id);
    return exact ?? (depth > 0 ? pathOf(folders.length) : first);
  }

  /**
   * Finds links that name `title` and would no longer lead where they did, and gives them the shortest folder that
   * tells their note from its namesakes. Those in its own folder it can only be told from by the name of its file.
   */
  private makeSideEffectQualifier(
    targetId: string,
    title: string,
    port: LinkRewritePort,
    skipIntentEqualsTarget = true,
  ): LinkRewriteFunction {
    const titleKey = noteTitleKey(title);
    return (occurrence, sourceId, intent) => {
      if (namedTitleKey(occurrence) !== titleKey) return null;
      if (intent === null || (skipIntentEqualsTarget && intent === targetId)) return null;
      if (resolveLinkNow(port, sourceId, occurrence) === intent) return null;
      return this.qualifyForPreservedTarget(occurrence, intent, port);
    };
  }

  private qualifyForPreservedTarget(
    { raw }: WikilinkOccurrence,
    intent: string,
    port: LinkResolutionPort,
  ): LinkRewriteDecision | null {
    const { notes, warn } = this.ports;
    const note = notes.getNoteMeta(intent);
    if (!note) return null;
    const namesakes = notes.listNotesByTitle(note.title).filter(({ id }) => id !== intent);
    const folder = shortestFolderQualifier(note, namesakes);
    const paths = [...(folder === null ? [] : [`${folder}/${note.title}`]), ...pathsOfFile(note)];
    const path = paths.find((each) => port.resolveTitleNow(each) === intent);
    if (path === undefined) {
      warn("no folder tells the link's note from its namesakes; link unchanged", { noteId: intent, title: note.title });
      return null;
    }
    const newRaw = replaceLinkTarget(raw, path);
    return newRaw === null ? null : { newRaw, isSideEffect: true };
  }
}

/** The title that a link names, with or without folders before it. */
function namedTitleKey({ target }: Pick<WikilinkOccurrence, "target">): string {
  return noteTitleKey(fileNameOf(target));
}

/** A link whose note is known, read with the whole of its title: that may hold "#" or "^" itself. */
function readAsLinkTo(title: string, occurrence: WikilinkOccurrence): WikilinkOccurrence {
  const key = noteTitleKey(title);
  return readTitleFirst(occurrence, (target) => namedTitleKey({ target }) === key);
}

/** Names of a note that need no title. A slash in front stands for the root of the vault. */
function pathsOfFile({ subdir, filename }: LinkedNoteMeta): string[] {
  if (filename === undefined) return [];
  const path = `${subdir}/${filename}`;
  return [path.replace(/\.md$/i, ""), path];
}

/** How many folders a link names. */
function depthOf({ target }: WikilinkOccurrence): number {
  return target.split("/").filter((segment) => segment.trim() !== "").length - 1;
}

function ownRewrite(link: WikilinkOccurrence, path: string): LinkRewriteDecision | null {
  // `[[#Heading]]` leads into its own note under any title.
  const newRaw = link.target.trim() === "" ? null : replaceLinkTarget(link.raw, path, link);
  return newRaw === null ? null : { newRaw, isSideEffect: false };
}

function allowedOnly(sourceIds: ReadonlySet<string>, allowlist: Iterable<string> | undefined): string[] {
  const allowed = allowlist && new Set(allowlist);
  return [...sourceIds].filter((sourceId) => allowed?.has(sourceId) ?? true);
}
