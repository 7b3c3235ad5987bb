import { normalizePathSegments, normalizeVaultFilename } from "../../../shared/fs/paths";
import { isPlainObject } from "../../../shared/json/values";
import {
  createTargetLinkBinding,
  createUnresolvedLinkBinding,
  groupKeys,
  LINK_BINDING_PREPARATION_MEMBER,
  type LinkBindingIdentity,
  type LinkBindingIndex,
  linkBindingKey,
  linkSpecToTargetSpec,
  normalizeBindingText,
  parseBindingIdentity,
  parseNoteReference,
} from "./link-bindings";
import type { LinkBinding, LinkTargetSpec, NoteReference, ShareLinkBinding } from "./records";

/** The document that tells the members of a shared folder where its links lead. */
export type ShareLinkDocument = Readonly<Record<string, unknown>>;

export interface ShareLinkBindingIndex {
  /** Sorted by key. */
  readonly records: readonly ShareLinkBinding[];
  readonly byKey: ReadonlyMap<string, ShareLinkBinding>;
  readonly keysBySourceNoteId: ReadonlyMap<string, ReadonlySet<string>>;
}

/** What the link policy of a shared folder knows of a note. */
export interface SharedPolicyNote {
  readonly id: string;
  readonly title: string;
  readonly type: string;
  readonly subdir: string;
  readonly filename: string;
  readonly kind: "drawing" | "note";
  readonly private?: true;
  readonly originVaultId?: string;
}

const DOCUMENT_SCHEMA = 1;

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
  const target = record.state === "target" ? record.target : null;
  return shareRecord(record, visibleTarget(target, accessibleNoteIds, originVaultId));
}

export function ownerBindingFromShareBinding(
  record: ShareLinkBinding,
  accessibleNoteIds: ReadonlySet<string>,
  { updatedAt, originVaultId }: { updatedAt?: string; originVaultId?: string | null } = {},
): LinkBinding {
  assertAccessibleSource(record.sourceNoteId, accessibleNoteIds);
  const spec = linkSpecToTargetSpec(record.spec);
  const target = visibleTarget(record.state === "target" ? record.target : null, accessibleNoteIds, originVaultId);
  const options = updatedAt === undefined ? {} : { updatedAt };
  return target
    ? createTargetLinkBinding(record.sourceNoteId, spec, target, options)
    : createUnresolvedLinkBinding(record.sourceNoteId, spec, options);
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
  if (originVaultId && normalizeBindingText(originVaultId) !== target.originVaultId) return null;
  return { ...target };
}

function shareRecord(identity: LinkBindingIdentity, target: NoteReference | null): ShareLinkBinding {
  const { key, sourceNoteId, spec } = identity;
  const base = { kind: "share-link-binding", version: 1, key, sourceNoteId, spec } as const;
  return target ? { ...base, state: "target", target } : { ...base, state: "unavailable" };
}

export function parseShareLinkBinding(memberName: string, value: unknown): ShareLinkBinding | null {
  if (!isPlainObject(value) || value["kind"] !== "share-link-binding") return null;
  const identity = parseBindingIdentity(memberName, value);
  if (!identity) return null;
  if (value["state"] === "unavailable") return shareRecord(identity, null);
  const target = value["state"] === "target" ? parseNoteReference(value["target"]) : null;
  return target && shareRecord(identity, target);
}

export function indexShareLinkBindings(document: ShareLinkDocument): ShareLinkBindingIndex {
  const records = Object.entries(document)
    .map(([name, value]) => parseShareLinkBinding(name, value))
    .filter((record) => record !== null)
    .sort((a, b) => a.key.localeCompare(b.key));
  return {
    records,
    byKey: new Map(records.map((record) => [record.key, record])),
    keysBySourceNoteId: groupKeys(records, ({ sourceNoteId }) => sourceNoteId),
  };
}

/** Brings the links of some notes, and those to some notes, in line with the owner's bindings. */
export function updateShareLinkProjection(
  current: ShareLinkDocument,
  owner: LinkBindingIndex,
  accessibleNoteIds: ReadonlySet<string>,
  affected: { affectedSourceNoteIds?: Iterable<string>; affectedTargetNoteIds?: Iterable<string> } = {},
): { document: ShareLinkDocument; changedKeys: string[] } {
  const known = indexShareLinkBindings(current);
  const keys = new Set<string>();
  const add = (found: ReadonlySet<string> | undefined) => {
    for (const key of found ?? []) keys.add(key);
  };
  for (const noteId of affected.affectedSourceNoteIds ?? []) {
    add(owner.keysBySourceNoteId.get(noteId));
    add(known.keysBySourceNoteId.get(noteId));
  }
  for (const noteId of affected.affectedTargetNoteIds ?? []) add(owner.keysByTargetNoteId.get(noteId));

  const members = new Map(Object.entries(current));
  const changedKeys: string[] = [];
  for (const key of [...keys].sort((a, b) => a.localeCompare(b))) {
    const next = projectOwnerBinding(owner.byKey.get(key), accessibleNoteIds, owner.originVaultId ?? null);
    // Both come from the same constructor, so equal records have equal text.
    if (JSON.stringify(known.byKey.get(key)) === JSON.stringify(next ?? undefined)) continue;
    changedKeys.push(key);
    if (next) members.set(key, next);
    else members.delete(key);
  }
  members.set("__schema", DOCUMENT_SCHEMA);
  return { document: Object.fromEntries(members), changedKeys };
}

/** Keeps the owner's own bindings, which name notes outside the share, from being given away. */
export function assertShareProjectionDocument(document: ShareLinkDocument): void {
  const isOwners = ([name, value]: [string, unknown]) =>
    name === LINK_BINDING_PREPARATION_MEMBER || (isPlainObject(value) && value["kind"] === "link-binding");
  if (Object.entries(document).some(isOwners)) {
    throw new Error("Owner link bindings cannot be used as a share-link projection document");
  }
}

export function normalizePolicyNote(note: Readonly<Record<string, unknown>>): SharedPolicyNote {
  const text = (value: unknown) => (value === null || value === undefined ? "" : normalizeBindingText(String(value)));
  const type = text(note["type"]) || "note";
  const originVaultId = text(note["originVaultId"]);
  return {
    id: String(note["id"] ?? "").trim(),
    title: text(note["title"]) || "Untitled",
    type,
    subdir: normalizePathSegments(text(note["subdir"])),
    filename: normalizeVaultFilename(String(note["filename"] ?? "")),
    kind: type === "drawing" ? "drawing" : "note",
    ...(note["private"] === true ? { private: true as const } : {}),
    ...(originVaultId === "" ? {} : { originVaultId }),
  };
}
