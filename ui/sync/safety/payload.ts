import { isText, listOf } from "../../../shared/account/checks";
import type { FileAncestor } from "../../../shared/account/vault-frames";
import { fromBase64, toBase64 } from "../../../shared/base64";
import { encodeText } from "../../../shared/encode-text";
import { hashOf, sha256Hex } from "../../../shared/json/digest";
import { isPlainObject } from "../../../shared/json/values";
import { openEnvelope, type SealOptions, sealEnvelope } from "../../records/locked-notes/sealed-envelope";
import { MAX_SETTLED_SECTIONS } from "../../records/sync/constants";
import {
  type FilePayloadMeta,
  type FilePayloadPlace,
  isCompression,
  updated,
  updatesIn,
} from "../../records/sync/file-payload";
import { applyUpdate, encodeUpdate, MAX_UPDATED_BYTES } from "./content-update";
import { gunzipWithLimit, gzipBytes, gzipStreamsAvailable } from "./gzip";

/** Where the reading of a revision failed. */
export type PayloadStage =
  "metadata-validate" | "content-decrypt" | "content-decompress" | "content-validate" | "revision-validate";

export class FilePayloadError extends Error {
  override readonly name = "FilePayloadError";
  constructor(
    readonly stage: PayloadStage,
    message: string,
    cause?: unknown,
  ) {
    super(message, cause === undefined ? undefined : { cause });
  }
}

export interface FilePayloadInput {
  readonly place: FilePayloadPlace;
  readonly file: string;
  /** Null for a deletion. */
  readonly bytes: Uint8Array | null;
  readonly now: number;
  readonly moved?: "share";
  /** Of a deletion: the path at which the file lives on. */
  readonly movedTo?: string;
  readonly settles?: readonly string[];
  readonly secret?: true;
  readonly vouched?: true;
  readonly inShare?: readonly string[];
  /** The hash of what it replaces, as far as that is known. */
  readonly after?: string | null;
  /** What it replaces, where the server has lost that. */
  readonly onto?: string;
}

/** Enough that nobody finds another content with the same beginning. */
const AFTER_LENGTH = 32;

/** Whether a revision was written after this content. */
export function isAfter({ after }: Pick<FilePayloadMeta, "after">, contentHash: string | null): boolean {
  return after === undefined || contentHash?.slice(0, AFTER_LENGTH) === after;
}

export interface ContentToSeal {
  readonly vaultId: string;
  readonly file: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** Worked out if nobody knows it yet. */
  readonly contentHash?: string;
}

/** Sealed bytes. Those of a video needn't be in memory. */
export type SealedBytes = Uint8Array | Blob;

export interface SealedContent<Bytes extends SealedBytes = SealedBytes>
  extends Pick<FilePayloadMeta, "contentHash" | "size" | "compression"> {
  /** Not as base64: a video's would take long to write, and travels without. */
  readonly content: Bytes;
}

export interface EncodedFilePayload<Bytes extends SealedBytes = Uint8Array>
  extends Pick<FilePayloadMeta, "contentHash" | "size" | "compression"> {
  readonly encryptedContent: Bytes | null;
  readonly encryptedMeta: string;
}

export interface DecodedFilePayload {
  readonly bytes: Uint8Array | null;
  readonly meta: FilePayloadMeta;
}

const EMPTY_HASH = sha256Hex("");

/**
 * Seals one revision of a file. The metadata opens only for this vault, path, parent and kind, the content only for
 * this file, and the metadata tells what the content must be: the server can neither exchange contents nor play back
 * a deletion.
 */
export async function encodeFilePayload(
  vaultKey: Uint8Array,
  { bytes, ...input }: FilePayloadInput,
  options?: SealOptions,
): Promise<EncodedFilePayload> {
  const { place, file } = input;
  const content = { vaultId: place.vaultId, file, bytes: bytes as Uint8Array<ArrayBuffer> };
  return encodeSealedContent(vaultKey, input, bytes && (await sealContent(vaultKey, content, options)), options);
}

