/*
 * Turns the vault's raw property definitions into a frozen, sorted catalogue, and that catalogue
 * into a quick lookup of permissions. Built-in rows come first and take their places under the
 * limit; custom definitions are filtered, cut to what is left and turned into entries. For a
 * custom entry one eligibility, found from its key and then its type, decides whether it is
 * stored, writable, shown under its own label and listed with options. The classifier reads only
 * the finished catalogue, so it knows nothing of omitted properties.
 */
import { isPlainObject } from "../../../shared/json/values";
import {
  BUILTIN_PROPERTY_CATALOG,
  type CatalogValueType,
  isBuiltinProperty,
  PROPERTY_CATALOG_LIMIT,
  type PropertyEligibility,
} from "../types/builtins";
import type { PropertyDefinition } from "./definition";
import { isDerivedPropertyDefinition } from "./derived";
import { PROPERTY_KINDS } from "./kinds";
import { listPropertyOptionValues } from "./list-options";
import { deepFreeze, ownValue } from "./plain-data";
import {
  isApplicationOwnedKey,
  isAuditablePropertyKey,
  isInternalPropertyKey,
  isSecretLikePropertyKey,
} from "./property-keys";

/** One property as imports and routines see it. */
export interface PropertyCatalogEntry {
  readonly id: string;
  readonly label: string;
  readonly type: CatalogValueType;
  readonly source: "built-in" | "custom";
  /** The value lives in the note's header. */
  readonly stored: boolean;
  /**
   * True for "writable-stored" and for no other eligibility, with built-in and custom properties
   * alike.
   */
  readonly writable: boolean;
  readonly eligibility: PropertyEligibility;
  /**
   * A custom property that isn't writable has an empty list here, so its choices don't leave the
   * vault's definitions through the catalogue.
   */
  readonly options: readonly string[];
}

export interface PropertyCatalog {
  readonly version: 1;
  readonly definitions: readonly PropertyCatalogEntry[];
  /** How many custom definitions are left out. */
  readonly omitted: number;
}

/** What may be done with a property. */
export interface PropertyClass {
  readonly id: string;
  readonly writable: boolean;
  readonly calculated: boolean;
  readonly protected: boolean;
  readonly secret: boolean;
}

/** Lists every property of the vault with what imports may do to it. */
export function buildPropertyCatalog(definitions: unknown): PropertyCatalog {
  const builtins = BUILTIN_PROPERTY_CATALOG.map(
    (row): PropertyCatalogEntry => ({
      ...row,
      source: "built-in",
      stored: true,
      writable: row.eligibility === "writable-stored",
    }),
  );
  // Anything but a plain object counts as no definitions. The unfiltered list is kept because the
  // omitted count is taken from it.
  const given = Object.entries(isPlainObject(definitions) ? definitions : {});
  const taken = new Set(builtins.map((row) => row.id));
  // Sorting by key comes before the cut, so the order in the file doesn't decide who gets the last
  // places.
  const custom = given
    .filter(
      ([key, definition]) =>
        isAuditablePropertyKey(key) &&
        !taken.has(key) &&
        !isBuiltinProperty(key) &&
        !isApplicationOwnedKey(key) &&
        isPlainObject(definition),
    )
    .sort(([a], [b]) => a.localeCompare(b))
    .slice(0, Math.max(0, PROPERTY_CATALOG_LIMIT - builtins.length))
    .map(([key, definition]) => customEntry(key, definition as PropertyDefinition));
  // Rows with the same label are ordered by id. The omitted count covers refused definitions as
  // well as those beyond the limit.
  return deepFreeze({
    version: 1,
    definitions: [...builtins, ...custom].sort((a, b) => a.label.localeCompare(b.label) || a.id.localeCompare(b.id)),
    omitted: given.length - custom.length,
  });
}

/** Looks up what may be done with a property; null for one the catalogue doesn't hold. */
export function createPropertyClassifier(catalog: PropertyCatalog): (id: string) => PropertyClass | null {
  // A map finds nothing under inherited names such as "constructor". It is filled once, so changed
  // definitions need a new catalogue and a new classifier.
  const classes = new Map(
    catalog.definitions.map(({ id, writable, eligibility }) => {
      const isKept = eligibility === "internal" || eligibility === "system";
      return [
        id,
        Object.freeze({
          id,
          writable,
          calculated: eligibility === "calculated",
          protected: isKept || eligibility === "protected",
          secret: isKept || eligibility === "secret-like",
        }),
      ] as const;
    }),
  );
  return (id) => classes.get(id) ?? null;
}

/** The kind of value an audit records for a stored property type. */
export function auditValueTypeForProperty(type: string | undefined): CatalogValueType {
  // A missing type, or one that PROPERTY_KINDS has no catalogType for, ends as "unknown".
  return ownValue(PROPERTY_KINDS, type ?? "")?.catalogType ?? "unknown";
}

function customEntry(key: string, definition: PropertyDefinition): PropertyCatalogEntry {
  const eligibility = eligibilityOf(key, definition);
  const isWritable = eligibility === "writable-stored";
  // A person's own label could say what the secret is for.
  const isNamed = isWritable || eligibility === "calculated";
  // The definition comes from a file, so the label may be no text at all; a missing or blank one
  // gives way to the key.
  const label = typeof definition.label === "string" ? definition.label.trim() : "";
  return {
    id: key,
    label: (isNamed && label) || key,
    type: auditValueTypeForProperty(definition.type),
    source: "custom",
    stored: eligibility !== "calculated",
    writable: isWritable,
    eligibility,
    options: isWritable ? listPropertyOptionValues(definition) : [],
  };
}

function eligibilityOf(key: string, definition: PropertyDefinition): PropertyEligibility {
  // The key is judged before the type: a calculated property with a secret-like key stays
  // "secret-like", and its label and options stay hidden.
  if (isSecretLikePropertyKey(key)) return "secret-like";
  if (isInternalPropertyKey(key)) return "internal";
  return isDerivedPropertyDefinition(definition) ? "calculated" : "writable-stored";
}
