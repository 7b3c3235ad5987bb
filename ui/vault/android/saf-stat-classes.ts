/*
 * Sorts a vault path under one fixed label: the path is normalized, run through an ordered table
 * of patterns, and named after the first that fits, or "vault_content" if none does.
 */
import { normalizeVaultPath } from "../../../shared/fs/paths";

const VALIDATION = "__quimbel_android_validation__";
/**
 * The order counts because the patterns overlap: `events/remote-001.md` in a validation folder
 * also fits validation_event_other and validation_other.
 */
const CLASSES: readonly (readonly [name: string, pattern: RegExp])[] = [
  ["validation_target", new RegExp(`^${VALIDATION}/[^/]+/events/remote-[0-9]{3}\\.md$`)],
  ["validation_temp", new RegExp(`^${VALIDATION}/[^/]+/events/.*\\.tmp-[^/]+$`, "s")],
  ["validation_density", new RegExp(`^${VALIDATION}/[^/]+/events/\\.density-[0-9]{3}\\.seed$`)],
  ["validation_event_other", new RegExp(`^${VALIDATION}/[^/]+/events/[^/]+$`)],
  ["validation_container", new RegExp(`^${VALIDATION}(?:/[^/]+(?:/events)?)?$`)],
  ["validation_other", new RegExp(`^${VALIDATION}/`)],
  ["history", /^\.quimbel\/versions\//],
  ["trash", /^\.quimbel\/trash\//],
  ["local_state", /^\.quimbel(?:\/|$)/],
];

/** What kind of path was looked at, for the counters: looks are what a granted folder is slowest at. */
export function classifySafStatPath(path: string): string {
  const normal = normalizeVaultPath(path);
  return CLASSES.find(([, pattern]) => pattern.test(normal))?.[0] ?? "vault_content";
}