/** The same for content that was sealed before; null for a deletion. */
export async function encodeSealedContent<Bytes extends SealedBytes>(
  vaultKey: Uint8Array,
  { place, file, now, moved, movedTo, settles, secret, vouched, after, onto, inShare }: Omit<FilePayloadInput, "bytes">,
  sealed: SealedContent<Bytes> | null,
  options?: SealOptions,
): Promise<EncodedFilePayload<Bytes>> {
  if ((moved || movedTo !== undefined) && sealed) throw new TypeError("only a tombstone can mark a file as moved");
  if (place.deleted !== (sealed === null)) throw new TypeError("deleted file revisions must pass bytes=null");
  const { contentHash, size, compression } = sealed ?? DELETION;
  const meta: FilePayloadMeta = {
    contentHash,
    size,
    compression,
    createdAt: now,
    file,
    ...(moved && { moved }),
    ...(movedTo !== undefined && { movedTo: pathDigest(movedTo) }),
    ...(after && { after: after.slice(0, AFTER_LENGTH) }),
    ...(onto !== undefined && { onto }),
    ...(inShare?.length && { inShare: inShare.map((hash) => hash.slice(0, AFTER_LENGTH)) }),
    ...(secret && { secret }),
    ...(vouched && { vouched }),
    // The rest of so many is asked about once more.
    ...(settles?.length && { settles: settles.slice(0, MAX_SETTLED_SECTIONS) }),
  };
  const encryptedMeta = await sealMeta(vaultKey, place, meta, options);
  return { encryptedContent: sealed?.content ?? null, encryptedMeta, contentHash, size, compression };
}

export interface ContentSealOptions extends SealOptions {
  /** Packs a content elsewhere than in this thread. */
  readonly gzip?: (bytes: Uint8Array) => Promise<Uint8Array>;
}

/** Seals a file's content, wherever the file is and will be. */
export async function sealContent(
  vaultKey: Uint8Array,
  { vaultId, file, bytes, contentHash: known }: ContentToSeal,
  options: ContentSealOptions = {},
): Promise<SealedContent<Uint8Array>> {
  const { gzip = gzipBytes } = options;
  const isPacked = gzipStreamsAvailable() && (await isWorthPacking(bytes));
  const contentHash = known ?? (await hashOf(bytes));
  const packed = isPacked ? await gzip(bytes) : bytes;
  const content = await sealEnvelope(vaultKey, packed, contentBinding(vaultId, file), options);
  return { content, contentHash, size: bytes.length, compression: isPacked ? "gzip" : "identity" };
}

/** A file as the server has it, and what it holds now. */
export interface UpdateToSeal extends ContentToSeal, Pick<FilePayloadMeta, "compression"> {
  readonly before: Uint8Array;
  /** A longer update saves too little. */
  readonly most: number;
}

/** Seals only what changed of a file, for a server that puts it after what it has. Null where that saves little. */
export async function sealUpdate(
  vaultKey: Uint8Array,
  { vaultId, file, before, bytes, compression, most }: UpdateToSeal,
  options?: SealOptions,
): Promise<SealedContent<Uint8Array> | null> {
  if (Math.max(before.length, bytes.length) > MAX_UPDATED_BYTES) return null;
  const update = encodeUpdate(before, bytes);
  if (update.length > most) return null;
  const sealed = await sealEnvelope(vaultKey, update, contentBinding(vaultId, file), options);
  const content = new Uint8Array(sealed.length + LENGTH_BYTES);
  content.set(sealed);
  new DataView(content.buffer).setUint32(sealed.length, sealed.length);
  return { content, contentHash: await hashOf(bytes), size: bytes.length, compression: updated(compression) };
}

/** Each update ends with its length: the last one is found first. */
const LENGTH_BYTES = 4;

