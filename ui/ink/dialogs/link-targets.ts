import type { LinkCandidate } from "../../editor/kit/contracts/link-policy";
import { normalizeInkUrl } from "../../records/ink/links";
import type { InkBookmark, InkLinkTarget } from "../../records/ink/types";

export type NamedBookmark = Pick<InkBookmark, "id" | "name">;

export interface PickedInkLink {
  readonly target: InkLinkTarget;
  readonly title: string;
}

/** What handwriting can link to. */
export function inkLinkCandidates(
  candidates: readonly LinkCandidate[],
  { sourceNoteId }: { readonly sourceNoteId?: string | null },
): readonly LinkCandidate[] {
  return candidates.filter(
    ({ id, kind, private: isPrivate }) => Boolean(id) && kind !== "asset" && !isPrivate && id !== sourceNoteId,
  );
}

/** A scheme, a "www.", or a host name with a dot: a word alone is the name of a note. */
const ADDRESS = /^(?:https?:\/\/|www\.|localhost(?=[:/]|$)|[^\s/:?#]+\.[\p{L}]{2,}(?=[:/?#]|$))/iu;
/** They look like hosts, and are files that notes are named after. */
const FILE_NAME = /^[^/:?#]+\.(?:md|txt|pdf|png|jpe?g)$/i;

/** The address that a person typed or pasted, or null when it is something else. */
export function readWebAddress(query: string): string | null {
  return ADDRESS.test(query) && !FILE_NAME.test(query) ? normalizeInkUrl(query) : null;
}

/** An address without what everybody knows. */
export function addressTitle(url: string): string {
  return url.replace(/^https?:\/\//, "").replace(/\/$/, "");
}

export function isSameTarget(a: InkLinkTarget | null, b: InkLinkTarget): boolean {
  if (a?.kind !== b.kind) return false;
  if (a.kind === "url") return b.kind === "url" && a.url === b.url;
  if (a.kind === "bookmark") return b.kind === "bookmark" && a.id === b.id;
  return b.kind === "note" && a.id === b.id && (a.bookmarkId ?? null) === (b.bookmarkId ?? null);
}
