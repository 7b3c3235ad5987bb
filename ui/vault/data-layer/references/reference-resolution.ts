/*
 * Answers where a reference leads, by asking the index and, for lookups by name alone, a map from
 * lower-case file names to asset paths. `context` packs these answers into callbacks for the
 * resolving code and adds the property definitions, which are read from disk in a personal
 * workspace. The map is built from the index on first use and then kept in step through `update`,
 * or dropped by `forget`. Whoever changes the assets in the index has to call one of the two
 * afterwards, or lookups by name go on from the old state.
 */
import { fileNameOf } from "../../../../shared/fs/paths";
import { isPlainObject } from "../../../../shared/json/values";
import { parseWikilinkTarget } from "../../../note/links/wikilinks";
import { PROPERTY_DEFINITIONS_PATH } from "../../../note/registry-files";
import { chooseByFolder } from "../../index/asset-table";
import { fileKeyOf, notePath, pathOfFileKey } from "../../index/path-rules";
import type { ReferenceResolutionContext } from "../../references/ports";
import type { DataLayerInternals } from "../internals";
import { seenFolders } from "../workspace/seen-folders";
import { placesSeenFrom } from "../workspace/shared-assets";

type PropertyDefinitionTypes = ReferenceResolutionContext["propertyDefinitions"];

/** Finds the targets of references among the files that the index knows. */
export class ReferenceTargets {
  /** The paths of all assets by their names in lower case. Null until somebody asks for one by its name. */
  private byName: Map<string, Set<string>> | null = null;

  constructor(private readonly data: DataLayerInternals) {}

  /** Its answers follow the index. What properties mean is read once. */
  async context(): Promise<ReferenceResolutionContext> {
    // `resolveNote` and `resolveBareFile` below are methods of the returned object, where `this`
    // would no longer be this instance.
    const { data } = this;
    const propertyDefinitions = data.workspace.isPersonal ? await readPropertyDefinitions(data) : {};
    return {
      exists: (path) => this.exists(path),
      noteExists: (id) => data.getDerivedReadableMetaById(id) !== null,
      resolveNote(text, sourceNoteId) {
        const target = parseWikilinkTarget(text);
        const from = sourceNoteId === undefined ? {} : { sourceNoteId, targetSpec: target };
        return data._resolveWikilinkNoteId(target, from).noteId;
      },
      resolveBareFile(text, { noteId, path }) {
        const key = data._resolveLinkedFile(noteId ?? fileKeyOf(path), parseWikilinkTarget(text));
        // A key that belongs to a note counts as no result here.
        return key === null || data.index.getNoteMeta(key) ? null : pathOfFileKey(key);
      },
      otherPlaces: (path, { ownerPath }) => placesSeenFrom(ownerPath, path, seenFolders(data).current),
      findInAnyCase: (path) => this.findInAnyCase(path),
      assetCandidates: (reference) => this.assetCandidates(reference),
      propertyDefinitions,
    };
  }

  exists(path: string): boolean {
    const { index } = this.data;
    return (index.getNoteMetaByPath(path) ?? index.getBareFile(path) ?? index.getAssetMeta(path)) !== null;
  }

  private findInAnyCase(path: string): string | null {
    const { index } = this.data;
    const file = index.getFile(index.findFileKey(path) ?? "");
    if (file) return notePath(file);
    // Candidates share only the file name, so the whole path is compared as well: for `img/a.png`,
    // `Img/A.png` passes, but `old/a.png` gives null.
    const [asset] = this.assetCandidates(path);
    return asset?.toLowerCase() === path.toLowerCase() ? asset : null;
  }

  /** As `lookupAssetPath` chooses, by which they are shown. */
  private assetCandidates(reference: string): readonly string[] {
    return chooseByFolder([...(this.names().get(nameKey(reference)) ?? [])], reference);
  }

  /** Takes note of an asset that may have come or gone. False when it surely did neither. */
  update(path: string): boolean {
    const names = this.byName;
    // Without a map there is nothing to compare with, so a change can't be ruled out. The next
    // lookup by name builds it from the index.
    if (!names) return true;
    const key = nameKey(path);
    const paths = names.get(key);
    // The index must already hold the change, since it is compared with what the map still says.
    const isThere = this.data.index.getAssetMeta(path) !== null;
    if (isThere === (paths?.has(path) ?? false)) return false;
    // Past the check above, an asset that isn't there must still be in the map, so `paths` exists
    // in the other branch. The last path of a name takes its entry along.
    if (isThere) names.set(key, (paths ?? new Set()).add(path));
    else if (paths!.delete(path) && paths!.size === 0) names.delete(key);
    return true;
  }

  forget(): void {
    this.byName = null;
  }

  private names(): Map<string, Set<string>> {
    if (!this.byName) {
      this.byName = new Map();
      for (const { path } of this.data.index.listAssetMeta()) {
        const key = nameKey(path);
        const paths = this.byName.get(key);
        if (paths) paths.add(path);
        else this.byName.set(key, new Set([path]));
      }
    }
    return this.byName;
  }
}

function nameKey(path: string): string {
  return fileNameOf(path).toLowerCase();
}

async function readPropertyDefinitions(data: DataLayerInternals): Promise<PropertyDefinitionTypes> {
  try {
    const definitions = await data._readJson<unknown>(PROPERTY_DEFINITIONS_PATH, {}, data.backgroundFs);
    if (!isPlainObject(definitions)) return {};
    // One malformed definition drops out alone, and the others stay in use.
    const sound = Object.entries(definitions).filter(([, definition]) => isPlainObject(definition));
    return Object.fromEntries(sound) as PropertyDefinitionTypes;
  } catch (error) {
    // Without definitions no property is a reference; all links still are.
    console.warn("The definitions of properties can't be read", error);
    return {};
  }
}
