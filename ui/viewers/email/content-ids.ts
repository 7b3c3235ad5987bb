import { decodeReadable } from "../../../shared/decode-readable";

/** A content id as a message refers to it, in the form in which ids are compared. */
export function normalizeContentId(reference: string): string {
  return decodeReadable(reference.trim()).toLowerCase();
}

/** The content ids that a body shows, such as its pictures. */
export function referencedContentIds(html: string | null): ReadonlySet<string> {
  const found = (html ?? "").matchAll(/cid:([^"'\s)>]+)/gi);
  return new Set(Array.from(found, ([, id]) => normalizeContentId(id ?? "")));
}
