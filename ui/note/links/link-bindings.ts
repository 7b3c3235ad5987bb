/*
 * Builds the records that say where a link of a note leads, and reads such records back from
 * stored data. Both directions meet in `linkBindingKey`: the create functions derive the key from
 * a normalized spec, and the parse functions derive it again from the stored spec and accept a
 * record only when the two agree. Creating throws on a missing id, while parsing answers null, so
 * one bad record can't stop the reading of the others. Nothing here keeps state.
 */
import { isPlainObject } from "../../../shared/json/values";
import type {
  LinkBinding,
  LinkBindingPreparation,
  LinkSpec,
  LinkSpecFragment,
  LinkTargetSpec,
  NoteReference,
} from "./records";

/** The member of the link-binding document that holds the preparation. Names that begin so are never binding keys. */
export const LINK_BINDING_PREPARATION_MEMBER = "__preparation";

/**
 * `key` is derived from the other two, which are already in their normalized form, so the three
 * must only be replaced together.
 */
export interface LinkBindingIdentity {
  readonly sourceNoteId: string;
  readonly spec: LinkSpec;
  readonly key: string;
}

/** The parsed link-binding document of a vault. */
export interface LinkBindingSnapshot {
  readonly records: readonly LinkBinding[];
  readonly byKey: ReadonlyMap<string, LinkBinding>;
  readonly preparation: LinkBindingPreparation | null;
}

/**
 * How texts stand in bindings. Applying it twice changes nothing more: keys are computed again from what is
 * stored, and must come out the same.
 */
export function normalizeBindingText(text: string): string {
  // Lone surrogates have to go first: `encodeURIComponent` in `linkBindingKey` would throw on
  // them. NFC then makes a letter with a separate accent equal to the composed letter, so both
  // spellings get one key.
  return text.toWellFormed().normalize("NFC").trim();
}

export function normalizeLinkSpec({ target, heading, block }: LinkTargetSpec): LinkSpec {
  return { target: normalizeBindingText(target), fragment: normalizeFragment(heading, block) };
}

/**
 * A block wins over a heading, which is then kept beside it: heading "H" with block "k" gives kind
 * "block" with both. Only undefined counts as absent, so an empty heading still gives kind
 * "heading".
 */
function normalizeFragment(heading: string | undefined, block: string | undefined): LinkSpecFragment {
  const normalHeading = heading === undefined ? {} : { heading: normalizeBindingText(heading) };
  if (block !== undefined) return { kind: "block", block: normalizeBindingText(block), ...normalHeading };
  return normalHeading.heading === undefined ? { kind: "note" } : { kind: "heading", heading: normalHeading.heading };
}

/**
 * The way back from `normalizeLinkSpec`, so that a stored spec can go through `linkBindingKey`
 * again.
 */
export function linkSpecToTargetSpec({ target, fragment }: LinkSpec): LinkTargetSpec {
  const { kind, ...parts } = fragment;
  return kind === "note" ? { target } : { target, ...parts };
}

/** What a binding is stored under: the same for all links of a note with the same target, whatever their aliases. */
export function linkBindingKey(sourceNoteId: string, target: LinkTargetSpec): LinkBindingIdentity {
  // Unlike the target, the id isn't brought to NFC: ids that differ only in how an accent is
  // composed stay different sources.
  const source = String(sourceNoteId ?? "")
    .toWellFormed()
    .trim();
  if (source === "") throw new Error("Link binding source note id is required");
  const spec = normalizeLinkSpec(target);
  const { fragment } = spec;
  // Encoding turns a colon within a part into `%3A`, so parts can't run into each other. Note "n1"
  // with target "A b" and heading "H" gives `binding:v1:n1:A%20b:heading:H`. Changing this layout
  // makes `parseBindingIdentity` refuse every record stored under the old one.
  const parts = ["binding", "v1", encodeURIComponent(source), encodeURIComponent(spec.target), fragment.kind];
  if (fragment.kind === "heading") parts.push(encodeURIComponent(fragment.heading));
  if (fragment.kind === "block") {
    // Tells a missing heading from an empty one, as both are written as nothing in the next part:
    // block "k" ends in `block:no-heading::k` or in `block:heading::k`.
    parts.push(fragment.heading === undefined ? "no-heading" : "heading");
    parts.push(encodeURIComponent(fragment.heading ?? ""), encodeURIComponent(fragment.block));
  }
  return { sourceNoteId: source, spec, key: parts.join(":") };
}

export function createTargetLinkBinding(
  sourceNoteId: string,
  spec: LinkTargetSpec,
  target: NoteReference,
  { updatedAt }: { updatedAt?: string } = {},
): LinkBinding {
  const base = bindingBase(linkBindingKey(sourceNoteId, spec));
  // The same treatment as in `parseNoteReference`, so a reference written here is read back
  // unchanged. The vault id is normalized in full, the note id only trimmed.
  const originVaultId = normalizeBindingText(String(target.originVaultId ?? ""));
  if (originVaultId === "") throw new Error("Link binding target origin vault id is required");
  const noteId = String(target.noteId ?? "").trim();
  if (noteId === "") throw new Error("Link binding target note id is required");
  return { ...base, state: "target", target: { originVaultId, noteId }, ...given({ updatedAt }) };
}

