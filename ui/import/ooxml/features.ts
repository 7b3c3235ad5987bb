import { OfficePackageError } from "./errors";

/** What was met in a package and is neither run, followed nor shown. Nothing of it keeps the rest from being read. */
export interface OfficePackageFeatures {
  macros: boolean;
  externalReferences: boolean;
  embeddedObjects: boolean;
}

type Feature = keyof OfficePackageFeatures;

/** Looks at an entry's name alone. */
export function scanEntryFeatures(name: string, features: OfficePackageFeatures): void {
  if (/(?:^|\/)(?:EncryptedPackage|EncryptionInfo)$/i.test(name))
    throw new OfficePackageError("encrypted-package", { entry: name });
  const hasFolder = (pattern: string) => new RegExp(`(?:^|/)(?:${pattern})(?:/|$)`, "i").test(name);
  if (/vbaproject/i.test(name) || hasFolder("macrosheets|dialogsheets")) features.macros = true;
  else if (hasFolder("embeddings|activex")) features.embeddedObjects = true;
  else if (hasFolder("externallinks")) features.externalReferences = true;
}

/** The content types by which a package declares macros and controls. That of the main part is its reader's affair. */
export function scanContentType(type: string, features: OfficePackageFeatures): void {
  if (/vbaproject|vbadata|macrosheet|dialogsheet/i.test(type)) features.macros = true;
  else if (/oleobject|activex/i.test(type)) features.embeddedObjects = true;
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

/** What a relationship brings into the package by its type. */
export function scanRelationshipType(type: string, features: OfficePackageFeatures): void {
  const feature = RISKY_RELATIONSHIPS[type.slice(type.lastIndexOf("/") + 1).toLowerCase()];
  if (feature) features[feature] = true;
}
