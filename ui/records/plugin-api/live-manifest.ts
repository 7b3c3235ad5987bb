/*
 * Brings the identifiers in a manifest of unknown shape to one spelling, working on a copy. Ids
 * and the members that refer to them get the same treatment, so a navigation item's view "PANEL"
 * still meets the view "Panel" once both read "panel". Parts of another shape are passed over
 * without an error, and missing members stay missing.
 */
import { cloneJson, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { canonicalLocalId, canonicalSettingKey } from "./text-rules";

type Canonical = (value: unknown) => unknown;

const IDENTIFIED_KINDS = ["views", "commands", "navigationItems", "searchPresentations", "noteActions", "fileViewers"];

/**
 * Writes the identifiers of a manifest as they are meant, since people and language models write them freely. Whatever
 * means none stays, and is refused by the manifest's own check.
 */
export function canonicalizeLiveManifest(value: unknown): unknown {
  if (!isPlainObject(value)) return value;
  const manifest = cloneJson(value);
  // Case and Unicode form are settled here and nothing else, so "Hello" turns into "hello" while
  // "a b" keeps its space.
  if (typeof manifest["id"] === "string") manifest["id"] = manifest["id"].normalize("NFC").toLowerCase();
  for (const connection of objectsOf(manifest["network"])) {
    rewrite(connection, { id: canonicalLocalId, originSetting: canonicalSettingKey });
  }
  const { contributes } = manifest;
  // The network connections are done by now, so a manifest without usable contributions still
  // comes back with those rewritten.
  if (!isPlainObject(contributes)) return manifest;
  for (const item of IDENTIFIED_KINDS.flatMap((kind) => objectsOf(contributes[kind]))) {
    rewrite(item, { id: canonicalLocalId, icon: canonicalLocalId, view: canonicalLocalId });
  }
  const sections = isPlainObject(contributes["settings"]) ? objectsOf(contributes["settings"]["sections"]) : [];
  for (const section of sections) {
    rewrite(section, { id: canonicalLocalId });
    for (const field of objectsOf(section["fields"])) {
      rewrite(field, { key: canonicalSettingKey });
      for (const option of objectsOf(field["options"])) rewrite(option, { value: canonicalSettingKey });
    }
  }
  for (const job of objectsOf(contributes["jobs"])) {
    rewrite(job, { id: canonicalLocalId });
    for (const trigger of objectsOf(job["triggers"])) {
      rewrite(trigger, {
        command: canonicalLocalId,
        minutesSetting: canonicalSettingKey,
        noteSetting: canonicalSettingKey,
        pathSetting: canonicalSettingKey,
      });
    }
  }
  return manifest;
}

function objectsOf(list: unknown): PlainObject[] {
  return Array.isArray(list) ? list.filter(isPlainObject) : [];
}

function rewrite(object: PlainObject, members: Readonly<Record<string, Canonical>>): void {
  for (const [name, canonical] of Object.entries(members)) {
    // Skipping undefined keeps a rewrite from adding a member that the author left out.
    if (object[name] !== undefined) object[name] = canonical(object[name]);
  }
}
