/*
 * Rewrites links in many notes, one note after another, and counts what was done. Callers capture
 * where links lead before a change; rewriteLinksInSources then looks these intents up under the
 * same keys and asks a decision for each link. The capture has to come first, since resolving
 * after the change could give other targets. Reading, writing, cancelling and counting lie in
 * rewriteBodies, which also serves callers that bring their own rewrite.
 */
import { linkIntentKey } from "./link-text";
import type {
  LinkBindingRewrite,
  LinkIndex,
  LinkResolutionPort,
  LinkRewritePort,
  LinkRewriteProgress,
  LinkRewriteResult,
} from "./ports";
import type { WikilinkOccurrence, WikilinkTarget } from "./records";
import { parseWikilinkTarget, rewriteWikilinks } from "./wikilinks";

/** What link maintenance writes under, so that listeners know its changes. */
export const LINK_MAINTENANCE_ORIGIN = "link-maintenance";
export const HEADING_RENAME_ORIGIN = "heading-rename";
export const LINK_CLEANUP_ORIGIN = "link-cleanup";

/** Where each link of some notes led before a change; null where it led nowhere. */
export type LinkIntentMap = ReadonlyMap<string, string | null>;

export interface LinkRewriteDecision {
  readonly newRaw: string;
  /** The link means another note than the changed one, and was made to keep it. */
  readonly isSideEffect: boolean;
}

/** Decides about one link, whose remembered target is `intent`; null leaves it as it is. */
export type LinkRewriteFunction = (
  occurrence: WikilinkOccurrence,
  sourceId: string,
  intent: string | null,
) => LinkRewriteDecision | null;

export type LinkWarning = (message: string, details: Readonly<Record<string, unknown>>) => void;

/**
 * The port's own wikilink resolution goes first, as it gets the source and the whole parsed
 * target. Without it the trimmed title alone decides, and the source has no influence.
 */
export function resolveLinkNow(port: LinkResolutionPort, sourceId: string, target: WikilinkTarget): string | null {
  return port.resolveWikilinkNow
    ? port.resolveWikilinkNow(sourceId, target)
    : port.resolveTitleNow(target.target.trim());
}

export function captureLinkIntents(
  index: Pick<LinkIndex, "getOutgoingLinkMap">,
  sourceIds: Iterable<string>,
  resolver: LinkResolutionPort,
): Map<string, string | null> {
  const intents = new Map<string, string | null>();
  for (const sourceId of sourceIds) {
    for (const raw of index.getOutgoingLinkMap(sourceId).keys()) {
      const key = linkIntentKey(sourceId, raw);
      // The first answer for a key stays. A link that leads nowhere is stored as null, so that
      // `has` can tell it from a link never seen, which `needsIntent` relies on.
      if (!intents.has(key)) intents.set(key, resolveLinkNow(resolver, sourceId, parseWikilinkTarget(raw)));
    }
  }
  return intents;
}

export function emptyRewriteResult(sessionId: string): LinkRewriteResult {
  return { sessionId, sourcesRewritten: 0, sourcesScanned: 0, sideEffectRewrites: 0, cancelled: false, remaining: [] };
}

export interface BodyRewriteOptions {
  readonly sourceIds: Iterable<string>;
  readonly port: LinkRewritePort;
  readonly sessionId: string;
  readonly origin: string;
  readonly progress?: LinkRewriteProgress | undefined;
  readonly warn: LinkWarning;
  readonly warnings: { readonly read: string; readonly write: string };
  readonly skips?: (sourceId: string) => boolean;
}

export interface RewrittenBody {
  readonly newBody: string;
  readonly bindingRewrites?: readonly LinkBindingRewrite[];
  readonly sideEffects?: number;
}

/**
 * Rewrites bodies note by note; `rewrite` answers null for one that stays. Each note is written before the next
 * is read, and one that can't be read or written doesn't hold up the others.
 */
