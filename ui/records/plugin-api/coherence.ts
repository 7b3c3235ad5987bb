/*
 * Compares parts of a manifest that have been checked one by one and reports where they disagree,
 * pushing to `issues` and returning nothing. One check sets the plug-in's permissions against the
 * counts in the summary, the other sets each contribution's own runtime, renderer mode and
 * permissions against the plug-in's. They split the work on missing permissions, so that the same
 * gap isn't reported twice.
 */
import { isPluginRuntime } from "./code-declaration";
import {
  FILE_VIEWER_RENDERER_MODES,
  type FileViewerRendererMode,
  type PluginPermission,
  type PluginRuntime,
} from "./constants";
import type { ContributionSummary } from "./contributions";
import { type ContractIssue, contractIssue } from "./issues";

/**
 * Checks that a manifest asks for what its contributions need and for nothing that it doesn't use: people decide by
 * these permissions.
 */
export function checkPermissionCoherence(
  runtime: unknown,
  permissions: ReadonlySet<unknown>,
  summary: ContributionSummary,
  connections: number,
  issues: ContractIssue[],
): void {
  const report = (message: string) =>
    issues.push(contractIssue("manifest.incoherent-permission", "/permissions", message));
  // Works in both directions. Two jobs without "jobs.schedule" give "Declared jobs require
  // jobs.schedule."; the permission with no jobs gives "jobs.schedule requires at least one
  // declared job."
  const pair = (permission: PluginPermission, count: number, kind: string, one: string) => {
    if (count > 0 && !permissions.has(permission)) report(`Declared ${kind} require ${permission}.`);
    if (count === 0 && permissions.has(permission)) report(`${permission} requires at least one declared ${one}.`);
  };
  // The runtime may be unknown here, and any value except "native" counts as not native.
  if (runtime !== "native") {
    for (const permission of ["ui.editor.embed", "ui.editor.extension"]) {
      if (permissions.has(permission)) report(`${permission} is native-only.`);
    }
  }
  pair("network.request", connections, "connections", "connection");
  if (summary.settings.secretCount > 0 && !permissions.has("secrets.use")) report("Secret fields require secrets.use.");
  if (summary.settings.secretCount === 0 && permissions.has("secrets.use")) {
    report("secrets.use requires at least one declared secret field.");
  }
  pair("jobs.schedule", summary.jobs, "jobs", "job");
  pair("ui.editor.extension", summary.editorExtensions, "editor extensions", "editor extension");
  pair("ui.note.action", summary.noteActions.length, "note actions", "note action");
  pair("ui.file.viewer", summary.fileViewers.length, "file viewers", "file viewer");
  // One direction only, unlike the pairs above: "assets.read" without a file viewer isn't
  // reported, as a plug-in may read assets for other reasons.
  if (summary.fileViewers.length > 0 && !permissions.has("assets.read")) {
    report("Declared file viewers require assets.read.");
  }
}

/** How the code of each runtime draws. Pages can't draw blocks in notes. */
export const RENDERER_MODES = {
  native: "native-imperative",
  "sandboxed-page": "sandboxed-page",
  "live-sandboxed": "live-declarative",
} as const satisfies Record<PluginRuntime, FileViewerRendererMode>;

/** Checks that contributions with code of their own fit the plug-in: no other would be accepted when it starts. */
export function checkCodeCoherence(
  runtime: PluginRuntime,
  permissions: ReadonlySet<unknown>,
  { markdownBlocks, noteActions, fileViewers }: ContributionSummary,
  issues: ContractIssue[],
): void {
  for (const declaration of [...markdownBlocks, ...noteActions, ...fileViewers]) {
    const { path, rendererMode } = declaration;
    // A runtime that isn't known is passed over here, since this check is only about known ones
    // that differ.
    if (isPluginRuntime(declaration.runtime) && declaration.runtime !== runtime) {
      const message = `The runtime must be ${runtime}, as the plug-in's own.`;
      issues.push(contractIssue("manifest.incoherent-runtime", `${path}/runtime`, message));
    } else if (isRendererMode(rendererMode) && rendererMode !== RENDERER_MODES[runtime]) {
      // Reached only if the runtime gave no issue above. In a native plug-in, a viewer with both
      // its runtime and its mode set to "sandboxed-page" gets one issue, for the runtime.
      const message = `The runtime ${runtime} doesn't support this renderer mode.`;
      issues.push(contractIssue("manifest.incoherent-runtime", `${path}/rendererMode`, message));
    }
    // If the plug-in lacks "assets.read" and "notes.read" and a viewer names both, only
    // "notes.read" is listed here; `checkPermissionCoherence` reports the other.
    const missing = declaration.permissions.filter(
      (name) => !permissions.has(name) && !ASKED_FOR_ANYWAY.includes(name),
    );
    if (missing.length > 0) {
      const message = `The plug-in doesn't ask for ${missing.join(", ")}.`;
      issues.push(contractIssue("manifest.incoherent-permission", `${path}/permissions`, message));
    }
  }
}

/** A manifest without these, where a contribution needs them, is reported once for all of its contributions. */
const ASKED_FOR_ANYWAY: readonly PluginPermission[] = ["ui.note.action", "ui.file.viewer", "assets.read"];

function isRendererMode(value: unknown): value is FileViewerRendererMode {
  return FILE_VIEWER_RENDERER_MODES.includes(value as FileViewerRendererMode);
}
