import { isPlainObject } from "../../../../shared/json/values";
import { runWithConcurrency } from "../../../../shared/run-with-concurrency";
import { collectInlineTagsAndMentions, withoutHash } from "../../../note/text/inline-tags";
import type { NoteMeta } from "../../index/records";
import type { LockedNoteText } from "../../locked/ports";
import type { DataLayerInternals } from "../internals";
import { INLINE_TAGS_PATH } from "../vault-files";
import { unlessUnreadable } from "../writing/vault-documents";

export interface NoteTags {
  readonly listed: readonly string[];
  readonly inline: readonly string[];
}

export function tagsOfNote({ frontmatter, content }: LockedNoteText): NoteTags {
  const { tags } = frontmatter;
  return {
    listed: (Array.isArray(tags) ? tags : [tags]).filter((tag) => typeof tag === "string").map(withoutHash),
    inline: [...collectInlineTagsAndMentions(content)],
  };
}

/** Takes the tags out of what the vault remembers of tags, unless other notes have them. */
export async function forgetTags(data: DataLayerInternals, noteId: string, tags: NoteTags): Promise<void> {
  const counts = await data._readJson<unknown>(INLINE_TAGS_PATH, null);
  // They are counted anew by whoever needs them.
  if (counts) await data.fs.delete(INLINE_TAGS_PATH);
  const others = new Set<unknown>(
    [...data.listAllMeta().filter(({ id }) => id !== noteId), ...data.listBare()].flatMap((meta) =>
      (meta.tags ?? []).map(withoutHash),
    ),
  );
  const isUsedElsewhere = (tag: string) => {
    const count = isPlainObject(counts) ? Number(counts[tag] ?? 0) : 0;
    return others.has(tag) || count > (tags.inline.includes(tag) ? 1 : 0);
  };
  const uncounted = [...tags.listed, ...tags.inline].filter((tag) => !isUsedElsewhere(tag));
  // Often nobody has counted yet, and private notes never count.
  const unread = data.listFiles().filter((file) => file.id !== noteId && (!counts || file.private));
  const used = await findColouredInTexts(data, unread, uncounted);
  const gone = uncounted.filter((tag) => !used.has(tag));
  const forget = data.changeTagRegistry((registry) => {
    const known = gone.filter((tag) => Object.hasOwn(registry, tag));
    for (const tag of known) delete registry[tag];
    return known.length > 0;
  });
  await unlessUnreadable(forget, null);
}

/** A disk that is asked for several notes at once is sooner done with all of them. */
const READ_AT_ONCE = 8;

/** Those of the tags that stand in the text of one of the files. One without a colour has none to lose. */
async function findColouredInTexts(
  data: DataLayerInternals,
  files: readonly NoteMeta[],
  tags: readonly string[],
): Promise<ReadonlySet<string>> {
  const registry = await unlessUnreadable(data.getTagRegistry(), {});
  const sought = new Set(
    tags.filter((tag) => Object.hasOwn(registry, tag) && Object.values(registry[tag]!).some(Boolean)),
  );
  const found = new Set<string>();
  await runWithConcurrency(files, READ_AT_ONCE, async ({ id }) => {
    const body = sought.size === 0 ? null : await data.readNoteBody(id, { backgroundIo: true });
    if (!body || ![...sought].some((tag) => body.includes(tag))) return;
    for (const tag of collectInlineTagsAndMentions(body)) if (sought.delete(tag)) found.add(tag);
  });
  return found;
}