export function createUnresolvedLinkBinding(
  sourceNoteId: string,
  spec: LinkTargetSpec,
  { updatedAt }: { updatedAt?: string } = {},
): LinkBinding {
  return { ...bindingBase(linkBindingKey(sourceNoteId, spec)), state: "unresolved", ...given({ updatedAt }) };
}

/**
 * The only state that carries `deletedAt`. The key is the one a live binding of the same link
 * would have, so a tombstone takes its place rather than standing beside it.
 */
export function createTombstoneLinkBinding(
  sourceNoteId: string,
  spec: LinkTargetSpec,
  { updatedAt, deletedAt }: { updatedAt?: string; deletedAt?: string } = {},
): LinkBinding {
  const base = bindingBase(linkBindingKey(sourceNoteId, spec));
  return { ...base, state: "tombstone", ...given({ updatedAt, deletedAt }) };
}

/**
 * `as const` keeps the literal types of `kind` and `version`, which the callers need to spread
 * this into a `LinkBinding`.
 */
function bindingBase({ sourceNoteId, spec, key }: LinkBindingIdentity) {
  return { kind: "link-binding", version: 1, key, sourceNoteId, spec } as const;
}

/** Leaves out members without a value, which a stored record doesn't have. */
function given<T extends Record<string, string | undefined>>(fields: T): { [Key in keyof T]?: string } {
  // Only undefined is dropped; an empty string stays.
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as {
    [Key in keyof T]?: string;
  };
}

/** Reads a stored binding, or gives null: also for one that stands under another name than its own key. */
export function parseLinkBinding(memberName: string, value: unknown): LinkBinding | null {
  if (!isPlainObject(value) || value["kind"] !== "link-binding") return null;
  const identity = parseBindingIdentity(memberName, value);
  if (!identity) return null;
  const base = bindingBase(identity);
  // A time that isn't text is left out, and the binding still counts.
  const updatedAt = textOf(value["updatedAt"]);
  switch (value["state"]) {
    case "target": {
      const target = parseNoteReference(value["target"]);
      // A target that can't be read makes the whole binding null, rather than turning it into an
      // unresolved one.
      return target && { ...base, state: "target", target, ...given({ updatedAt }) };
    }
    case "unresolved":
      return { ...base, state: "unresolved", ...given({ updatedAt }) };
    case "tombstone":
      return { ...base, state: "tombstone", ...given({ updatedAt, deletedAt: textOf(value["deletedAt"]) }) };
    default:
      return null;
  }
}

/** What owner and share records have in common, when it agrees with the name it is stored under. */
export function parseBindingIdentity(memberName: string, value: Record<string, unknown>): LinkBindingIdentity | null {
  const { version, key, sourceNoteId } = value;
  // The check for a blank id must come before `linkBindingKey`, which would throw on it.
  if (version !== 1 || key !== memberName || typeof sourceNoteId !== "string" || sourceNoteId.trim() === "")
    return null;
  const spec = parseCanonicalLinkSpec(value["spec"]);
  // The key is computed anew because `key` and the member name may agree with each other and still
  // not fit the spec, as when only the target was changed.
  const identity = spec && linkBindingKey(sourceNoteId, linkSpecToTargetSpec(spec));
  return identity?.key === memberName ? identity : null;
}

/**
 * Text that isn't normalized is normalized here, not refused. An empty target passes too.
 */
export function parseCanonicalLinkSpec(value: unknown): LinkSpec | null {
  if (!isPlainObject(value) || typeof value["target"] !== "string") return null;
  const fragment = parseLinkFragment(value["fragment"]);
  return fragment && { target: normalizeBindingText(value["target"]), fragment };
}

/**
 * A heading of the wrong type is dropped from a block. The key then comes out with `no-heading`,
 * so a binding stored under a key with a heading fails in `parseBindingIdentity`.
 */
export function parseLinkFragment(value: unknown): LinkSpecFragment | null {
  if (!isPlainObject(value)) return null;
  const heading = textOf(value["heading"]);
  const block = textOf(value["block"]);
  if (value["kind"] === "note") return { kind: "note" };
  // A stray `block` member is withheld here, since `normalizeFragment` would let it turn the
  // heading into a block.
  if (value["kind"] === "heading" && heading !== undefined) return normalizeFragment(heading, undefined);
  return value["kind"] === "block" && block !== undefined ? normalizeFragment(heading, block) : null;
}

export function parseNoteReference(value: unknown): NoteReference | null {
  if (!isPlainObject(value)) return null;
  const originVaultId = normalizeBindingText(textOf(value["originVaultId"]) ?? "");
  const noteId = (textOf(value["noteId"]) ?? "").trim();
  return originVaultId === "" || noteId === "" ? null : { originVaultId, noteId };
}

function textOf(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

/**
 * Generation and time are required. A count that is missing or invalid is left out without costing
 * the rest.
 */
export function parseLinkBindingPreparation(value: unknown): LinkBindingPreparation | null {
  if (!isPlainObject(value) || value["version"] !== 1) return null;
  const { generation, preparedAt, bindingCount, unresolvedCount } = value;
  if (!isCount(generation) || typeof preparedAt !== "string" || preparedAt === "") return null;
  return {
    version: 1,
    generation,
    preparedAt,
    ...(isCount(bindingCount) ? { bindingCount } : {}),
    ...(isCount(unresolvedCount) ? { unresolvedCount } : {}),
  };
}

/**
 * Zero is a count; -1, 1.5, NaN and Infinity are not.
 */
function isCount(value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value >= 0;
}
