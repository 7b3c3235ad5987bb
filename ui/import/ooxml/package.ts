import type { FileEntry } from "@zip.js/zip.js";
import { OfficeArchive, type OfficePackageOptions } from "./archive";
import { normalizeOfficeError, OfficePackageError } from "./errors";
import { meetFeature, type OfficePackageFeatures, scanContentType, scanRelationshipType } from "./features";
import { localXmlName, streamOfficeXml, type XmlAttributes } from "./xml";

export interface OfficeRelationship {
  readonly id: string;
  /** The address that stands for the kind of relationship. */
  readonly type: string;
  readonly target: string;
  /** The name of the entry that is meant; empty for what lies outside the package. */
  readonly resolvedTarget: string;
  readonly external: boolean;
}

export interface OfficePackage {
  readonly archive: OfficeArchive;
  /** By the names of the parts that declare one for themselves. */
  readonly contentTypes: ReadonlyMap<string, string>;
  /** By the part that they start from; the package itself is the empty name. */
  readonly relationships: ReadonlyMap<string, readonly OfficeRelationship[]>;
  readonly features: OfficePackageFeatures;
}

/** Opens a package and reads what its parts are and how they belong together. The caller closes its archive. */
export async function openOfficePackage(bytes: Uint8Array, options: OfficePackageOptions): Promise<OfficePackage> {
  const archive = await OfficeArchive.open(bytes, options);
  try {
    const contentTypes = await readContentTypes(archive, options);
    const relationships = await readPackageRelationships(archive, options);
    return Object.freeze({ archive, contentTypes, relationships, features: archive.features });
  } catch (error) {
    await archive.close().catch(() => {});
    throw normalizeOfficeError(error, options.signal);
  }
}

/** Whether a relationship is of the kind that the word names, such as "styles". */
export const relationshipHasType = (relationship: Pick<OfficeRelationship, "type">, word: string): boolean =>
  relationship.type.endsWith(`/${word}`);

/** The part at the other end of the first relationship of a kind. */
export function findRelationshipTarget(
  relationships: readonly OfficeRelationship[] | undefined,
  word: string,
): string | null {
  return relationships?.find((relationship) => relationshipHasType(relationship, word))?.resolvedTarget || null;
}

const PACKAGE = "http://schemas.openxmlformats.org/package/2006";
const CONTENT_TYPE_NAMESPACES = new Set([`${PACKAGE}/content-types`]);
const RELATIONSHIP_NAMESPACES = new Set([`${PACKAGE}/relationships`]);
const MAX_ATTRIBUTE = 4096;

function required(attributes: XmlAttributes, name: string, entry: string): string {
  const value = attributes[name];
  if (value === undefined) throw new OfficePackageError("unsupported-package", { entry });
  return value;
}

async function readContentTypes(
  archive: OfficeArchive,
  { policy }: OfficePackageOptions,
): Promise<ReadonlyMap<string, string>> {
  const entry = archive.requiredEntry("[Content_Types].xml");
  const types = new Map<string, string>();
  await streamOfficeXml(entry, archive.budget, {
    root: "Types",
    namespaces: CONTENT_TYPE_NAMESPACES,
    open(name, attributes) {
      const element = localXmlName(name);
      if (element !== "Override" && element !== "Default") return;
      const type = required(attributes, "ContentType", entry.filename);
      scanContentType(type, entry.filename, policy, archive.features);
      if (element === "Default") return;
      const part = required(attributes, "PartName", entry.filename).replace(/^\/+/, "");
      if (types.has(part)) throw new OfficePackageError("unsupported-package", { entry: entry.filename });
      types.set(part, type);
    },
  });
  return types;
}

async function readPackageRelationships(
  archive: OfficeArchive,
  options: OfficePackageOptions,
): Promise<ReadonlyMap<string, readonly OfficeRelationship[]>> {
  const names = [...archive.entries.keys()].filter((name) => name.endsWith(".rels")).sort();
  archive.budget.allocation(names.length);
  const relationships = new Map<string, readonly OfficeRelationship[]>();
  for (const name of names) {
    const [, folder, part] = /^(.*?)_rels\/([^/]*)\.rels$/.exec(name) ?? [];
    const source = folder !== undefined && part !== undefined ? `${folder}${part}` : null;
    const isMisplaced = source === null || (folder !== "" && !folder?.endsWith("/")) || (part === "" && folder !== "");
    if (isMisplaced || relationships.has(source)) throw new OfficePackageError("unsupported-package", { entry: name });
    relationships.set(source, await readRelationshipPart(archive.requiredEntry(name), source, archive, options));
  }
  if (!relationships.has("")) throw new OfficePackageError("unsupported-package", { entry: "_rels/.rels" });
  return relationships;
}

async function readRelationshipPart(
  entry: FileEntry,
  source: string,
  { budget, features }: OfficeArchive,
  { policy, limits }: OfficePackageOptions,
): Promise<readonly OfficeRelationship[]> {
  const place = { entry: entry.filename };
  const found = new Map<string, OfficeRelationship>();
  await streamOfficeXml(entry, budget, {
    root: "Relationships",
    namespaces: RELATIONSHIP_NAMESPACES,
    open(name, attributes) {
      if (localXmlName(name) !== "Relationship") return;
      budget.increment("relationships", limits.maxRelationshipCount, "relationship-limit", place);
      const [id, type, target] = ["Id", "Type", "Target"].map((key) => required(attributes, key, entry.filename)) as [
        string,
        string,
        string,
      ];
      if ([id, type, target].some((value) => value.length > MAX_ATTRIBUTE) || found.has(id))
        throw new OfficePackageError("unsupported-package", place);
      const external = (attributes["TargetMode"] ?? "Internal") !== "Internal" || isAbsoluteAddress(target);
      if (external) meetFeature("externalReferences", policy, features, entry.filename);
      else scanRelationshipType(type, entry.filename, policy, features);
      const resolvedTarget = external ? "" : resolveRelationshipTarget(source, target, entry.filename);
      found.set(id, Object.freeze({ id, type, target, resolvedTarget, external }));
    },
  });
  return Object.freeze([...found.values()]);
}

const isAbsoluteAddress = (target: string) => /^[a-z][a-z0-9+.-]*:/i.test(target) || target.startsWith("//");

/** The entry that a part's relationship means. A target that climbs out of the package is refused. */
export function resolveRelationshipTarget(source: string, target: string, entry?: string): string {
  const fail = (code: string): never => {
    throw new OfficePackageError(code, { entry });
  };
  // Links to a place within the document are written as a fragment alone.
  if (target === "" || /[\\?#]/.test(target) || isAbsoluteAddress(target)) fail("external-link");
  const path = target.startsWith("/") ? [] : source.split("/").slice(0, -1);
  for (const segment of target.split("/")) {
    if (segment === "" || segment === ".") continue;
    if (segment === "..") {
      if (path.pop() === undefined) fail("unsafe-entry-path");
      continue;
    }
    let name = "";
    try {
      name = decodeURIComponent(segment);
    } catch {
      fail("unsafe-entry-path");
    }
    const isUnsafe = ["", ".", ".."].includes(name) || [...name].some((sign) => sign < " " || "/\\".includes(sign));
    if (isUnsafe) fail("unsafe-entry-path");
    path.push(name);
  }
  return path.length > 0 ? path.join("/") : fail("unsafe-entry-path");
}