export async function rewriteBodies(
  options: BodyRewriteOptions,
  rewrite: (sourceId: string, body: string) => RewrittenBody | null,
): Promise<LinkRewriteResult> {
  const { port, sessionId, origin, progress, warn, warnings, skips } = options;
  // Copied once, because the total is needed at the start and the rest on cancelling. A collection
  // that changes meanwhile doesn't alter the run.
  const sourceIds = [...options.sourceIds];
  const result = { ...emptyRewriteResult(sessionId) };
  progress?.onStart?.(sourceIds.length);
  for (const [position, sourceId] of sourceIds.entries()) {
    // Asked between notes, so a write under way is finished first. Cancelled at position 2 of 5,
    // the run returns its counts so far and the last three ids, the current one included.
    if (progress?.shouldCancel?.()) return { ...result, cancelled: true, remaining: sourceIds.slice(position) };
    if (skips?.(sourceId)) continue;
    // Counted before reading, so a note that can't be read is scanned too, but a skipped one
    // isn't.
    result.sourcesScanned += 1;
    let body: string;
    try {
      body = await port.readBody(sourceId);
    } catch (error) {
      warn(warnings.read, { sourceId, error });
      continue;
    }
    // The body has to stay first: its result is taken from index 0 below.
    const texts = [body, ...(port.readPropertyTexts?.(sourceId) ?? [])];
    const rewritten = texts.map((text) => rewrite(sourceId, text));
    if (rewritten.every((text) => text === null)) continue;
    // If just a property text changed, the body is written as it was. The port learns of that
    // change through the binding rewrites and `redo`.
    const newBody = rewritten[0]?.newBody ?? body;
    const bindingRewrites = rewritten.flatMap((text) => text?.bindingRewrites ?? []);
    const sideEffects = rewritten.reduce((sum, text) => sum + (text?.sideEffects ?? 0), 0);
    // Told before the write, with the number the note gets if that succeeds. After two rewritten
    // notes this says 3, and says 3 again for the next changed note if the write fails.
    progress?.onProgress?.(result.sourcesRewritten + 1, sourceId);
    try {
      // Lets the port run the same rewrite on another text than the one read above, so `rewrite`
      // must bear being called repeatedly for one note.
      const redo = (current: string) => rewrite(sourceId, current);
      await port.writeBody(sourceId, newBody, {
        origin,
        sessionId,
        redo,
        ...(bindingRewrites.length > 0 ? { bindingRewrites } : {}),
      });
    } catch (error) {
      warn(warnings.write, { sourceId, error });
      continue;
    }
    // Reached after a successful write alone, so failed notes add nothing to either count.
    result.sourcesRewritten += 1;
    result.sideEffectRewrites += sideEffects;
  }
  return result;
}

export interface LinkRewriteOptions {
  readonly sourceIds: Iterable<string>;
  readonly intentMap: LinkIntentMap;
  /** Links whose target nobody remembers stay as they are. */
  readonly needsIntent?: boolean;
  readonly port: LinkRewritePort;
  readonly sessionId: string;
  readonly progress?: LinkRewriteProgress | undefined;
  readonly origin?: string;
  readonly warn: LinkWarning;
}

/** Asks `decide` about every wikilink of some notes, and writes the notes in which one changed. */
export function rewriteLinksInSources(
  { intentMap, needsIntent = false, origin = LINK_MAINTENANCE_ORIGIN, ...options }: LinkRewriteOptions,
  decide: LinkRewriteFunction,
): Promise<LinkRewriteResult> {
  const { port } = options;
  const warnings = {
    read: "readBody failed; skipping source",
    write: "writeBody failed; continuing with remaining sources",
  };
  const skips = (sourceId: string) => port.shouldSkipSource?.(sourceId) ?? false;
  return rewriteBodies({ ...options, origin, warnings, skips }, (sourceId, body) => {
    // Made anew at each call, so that a `redo` or a property text doesn't add to the lists and
    // counts of an earlier call.
    const bindingRewrites: LinkBindingRewrite[] = [];
    let sideEffects = 0;
    const change = (occurrence: WikilinkOccurrence) => {
      const { raw } = occurrence;
      // A link missing from the map and one that led nowhere both reach `decide` as null;
      // `mayChange` keeps the first kind out where an intent is needed.
      const decision = decide(occurrence, sourceId, intentMap.get(linkIntentKey(sourceId, raw)) ?? null);
      // A decision for the same text counts as none, and no binding rewrite is noted for it.
      if (!decision || decision.newRaw === raw) return null;
      bindingRewrites.push({ oldRaw: raw, newRaw: decision.newRaw });
      if (decision.isSideEffect) sideEffects += 1;
      return decision.newRaw;
    };
    const mayChange = (raw: string) => !needsIntent || intentMap.has(linkIntentKey(sourceId, raw));
    const { newBody, rewriteCount } = rewriteWikilinks(body, change, mayChange);
    return rewriteCount > 0 ? { newBody, bindingRewrites, sideEffects } : null;
  });
}
