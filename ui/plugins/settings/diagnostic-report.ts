/*
 * Reduces a candidate and its runtime diagnostics to a small report of fixed shape. Texts are cut
 * to a length, lists are capped, and the original diagnostic messages are replaced by fixed
 * sentences. Only codes and phases that look like plain names get through.
 */
import type { PluginHostDiagnostic } from "../contracts/errors";
import type { PluginCandidate } from "../contracts/inventory";

/** What somebody may hand to a plug-in's author: no paths, no settings, and no words of the plug-in's own. */
export interface PluginDiagnosticReport {
  readonly schemaVersion: 1;
  readonly appBuild: string;
  readonly plugin: {
    readonly id: string;
    readonly version: string;
    readonly runtime: string;
    readonly status: string;
    readonly packageDigest: string | null;
    readonly activeDigest: string | null;
    readonly permissions: readonly string[];
  };
  readonly diagnostics: readonly {
    readonly code: string;
    readonly phase?: string;
    readonly message: string;
  }[];
}

/**
 * Each kind is cut to 20 before both are joined and cut to 32. With 30 findings of each kind, 20
 * from validation and the first 12 from runtime remain.
 */
const PER_KIND = 20;
const MAX_DIAGNOSTICS = 32;
const MAX_PERMISSIONS = 64;
const NAME = /^[a-z0-9][a-z0-9._-]*$/i;

export function createDiagnosticReport(
  candidate: PluginCandidate,
  runtimeDiagnostics: readonly PluginHostDiagnostic[],
  appBuild?: string,
): PluginDiagnosticReport {
  const { id, version, runtime, status, digest, activeSnapshot, permissions = [], diagnostics } = candidate;
  // Takes the code alone, so the message and details of a finding stay out of the report.
  const validation = diagnostics.slice(0, PER_KIND).map(({ code }) => ({
    code: nameOf(code, 64, "plugin.validation"),
    message: "Plugin validation diagnostic.",
  }));
  const running = runtimeDiagnostics.slice(0, PER_KIND).map((diagnostic) => {
    const phase = nameOf(diagnostic.phase, 32, "runtime");
    return { code: nameOf(diagnostic.code, 64, "plugin.runtime"), phase, message: `Plugin ${phase} diagnostic.` };
  });
  return {
    schemaVersion: 1,
    appBuild: cut(appBuild ?? "development", 128),
    plugin: {
      id: cut(id, 64),
      version: cut(version, 64) || "unknown",
      runtime: cut(runtime, 32) || "unknown",
      status: cut(status, 64) || "unknown",
      packageDigest: cut(digest, 80) || null,
      activeDigest: cut(activeSnapshot?.digest, 80) || null,
      permissions: [...new Set(permissions)].slice(0, MAX_PERMISSIONS).map((permission) => cut(permission, 64)),
    },
    diagnostics: [...validation, ...running].slice(0, MAX_DIAGNOSTICS),
  };
}

function cut(text: string | undefined, characters: number): string {
  return (text ?? "").slice(0, characters);
}

/**
 * The cut comes before the test, so a long name is judged by what is left of it. An empty text, or
 * one with a space or slash, gives the fallback.
 */
function nameOf(text: string, characters: number, otherwise: string): string {
  const name = cut(text, characters);
  return NAME.test(name) ? name : otherwise;
}
