import type { IncomingRevision } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { isDirty, isLeftover } from "./manifest-entry";

/** How a file stands here, as its record tells. The README has what follows from that. */
export type FileState =
  /** It has no record. */
  | "unknown"
  /** It was being written when something stopped. */
  | "half-written"
  /** It has two versions, and somebody is to choose. */
  | "asked"
  /** It stays on this device, or with its owner. */
  | "kept"
  /** It isn't here, since another file has its name. */
  | "nameless"
  /** It is here, and was never sent. */
  | "new"
  /** Another file took its place on the server. Its own revision tells where it is now. */
  | "displaced"
  /** It is gone here, but not on the server. */
  | "deleted"
  /** It has another text or place than was agreed on. */
  | "changed"
  | "same";

export function fileState(entry: ManifestEntry | undefined): FileState {
  if (!entry) return "unknown";
  if (entry.applying) return "half-written";
  if (entry.conflict) return "asked";
  if (entry.isWithdrawn || isLeftover(entry) || entry.keptApart || entry.isOwn) return "kept";
  if (entry.staysAt === null) return "nameless";
  if (entry.serverRevId === null) return "new";
  if (entry.serverPath === null) return "displaced";
  if (entry.path === null) return "deleted";
  return isDirty(entry) ? "changed" : "same";
}

/** What a revision says of its file. */
export type News =
  | "text"
  | "deleted"
  /** It was moved on, or went into a shared folder. */
  | "left"
  /** The owner of a shared folder has taken it back. */
  | "made-private";

export function newsOf({ bytes, meta }: Pick<IncomingRevision, "bytes" | "meta">): News {
  if (bytes !== null) return "text";
  if (meta.withdrawn) return "made-private";
  return meta.moved || meta.movedTo !== undefined ? "left" : "deleted";
}
