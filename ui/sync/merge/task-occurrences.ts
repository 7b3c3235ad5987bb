/*
 * Merges the task records of two versions against their base before the general JSON merge sees
 * them. Each task's list becomes a map by occurrence, the maps of all versions are joined into one
 * list, and the joined lists go on with the other keys. Where either side holds no object of
 * tasks, the general merge does everything.
 */
import { asPlainObject, compareText, isPlainObject, jsonEqual } from "../../../shared/json/values";
import { recordFrom } from "../../note/properties/plain-data";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import type { MergeOutcome, MergeRequest } from "../../records/sync/merge-outcome";
import { encodeJson, mergeJsonDocument, readJson } from "./json-merge";

/** Brings together what several devices did of the vault's repeating tasks, occurrence by occurrence. */
export function mergeTaskOccurrences(request: MergeRequest): MergeOutcome {
  const { base, ours, theirs, isBaseUnknown } = request;
  const [before, left, right] = [base, ours, theirs].map((bytes) => readJson(decodeUtf8(bytes) ?? ""));
  const isSound = [left, right].every((side) => isPlainObject(asPlainObject(side)["tasks"]));
  if (!isSound || !isPlainObject(left) || !isPlainObject(right)) return mergeJsonDocument(request);
  // With an unknown base, no record counts as known before, so one that only a single side has
  // stays instead of passing for a deleted one.
  const lists = [isBaseUnknown ? {} : before, left, right].map((side) => asPlainObject(asPlainObject(side)["tasks"]));
  const ids = new Set(lists.slice(1).flatMap(Object.keys));
  const tasks = recordFrom([...ids].map((id) => [id, mergeRecords(lists.map((list) => byOccurrence(list[id])))]));
  // Both sides get the outcome, so that the merge of the rest finds nothing to change there.
  return mergeJsonDocument({
    ...request,
    ours: encodeJson({ ...left, tasks }),
    theirs: encodeJson({ ...right, tasks }),
  });
}

type Records = ReadonlyMap<string, Readonly<Record<string, unknown>>>;

function byOccurrence(list: unknown): Records {
  const records = Array.isArray(list) ? list.filter(isPlainObject) : [];
  // A record without an id goes by its own JSON, so equal ones become one. Of several with the
  // same id, the last in the list wins.
  return new Map(records.map((record) => [String(record["occurrenceId"] ?? JSON.stringify(record)), record]));
}

function mergeRecords([before, ours, theirs]: readonly Records[]): readonly unknown[] {
  const latestFirst = (a: unknown, b: unknown) =>
    compareText(timeOf(b), timeOf(a)) || compareText(JSON.stringify(a), JSON.stringify(b));
  return [...new Set([...ours!.keys(), ...theirs!.keys()])]
    .flatMap((id) => {
      const [old, left, right] = [before!.get(id), ours!.get(id), theirs!.get(id)];
      // What one device did twice was done when it was done first.
      if (left && right) return [left, right].sort(latestFirst).slice(1);
      const single = left ?? right;
      // The other side lacks it: if unchanged since the base, it was deleted there and goes; if
      // new or changed, it stays.
      return old && jsonEqual(single, old) ? [] : [single];
    })
    .sort(latestFirst);
}

function timeOf(record: unknown): string {
  return String(asPlainObject(record)["completedAt"]);
}