function lastUpdateOf(content: Uint8Array): { readonly before: Uint8Array; readonly update: Uint8Array } {
  const end = content.length - LENGTH_BYTES;
  const start = end - new DataView(content.buffer, content.byteOffset, content.byteLength).getUint32(end);
  if (start < 0) throw new RangeError("The content is too short for its updates.");
  return { before: content.subarray(0, start), update: content.subarray(start, end) };
}

const SAMPLE_BYTES = 64 * 1024;

/** Pictures and videos are packed already. Another time takes long, and saves nothing. */
async function isWorthPacking(bytes: Uint8Array): Promise<boolean> {
  if (bytes.length < 16 * SAMPLE_BYTES) return true;
  const middle = bytes.length >> 1;
  const sample = bytes.slice(middle, middle + SAMPLE_BYTES);
  return (await gzipBytes(sample)).length < 0.9 * sample.length;
}

export interface MovePayloadInput {
  readonly vaultId: string;
  readonly file: string;
  readonly fromPath: string;
  readonly toPath: string;
  /** The last revision at the old path: both new ones name it as their parent. */
  readonly fromBaseRevId: string;
  /** The last one at the new path, if there was any. */
  readonly toBaseRevId: string | null;
  /** Of that revision, whose content goes along as it is. */
  readonly content: Pick<FilePayloadMeta, "contentHash" | "size" | "compression">;
  readonly secret?: true;
  readonly now: number;
}

/** Seals what is said of a move: of the file at its new path, and of the deletion at the old one. */
export async function encodeMovePayload(
  vaultKey: Uint8Array,
  { vaultId, file, fromPath, toPath, fromBaseRevId, toBaseRevId: onto, content, secret, now }: MovePayloadInput,
  options?: SealOptions,
): Promise<{ readonly encryptedMeta: string; readonly encryptedMetaDelete: string }> {
  const { contentHash, size, compression } = content;
  const after = contentHash.slice(0, AFTER_LENGTH);
  const arrival = {
    contentHash,
    size,
    compression,
    createdAt: now,
    file,
    movedFrom: pathDigest(fromPath),
    onto,
    after,
    ...(secret && { secret }),
  };
  const departure = { ...DELETION, createdAt: now, file, movedTo: pathDigest(toPath) };
  const parent = { vaultId, parentRevId: fromBaseRevId };
  const [encryptedMeta, encryptedMetaDelete] = await Promise.all([
    sealMeta(vaultKey, { ...parent, path: toPath, deleted: false }, arrival, options),
    sealMeta(vaultKey, { ...parent, path: fromPath, deleted: true }, departure, options),
  ]);
  return { encryptedMeta, encryptedMetaDelete };
}

const DELETION = { contentHash: EMPTY_HASH, size: 0, compression: "identity" } as const;

/** Opens a revision, and proves that it belongs where it was found and holds what its author sealed. */
export async function decodeFilePayload(
  vaultKey: Uint8Array,
  place: FilePayloadPlace,
  /** As base64 if it came in a frame. */
  encryptedContent: string | Uint8Array | null,
  encryptedMeta: string,
  open: typeof openContent = openContent,
): Promise<DecodedFilePayload> {
  const meta = await openFileMeta(vaultKey, place, encryptedMeta);
  if (place.deleted) {
    if (encryptedContent !== null) throw new FilePayloadError("metadata-validate", "a deletion has no content");
    return { bytes: null, meta };
  }
  const sealed = await at("content-decrypt", "file payload content cannot be opened", async () => {
    if (encryptedContent === null) throw new TypeError("The content is missing.");
    return typeof encryptedContent === "string" ? fromBase64(encryptedContent) : encryptedContent;
  });
  return { bytes: await open(vaultKey, place.vaultId, meta, sealed), meta };
}

