import {
  createTargetLinkBinding,
  linkSpecToTargetSpec,
  normalizeBindingText,
  parseLinkBinding,
} from "../../note/links/link-bindings";
import { replaceLinkTarget } from "../../note/links/link-text";
import type { LinkBinding } from "../../note/links/records";
import { rewriteWikilinks } from "../../note/links/wikilinks";

export interface FollowedLinks {
  readonly content: string;
  readonly linkBindings: readonly LinkBinding[];
}

/**
 * The body of a locked note with its links naming the notes as they are called now: nobody could follow them while the
 * text was sealed. Null when all of them still do.
 */
export function followLinkTitles(
  noteId: string,
  { content, linkBindings }: FollowedLinks,
  titleOf: (noteId: string) => string | undefined,
  now: number,
): FollowedLinks | null {
  const bindings = linkBindings.flatMap((binding) => parseLinkBinding(binding.key, binding) ?? []);
  const titles = new Map<string, string>();
  for (const binding of bindings) {
    if (binding.state !== "target") continue;
    const title = titleOf(binding.target.noteId);
    const { target } = binding.spec;
    if (title && normalizeBindingText(title) !== lastSegment(target)) titles.set(target, title);
  }
  if (titles.size === 0) return null;
  const { newBody, rewriteCount } = rewriteWikilinks(content, (link) => {
    const title = titles.get(normalizeBindingText(link.target));
    return title === undefined ? null : replaceLinkTarget(link.raw, folderOf(link.target.trim()) + title, link);
  });
  if (rewriteCount === 0) return null;
  const updatedAt = new Date(now).toISOString();
  return {
    content: newBody,
    linkBindings: bindings.map((binding) => {
      const title = titles.get(binding.spec.target);
      if (binding.state !== "target" || title === undefined) return binding;
      const spec = { ...linkSpecToTargetSpec(binding.spec), target: folderOf(binding.spec.target) + title };
      return createTargetLinkBinding(noteId, spec, binding.target, { updatedAt });
    }),
  };
}

function lastSegment(target: string): string {
  return target.slice(target.lastIndexOf("/") + 1);
}

/** With its last "/". */
function folderOf(target: string): string {
  return target.slice(0, target.lastIndexOf("/") + 1);
}
