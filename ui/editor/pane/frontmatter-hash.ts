type Frontmatter = Readonly<Record<string, unknown>>;

/** No JSON text looks like this. */
const ABSENT = "\u0000absent";

/** The same text for equal values, whatever the order of their keys. */
export function canonicalFrontmatterText(value: unknown): string {
  if (value === undefined) return ABSENT;
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? ABSENT;
  if (Array.isArray(value)) return `[${value.map(canonicalFrontmatterText).join(",")}]`;
  const record = value as Frontmatter;
  const members = Object.keys(record)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalFrontmatterText(record[key])}`);
  return `{${members.join(",")}}`;
}

/** Names one state of a note's properties. Plans of type changes are compared by it, so all must use this one. */
export function frontmatterHash(frontmatter: Frontmatter | null | undefined): string {
  const text = canonicalFrontmatterText(frontmatter ?? {});
  return `frontmatter:${text.length}:${cyrb53(text).toString(36)}`;
}

/** The published 53-bit hash of this name, with the seed 0. Fast, and not safe against intent. */
export function cyrb53(text: string): number {
  let h1 = 0xdeadbeef;
  let h2 = 0x41c6ce57;
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    h1 = Math.imul(h1 ^ unit, 2654435761);
    h2 = Math.imul(h2 ^ unit, 1597334677);
  }
  h1 = Math.imul(h1 ^ (h1 >>> 16), 2246822507) ^ Math.imul(h2 ^ (h2 >>> 13), 3266489909);
  h2 = Math.imul(h2 ^ (h2 >>> 16), 2246822507) ^ Math.imul(h1 ^ (h1 >>> 13), 3266489909);
  return 4294967296 * (2097151 & h2) + (h1 >>> 0);
}
