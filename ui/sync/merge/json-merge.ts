import { canonicalDocument } from "../../../shared/json/canonical-json";
import { compareText, isPlainObject, jsonEqual, type PlainObject, sortMembers } from "../../../shared/json/values";
import { normalizeListOption } from "../../note/properties/list-option";
import { ownValue, recordFrom } from "../../note/properties/plain-data";
import { PROPERTY_DEFINITIONS_PATH, PROPERTY_ORDER_PATH } from "../../note/registry-files";
import { mergeLists } from "../../note/text/compare-lists";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { arrayItemIdentity, identityMapOf, mergeIdentityOrder } from "../../records/search/identity-order";
import { OWNER_SHARES_PATH, SHARE_KEYS_PATH } from "../../records/sync/constants";
import type { MemberPath, MergeOutcome, MergeRequest } from "../../records/sync/merge-outcome";

/** An absent value means that the member or element goes. */
export type JsonMerge =
  { readonly kind: "clean"; readonly value: unknown } | { readonly kind: "conflict"; readonly reason: string };

const clean = (value: unknown): JsonMerge => ({ kind: "clean", value });
const conflict = (reason: string): JsonMerge => ({ kind: "conflict", reason });

/** Chooses between two values of which nobody knows which one was meant. */
type ChooseValue = (member: MemberPath, versions: Versions) => unknown;
type Versions = readonly [base: unknown, ours: unknown, theirs: unknown];

/**
 * Brings two versions of a value together by what each changed, members and elements of lists apart. Without `choose`,
 * one member that both changed in different ways makes a conflict of it all.
 */
export function mergeJsonValues(base: unknown, ours: unknown, theirs: unknown, choose?: ChooseValue): JsonMerge {
  const clash = (reason: string) => (choose ? clean(choose([], [base, ours, theirs])) : conflict(reason));
  if (jsonEqual(ours, theirs) || jsonEqual(theirs, base)) return clean(ours);
  if (jsonEqual(ours, base)) return clean(theirs);
  if (Array.isArray(base) && Array.isArray(ours) && Array.isArray(theirs)) {
    return mergeIdentifiedArrays(base, ours, theirs, choose) ?? clash("array edits conflict");
  }
  if ([base, ours, theirs].some(Array.isArray)) return clash("array edits conflict");
  if (!isPlainObject(ours) || !isPlainObject(theirs) || !(base === undefined || isPlainObject(base))) {
    return clash("conflicting scalar json edits");
  }
  const merged: [string, unknown][] = [];
  for (const name of new Set([base ?? {}, ours, theirs].flatMap(Object.keys))) {
    const versions = [ownValue(base, name), ownValue(ours, name), ownValue(theirs, name)] as const;
    const member = mergeJsonValues(...versions, choose && within(name, choose));
    if (member.kind === "conflict") return member;
    if (member.value !== undefined) merged.push([name, member.value]);
  }
  return clean(recordFrom(merged));
}

function within(name: string, choose: ChooseValue): ChooseValue {
  return (member, versions) => choose([name, ...member], versions);
}

/**
 * A list with what either side added to it, and without what either took away. Null for all else, such as two numbers that
 * name a place, and where both replaced the same.
 */
export function mergePlainLists(base: unknown, ours: unknown, theirs: unknown): unknown[] | null {
  const isItem = (item: unknown) => isText(item) || isPlainObject(item);
  const [before, left, right] = [base ?? [], ours, theirs].map((list) =>
    Array.isArray(list) && list.every(isItem) ? list.map((item) => JSON.stringify(sortMembers(item))) : null,
  );
  if (!before || !left || !right) return null;
  const regions = mergeLists(left, before, right);
  if (regions.some(({ conflict: region }) => region && region.o.length > 0)) return null;
  const merged = regions.flatMap(({ ok, conflict: region }) => {
    return ok ?? [region!.a, region!.b].sort((a, b) => compareText(a.join("\n"), b.join("\n"))).flat();
  });
  // Both may have added the same at different places.
  const countIn = (list: readonly string[], item: string) => list.filter((other) => other === item).length;
  const kept = merged.filter((item, index) => {
    return countIn(merged.slice(0, index), item) < Math.max(countIn(left, item), countIn(right, item));
  });
  return kept.map((item) => JSON.parse(item) as unknown);
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}

/** Null when the elements can't be told apart. */
export function mergeIdentifiedArrays(
  base: readonly unknown[],
  ours: readonly unknown[],
  theirs: readonly unknown[],
  choose?: ChooseValue,
): JsonMerge | null {
  const [before, left, right] = [identityMapOf(base), identityMapOf(ours), identityMapOf(theirs)];
  if (!before || !left || !right) return null;
  const kept = new Map<string, unknown>();
  for (const key of new Set([...before.keys(), ...left.keys(), ...right.keys()])) {
    const element = mergeJsonValues(before.get(key), left.get(key), right.get(key), choose && within(key, choose));
    if (element.kind === "conflict") return element;
    if (element.value !== undefined) kept.set(key, element.value);
  }
  const order = mergeIdentityOrder([...before.keys()], [...left.keys()], [...right.keys()], new Set(kept.keys()));
  return clean(order.map((key) => kept.get(key)));
}

/** A value with what has changed elsewhere since it was the `base`. Where both changed the same, `ours` counts. */
export function withLaterChanges(base: unknown, ours: unknown, theirs: unknown): unknown {
  const merged = mergeJsonValues(base, ours, theirs);
  if (merged.kind === "clean") return merged.value;
  if (!isPlainObject(base) || !isPlainObject(ours) || !isPlainObject(theirs)) return ours;
  const names = new Set([base, ours, theirs].flatMap(Object.keys));
  const members = [...names].map(
    (name) => [name, withLaterChanges(ownValue(base, name), ownValue(ours, name), ownValue(theirs, name))] as const,
  );
  return recordFrom(members.filter(([, value]) => value !== undefined));
}

