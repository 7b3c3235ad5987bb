import type { PlainObject } from "../../../shared/json/values";
import { PLUGIN_PERMISSIONS, PLUGIN_RUNTIMES, type PluginPermission, type PluginRuntime } from "./constants";
import { type ContractIssue, contractIssue, isDistinctList } from "./issues";

/**
 * A contribution with code of its own, as its declaration names it: enough to compare it with the rest of the
 * manifest. `runtime` and `rendererMode` are as they stand, known or not.
 */
export interface CodeDeclaration {
  readonly path: string;
  readonly runtime: unknown;
  readonly rendererMode?: unknown;
  readonly permissions: readonly PluginPermission[];
}

export function isPluginPermission(value: unknown): value is PluginPermission {
  return PLUGIN_PERMISSIONS.includes(value as PluginPermission);
}

export function isPluginRuntime(value: unknown): value is PluginRuntime {
  return PLUGIN_RUNTIMES.includes(value as PluginRuntime);
}

/** The permissions that a contribution names. Of a list with mistakes, those that exist. */
export function checkPermissionList(
  declaration: PlainObject,
  path: string,
  code: string,
  issues: ContractIssue[],
): readonly PluginPermission[] {
  const list = declaration["permissions"];
  if (isDistinctList(list, isPluginPermission, PLUGIN_PERMISSIONS.length)) return list;
  issues.push(contractIssue(code, `${path}/permissions`, "Expected unique Plugin API permissions."));
  return Array.isArray(list) ? list.filter(isPluginPermission) : [];
}
