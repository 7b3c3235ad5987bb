/*
 * Merges two JSON documents by their top-level members, treating each member as one indivisible
 * value. The bytes are decoded and parsed, mergeMember picks a value for each name, and what
 * remains is encoded again. Only input that can't be read as JSON objects gives a conflict; two
 * different edits of one member don't.
 */
import { canonicalJson } from "../../../shared/json/canonical-json";
import { compareText, isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import { ownValue, recordFrom } from "../../note/properties/plain-data";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import type { MergeOutcome, MergeRequest } from "../../records/sync/merge-outcome";
import { encodeJson, readJson } from "./json-merge";

/** Brings two versions of a document of links together, link by link. Every device settles each one in the same way. */
export function mergeLinkBindingDocument(request: MergeRequest): MergeOutcome {
  const { base, ours, theirs, isBaseUnknown } = request;
  const failed = (reason: string): MergeOutcome => ({ kind: "conflict", reason, conflictBytes: theirs });
  const texts = [base, ours, theirs].map(decodeUtf8);
  if (texts.includes(null)) return failed("invalid utf-8 prevents link binding merge");
  // An unknown base counts as having no members, whatever its bytes, so a member found on one side
  // only is kept and not taken for removed.
  const roots = texts.map((text, index) => (index === 0 && (isBaseUnknown || text === "") ? {} : readJson(text!)));
  if (!roots.every(isPlainObject)) return failed("link binding merge supports object roots only");
  const [before, left, right] = roots as [PlainObject, PlainObject, PlainObject];
  const names = [...new Set([before, left, right].flatMap(Object.keys))];
  const members = names.map(
    (name) => [name, mergeMember(ownValue(before, name), ownValue(left, name), ownValue(right, name))] as const,
  );
  return { kind: "clean", bytes: encodeJson(recordFrom(members.filter(([, value]) => value !== undefined))) };
}

/** A change outweighs a removal, and the later of two changes the earlier. */
function mergeMember(base: unknown, ours: unknown, theirs: unknown): unknown {
  // Where theirs still equals the base, ours counts even when it is undefined, and the member
  // goes.
  if (jsonEqual(ours, theirs) || jsonEqual(theirs, base)) return ours;
  if (jsonEqual(ours, base) || ours === undefined) return theirs;
  if (theirs === undefined) return ours;
  // Equal times fall back to the canonical text, so swapping the two sides still picks the same
  // value.
  const order = compareText(timeOf(ours), timeOf(theirs)) || compareText(canonicalJson(ours), canonicalJson(theirs));
  return order > 0 ? ours : theirs;
}

function timeOf(binding: unknown): string {
  const time = isPlainObject(binding) ? binding["updatedAt"] : undefined;
  return typeof time === "string" ? time : "";
}
