import {
  type FileEntry,
  Uint8ArrayReader,
  WARNING_MISMATCHED_LOCAL_FILE_HEADER_COMPRESSION_METHOD,
  WARNING_MISMATCHED_LOCAL_FILE_HEADER_CRC32_OR_SIZES,
  WARNING_MISMATCHED_LOCAL_FILE_HEADER_FILENAME,
  ZipReader,
} from "@zip.js/zip.js";
import { type OfficeArchiveLimits, OfficeResourceBudget } from "./budget";
import { normalizeOfficeError, OfficePackageError } from "./errors";
import { type OfficePackageFeatures, scanEntryFeatures } from "./features";

export interface OfficePackageOptions {
  readonly limits: OfficeArchiveLimits;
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
    /** By their folded names, since parts are found whatever the letter case of their names. Without folders. */
    private readonly byName: ReadonlyMap<string, FileEntry>,
    readonly budget: OfficeResourceBudget,
    readonly features: OfficePackageFeatures,
  ) {}

  static async open(bytes: Uint8Array, options: OfficePackageOptions): Promise<OfficeArchive> {
    const { limits, signal = null } = options;
    if (!(bytes instanceof Uint8Array)) throw new OfficePackageError("malformed-archive");
    if (bytes.length > limits.maxRawBytes) throw new OfficePackageError("archive-size-limit");
    if (isCompoundFile(bytes) && holdsEncryptedPackage(bytes)) throw new OfficePackageError("encrypted-package");
    if (!isZip(bytes)) throw new OfficePackageError("not-a-zip");

    const budget = new OfficeResourceBudget(limits, signal, options.counters);
    budget.allocation(bytes.length);
    const features = { macros: false, externalReferences: false, embeddedObjects: false };
    const reader = new ZipReader(new Uint8ArrayReader(withoutTrailingBlanks(bytes)), {
      strictness: "strict",
      // What differs between an entry's two headers is told, and judged here.
      checkLocalDirectory: false,
      checkLocalFilename: true,
      // Names are checked here, by rules of their own.
      filenameValidation: "tolerant",
      useWebWorkers: false,
      ...(signal && { signal }),
    });
    try {
      const entries = await listEntries(reader, budget, features);
      if (reader.comment.length > MAX_COMMENT) throw new OfficePackageError("entry-size-limit");
      for (const entry of entries.values()) {
        const place = { entry: entry.filename };
        budget.operation(place);
        await entry.getData(new WritableStream(), { checkOverlappingEntryOnly: true });
        if (isAmbiguous(entry)) throw new OfficePackageError("malformed-archive", place);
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

  /** The entries' names in the letter case in which they are stored. */
  get names(): readonly string[] {
    return [...this.byName.values()].map(partNameOf);
  }

  entry(name: string): FileEntry | null {
    return this.byName.get(foldedPartName(name)) ?? null;
  }

  /** The name as the archive has it, where it has an entry of that name. */
  storedName(name: string): string {
    const entry = this.entry(name);
    return entry ? partNameOf(entry) : name;
  }

  requiredEntry(name: string): FileEntry {
    const entry = this.entry(name);
    if (!entry) throw new OfficePackageError("unsupported-package", { entry: name });
    return entry;
  }

  async close(): Promise<void> {
    await this.reader.close();
  }
}

/** Some Windows programs write backslashes between folders. */
const partNameOf = ({ filename }: Pick<FileEntry, "filename">): string => filename.replaceAll("\\", "/");

export const foldedPartName = (name: string): string => name.toLocaleLowerCase("en-US");

const AMBIGUITIES = new Set([
  WARNING_MISMATCHED_LOCAL_FILE_HEADER_FILENAME,
  WARNING_MISMATCHED_LOCAL_FILE_HEADER_COMPRESSION_METHOD,
  WARNING_MISMATCHED_LOCAL_FILE_HEADER_CRC32_OR_SIZES,
]);

/**
 * Whether another program may read another entry than this one, because its two headers contradict each other. Flags
 * about where its sizes stand and how its name is encoded differ in many files, and change nothing.
 */
function isAmbiguous({ warnings, localDirectory }: FileEntry): boolean {
  return localDirectory?.encrypted === true || warnings?.some(({ reason }) => AMBIGUITIES.has(reason)) === true;
}

async function listEntries(
  reader: ZipReader<unknown>,
  budget: OfficeResourceBudget,
  features: OfficePackageFeatures,
): Promise<Map<string, FileEntry>> {
  const { limits } = budget;
  const entries = new Map<string, FileEntry>();
  let total = 0;
  for await (const entry of reader.getEntriesGenerator()) {
    const place = { entry: entry.filename };
    budget.increment("archiveEntries", limits.maxArchiveEntries, "archive-entry-limit", place);
    checkArchiveEntry(entry, limits);
    const name = partNameOf(entry);
    if (entry.directory || name.endsWith("/")) continue;
    const folded = foldedPartName(name);
    if (entries.has(folded)) throw new OfficePackageError("duplicate-entry", place);
    scanEntryFeatures(name, features);
    total += entry.uncompressedSize;
    if (!Number.isSafeInteger(total) || total > limits.maxTotalUncompressedBytes)
      throw new OfficePackageError("archive-size-limit", place);
    budget.allocation(entry.filename.length, place);
    entries.set(folded, entry);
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
  if (!isPackagePath(partNameOf(entry)) || filename.length > MAX_NAME) fail("unsafe-entry-path");
  if (
    entry.rawFilename.length > MAX_NAME ||
    entry.rawExtraField.length > MAX_EXTRA_FIELD ||
    entry.rawComment.length > MAX_COMMENT
  )
    fail("entry-size-limit");
  if (entry.encrypted || entry.zipCrypto) fail("encrypted-package");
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

/** A relative path that stays within the package. Folders end in a slash. */
function isPackagePath(name: string): boolean {
  const isControl = (sign: string) => sign.charCodeAt(0) < 32;
  if (name === "" || name.includes(":") || [...name].some(isControl)) return false;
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

const END_OF_DIRECTORY = [0x50, 0x4b, 0x05, 0x06];
const END_OF_DIRECTORY_BYTES = 22;
const BLANKS = new Set([0x20, 0x09, 0x0a, 0x0d]);

/** Web servers and scripts leave line breaks behind the files that they hand out. Nothing else may follow an archive. */
function withoutTrailingBlanks(bytes: Uint8Array): Uint8Array {
  let end = bytes.length;
  while (end > 0 && BLANKS.has(bytes[end - 1] as number)) end--;
  if (end === bytes.length) return bytes;
  const first = Math.max(0, end - END_OF_DIRECTORY_BYTES - MAX_COMMENT);
  for (let at = bytes.length - END_OF_DIRECTORY_BYTES; at >= first; at--) {
    if (!beginsWith(bytes.subarray(at), END_OF_DIRECTORY)) continue;
    // The archive's own comment may end in blanks, too.
    const length = (bytes[at + 20] as number) + (bytes[at + 21] as number) * 256;
    return bytes.subarray(0, Math.max(end, at + END_OF_DIRECTORY_BYTES + length));
  }
  return bytes;
}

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
