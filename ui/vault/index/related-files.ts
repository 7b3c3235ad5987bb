import { decodeReadable } from "../../../shared/decode-readable";
import { IdBuckets } from "../../note/id-buckets";
import { findWikilinks, withoutAlias } from "../../note/links/wikilinks";
import { valueNamed } from "../../note/properties/plain-data";
import { writtenReferences } from "../../note/properties/references";
import { MARKDOWN_LINK } from "../../note/text/plain-links";
import { noteTitleKey } from "../../note/title-key";
import { BUILTIN_META_KEYS } from "../../note/types/builtins";
import { baseNameOf } from "./path-rules";
import type { FileKey, NoteMeta } from "./records";

/**
 * The files by what their properties refer to. Other programs write links there, which change their meaning with the names
 * of files: they stand under the names that they give, and whoever asks looks where they lead.
 */
export class RelatedFiles {
  private readonly byProperty = new Map<string, IdBuckets<string>>();

  constructor(private readonly all: () => Iterable<NoteMeta>) {}

  get isInUse(): boolean {
    return this.byProperty.size > 0;
  }

  clear(): void {
    this.byProperty.clear();
  }

  /** The files that name a note by its id, and after them those with a link that may lead to it. */
  namingFile(property: string, key: FileKey, file: NoteMeta | null): readonly FileKey[] {
    const buckets = this.bucketsOf(property);
    const names = file ? [file.title, baseNameOf(file.filename)].flatMap(namesIn) : [];
    return [...new Set([key, ...names].flatMap((name) => [...buckets.ids(name)]))];
  }

  replace(key: FileKey, before: NoteMeta | null, after: NoteMeta | null): void {
    for (const [property, buckets] of this.byProperty) {
      const [old, current] = [before && relationValue(before, property), after && relationValue(after, property)];
      if (old === current) continue;
      for (const name of namesOf(old)) buckets.delete(name, key);
      for (const name of namesOf(current)) buckets.add(name, key);
    }
  }

  private bucketsOf(property: string): IdBuckets<string> {
    let buckets = this.byProperty.get(property);
    if (!buckets) {
      buckets = new IdBuckets();
      for (const meta of this.all())
        for (const name of namesOf(relationValue(meta, property))) buckets.add(name, meta.id);
      this.byProperty.set(property, buckets);
    }
    return buckets;
  }
}

function relationValue(meta: NoteMeta, property: string): unknown {
  return (
    valueNamed(meta.custom, property) ??
    (BUILTIN_META_KEYS.has(property) ? meta[property as keyof NoteMeta] : undefined) ??
    null
  );
}

/** Under what a value stands: the ids that it holds, and the names in its links. */
function namesOf(value: unknown): readonly string[] {
  const names = writtenReferences(value).flatMap((written) => {
    if (!written.includes("[")) return [written];
    const wikilinks = findWikilinks(written).map(({ raw }) => withoutAlias(raw));
    const others = [...written.matchAll(MARKDOWN_LINK)].map(([, , address = ""]) =>
      decodeReadable(address.replace(/^<|>$/g, "")),
    );
    return [...wikilinks, ...others].flatMap(namesIn);
  });
  return [...new Set(names)];
}

/** No id begins like that. */
const LINKED = "[[";

/**
 * What a link and the name that it means have in common: neither its folder nor its heading. Titles may hold the signs of
 * both.
 */
function namesIn(name: string): readonly string[] {
  const last = name.slice(name.lastIndexOf("/") + 1);
  const whole = cut(name);
  return [cut(last), whole.slice(whole.lastIndexOf("/") + 1)].map((part) => LINKED + noteTitleKey(baseNameOf(part)));
}

function cut(name: string): string {
  return name.replace(/[#^].*$/s, "");
}
