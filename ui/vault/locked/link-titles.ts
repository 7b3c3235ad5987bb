import { createTargetLinkBinding, linkBindingKey, parseLinkBinding } from "../../note/links/link-bindings";
import { replaceLinkTarget } from "../../note/links/link-text";
import type { LinkBinding, WikilinkTarget } from "../../note/links/records";
import { parseWikilinkTarget, rewriteWikilinks } from "../../note/links/wikilinks";

export interface FollowedLinks {
  readonly content: string;
  readonly linkBindings: readonly LinkBinding[];
}

/** How links and notes go together now. */
export interface PresentLinks {
  getMeta(noteId: string): { readonly title: string } | null;
  /** The note that a link of this text means. */
  resolveLink(link: WikilinkTarget): string | null;
  /** A text by which links lead to the note. */
  getLinkText(noteId: string): string | null;
}

/**
 * The body of a locked note with its links leading to their notes as these are called now: nobody could follow them while
 * the text was sealed. Null when all of them still do.
 */
export function followLinkTitles(
  noteId: string,
  { content, linkBindings }: FollowedLinks,
  present: PresentLinks,
  now: number,
): FollowedLinks | null {
  const bindings = new Map(
    linkBindings.flatMap((stored) => {
      const binding = parseLinkBinding(stored.key, stored);
      return binding ? [[binding.key, binding] as const] : [];
    }),
  );
  const updatedAt = new Date(now).toISOString();
  const followed = new Map<string, LinkBinding>();
  const { newBody, rewriteCount } = rewriteWikilinks(content, (link) => {
    const { key } = linkBindingKey(noteId, link);
    const binding = bindings.get(key);
    if (binding?.state !== "target") return null;
    const { target } = binding;
    const title = present.getMeta(target.noteId)?.title;
    if (!title || present.resolveLink(link) === target.noteId) return null;
    const renamed = folderOf(link.target.trim()) + title;
    const isThere = present.resolveLink(parseWikilinkTarget(renamed)) === target.noteId;
    const text = isThere ? renamed : present.getLinkText(target.noteId);
    const inner = text === null ? null : replaceLinkTarget(link.raw, text, link);
    if (inner !== null)
      followed.set(key, createTargetLinkBinding(noteId, parseWikilinkTarget(inner), target, { updatedAt }));
    return inner;
  });
  if (rewriteCount === 0) return null;
  return {
    content: newBody,
    linkBindings: [...bindings].map(([key, binding]) => followed.get(key) ?? binding),
  };
}

/** With its last "/". */
function folderOf(target: string): string {
  return target.slice(0, target.lastIndexOf("/") + 1);
}
