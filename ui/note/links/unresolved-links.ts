/*
 * Finds links that name no existing note, groups them with suggestions, and points them at chosen
 * notes. Listing and cleanup share one search through the index and compare targets by
 * noteTitleKey, so a rule reaches the different spellings that have one key. For the cleanup the
 * index just selects the notes to read; each link is checked against the current titles again
 * before rewriteBodies writes anything.
 */
import { compareText } from "../../../shared/json/values";
import { inSlices } from "../../../shared/slices";
import { noteTitleKey } from "../title-key";
import { replaceLinkTarget } from "./link-text";
import type { LinkedNotes, LinkIndex, LinkRewritePort, LinkRewriteProgress, LinkRewriteResult } from "./ports";
import type { LinkedNoteMeta } from "./records";
import { emptyRewriteResult, LINK_CLEANUP_ORIGIN, type LinkWarning, rewriteBodies } from "./source-rewrites";
import { prepareTitleRanker, rankTitlesByFuzzyMatch } from "./title-similarity";
import { parseWikilinkTarget, readTitleFirst, rewriteWikilinks, signedTitles } from "./wikilinks";

const DEFAULT_SUGGESTIONS = 5;

export type LinkTargetSuggestion =
  /** A Markdown file that isn't a note yet. */
  | { readonly kind: "bare"; readonly title: string; readonly subdir: string; readonly filename: string }
  | { readonly kind: "note"; readonly id: string; readonly title: string; readonly subdir: string };

/** All links that name the same missing note. */
export interface UnresolvedLinkGroup {
  /** As first written. */
  readonly target: string;
  readonly normalizedTarget: string;
  /**
   * One for each entry of a source's outgoing link map, whatever the entry's own count. A link
   * written three times alike in one note thus adds one here, and groups are sorted by this
   * length.
   */
  readonly occurrences: readonly { readonly sourceId: string; readonly raw: string }[];
  readonly sourceIds: readonly string[];
  /** Looked for when first read: a long list would hold up the window if it compared all titles at once. */
  readonly suggestions: readonly LinkTargetSuggestion[];
}

/** Points the dead links that name `raw` at a note. */
export interface LinkCleanupRule {
  /**
   * Goes into noteTitleKey as it stands, without being parsed as a link; a group's `target` fits.
   */
  readonly raw: string;
  readonly targetId: string;
}

export interface SuggestionOptions {
  readonly fuzzyMatch?: (query: string, notes: readonly LinkedNoteMeta[], limit: number) => readonly LinkedNoteMeta[];
  /**
   * Limits the similar notes alone. A bare file comes on top, so the default of 5 can give six
   * suggestions.
   */
  readonly maxSuggestionsPerGroup?: number;
}

export interface UnresolvedLinkPorts {
  readonly index: LinkIndex;
  readonly notes: LinkedNotes;
  readonly warn: LinkWarning;
  readonly createSessionId: () => string;
}

/** The links that lead nowhere, those with most occurrences first. Looking for them holds nobody up. */
export async function listUnresolvedLinkGroups(
  ports: Pick<UnresolvedLinkPorts, "index" | "notes">,
  options: SuggestionOptions = {},
): Promise<UnresolvedLinkGroup[]> {
  const groups = new Map<string, { target: string; occurrences: { sourceId: string; raw: string }[] }>();
  for (const { sourceId, raw, target, key } of await inSlices(findUnresolvedLinks(ports))) {
    const group = groups.get(key);
    if (group) group.occurrences.push({ sourceId, raw });
    else groups.set(key, { target, occurrences: [{ sourceId, raw }] });
  }
  // Returns before the ranker is prepared, which would go through the titles of all indexed notes
  // for nothing.
  if (groups.size === 0) return [];
  const matching = { ...options, fuzzyMatch: await prepareMatching(ports.notes, options) };
  return [...groups]
    .map(([normalizedTarget, { target, occurrences }]) => {
      let suggestions: LinkTargetSuggestion[] | null = null;
      return {
        target,
        normalizedTarget,
        occurrences,
        sourceIds: [...new Set(occurrences.map(({ sourceId }) => sourceId))],
        // Copying a group with a spread reads this getter and so does the work at once. Sorting
        // below doesn't touch it.
        get suggestions() {
          // Kept after the first read. The default ranker knows the titles from the time of
          // listing, while the bare file is looked for now.
          suggestions ??= suggestLinkTargets(ports.notes, target, matching);
          return suggestions;
        },
      };
    })
    .sort((a, b) => b.occurrences.length - a.occurrences.length || compareText(a.normalizedTarget, b.normalizedTarget));
}

/** One comparison serves all groups; without it each would go through all titles anew. */
async function prepareMatching(notes: LinkedNotes, { fuzzyMatch }: SuggestionOptions) {
  if (fuzzyMatch) return fuzzyMatch;
  const rank = await inSlices(prepareTitleRanker(notes.listIndexedNotes()));
  // The list passed by suggestLinkTargets is ignored, as the ranker already holds the notes it was
  // prepared from.
  return (query: string, _: unknown, limit: number) => rank(query, limit);
}

