import { Slices } from "../../../../shared/slices";
import type { LinkResolutionPort } from "../../../note/links/ports";
import { type LinkRewriteFunction, resolveLinkNow } from "../../../note/links/source-rewrites";
import { extractWikilinks } from "../../../note/links/wikilinks";
import type { FileKey, NoteMeta } from "../../index/records";
import type { PrivateNames } from "../workspace/private-names";

/** Where a link led before files got other names. */
export type Intent = readonly [source: string, raw: string, target: string];

/** What link maintenance works with, and whether links may follow there. */
export interface GuardedLinks {
  readonly names: PrivateNames;
  readonly port: LinkResolutionPort;
  fileOf(key: FileKey): NoteMeta | null;
  /** Hears of a note in which a link may not say what it would. */
  onKept?(source: FileKey): void;
}

/** A port of link maintenance with which links tell others nothing new of what they don't have. */
export function guardedPort<Port extends LinkResolutionPort>(
  port: Port,
  { names, fileOf, onKept }: GuardedLinks,
): Port {
  return {
    ...port,
    maySay(sourceId, targetId, { raw }, text) {
      const [source, target] = [fileOf(sourceId), fileOf(targetId)];
      const isKept = source !== null && target !== null && names.tells(source, target, raw, text);
      if (isKept) onKept?.(sourceId);
      return !isKept;
    },
  };
}

/** Of these links, those that don't follow for that. `decide` is with the guarded port, `follow` with the other one. */
export async function findKeptLinks(
  intents: readonly Intent[],
  { names, port, fileOf }: GuardedLinks,
  { decide, follow }: { readonly decide: LinkRewriteFunction; readonly follow: LinkRewriteFunction },
): Promise<readonly Intent[]> {
  const kept: Intent[] = [];
  const slices = new Slices();
  for (const intent of intents) {
    if (slices.due()) await slices.rest();
    const [source, raw, target] = intent;
    const file = fileOf(source);
    if (!file || !names.isSeen(file)) continue;
    const [link] = extractWikilinks(`[[${raw}]]`);
    const isKept = link && !decide(link, source, target) && follow(link, source, target);
    // The link may lead there all the same.
    if (isKept && resolveLinkNow(port, source, link) !== target) kept.push(intent);
  }
  return kept;
}
