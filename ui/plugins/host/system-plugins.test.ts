/*
 * Builds registries and policies from one good descriptor and checks what they refuse, show and
 * answer. Each damaged case changes a copy of that descriptor, so the message shows which check
 * stopped it. The last test runs one request through policies that differ in registry and switch.
 */
import { describe, expect, it } from "vitest";
import { contentRevision } from "../../../shared/json/digest";
import { SystemPluginPolicy, SystemPluginRegistry } from "./system-plugins";

const review = { policyVersion: 1, reviewId: "r1" };
const packageDigest = contentRevision("package");
const descriptor = {
  ...{ id: "clock", packageDigest, runtime: "native", version: "1.0.0" },
  ...{ packageHandle: { secret: true }, sharedWorkspaceReview: review },
};
const shared = { kind: "shared-workspace" };

describe("packages that come with the application", () => {
  // The checks run in a fixed order and the first to fail gives the message, so a row damages one
  // thing and leaves the rest valid. The empty array stands for a value that is an object but no
  // plain one.
  it.each([
    [[], "System plugin package descriptors must be objects."],
    [{ ...descriptor, id: "Clock" }, "System plugin id is invalid."],
    [{ ...descriptor, packageDigest: "sha256:1" }, "System plugin package digest is invalid."],
    [{ ...descriptor, runtime: "live-sandboxed" }, "System plugins must use a packaged runtime."],
    [{ ...descriptor, packageHandle: null }, "System plugins require an app-owned package handle."],
    [{ ...descriptor, sharedWorkspaceReview: null }, "System plugins require an app-owned shared-workspace review."],
    [
      { ...descriptor, sharedWorkspaceReview: { ...review, policyVersion: 2 } },
      "System plugin shared-workspace review policy is unsupported.",
    ],
  ])("are refused when damaged (%#)", (value, message) => {
    expect(() => new SystemPluginRegistry({ appInstalledPackages: [value] })).toThrow(new TypeError(message));
  });

  it("are there once each, and keep their handles to themselves", () => {
    expect(() => new SystemPluginRegistry({ appInstalledPackages: [descriptor, descriptor] })).toThrow(
      "Duplicate app-installed system plugin: clock",
    );
    const [shown] = new SystemPluginRegistry({ appInstalledPackages: [descriptor] }).list();
    const { packageHandle: _handle, ...rest } = descriptor;
    // The listed entry has gained its source and lost its handle; everything else is as it was
    // given.
    expect(shown).toEqual({ ...rest, source: "app-installed" });
  });

  it("may be considered in a shared folder alone, and by their exact bytes", () => {
    const registry = new SystemPluginRegistry({ appInstalledPackages: [descriptor] });
    const request = { workspaceContext: shared, id: "clock", packageDigest };
    // The changes are spread last and so replace parts of the good request. The common prefix is
    // cut off, which leaves "policy-disabled" of "system-plugin.policy-disabled".
    const codeOf = (policy: SystemPluginPolicy, changes: object = {}) =>
      policy.evaluateSharedWorkspacePackage({ ...request, ...changes }).code.slice("system-plugin.".length);
    const on = new SystemPluginPolicy({ registry, futureEvaluationEnabled: true });
    // The first policy is switched off as well, yet the answer is about the workspace: that check
    // comes first. The id "constructor" finds nothing because the registry looks it up in a Map,
    // where inherited names don't count.
    expect([
      codeOf(new SystemPluginPolicy(), { workspaceContext: null }),
      codeOf(new SystemPluginPolicy({ registry })),
      codeOf(on),
      codeOf(on, { packageDigest: contentRevision("other") }),
      codeOf(on, { id: "constructor" }),
    ]).toEqual([
      "shared-workspace-required",
      "policy-disabled",
      "app-installed-candidate",
      "not-app-installed",
      "not-app-installed",
    ]);
    expect(on.status).toMatchObject({ sharedWorkspaceExecutionEnabled: false, appInstalledPackages: 1 });
  });
});