interface UnresolvedLink {
  readonly sourceId: string;
  readonly raw: string;
  readonly target: string;
  /** The target as titles are compared. */
  readonly key: string;
}

/** One note at each step, so that others get their turn. */
function* findUnresolvedLinks(
  { index, notes }: Pick<UnresolvedLinkPorts, "index" | "notes">,
  sourceIds: readonly string[] = index.listLinkSources(),
): Generator<void, readonly UnresolvedLink[]> {
  const found: UnresolvedLink[] = [];
  for (const sourceId of sourceIds) {
    for (const { raw, targetId } of index.getOutgoingLinkMap(sourceId).values()) {
      // The index knows a target for this link, so the titles needn't be asked.
      if (targetId !== null) continue;
      const link = parseWikilinkTarget(raw);
      const target = link.target.trim();
      const names = target === "" ? [] : [target, ...signedTitles(link)];
      // The index alone doesn't decide: a link counts as dead if neither its target nor any title
      // from signedTitles is found. The length is checked because `every` is true for an empty
      // list, which is what a blank target gives.
      if (names.length > 0 && names.every((title) => notes.lookupNoteIdByTitle(title) === null)) {
        found.push({ sourceId, raw, target, key: noteTitleKey(target) });
      }
    }
    // Comes after sources without dead links too, so a long search keeps pausing.
    yield;
  }
  return found;
}

/** What a dead link may have meant: the file it names, then the notes with the most similar titles. */
export function suggestLinkTargets(
  notes: Pick<LinkedNotes, "findBareFileForTarget" | "listIndexedNotes">,
  target: string,
  { fuzzyMatch = rankTitlesByFuzzyMatch, maxSuggestionsPerGroup = DEFAULT_SUGGESTIONS }: SuggestionOptions = {},
): LinkTargetSuggestion[] {
  const bare = notes.findBareFileForTarget(target);
  const similar = fuzzyMatch(target, notes.listIndexedNotes(), maxSuggestionsPerGroup);
  return [
    ...(bare ? [{ kind: "bare" as const, title: bare.title, subdir: bare.subdir, filename: bare.filename }] : []),
    ...similar.map(({ id, title, subdir }) => ({ kind: "note" as const, id, title, subdir })),
  ];
}

/** Rewrites dead links after the given rules, in every note that has them. */
export async function applyUnresolvedLinkCleanup(
  ports: UnresolvedLinkPorts,
  rules: readonly LinkCleanupRule[],
  port: LinkRewritePort,
  options: {
    readonly sessionId?: string;
    readonly progress?: LinkRewriteProgress;
    /** Looks at these notes alone. */
    readonly sourceIds?: readonly string[];
  } = {},
): Promise<LinkRewriteResult> {
  const { sessionId = ports.createSessionId(), progress } = options;
  const targets = new Map<string, { readonly id: string; readonly title: string }>();
  for (const { raw, targetId } of rules) {
    const note = ports.notes.getNoteMeta(targetId);
    // Of several rules with the same key, the last one whose note exists counts. A rule without a
    // note is warned of and doesn't stop the others.
    if (note) targets.set(noteTitleKey(raw), { id: targetId, title: note.title });
    else ports.warn("cleanup: target note not found; skipping rule", { raw, targetId });
  }
  // With no usable rule no note is read, and `progress` hears nothing.
  if (targets.size === 0) return emptyRewriteResult(sessionId);
  // A set, since one note may have several links that match, and should be rewritten once.
  const sourceIds = new Set<string>();
  for (const { sourceId, key } of await inSlices(findUnresolvedLinks(ports, options.sourceIds)))
    if (targets.has(key)) sourceIds.add(sourceId);
  const warnings = {
    read: "cleanup: readBody failed; skipping source",
    write: "cleanup: writeBody failed; continuing",
  };
  return rewriteBodies(
    { sourceIds, port, sessionId, progress, origin: LINK_CLEANUP_ORIGIN, warn: ports.warn, warnings },
    (sourceId, body) => {
      const { newBody, rewriteCount } = rewriteWikilinks(body, (occurrence) => {
        const link = readTitleFirst(occurrence, (title) => port.resolveTitleNow(title) !== null);
        const { raw, target } = link;
        // With a rule from "Foo" to a note titled "Bar", a link to "Foo" finds that note under its
        // key, and its target is replaced by "Bar" if the checks below allow it.
        const note = targets.get(noteTitleKey(target));
        // Titles are asked again because a note of this name may have appeared since the search;
        // the link then works and must stay.
        const isDead = note !== undefined && target.trim() !== "" && port.resolveTitleNow(target.trim()) === null;
        // Just an explicit false refuses. A port without `maySay` gives undefined, and the link is
        // rewritten.
        if (!isDead || port.maySay?.(sourceId, note.id, link, note.title) === false) return null;
        return replaceLinkTarget(raw, note.title);
      });
      return rewriteCount > 0 ? { newBody } : null;
    },
  );
}