/**
 * What two values have in common: a base for versions whose own is unknown, so that what either has counts as added.
 * Undefined when they have nothing in common.
 */
export function commonJson(one: unknown, other: unknown): unknown {
  if (jsonEqual(one, other)) return one;
  if (Array.isArray(one) && Array.isArray(other)) {
    const elements = identityMapOf(other);
    if (!identityMapOf(one) || !elements) {
      const textOf = (item: unknown) => JSON.stringify(sortMembers(item));
      const known = new Set(other.map(textOf));
      return one.filter((item) => known.has(textOf(item)));
    }
    return one.flatMap((item) => {
      const same = elements.get(arrayItemIdentity(item)!.key);
      return same === undefined ? [] : [commonJson(item, same)];
    });
  }
  if (!isPlainObject(one) || !isPlainObject(other)) return undefined;
  return recordFrom(Object.keys(one).map((name) => [name, commonJson(one[name], ownValue(other, name))] as const));
}

/** A settings file, or one beside a note: it may be laid out anew. */
export function mergeJsonDocument(request: MergeRequest): MergeOutcome {
  const { base, ours, theirs, isBaseUnknown } = request;
  const failed = (reason: string): MergeOutcome => ({ kind: "conflict", reason, conflictBytes: theirs });
  const texts = [base, ours, theirs].map(decodeUtf8);
  if (texts.includes(null)) return failed("invalid utf-8 prevents structured merge");
  const values = texts.map((text, index) => (index === 0 && text === "" ? {} : readJson(text!)));
  if (values.includes(undefined)) return failed("invalid json prevents structured merge");
  if (!values.every(isPlainObject)) return failed("json merge supports object roots only");
  const [before, ...sides] = values;
  const known = isBaseUnknown ? null : before!;
  const [left, right] = [sides, sides.toReversed()].map(([side, other]) => {
    const own = withOnePlace(withLaterTime(side!, other!), other!, known);
    return request.path === PROPERTY_DEFINITIONS_PATH ? withAllChoices(own, other!, known) : own;
  });
  const clashes: MemberPath[] = [];
  const merged = mergeJsonValues(isBaseUnknown ? commonJson(left, right) : before, left, right, (member, versions) => {
    const settled = settleValue(request.path, member, versions);
    if (settled === undefined) clashes.push(member);
    return settled ?? versions[2];
  });
  if (merged.kind === "conflict") return failed(merged.reason);
  return { kind: "clean", bytes: encodeJson(merged.value), ...(clashes.length > 0 && { clashes }) };
}

/** An order has no words in which anybody could be asked, and no more has what the application notes of shared folders. */
const UNASKED: ReadonlySet<string> = new Set([PROPERTY_ORDER_PATH, OWNER_SHARES_PATH, SHARE_KEYS_PATH]);

/** What becomes of a setting that both sides changed, where nobody has to be asked. */
function settleValue(path: string, member: MemberPath, [base, ours, theirs]: Versions): unknown {
  // Whoever changes something still wants it.
  if (ours === undefined || theirs === undefined) return ours ?? theirs;
  const isTime = /^(?:updated|modified)(?:At)?$/.test(member.at(-1) ?? "") && isText(ours) && isText(theirs);
  if (isTime) return [ours, theirs].sort(compareText)[1];
  return mergePlainLists(base, ours, theirs) ?? (UNASKED.has(path) ? theirs : undefined);
}

/** Some documents say when they were last changed. Two such times are nothing that anybody could choose between. */
function withLaterTime(side: PlainObject, other: PlainObject): PlainObject {
  const [own, later] = [ownValue(side, "updatedAt"), ownValue(other, "updatedAt")];
  return typeof own === "string" && typeof later === "string" && later > own ? { ...side, updatedAt: later } : side;
}

/**
 * What was marked in a PDF names its place. Where both sides name a new one either will do: the next time that the PDF is
 * opened, it is told anew.
 */
function withOnePlace(side: PlainObject, other: PlainObject, base: PlainObject | null): PlainObject {
  const [own, others] = [ownValue(side, "pdfPath"), ownValue(other, "pdfPath")];
  const isClash = typeof own === "string" && typeof others === "string" && own < others;
  return isClash && ![own, others].includes(ownValue(base, "pdfPath") as string) ? { ...side, pdfPath: others } : side;
}

/** Choices of a property have no ids, but their values tell them apart: what each side added to one property stays. */
function withAllChoices(side: PlainObject, other: PlainObject, base: PlainObject | null): PlainObject {
  const members = Object.entries(side).map(([name, definition]) => {
    const [before, own, others] = [base ?? {}, side, other].map((document) => choicesOf(ownValue(document, name)));
    const merged = own && others && !jsonEqual(own, others) ? mergeIdentifiedArrays(before ?? [], own, others) : null;
    if (merged?.kind !== "clean") return [name, definition] as const;
    const options = (merged.value as NonNullable<typeof own>).map(({ choice }) => choice);
    return [name, { ...(definition as PlainObject), options }] as const;
  });
  return recordFrom(members);
}

function choicesOf(definition: unknown) {
  const options = isPlainObject(definition) ? definition["options"] : null;
  if (!Array.isArray(options)) return null;
  return options.map(normalizeListOption).map((choice) => ({ key: choice.value, choice }));
}

/** Undefined for a text that is no JSON. */
export function readJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export function encodeJson(value: unknown): Uint8Array {
  return new TextEncoder().encode(`${canonicalDocument(sortMembers(value))}\n`);
}
