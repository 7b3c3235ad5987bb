/** A content id as a message refers to it, in the form in which ids are compared. */
export function normalizeContentId(reference: string): string {
  const id = reference.trim();
  try {
    return decodeURIComponent(id).toLowerCase();
  } catch {
    return id.toLowerCase();
  }
}

/** The content ids that a body shows, such as its pictures. */
export function referencedContentIds(html: string | null): ReadonlySet<string> {
  const found = (html ?? "").matchAll(/cid:([^"'\s)>]+)/gi);
  return new Set(Array.from(found, ([, id]) => normalizeContentId(id ?? "")));
}
