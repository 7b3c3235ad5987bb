import { fileNameOf, folderOf, normalizePathSegments } from "../../../shared/fs/paths";
import { parseEmbedTarget, parseLocalLinkDestination } from "../../note/links/link-destinations";
import { canonicalPath } from "../index/path-rules";
import { REFERENCES_PER_STEP } from "./limits";
import type { ReferenceEntry, ReferenceSourceRecord } from "./records";
import { wholePaths } from "./written-path";

/** The names under which a record asks to hear of files that come and go. */
export function dependencyKeys(record: ReferenceSourceRecord, keys = new Set<string>()): Set<string> {
  const folder = folderOf(record.source.path);
  for (const { raw } of record.specifications ?? []) addKeysOfLink(keys, raw, folder);
  for (const entry of record.references) addKeyOfEntry(keys, entry);
  return keys;
}

/** The steps to the same, for a record with many references. */
export function* dependencyKeysInSteps(record: ReferenceSourceRecord): Generator<void, Set<string>> {
  const { references, specifications = [] } = record;
  const keys = new Set<string>();
  for (let from = 0; from < Math.max(references.length, specifications.length); from += REFERENCES_PER_STEP) {
    const to = from + REFERENCES_PER_STEP;
    const part = { references: references.slice(from, to), specifications: specifications.slice(from, to) };
    dependencyKeys({ ...record, ...part }, keys);
    yield;
  }
  return keys;
}

function addKeysOfLink(keys: Set<string>, raw: string, folder: string): void {
  for (const whole of wholePaths(raw)) keys.add(nameKeys(canonicalPath(whole))[0]);
  const path = parseLocalLinkDestination(raw)?.path;
  if (path === undefined) return;
  const [name, bareName] = nameKeys(canonicalPath(path));
  keys.add(name);
  keys.add(bareName);
  // Whoever asks for a path asks for its name too, so the whole path is needed only where the name isn't its end.
  if (name !== "" && name !== "." && name !== "..") return;
  for (const whole of [path, `${folder}/${path}`]) {
    const key = normalizePathSegments(whole);
    if (key !== "") keys.add(key);
  }
}

function addKeyOfEntry(keys: Set<string>, { pathStyle, kind, raw }: ReferenceEntry): void {
  if (pathStyle !== "wiki" && kind !== "image-property") return;
  const path = kind === "image-property" ? parseEmbedTarget(raw)?.target : parseLocalLinkDestination(raw)?.path;
  keys.add(fileNameOf(path ?? raw).toLowerCase());
}

/** Those of the keys for which the record gives no reason. */
export function unusedKeys(keys: ReadonlySet<string>, record: ReferenceSourceRecord): ReadonlySet<string> {
  if (keys.size === 0) return keys;
  const unused = new Set(keys);
  const folder = folderOf(record.source.path);
  // Taking every link apart takes long, and a key nearly always stands in the link as it is.
  const mayHold = (raw: string) => {
    if (/[%\\]|[./]$|^$/.test(raw)) return true;
    const text = canonicalPath(raw).toLowerCase();
    for (const key of unused) if (text.includes(key)) return true;
    return false;
  };
  const used = new Set<string>();
  for (const { raw } of record.specifications ?? []) if (mayHold(raw)) addKeysOfLink(used, raw, folder);
  for (const entry of record.references) if (mayHold(entry.raw)) addKeyOfEntry(used, entry);
  for (const key of used) unused.delete(key);
  return unused;
}

/** A file's name, with and without the ending of a note. */
export function nameKeys(path: string): [string, string] {
  const name = fileNameOf(path).toLowerCase();
  return [name, name.replace(/\.md$/, "")];
}
