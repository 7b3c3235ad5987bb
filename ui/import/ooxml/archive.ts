import { type FileEntry, Uint8ArrayReader, ZipReader } from "@zip.js/zip.js";
import { type OfficeArchiveLimits, OfficeResourceBudget } from "./budget";
import { normalizeOfficeError, OfficePackageError } from "./errors";
import { type OfficePackageFeatures, type OfficePackagePolicy, scanEntryFeatures } from "./features";

export interface OfficePackageOptions {
  readonly limits: OfficeArchiveLimits;
  readonly policy: OfficePackagePolicy;
  readonly signal?: AbortSignal | null | undefined;
  /** Names of counters that the reader's own limits need. */
  readonly counters?: readonly string[] | undefined;
}

const MAX_NAME = 512;
const MAX_EXTRA_FIELD = 4096;
const MAX_COMMENT = 1024;

const STORED = 0;
const DEFLATED = 8;
const FILE_TYPE = 0o170000;
const SYMBOLIC_LINK = 0o120000;

/**
 * The files of a package, opened without decompressing anything: whatever the archive's directory already shows to be
 * unsafe is refused first. Whoever opens it closes it.
 */
export class OfficeArchive {
  private constructor(
    private readonly reader: ZipReader<unknown>,
    /** By their names as they are stored, without folders. */
    readonly entries: ReadonlyMap<string, FileEntry>,
    readonly budget: OfficeResourceBudget,
    readonly features: OfficePackageFeatures,
  ) {}

  static async open(bytes: Uint8Array, options: OfficePackageOptions): Promise<OfficeArchive> {
    const { limits, policy, signal = null } = options;
    if (!(bytes instanceof Uint8Array)) throw new OfficePackageError("malformed-archive");
    if (bytes.length > limits.maxRawBytes) throw new OfficePackageError("archive-size-limit");
    if (isCompoundFile(bytes) && holdsEncryptedPackage(bytes)) throw new OfficePackageError("encrypted-package");
    if (!isZip(bytes)) throw new OfficePackageError("not-a-zip");

    const budget = new OfficeResourceBudget(limits, signal, options.counters);
    budget.allocation(bytes.length);
    const features = { macros: false, externalReferences: false, embeddedObjects: false };
    const reader = new ZipReader(new Uint8ArrayReader(bytes), {
      strictness: "strict",
      // Names are checked here, by rules of their own.
      filenameValidation: "tolerant",
      useWebWorkers: false,
      ...(signal && { signal }),
    });
    try {
      const entries = await listEntries(reader, budget, policy, features);
      if (reader.comment.length > MAX_COMMENT) throw new OfficePackageError("entry-size-limit");
      for (const [name, entry] of entries) {
        budget.operation({ entry: name });
        await entry.getData(new WritableStream(), { checkOverlappingEntryOnly: true });
      }
      budget.cancel();
      return new OfficeArchive(reader, entries, budget, features);
    } catch (error) {
      await reader.close().catch(() => {});
      throw normalizeOfficeError(error, signal);
    }
  }

  get signal(): AbortSignal | null {
    return this.budget.signal;
  }

  requiredEntry(name: string): FileEntry {
    const entry = this.entries.get(name);
    if (!entry) throw new OfficePackageError("unsupported-package", { entry: name });
    return entry;
  }

  async close(): Promise<void> {
    await this.reader.close();
  }
}

async function listEntries(
  reader: ZipReader<unknown>,
  budget: OfficeResourceBudget,
  policy: OfficePackagePolicy,
  features: OfficePackageFeatures,
): Promise<Map<string, FileEntry>> {
  const { limits } = budget;
  const entries = new Map<string, FileEntry>();
  const seen = new Set<string>();
  let total = 0;
  for await (const entry of reader.getEntriesGenerator()) {
    const place = { entry: entry.filename };
    budget.increment("archiveEntries", limits.maxArchiveEntries, "archive-entry-limit", place);
    checkArchiveEntry(entry, limits);
    if (entry.directory) continue;
    const folded = entry.filename.toLocaleLowerCase("en-US");
    if (seen.has(folded)) throw new OfficePackageError("duplicate-entry", place);
    seen.add(folded);
    scanEntryFeatures(entry.filename, policy, features);
    total += entry.uncompressedSize;
    if (!Number.isSafeInteger(total) || total > limits.maxTotalUncompressedBytes)
      throw new OfficePackageError("archive-size-limit", place);
    budget.allocation(entry.filename.length, place);
    entries.set(entry.filename, entry);
  }
  return entries;
}

