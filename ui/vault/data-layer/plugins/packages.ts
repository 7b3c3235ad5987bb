/*
 * Lists, reads and removes the packages of plug-ins in the plug-in folder of a personal vault.
 * Before an operation touches the disk, assertPackagePath has to accept its path. Listings come
 * from entriesOf one entry at a time, so that a loop can stop as soon as a limit is passed and
 * report an overflow. Limits out of range are a caller's mistake and throw a TypeError, while a
 * refused path or package throws a PluginPackageError with a code.
 */
import { isMissingEntryError } from "../../../../shared/fs/errors";
import { isInFolder } from "../../../../shared/fs/paths";
import type { VaultFsEntry } from "../../../../shared/fs/types";
import { isPlainObject } from "../../../../shared/json/values";
import { LIVE_BUNDLE_FILE, PLUGIN_FOLDER } from "../../../records/plugin-api/constants";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import { classifyVaultPath } from "../../fs/classification";
import type { DataLayerInternals } from "../internals";
import { withTurns } from "../notes/note-turns";
import type { PluginCandidates, PluginOperations, PluginPackageEntry, PluginPackageFile } from "../operations/plugins";
import { isPlainFile } from "../writing/file-comparison";

/**
 * The error text in listCandidates spells this number out, so the two have to change together.
 */
const MAX_CANDIDATES = 256;

