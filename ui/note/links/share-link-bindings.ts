/*
 * Makes and reads the link bindings that members of a share get. Both ways of making one go
 * through the same visibility check, so a target outside the accessible notes comes out as
 * "unavailable", just like a missing one. Reading goes back from a document's members to the same
 * records and leaves out what doesn't parse.
 */
import { isPlainObject } from "../../../shared/json/values";
import {
  type LinkBindingIdentity,
  linkBindingKey,
  normalizeBindingText,
  parseBindingIdentity,
  parseNoteReference,
} from "./link-bindings";
import type { LinkBinding, LinkTargetSpec, NoteReference, ShareLinkBinding } from "./records";

/** The document that tells the members of a shared folder where its links lead. */
export type ShareLinkDocument = Readonly<Record<string, unknown>>;

/**
 * Throws when the source isn't accessible, where projectOwnerBinding answers null. A target that
 * parses to null still gives a record, in the state "unavailable".
 */
export function createShareLinkBinding(
  sourceNoteId: string,
  spec: LinkTargetSpec,
  target: unknown,
  accessibleNoteIds: ReadonlySet<string>,
  { originVaultId }: { originVaultId?: string | null } = {},
): ShareLinkBinding {
  const identity = linkBindingKey(sourceNoteId, spec);
  assertAccessibleSource(identity.sourceNoteId, accessibleNoteIds);
  return shareRecord(identity, visibleTarget(parseNoteReference(target), accessibleNoteIds, originVaultId));
}

/** What the members of a share see of an owner's binding; null for what they see nothing of. */
export function projectOwnerBinding(
  record: LinkBinding | null | undefined,
  accessibleNoteIds: ReadonlySet<string>,
  originVaultId: string | null = null,
): ShareLinkBinding | null {
  if (!record || record.state === "tombstone" || !accessibleNoteIds.has(record.sourceNoteId)) return null;
  // A record in another state than "target" goes on without one and so is shown as unavailable.
  const target = record.state === "target" ? record.target : null;
  return shareRecord(record, visibleTarget(target, accessibleNoteIds, originVaultId));
}

function assertAccessibleSource(sourceNoteId: string, accessibleNoteIds: ReadonlySet<string>): void {
  if (!accessibleNoteIds.has(sourceNoteId)) throw new Error("Shared link binding source must be accessible");
}

/** The target when the share may know of it, else null. */
function visibleTarget(
  target: NoteReference | null,
  accessibleNoteIds: ReadonlySet<string>,
  originVaultId: string | null | undefined,
): NoteReference | null {
  if (!target || !accessibleNoteIds.has(target.noteId)) return null;
  // Without an origin vault this check falls away. Just the argument is normalized here, so a
  // target matches if its own vault id is already in that form.
  if (originVaultId && normalizeBindingText(originVaultId) !== target.originVaultId) return null;
  return { ...target };
}

/**
 * Picks the three fields by name, because projectOwnerBinding hands over a whole owner's record,
 * whose other fields must not get into the shared one.
 */
function shareRecord(identity: LinkBindingIdentity, target: NoteReference | null): ShareLinkBinding {
  const { key, sourceNoteId, spec } = identity;
  const base = { kind: "share-link-binding", version: 1, key, sourceNoteId, spec } as const;
  return target ? { ...base, state: "target", target } : { ...base, state: "unavailable" };
}

export function parseShareLinkBinding(memberName: string, value: unknown): ShareLinkBinding | null {
  if (!isPlainObject(value) || value["kind"] !== "share-link-binding") return null;
  const identity = parseBindingIdentity(memberName, value);
  if (!identity) return null;
  // A target left beside this state is dropped, as the record is built anew.
  if (value["state"] === "unavailable") return shareRecord(identity, null);
  const target = value["state"] === "target" ? parseNoteReference(value["target"]) : null;
  // The state "target" without a readable target gives null, not an unavailable record.
  return target && shareRecord(identity, target);
}

/** The bindings of a document by their keys. Members that aren't right are left out. */
export function readShareLinkBindings(document: ShareLinkDocument): ReadonlyMap<string, ShareLinkBinding> {
  const records = Object.entries(document).map(([name, value]) => parseShareLinkBinding(name, value));
  return new Map(records.flatMap((record) => (record ? [[record.key, record]] : [])));
}
