/*
 * Turns the plug-in's stored settings into one checked configuration for the import. The settings
 * are read one after another through the given getter, and the first bad one ends the reading with
 * an error whose message is meant for the person. The lines of the mappings setting are split and
 * checked one by one, and then compared with each other and with the identity property.
 */
import { type CsvEncoding, type IdentityType, PROPERTY_AUDIT_LIMITS } from "@quimbel/plugin-sdk/tables";
import {
  isCsvHeaderIdentifier,
  isMutablePropertyIdentifier,
  isReadablePropertyIdentifier,
  sameIdentifier,
} from "./schema";
import type { CsvMapping } from "./workflow-core";

export interface CsvConfiguration {
  readonly path: string;
  readonly encoding: CsvEncoding;
  readonly delimiter: string;
  readonly hasHeader: boolean;
  readonly identity: { readonly sourceField: string; readonly type: IdentityType };
  readonly identityProperty: string;
  readonly mappings: readonly CsvMapping[];
  /** When the file has changed, the changes of the notes are offered at once. */
  readonly autoApply: boolean;
}

const DELIMITERS: Readonly<Record<string, string>> = { comma: ",", semicolon: ";", tab: "\t" };

/** Reads the settings. Throws a sentence for the person about the first that is missing or wrong. */
export async function readConfiguration(get: (key: string) => Promise<unknown>): Promise<CsvConfiguration> {
  // A setting that is missing or no text reads as "", which the checks below refuse or a default
  // replaces.
  const text = async (key: string) => {
    const value = await get(key);
    return typeof value === "string" ? value.trim() : "";
  };
  const path = await text("csvPath");
  if (path === "") throw new Error("Choose a CSV file in the settings of this plug-in.");
  const sourceField = await text("csvIdentityField");
  if (!isCsvHeaderIdentifier(sourceField)) throw new Error("Name the column that tells which note is meant.");
  const identityProperty = await text("noteIdentityProperty");
  if (!isReadablePropertyIdentifier(identityProperty)) throw new Error("Name the property that tells notes apart.");
  const mappings = (await text("mappings"))
    .split("\n")
    .flatMap((line) => (line.trim() === "" ? [] : [readMapping(line)]));
  if (mappings.length === 0) throw new Error("Say which columns go to which properties, such as name=Full name.");
  const filled = [identityProperty, ...mappings.map(({ property }) => property)];
  // Names are compared without regard to case. With the identity property "Email" and the line
  // "mail=email", the second name is the twin. One column may still fill several properties.
  const twin = filled.find((name, index) => filled.slice(0, index).some((other) => sameIdentifier(name, other)));
  if (twin !== undefined) throw new Error(`Only one column can fill “${twin}”, and none if it tells notes apart.`);
  const { maxPerMutation } = PROPERTY_AUDIT_LIMITS.events;
  if (mappings.length > maxPerMutation) throw new Error(`An import changes up to ${maxPerMutation} properties.`);
  // An unknown delimiter counts as a comma, and the first row is a header unless the setting is
  // "absent".
  return {
    path,
    encoding: (await text("encoding")) as CsvEncoding,
    delimiter: DELIMITERS[await text("delimiter")] ?? ",",
    hasHeader: (await text("headerMode")) !== "absent",
    identity: { sourceField, type: (await text("identityType")) as IdentityType },
    identityProperty,
    mappings,
    autoApply: (await get("autoApply")) === true,
  };
}

/**
 * "name=Full name" gives the column "name" and the property "Full name". "a=b=c" has a third part
 * and is refused, and "a" alone fails for its empty property.
 */
function readMapping(line: string): CsvMapping {
  const [column = "", property = "", ...others] = line.split("=").map((part) => part.trim());
  if (others.length > 0 || !isCsvHeaderIdentifier(column)) throw new Error(`“${line}” names no column and property.`);
  if (!isMutablePropertyIdentifier(property))
    throw new Error(`“${property}” is no property that an import may change.`);
  return { column, property };
}
