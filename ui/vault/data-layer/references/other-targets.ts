import type { ReferenceSourceRecord } from "../../references/records";

/** A source whose references lead to other files than their words say here, as `targetOf` tells by the paths of these. */
export function withTargets(record: ReferenceSourceRecord, targetOf: (path: string) => string): ReferenceSourceRecord {
  const references = record.references.map((entry) => {
    if (entry.target.kind !== "path") return entry;
    const path = targetOf(entry.target.path);
    return path === entry.target.path ? entry : { ...entry, target: { ...entry.target, path } };
  });
  return references.some((entry, at) => entry !== record.references[at]) ? { ...record, references } : record;
}
