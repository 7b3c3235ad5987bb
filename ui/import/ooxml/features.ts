import { OfficePackageError } from "./errors";

/** What a reader does with a package that holds macros, or that refers to things outside: refuse it, or take note. */
export interface OfficePackagePolicy {
  readonly macros: "reject" | "record";
  readonly external: "reject" | "record";
}

/** For looking at a package: nothing in it runs or is fetched, so nothing is refused either. */
export const OFFICE_VIEW_POLICY: OfficePackagePolicy = Object.freeze({ macros: "record", external: "record" });

/** What was met and is neither run, followed nor shown. */
export interface OfficePackageFeatures {
  macros: boolean;
  externalReferences: boolean;
  embeddedObjects: boolean;
}

type Feature = keyof OfficePackageFeatures;

/** Notes a feature, or refuses the package for it. */
export function meetFeature(
  feature: Feature,
  policy: OfficePackagePolicy,
  features: OfficePackageFeatures,
  entry: string,
): void {
  const isMacro = feature === "macros";
  if (policy[isMacro ? "macros" : "external"] === "reject")
    throw new OfficePackageError(isMacro ? "macro-package" : "external-link", { entry });
  features[feature] = true;
}

/** Looks at an entry's name alone. */
export function scanEntryFeatures(name: string, policy: OfficePackagePolicy, features: OfficePackageFeatures): void {
  if (/encrypt/i.test(name)) throw new OfficePackageError("encrypted-package", { entry: name });
  const hasFolder = (pattern: string) => new RegExp(`(?:^|/)(?:${pattern})(?:/|$)`, "i").test(name);
  if (/vbaproject/i.test(name) || hasFolder("macrosheets|dialogsheets")) meetFeature("macros", policy, features, name);
  else if (hasFolder("embeddings|activex")) meetFeature("embeddedObjects", policy, features, name);
  else if (hasFolder("externallinks")) meetFeature("externalReferences", policy, features, name);
}

/** The content types by which a package declares macros and controls. That of the main part is its reader's affair. */
export function scanContentType(
  type: string,
  entry: string,
  policy: OfficePackagePolicy,
  features: OfficePackageFeatures,
): void {
  if (/vbaproject|vbadata|macrosheet|dialogsheet/i.test(type)) meetFeature("macros", policy, features, entry);
  else if (/oleobject|activex/i.test(type)) meetFeature("embeddedObjects", policy, features, entry);
}

const RISKY_RELATIONSHIPS: Readonly<Record<string, Feature>> = {
  macrosheet: "macros",
  dialogsheet: "macros",
  oleobject: "embeddedObjects",
  package: "embeddedObjects",
  control: "embeddedObjects",
  externallink: "externalReferences",
  externallinkpath: "externalReferences",
  attachedtemplate: "externalReferences",
};

/** What a relationship brings into the package by its type. Dialog sheets and macro sheets count as outside content. */
export function scanRelationshipType(
  type: string,
  entry: string,
  policy: OfficePackagePolicy,
  features: OfficePackageFeatures,
): void {
  const feature = RISKY_RELATIONSHIPS[type.slice(type.lastIndexOf("/") + 1).toLowerCase()];
  if (!feature) return;
  if (policy.external === "reject") throw new OfficePackageError("external-link", { entry });
  features[feature] = true;
}