/** A package of a plug-in was refused. The code tells the plug-in manager why. */
class PluginPackageError extends Error {
  override readonly name = "PluginPackageError";

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

type PluginPackageOperations = Pick<
  PluginOperations,
  | "listPersonalPluginCandidates"
  | "listPersonalPluginPackage"
  | "readPersonalPluginFile"
  | "removePersonalPluginPackage"
  | "preparePersonalPluginFolder"
  | "onPersonalPluginChange"
>;

export function pluginPackageOperations(data: DataLayerInternals): PluginPackageOperations {
  return {
    listPersonalPluginCandidates: (limit) => listCandidates(data, limit),
    listPersonalPluginPackage: (pluginId, limits) => listPackage(data, pluginId, limits.maxEntries, limits.maxBytes),
    readPersonalPluginFile: (path, maxBytes) => readPackageFile(data, path, maxBytes),
    removePersonalPluginPackage: (pluginId) => removePackage(data, pluginId),
    preparePersonalPluginFolder: () => prepareFolder(data),
    // Listens through the index, so it neither checks the path nor reads the disk.
    onPersonalPluginChange: (listener) => data.index.subscribeVaultFilePrefix(PLUGIN_FOLDER, (path) => listener(path)),
  };
}

/** Packages run code, so they are only ever taken from the person's own vault, and from one place in it. */
function assertPackagePath(data: DataLayerInternals, path: string): void {
  const found = classifyVaultPath(path);
  // The path must already be spelled as the classification returns it; another spelling is
  // refused, not corrected. The plug-in folder itself has to pass, too, because listCandidates and
  // prepareFolder ask for it.
  const isPackage =
    data.workspace.context.kind === "personal" &&
    found.category === "executable-plugin" &&
    found.path === path &&
    isInFolder(path, PLUGIN_FOLDER);
  if (!isPackage) {
    throw new PluginPackageError("plugin-path-unavailable", "Personal plugin package path is unavailable.");
  }
}

async function listCandidates(data: DataLayerInternals, limit: number): Promise<PluginCandidates> {
  assertPackagePath(data, PLUGIN_FOLDER);
  if (!isCount(limit, 1, MAX_CANDIDATES)) throw new TypeError("Plugin candidate limit must be between 1 and 256.");
  const names = new Set<string>();
  let seen = 0;
  for await (const { kind, path, symbolicLink } of entriesOf(data, PLUGIN_FOLDER, false)) {
    seen += 1;
    // One entry more than the limit is drawn to learn whether there are more. With a limit of 256,
    // the 257th ends the loop and means overflow, while exactly 256 don't. Plain files and links
    // count as well, though they are no candidates.
    if (seen > limit) break;
    const name = path.slice(PLUGIN_FOLDER.length + 1);
    if (kind === "dir" && !symbolicLink && name !== "" && !name.includes("/")) names.add(name);
  }
  // After an overflow these are the names that happened to be listed first, put in order, not the
  // first of all names.
  return { candidates: [...names].sort(), overflow: seen > limit };
}

async function listPackage(
  data: DataLayerInternals,
  pluginId: string,
  maxEntries: number,
  maxBytes: number,
): Promise<{ readonly entries: readonly PluginPackageEntry[]; readonly overflow: boolean }> {
  const folder = `${PLUGIN_FOLDER}/${pluginId}`;
  assertPackagePath(data, folder);
  const { packageFiles, packageBytes } = PLUGIN_LIMITS;
  if (!isCount(maxEntries, 1, packageFiles) || !isCount(maxBytes, 1, packageBytes)) {
    throw new TypeError("Invalid bounded plugin package enumeration limits.");
  }
  const entries: PluginPackageEntry[] = [];
  let total = 0;
  let overflow = false;
  for await (const entry of entriesOf(data, folder, true)) {
    // A full list is no overflow until another entry arrives, and that one is left out.
    overflow = entries.length === maxEntries;
    if (overflow) break;
    // An entry outside the folder is reported with its whole path and a mark, so that the caller
    // learns of it.
    const isInside = entry.path.startsWith(`${folder}/`);
    entries.push({
      path: isInside ? entry.path.slice(folder.length + 1) : entry.path,
      kind: entry.symbolicLink ? "symlink" : entry.kind === "dir" ? "directory" : "file",
      sizeBytes: entry.size,
      modifiedAt: entry.modifiedAt,
      ...(!isInside && { escapesPackageRoot: true }),
    });
    if (entry.kind === "file") total += entry.size;
    // A sum that is no longer a whole, exact number counts as overflow, too. The file that passes
    // the limit is already in the list: with 100 bytes allowed, files of 60 and 50 are both
    // returned, with overflow set.
    overflow = !isCount(total, 0, maxBytes);
    if (overflow) break;
  }
  return { entries: entries.sort((a, b) => a.path.localeCompare(b.path)), overflow };
}

/**
 * A missing file gives null; one that is there but can't be accepted throws.
 */
async function readPackageFile(
  data: DataLayerInternals,
  path: string,
  maxBytes: number,
): Promise<PluginPackageFile | null> {
  assertPackagePath(data, path);
  // Zero is allowed here, unlike in listPackage, and lets just an empty file through.
  if (!isCount(maxBytes, 0, PLUGIN_LIMITS.packageBytes)) throw new TypeError("Invalid plugin file byte limit.");
  const stat = await data.fs.stat(path);
  if (!stat) return null;
  if (stat.kind !== "file" || stat.symbolicLink) {
    const code = stat.symbolicLink ? "package.symlink" : "package.invalid-payload";
    throw new PluginPackageError(code, "Plugin payload entry is not an ordinary file.");
  }
  // A file known to be too large isn't read at all. Its length is checked once more afterwards, as
  // it may have grown since its size was taken.
  const bytes = stat.size > maxBytes ? null : await data.fs.read(path);
  if (!bytes || bytes.length > maxBytes) {
    throw new PluginPackageError("package.size-limit", "Plugin payload file exceeds its byte limit.");
  }
  return { bytes, sizeBytes: stat.size, modifiedAt: stat.modifiedAt };
}

/** Most file managers show where a thing lies, not what it holds: with a package in it, that one leads inside. */
async function prepareFolder(data: DataLayerInternals): Promise<string> {
  assertPackagePath(data, PLUGIN_FOLDER);
  await data.fs.mkdir(PLUGIN_FOLDER);
  // Candidates come sorted, so this is the first by name, or undefined in an empty folder.
  const [first] = (await listCandidates(data, MAX_CANDIDATES)).candidates;
  return first === undefined ? PLUGIN_FOLDER : `${PLUGIN_FOLDER}/${first}`;
}

/**
 * Everything is checked before the first file is deleted, so a refusal leaves the package whole.
 */
async function removePackage(data: DataLayerInternals, pluginId: string): Promise<void> {
  const refusal = (message: string) => new PluginPackageError("uninstall.target-invalid", message);
  if (!isPluginId(pluginId)) throw refusal("Plugin uninstall requires a canonical plugin ID.");
  const folder = `${PLUGIN_FOLDER}/${pluginId}`;
  const manifestPath = `${folder}/manifest.json`;
  assertPackagePath(data, folder);
  const manifest = await readManifest(data, folder, manifestPath);
  if (!manifest) throw refusal("The installed package identity could not be verified.");
  // A folder whose manifest names another plug-in is not taken for this one.
  if (manifest["id"] !== pluginId) {
    throw refusal("The installed package identity does not match its directory.");
  }
  // A live plug-in of this name may have come from another device, where nobody knew of the package.
  const live = `${folder}/${LIVE_BUNDLE_FILE}`;
  let hasLive = false;
  const files: string[] = [];
  // A single link, or an entry from outside the folder, refuses the whole removal.
  for await (const { kind, path, symbolicLink } of entriesOf(data, folder, true)) {
    if (symbolicLink || !path.startsWith(`${folder}/`)) {
      throw refusal("The installed package contains an unsafe filesystem entry.");
    }
    // The live bundle is kept out of the list, and so out of the deletion.
    if (path === live) hasLive = true;
    else if (kind === "file") files.push(path);
  }
  const remove = () =>
    data._mutateSynced(files.sort(), async () => {
      // Without a live bundle the folder goes with all it holds. With one, just the listed files
      // go, and the folder stays around the bundle.
      if (!hasLive) return data.fs.deleteDir(folder, { recursive: true });
      for (const file of files) await data.fs.delete(file);
    });
  await withTurns(data, { documents: files }, remove);
  // Reached only when the deletion went through. The manifest stands for the whole package in this
  // notice.
  data.index.notifyVaultFileChanged(manifestPath, "deleted");
}

/**
 * Whatever goes wrong gives null, which removePackage turns into one refusal.
 */
async function readManifest(data: DataLayerInternals, folder: string, path: string) {
  try {
    const packageStat = await data.fs.stat(folder);
    const stat = await data.fs.stat(path);
    if (packageStat?.kind !== "dir" || packageStat.symbolicLink || !isPlainFile(stat)) return null;
    const bytes = await data.fs.readBounded(path, PLUGIN_LIMITS.manifestBytes);
    // With fatal set, bytes that aren't UTF-8 throw instead of turning into replacement characters
    // in an ID.
    const manifest: unknown = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
    return isPlainObject(manifest) ? manifest : null;
  } catch {
    return null;
  }
}

/** A folder that isn't there is as good as an empty one. */
async function* entriesOf(data: DataLayerInternals, folder: string, recursive: boolean): AsyncGenerator<VaultFsEntry> {
  // Links are listed so that callers can see and refuse them. Errors other than a missing entry
  // are passed on.
  try {
    yield* data.fs.list(folder, { recursive, includeSymbolicLinks: true });
  } catch (error) {
    if (!isMissingEntryError(error)) throw error;
  }
}

function isPluginId(id: unknown): id is string {
  // Takes "shelf" and "my-shelf2", but not "Shelf", "2nd", "a--b" or "a-". Slashes and dots are
  // out as well, so an ID is always a single folder name.
  return typeof id === "string" && id.length <= 64 && /^[a-z][a-z0-9]*(?:-[a-z0-9]+)*$/.test(id);
}

/**
 * Both ends belong to the range. NaN, infinity and fractions fail, whatever the range.
 */
function isCount(value: number, from: number, to: number): boolean {
  return Number.isSafeInteger(value) && value >= from && value <= to;
}