/** Opens a file's content, which must be what its metadata tell. */
export async function openContent(
  vaultKey: Uint8Array,
  vaultId: string,
  meta: FilePayloadMeta,
  sealed: Uint8Array,
): Promise<Uint8Array> {
  const binding = contentBinding(vaultId, meta.file);
  const updates: Uint8Array[] = [];
  const packed = await at("content-decrypt", "file payload content cannot be opened", async () => {
    let first = sealed;
    while (updates.length < updatesIn(meta.compression)) {
      const { before, update } = lastUpdateOf(first);
      updates.unshift(await openEnvelope(vaultKey, update, binding));
      first = before;
    }
    return openEnvelope(vaultKey, first, binding);
  });
  const limit = updates.length > 0 ? MAX_UPDATED_BYTES : meta.size;
  const first = await at("content-decompress", "file payload content cannot be unpacked", () =>
    meta.compression.startsWith("gzip") ? gunzipWithLimit(packed, limit) : Promise.resolve(packed),
  );
  return asMetaTells(
    meta,
    await at("content-validate", "file payload update does not fit", async () =>
      updates.reduce<Uint8Array>(applyUpdate, first),
    ),
  );
}

/** Opens a revision that came as an update of the content before it. */
export async function decodeUpdate(
  vaultKey: Uint8Array,
  { vaultId, meta, before, content }: UpdateToOpen,
): Promise<Uint8Array> {
  const update = await at("content-decrypt", "file payload update cannot be opened", () =>
    openEnvelope(vaultKey, lastUpdateOf(fromBase64(content)).update, contentBinding(vaultId, meta.file)),
  );
  return asMetaTells(
    meta,
    await at("content-validate", "file payload update does not fit", async () => applyUpdate(before, update)),
  );
}

export interface UpdateToOpen {
  readonly vaultId: string;
  readonly meta: FilePayloadMeta;
  readonly before: Uint8Array;
  /** As base64. */
  readonly content: string;
}

async function asMetaTells(meta: FilePayloadMeta, bytes: Uint8Array): Promise<Uint8Array> {
  if ((await hashOf(bytes)) !== meta.contentHash) {
    throw new FilePayloadError("content-validate", "file payload hash mismatch");
  }
  if (bytes.length !== meta.size) throw new FilePayloadError("content-validate", "file payload size mismatch");
  return bytes;
}

export function openFileMeta(
  vaultKey: Uint8Array,
  place: FilePayloadPlace,
  encryptedMeta: string,
): Promise<FilePayloadMeta> {
  return openMeta(vaultKey, { ...place, path: pathDigest(place.path) }, encryptedMeta);
}

/** Where a revision was found, with the digest of its path. */
type DigestedPlace = FilePayloadPlace;

async function openMeta(vaultKey: Uint8Array, place: DigestedPlace, encryptedMeta: string): Promise<FilePayloadMeta> {
  const opened = await at("metadata-validate", "file payload meta does not belong here", () =>
    openEnvelope(vaultKey, fromBase64(encryptedMeta), metaBinding(place)),
  );
  const meta = await at("metadata-validate", "file payload meta cannot be read", async () =>
    parseFilePayloadMeta(new TextDecoder("utf-8", { fatal: true }).decode(opened)),
  );
  if (place.deleted && (meta.size !== 0 || meta.contentHash !== EMPTY_HASH)) {
    throw new FilePayloadError("metadata-validate", "tombstone metadata hash/size must describe empty plaintext");
  }
  return meta;
}

export interface LineageStep extends Pick<FileAncestor, "revId" | "parentRevId" | "deleted"> {
  readonly meta: FilePayloadMeta;
}

/**
 * The revisions before one, newest first, each opened where the next one says that it was: at the same path, or where a
 * move came from. Fails for a lineage that no author sealed.
 */
