/*
 * Checks descriptors of packages, keeps them by id and answers whether a requested one may be
 * considered. Unknown values become frozen descriptors in `normalizeSystemPluginDescriptor`, which
 * the registry calls for each package as it is built. The policy then asks the registry for an id
 * together with a digest. Its answer is a candidate or a refusal with a code; nothing here loads
 * or starts a package.
 */
import { isPlainObject } from "../../../shared/json/values";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import { isPackagedRuntime, type PackagedRuntime } from "../../records/plugin-api/package-files";
import { isBoundedText, isCanonicalPluginId, isSha256Revision } from "../../records/plugin-api/text-rules";

const POLICY_VERSION = 1;
const MAX_PACKAGES = 256;

/** A package that comes with the application, and was reviewed for folders that people share. */
export interface SystemPluginDescriptor {
  readonly id: string;
  readonly packageDigest: string;
  readonly runtime: PackagedRuntime;
  readonly version: string;
  readonly source: "app-installed";
  /** The application's own hold on the package. */
  readonly packageHandle: object;
  readonly sharedWorkspaceReview: { readonly policyVersion: typeof POLICY_VERSION; readonly reviewId: string };
}

/**
 * Throws at the first thing that is wrong. The result is a new object with the known fields alone,
 * so extra fields of the input are left behind, and a `source` in the input has no effect.
 */
export function normalizeSystemPluginDescriptor(value: unknown): SystemPluginDescriptor {
  if (!isPlainObject(value)) throw new TypeError("System plugin package descriptors must be objects.");
  const { id, packageDigest, runtime, version, packageHandle, sharedWorkspaceReview: review } = value;
  const isText = (text: unknown): text is string => isBoundedText(text, PLUGIN_LIMITS.identityCharacters);
  if (!isCanonicalPluginId(id)) throw new TypeError("System plugin id is invalid.");
  if (!isSha256Revision(packageDigest)) throw new TypeError("System plugin package digest is invalid.");
  if (!isPackagedRuntime(runtime)) throw new TypeError("System plugins must use a packaged runtime.");
  if (!isText(version)) throw new TypeError("System plugin version is invalid.");
  // `typeof null` is "object" too, so null needs its own test. A function is refused as a handle.
  if (typeof packageHandle !== "object" || packageHandle === null) {
    throw new TypeError("System plugins require an app-owned package handle.");
  }
  if (!isPlainObject(review)) {
    throw new TypeError("System plugins require an app-owned shared-workspace review.");
  }
  const { reviewId, policyVersion } = review;
  if (!isText(reviewId) || policyVersion !== POLICY_VERSION) {
    throw new TypeError("System plugin shared-workspace review policy is unsupported.");
  }
  // The review is frozen by itself because freezing the descriptor doesn't reach into it. The
  // package handle is passed on as it is, neither copied nor frozen.
  const sharedWorkspaceReview = Object.freeze({ policyVersion: POLICY_VERSION, reviewId });
  const source = "app-installed";
  return Object.freeze({ id, packageDigest, runtime, version, source, packageHandle, sharedWorkspaceReview });
}

/** The packages that come with the application. None of them changes while it runs. */
export class SystemPluginRegistry {
  private readonly packages: ReadonlyMap<string, SystemPluginDescriptor>;

  constructor({ appInstalledPackages = [] }: { readonly appInstalledPackages?: readonly unknown[] } = {}) {
    // The types don't hold at run time, so the list is checked as well. 256 packages are accepted
    // and 257 throw; one damaged descriptor also stops the whole registry from being made.
    if (!Array.isArray(appInstalledPackages) || appInstalledPackages.length > MAX_PACKAGES) {
      throw new TypeError(`System plugin registry accepts at most ${MAX_PACKAGES} packages.`);
    }
    const packages = new Map<string, SystemPluginDescriptor>();
    for (const value of appInstalledPackages) {
      const descriptor = normalizeSystemPluginDescriptor(value);
      // An id may occur once, even if the digests differ. Without this check the later package
      // would silently replace the earlier one in the map.
      if (packages.has(descriptor.id)) {
        throw new TypeError(`Duplicate app-installed system plugin: ${descriptor.id}`);
      }
      packages.set(descriptor.id, descriptor);
    }
    this.packages = packages;
    // Freezing keeps the field from being pointed at another map. It doesn't freeze the map's
    // entries, which nothing writes to after the constructor.
    Object.freeze(this);
  }