type ArchiveEntry = Pick<
  FileEntry,
  | "filename"
  | "rawFilename"
  | "rawExtraField"
  | "rawComment"
  | "encrypted"
  | "zipCrypto"
  | "zip64"
  | "compressionMethod"
  | "compressedSize"
  | "uncompressedSize"
  | "unixMode"
> & { readonly directory: boolean };

/** Exported for its tests, which need no archive to show a bad entry. */
export function checkArchiveEntry(entry: ArchiveEntry, limits: OfficeArchiveLimits): void {
  const { filename, compressedSize, uncompressedSize } = entry;
  const fail = (code: string) => {
    throw new OfficePackageError(code, { entry: filename });
  };
  if (!isPackagePath(filename) || filename.length > MAX_NAME) fail("unsafe-entry-path");
  if (
    entry.rawFilename.length > MAX_NAME ||
    entry.rawExtraField.length > MAX_EXTRA_FIELD ||
    entry.rawComment.length > MAX_COMMENT
  )
    fail("entry-size-limit");
  if (entry.encrypted || entry.zipCrypto) fail("encrypted-package");
  if (entry.zip64) fail("entry-size-limit");
  if (!entry.directory && entry.compressionMethod !== STORED && entry.compressionMethod !== DEFLATED)
    fail("unsupported-compression");
  if (![compressedSize, uncompressedSize].every((size) => Number.isSafeInteger(size) && size >= 0))
    fail("malformed-archive");
  if (uncompressedSize > limits.maxEntryBytes) fail("entry-size-limit");
  if (
    uncompressedSize >= limits.compressionRatioFloorBytes &&
    uncompressedSize > compressedSize * limits.maxCompressionRatio
  )
    fail("compression-ratio-limit");
  if (((entry.unixMode ?? 0) & FILE_TYPE) === SYMBOLIC_LINK) fail("unsafe-entry-path");
}

/** A relative path with forward slashes that stays within the package. Folders end in a slash. */
function isPackagePath(name: string): boolean {
  const isControl = (sign: string) => sign.charCodeAt(0) < 32;
  if (name === "" || /[\\:]/.test(name) || [...name].some(isControl)) return false;
  return name
    .replace(/\/$/, "")
    .split("/")
    .every((segment) => segment !== "" && segment !== "." && segment !== "..");
}

const beginsWith = (bytes: Uint8Array, signature: readonly number[]) =>
  signature.every((byte, index) => bytes[index] === byte);

/** The signature of a first entry, or that of an archive without any. */
const isZip = (bytes: Uint8Array) =>
  beginsWith(bytes, [0x50, 0x4b, 0x03, 0x04]) || beginsWith(bytes, [0x50, 0x4b, 0x05, 0x06]);

const isCompoundFile = (bytes: Uint8Array) => beginsWith(bytes, [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1]);

const ENCRYPTED_STREAM = [..."EncryptedPackage\0"].flatMap((sign) => [sign.charCodeAt(0), 0]);
const DIRECTORY_ENTRY_BYTES = 128;

/**
 * Password-protected documents travel as a stream of this name within a compound file; binary documents of old are
 * compound files without it. The names stand at the beginning of the directory's entries.
 */
function holdsEncryptedPackage(bytes: Uint8Array): boolean {
  for (let at = 512; at + ENCRYPTED_STREAM.length <= bytes.length; at += DIRECTORY_ENTRY_BYTES) {
    if (ENCRYPTED_STREAM.every((byte, index) => bytes[at + index] === byte)) return true;
  }
  return false;
}