export async function openLineage(
  vaultKey: Uint8Array,
  from: Pick<FilePayloadPlace, "vaultId" | "path" | "parentRevId"> & Pick<FilePayloadMeta, "movedFrom">,
  ancestors: readonly FileAncestor[],
): Promise<LineageStep[]> {
  const steps: LineageStep[] = [];
  let path = from.movedFrom ?? pathDigest(from.path);
  let expected = from.parentRevId;
  for (const { revId, parentRevId, encryptedMeta, deleted } of ancestors) {
    if (revId !== expected) throw new FilePayloadError("revision-validate", "the lineage has a gap");
    const meta = await openMeta(vaultKey, { vaultId: from.vaultId, path, parentRevId, deleted }, encryptedMeta);
    steps.push({ revId, parentRevId, deleted, meta });
    path = meta.movedFrom ?? path;
    expected = parentRevId;
  }
  return steps;
}

/** How sealed metadata names a path, whose length has no bound that a frame keeps. */
export function pathDigest(path: string): string {
  return sha256Hex(path);
}

/** Throws for a text that no author writes. Members of later versions are left out. */
export function parseFilePayloadMeta(text: string): FilePayloadMeta {
  const value = parseJson(text);
  const problem = (what: string): never => {
    throw new FilePayloadError("metadata-validate", `file payload meta${what}`);
  };
  if (!isPlainObject(value)) return problem(" must be an object");
  const { contentHash, size, compression, createdAt, file, movedFrom, onto, movedTo } = value;
  const { moved, settles, after, inShare, secret, vouched } = value;
  if (typeof contentHash !== "string") return problem(".contentHash must be a string");
  if (typeof size !== "number" || !Number.isSafeInteger(size) || size < 0) {
    return problem(".size must be a non-negative number");
  }
  if (!isCompression(compression)) return problem('.compression must be "gzip" or "identity"');
  if (typeof createdAt !== "number" || !Number.isFinite(createdAt))
    return problem(".createdAt must be a finite number");
  if (typeof file !== "string" || file === "") return problem(".file must be a string");
  if (moved !== undefined && moved !== "share") return problem('.moved must be "share"');
  if (![movedFrom, onto ?? undefined, movedTo, after].every((text) => text === undefined || typeof text === "string")) {
    return problem(".movedFrom, .onto, .movedTo and .after must be strings");
  }
  if (![settles, inShare].every((texts) => texts === undefined || listOf(isText)(texts))) {
    return problem(".settles and .inShare must be strings");
  }
  return {
    contentHash,
    size,
    compression,
    createdAt,
    file,
    ...(typeof movedFrom === "string" && { movedFrom }),
    ...(onto !== undefined && { onto: onto as string | null }),
    ...(typeof movedTo === "string" && { movedTo }),
    ...(typeof after === "string" && { after }),
    ...(inShare !== undefined && { inShare: inShare as readonly string[] }),
    ...(moved && { moved }),
    ...(secret === true && { secret }),
    ...(vouched === true && { vouched }),
    ...(settles !== undefined && { settles: settles as readonly string[] }),
  };
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new FilePayloadError("metadata-validate", "file payload meta is not valid JSON", error);
  }
}

async function sealMeta(
  vaultKey: Uint8Array,
  place: FilePayloadPlace,
  meta: FilePayloadMeta,
  options?: SealOptions,
): Promise<string> {
  const binding = metaBinding({ ...place, path: pathDigest(place.path) });
  return toBase64(await sealEnvelope(vaultKey, encodeText(JSON.stringify(meta)), binding, options));
}

// Sealed revisions lie on servers for years: neither of these texts may ever change.

function metaBinding({ vaultId, path, parentRevId, deleted }: DigestedPlace): Uint8Array {
  return encodeText(JSON.stringify(["quimbel file meta 1", vaultId, path, parentRevId, deleted]));
}

/** Not bound to a path: it goes along when its file moves. */
function contentBinding(vaultId: string, file: string): Uint8Array {
  return encodeText(JSON.stringify(["quimbel file content 1", vaultId, file]));
}

/** Says at which stage it failed, whatever it was that failed. */
async function at<T>(stage: PayloadStage, message: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof FilePayloadError) throw error;
    throw new FilePayloadError(stage, message, error);
  }
}