  get size(): number {
    return this.packages.size;
  }

  /** The package with exactly these bytes. */
  resolve(id: unknown, packageDigest: unknown): SystemPluginDescriptor | null {
    const descriptor = this.packages.get(String(id));
    // The digest is compared without conversion, so a known id with another digest gives null,
    // just like an unknown id.
    return descriptor && descriptor.packageDigest === packageDigest ? descriptor : null;
  }

  /** What may be shown of them. */
  list(): readonly Omit<SystemPluginDescriptor, "packageHandle">[] {
    // Each entry is a frozen copy without the handle. The one way to a handle is `resolve`, which
    // needs the right digest.
    return Object.freeze(
      [...this.packages.values()].map(({ packageHandle: _handle, ...shown }) => Object.freeze(shown)),
    );
  }
}

/**
 * Check `kind` before reading `candidate`, which a refusal doesn't have.
 */
export type SystemPluginEvaluation =
  | {
      readonly kind: "evaluation-candidate";
      readonly code: "system-plugin.app-installed-candidate";
      readonly candidate: SystemPluginDescriptor;
    }
  | {
      readonly kind: "refused";
      readonly code: `system-plugin.${"shared-workspace-required" | "policy-disabled" | "not-app-installed"}`;
    };

/**
 * Whether a package that a shared folder asks for may be considered at all. Packages that lie in such a folder never
 * run, and so far the others don't either.
 */
export class SystemPluginPolicy {
  readonly registry: SystemPluginRegistry;
  readonly futureEvaluationEnabled: boolean;

  constructor({
    registry = new SystemPluginRegistry(),
    futureEvaluationEnabled = false,
  }: { readonly registry?: SystemPluginRegistry; readonly futureEvaluationEnabled?: boolean } = {}) {
    this.registry = registry;
    // Anything but exactly true leaves evaluation off. With the default registry, which is empty,
    // even a policy that is switched on finds no candidate.
    this.futureEvaluationEnabled = futureEvaluationEnabled === true;
    Object.freeze(this);
  }

  get status() {
    // Made anew at each reading. The three fixed false values don't depend on
    // `futureEvaluationEnabled`: switching that on lets candidates be named, not run.
    return Object.freeze({
      policyVersion: POLICY_VERSION,
      futureEvaluationEnabled: this.futureEvaluationEnabled,
      sharedWorkspaceExecutionEnabled: false,
      remoteCatalogConfigured: false,
      vaultPackageFallbackEnabled: false,
      appInstalledPackages: this.registry.size,
    });
  }

  evaluateSharedWorkspacePackage(request: {
    readonly workspaceContext?: { readonly kind: string } | null;
    readonly id?: unknown;
    readonly packageDigest?: unknown;
  }): SystemPluginEvaluation {
    const refuse = (code: Extract<SystemPluginEvaluation, { kind: "refused" }>["code"]) =>
      Object.freeze({ kind: "refused", code } as const);
    // The order decides which code the caller sees: a request from outside a shared workspace gets
    // this one even when the policy is off. The registry is asked last, so a disabled policy tells
    // nothing about which packages exist.
    if (request.workspaceContext?.kind !== "shared-workspace") return refuse("system-plugin.shared-workspace-required");
    if (!this.futureEvaluationEnabled) return refuse("system-plugin.policy-disabled");
    const candidate = this.registry.resolve(request.id, request.packageDigest);
    if (!candidate) return refuse("system-plugin.not-app-installed");
    const code = "system-plugin.app-installed-candidate";
    // Unlike an entry of `list`, the candidate still has its package handle.
    return Object.freeze({ kind: "evaluation-candidate", code, candidate });
  }
}
