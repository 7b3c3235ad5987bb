import type { FileEntry } from "@zip.js/zip.js";
import { decodeReadable } from "../../../shared/decode-readable";
import { foldedPartName, OfficeArchive, type OfficePackageOptions } from "./archive";
import type { OfficeArchiveLimits } from "./budget";
import { normalizeOfficeError, OfficePackageError } from "./errors";
import { type OfficePackageFeatures, scanContentType, scanRelationshipType } from "./features";
import { localXmlName, streamOfficeXml } from "./xml";

export interface OfficeRelationship {
  readonly id: string;
  /** The address that stands for the kind of relationship. */
  readonly type: string;
  readonly target: string;
  /** The name of the entry that is meant; empty for what lies outside the package, and for a place within the part. */
  readonly resolvedTarget: string;
  readonly external: boolean;
}

export interface OfficePackage {
  readonly archive: OfficeArchive;
  readonly contentTypes: OfficeContentTypes;
  /** By the part that they start from; the package itself is the empty name. */
  readonly relationships: ReadonlyMap<string, readonly OfficeRelationship[]>;
  readonly features: OfficePackageFeatures;
}

/** Opens a package and reads what its parts are and how they belong together. The caller closes its archive. */
export async function openOfficePackage(bytes: Uint8Array, options: OfficePackageOptions): Promise<OfficePackage> {
  const archive = await OfficeArchive.open(bytes, options);
  try {
    const contentTypes = await readContentTypes(archive);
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

/** What the parts of a package are. A type is declared for one part, or for all whose names end alike. */
export class OfficeContentTypes {
  private readonly byPart = new Map<string, string>();
  private readonly byEnding = new Map<string, string>();

  get(part: string): string | undefined {
    const name = foldedPartName(part);
    return this.byPart.get(name) ?? this.byEnding.get(name.slice(name.lastIndexOf(".") + 1));
  }

  declarePart(part: string, type: string): void {
    this.byPart.set(foldedPartName(part.replace(/^\/+/, "")), type);
  }

  declareEnding(ending: string, type: string): void {
    this.byEnding.set(foldedPartName(ending), type);
  }
}

async function readContentTypes(archive: OfficeArchive): Promise<OfficeContentTypes> {
  const types = new OfficeContentTypes();
  await streamOfficeXml(archive.requiredEntry("[Content_Types].xml"), archive.budget, {
    root: "Types",
    namespaces: CONTENT_TYPE_NAMESPACES,
    open(name, { ContentType: type = "", PartName: part, Extension: ending }) {
      const element = localXmlName(name);
      if (element !== "Override" && element !== "Default") return;
      scanContentType(type, archive.features);
      if (element === "Override" && part !== undefined) types.declarePart(part, type);
      if (element === "Default" && ending !== undefined) types.declareEnding(ending, type);
    },
  });
  return types;
}

async function readPackageRelationships(
  archive: OfficeArchive,
  { limits }: OfficePackageOptions,
): Promise<ReadonlyMap<string, readonly OfficeRelationship[]>> {
  const names = archive.names.filter((name) => name.endsWith(".rels")).sort();
  archive.budget.allocation(names.length);
  const relationships = new Map<string, readonly OfficeRelationship[]>();
  for (const name of names) {
    const [, folder, part] = /^((?:.*\/)?)_rels\/([^/]*)\.rels$/.exec(name) ?? [];
    // What stands elsewhere belongs to no part, and nobody asks for it.
    if (folder === undefined || part === undefined || (part === "" && folder !== "")) continue;
    const source = archive.storedName(`${folder}${part}`);
    relationships.set(source, await readRelationshipPart(archive.requiredEntry(name), source, archive, limits));
  }
  if (!relationships.has("")) throw new OfficePackageError("unsupported-package", { entry: "_rels/.rels" });
  return relationships;
}

async function readRelationshipPart(
  entry: FileEntry,
  source: string,
  archive: OfficeArchive,
  { maxRelationshipCount }: OfficeArchiveLimits,
): Promise<readonly OfficeRelationship[]> {
  const { budget, features } = archive;
  const place = { entry: entry.filename };
  const found = new Map<string, OfficeRelationship>();
  await streamOfficeXml(entry, budget, {
    root: "Relationships",
    namespaces: RELATIONSHIP_NAMESPACES,
    open(name, attributes) {
      if (localXmlName(name) !== "Relationship") return;
      budget.increment("relationships", maxRelationshipCount, "relationship-limit", place);
      const { Id: id, Type: type, Target: target = "", TargetMode: mode = "Internal" } = attributes;
      // No part can refer to it.
      if (id === undefined || type === undefined) return;
      // Nobody could tell which of the two is meant.
      if (found.has(id)) throw new OfficePackageError("unsupported-package", place);
      const external = !target.startsWith("#") && (mode !== "Internal" || isAbsoluteAddress(target));
      if (external) features.externalReferences = true;
      else scanRelationshipType(type, features);
      const resolvedTarget = external ? "" : archive.storedName(resolveRelationshipTarget(source, target));
      found.set(id, Object.freeze({ id, type, target, resolvedTarget, external }));
    },
  });
  return Object.freeze([...found.values()]);
}

const isAbsoluteAddress = (target: string) => /^[a-z][a-z0-9+.-]*:/i.test(target) || target.startsWith("//");

/**
 * The name of the entry that a part's relationship means; empty where it can mean none, as for a place in the document
 * ("#Sheet!A1") and a path that climbs out of the package.
 */
export function resolveRelationshipTarget(source: string, target: string): string {
  if (/[\\?#]/.test(target) || isAbsoluteAddress(target)) return "";
  const path = target.startsWith("/") ? [] : source.split("/").slice(0, -1);
  for (const segment of target.split("/")) {
    if (segment === "" || segment === ".") continue;
    const name = segment === ".." ? segment : decodedSegment(segment);
    if (name === null || (name === ".." && path.pop() === undefined)) return "";
    if (name !== "..") path.push(name);
  }
  return path.join("/");
}

/** Null for what can't name a file or folder. */
function decodedSegment(segment: string): string | null {
  const name = decodeReadable(segment);
  const isUnsafe = ["", ".", ".."].includes(name) || [...name].some((sign) => sign < " " || "/\\".includes(sign));
  return isUnsafe ? null : name;
}
