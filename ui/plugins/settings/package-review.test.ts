/*
 * Checks two pure functions with hand-made manifests and diagnostics, without a host or a page.
 * The first test compares one package with the one approved before it, in three states of what is
 * still known of that one. The second feeds a report with telltale texts and looks for them in
 * what comes out.
 */
import { expect, it } from "vitest";
import { packageOf } from "../../records/plugin-api/test-manifest";
import { identityOf } from "../host/evaluate-package";
import { createDiagnosticReport } from "./diagnostic-report";
import { reviewPackage } from "./package-review";

const candidate = { directoryName: "a", status: "approval-required", executable: false, enabled: true } as const;

it("shows how a package differs from the approved one", () => {
  // Each file map covers one case: main.js has another digest, old.svg is gone, new.svg has come,
  // and same.svg is equal on both sides and so must be missing from the result.
  const before = packageOf({ "main.js": "1", "old.svg": "1", "same.svg": "1" }, { permissions: ["notes.read"] });
  const after = packageOf(
    { "main.js": "2", "new.svg": "1", "same.svg": "1" },
    {
      version: "2.0.0",
      permissions: ["network.request"],
      network: [{ id: "api", origin: "https://example.org" }],
    },
  );
  const shown = { ...candidate, version: "2.0.0", diagnostics: [] };
  const identity = identityOf(before, "old");
  expect(reviewPackage(shown, after, { identity, manifest: before }).update).toEqual({
    version: "1.0.0",
    permissions: [
      { kind: "added", name: "network.request" },
      { kind: "removed", name: "notes.read" },
    ],
    origins: [{ kind: "added", name: "https://example.org" }],
    files: [
      { kind: "changed", name: "main.js" },
      { kind: "added", name: "new.svg" },
      { kind: "removed", name: "old.svg" },
    ],
  });
  // The identity alone still gives the version and permissions, but origins and files need the old
  // manifest, so they are null rather than empty, which would read as "nothing changed".
  expect(reviewPackage(shown, after, { identity, manifest: null }).update).toMatchObject({
    origins: null,
    files: null,
  });
  expect(reviewPackage(shown, after, null).update).toBeNull();
});

it("reports what went wrong without a word of the plug-in's own", () => {
  const diagnostics = Array.from({ length: 25 }, (_, at) => ({
    code: at === 0 ? "a secret!" : "a.b",
    message: "/home/me",
  }));
  const runtime = diagnostics.map(({ message }) => ({ pluginId: "a", phase: "activation", code: "x", message }));
  const report = createDiagnosticReport({ ...candidate, diagnostics }, runtime);
  expect(report.plugin).toMatchObject({ id: "", version: "unknown", packageDigest: null });
  // 25 package diagnostics and 25 runtime ones go in, 50 together, and 32 come out. Index 20
  // already holds a runtime one, so a long list of the first kind can't crowd out the second.
  expect(report.diagnostics).toHaveLength(32);
  expect(report.diagnostics[0]?.code).toBe("plugin.validation");
  expect(report.diagnostics[20]).toEqual({ code: "x", phase: "activation", message: "Plugin activation diagnostic." });
  expect(JSON.stringify(report)).not.toContain("/home/me");
});
