/*
 * Turns the files of a share, their deletions and presence news into sealed envelopes and back.
 * createShareFileCodec copies the share key, derives a separate key for path tokens and hands both
 * to a Codec, whose work runs inside withKey, so that simultaneous calls use one lent copy of the
 * key. Sealing goes from checks through hashing and packing to the metadata and then the content,
 * because the content is bound to the finished metadata. Opening therefore also needs the metadata
 * first; the unpacked content is then compared with the size and hash named there. After close,
 * new work is refused, while work already begun keeps its lent copy.
 */
import { isCanonicalBase64 } from "../../../shared/account/checks";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { isShareId } from "../../../shared/account/share-records";
import { fromBase64, toBase64 } from "../../../shared/base64";
import { isErrorNamed } from "../../../shared/fs/errors";
import { joinPath } from "../../../shared/fs/paths";
import { hashOfFile, sha256Hex } from "../../../shared/json/digest";
import { copyInSlices } from "../../../shared/slices";
import { openEnvelope, type SealOptions, sealEnvelope } from "../../records/locked-notes/sealed-envelope";
import { gzipBytes, gzipStreamsAvailable } from "../safety/gzip";
import { unpackContent } from "../safety/long-content";
import type { UnpackedContent } from "../safety/long-content-tasks";
import {
  checkIdentity,
  checkShareRevisionContext,
  fileIdOfPath,
  inOrder,
  isPresenceNews,
  METADATA_VERSION,
  parseRecord,
  parseShareFileMetadata,
  pathOfFileId,
  ShareCodecError,
  type ShareCodecErrorCode,
  type ShareFileMetadata,
  type SharePresenceNews,
  type ShareRevisionContext,
  validateSharePath,
} from "./file-metadata";

export interface ShareFileCodecOptions extends SealOptions {
  /** "auto" packs wherever this device can. */
  readonly compression?: "auto" | "gzip" | "identity";
  /**
   * Counts bytes before packing, and holds for sealing and opening alike. It can lower the
   * built-in limit but not raise it.
   */
  readonly maxPlaintextBytes?: number;
}

type Identity = Pick<
  ShareFileMetadata,
  "fileId" | "fileCreatedAt" | "createdBy" | "editedBy" | "trashedAt" | "trashReason"
>;

/** A file as it is to be sealed. Without an id it is known by its path. */
export interface ShareRevisionInput extends ShareRevisionContext, Partial<Identity> {
  readonly relativePath: string;
  /** Null for a deletion. */
  readonly bytes: Uint8Array | null;
  /**
   * May be left out, as it then follows from `bytes`; if given, it has to agree with them.
   */
  readonly deleted?: boolean;
  readonly createdAt?: number;
  readonly compression?: "gzip" | "identity";
}

export interface ShareEncodedRevision {
  readonly pathToken: string;
  /** Null for a deletion. */
  readonly encryptedContent: string | null;
  readonly encryptedMeta: string;
  readonly deleted: boolean;
}

/** A revision whose content is still bytes: a video's text would take as much memory again. */
export interface ShareSealedRevision extends Omit<ShareEncodedRevision, "encryptedContent"> {
  readonly content: Uint8Array<ArrayBuffer> | null;
  readonly meta: ShareFileMetadata;
}

/**
 * The context must be the one used for sealing, parents included, since it is part of what both
 * envelopes are bound to.
 */
export interface ShareRevisionToDecode extends ShareRevisionContext {
  readonly pathToken: string;
  readonly encryptedMeta: string;
  /** As text if it came in a frame. */
  readonly encryptedContent: string | Uint8Array | null;
  /**
   * Comes from outside the envelope, so openShareMetadata compares it with the sealed flag.
   */
  readonly deleted: boolean;
  readonly localRootPath?: string;
}

export interface ShareDecodedRevision {
  /** Null for a deletion. */
  readonly bytes: Uint8Array | null;
  readonly relativePath: string;
  readonly localPath: string;
  readonly meta: ShareFileMetadata;
}

export type SharePresenceContext = Pick<ShareRevisionContext, "shareSpaceId" | "rootScopeId" | "keyGeneration">;

/** Seals and opens the files of one share with its key of one generation. */
export interface ShareFileCodec {
  sealShareRevision(input: ShareRevisionInput): Promise<ShareSealedRevision>;
  encodeShareRevisionWithMeta(
    input: ShareRevisionInput,
  ): Promise<{ readonly encoded: ShareEncodedRevision; readonly meta: ShareFileMetadata }>;
  /** What a revision tells, without its content. */
  openShareMetadata(revision: Omit<ShareRevisionToDecode, "encryptedContent">): Promise<ShareFileMetadata>;
  /** `opened` is what `openShareMetadata` has given for this very revision, if somebody has asked. */
  decodeShareRevision(revision: ShareRevisionToDecode, opened?: ShareFileMetadata): Promise<ShareDecodedRevision>;
  pathTokenFor(relativePath: string, rootScopeId: string): Promise<string>;
  /** The address of a file below a root. */
  tokenForFileId(fileId: string, rootScopeId: string): Promise<string>;
  encodePresence(context: SharePresenceContext, presence: SharePresenceNews): Promise<string>;
  decodePresence(context: SharePresenceContext, text: string): Promise<SharePresenceNews>;
  /** Forgets the key. What is under way ends with it. */
  close(): void;
}

const KEY_BYTES = 32;
/** Of a sealed envelope besides what it holds. */
const ENVELOPE_BYTES = 28;
const MAX_CONTENT_BYTES = ACCOUNT_LIMITS.maxShareBlobBytes;
const MAX_PLAINTEXT_BYTES = MAX_CONTENT_BYTES - ENVELOPE_BYTES;
/**
 * Base64 writes 4 characters for every 3 bytes begun. A limit of 4 bytes would give 8 characters,
 * which can hold up to 6 bytes, so the decoded length has to be checked as well.
 */
const MAX_CONTENT_LENGTH = 4 * Math.ceil(MAX_CONTENT_BYTES / 3);
/**
 * The same sum backwards: a limit of 400 characters would hold 300 bytes, of which 272 are left
 * for the news once the envelope has taken its 28.
 */
const MAX_PRESENCE_BYTES = (ACCOUNT_LIMITS.maxPresenceLength / 4) * 3 - ENVELOPE_BYTES;
const EMPTY_HASH = sha256Hex("");

// What is sealed lies on servers for years, and members of other versions open it: these texts never change.
const TOKEN_LABEL = "quimbel share path token 1";
/**
 * This label and the next two open the bindings of their envelopes, so that one kind of record
 * can't be opened as another, even under the same key and context.
 */
const META_LABEL = "quimbel share file meta 1";
const CONTENT_LABEL = "quimbel share file content 1";
const PRESENCE_LABEL = "quimbel share presence 1";

export async function createShareFileCodec(
  shareKey: Uint8Array,
  options: ShareFileCodecOptions = {},
): Promise<ShareFileCodec> {
  const { compression = "auto", maxPlaintextBytes = MAX_PLAINTEXT_BYTES } = options;
  const isValid =
    shareKey instanceof Uint8Array &&
    shareKey.length === KEY_BYTES &&
    ["auto", "gzip", "identity"].includes(compression) &&
    Number.isSafeInteger(maxPlaintextBytes) &&
    maxPlaintextBytes >= 0 &&
    maxPlaintextBytes <= MAX_PLAINTEXT_BYTES;
  if (!isValid) throw new ShareCodecError("invalid-input");
  // The codec owns this copy and overwrites it on close; the caller's array stays the caller's to
  // wipe.
  const key = shareKey.slice();
  try {
    // The defaults come after the spread, or an option passed as undefined would displace them.
    // The await has to stand inside the try, so that a failed derivation still wipes the copy.
    return new Codec(key, await deriveTokenKey(key), { ...options, compression, maxPlaintextBytes });
  } catch (error) {
    key.fill(0);
    throw new ShareCodecError("invalid-input", error);
  }
}

/**
 * Tokens get a key of their own, derived from the share key, so the same file has another address
 * under another share key. The result can't be exported and only signs.
 */
async function deriveTokenKey(key: Uint8Array<ArrayBuffer>): Promise<CryptoKey> {
  const material = await crypto.subtle.importKey("raw", key, "HKDF", false, ["deriveKey"]);
  const derivation = { name: "HKDF", hash: "SHA-256", salt: new Uint8Array(), info: utf8(TOKEN_LABEL) };
  return crypto.subtle.deriveKey(derivation, material, { name: "HMAC", hash: "SHA-256", length: 256 }, false, ["sign"]);
}

class Codec implements ShareFileCodec {
  private isOpen = true;
  /** The key for all who seal and open at the same time: each copy would have to be taken in anew. */
  private lent: { readonly key: Uint8Array<ArrayBuffer>; users: number } | null = null;

  constructor(
    private readonly key: Uint8Array<ArrayBuffer>,
    private readonly tokenKey: CryptoKey,
    private readonly options: ShareFileCodecOptions & Required<Pick<ShareFileCodecOptions, "maxPlaintextBytes">>,
  ) {}

  async sealShareRevision(input: ShareRevisionInput): Promise<ShareSealedRevision> {
    return this.withKey(async (key) => {
      checkShareRevisionContext(input);
      validateSharePath(input.relativePath);
      const { deleted = input.bytes === null, createdAt = Date.now(), rootScopeId } = input;
      // An empty file isn't a deletion: bytes of length 0 give deleted = false, null gives true.
      // Saying deleted = true with bytes, or false with null, ends here.
      if (deleted !== (input.bytes === null)) throw new ShareCodecError("tombstone-mismatch");
      if (!Number.isSafeInteger(createdAt) || createdAt < 0) throw new ShareCodecError("invalid-input");
      const bytes = input.bytes ? await copyInSlices(input.bytes) : new Uint8Array();
      if (bytes.length > this.options.maxPlaintextBytes) throw new ShareCodecError("size-limit");
      // Hash, size and packed content are all taken from the same `bytes`. If they came from
      // different states of the file, decoding would refuse the revision.
      const contentHash = deleted ? EMPTY_HASH : await hashOfFile(bytes);
      const { packed, compression } = await this.pack(bytes, deleted, input.compression);
      checkIdentity(input);
      const { fileId = fileIdOfPath(input.relativePath), keyGeneration } = input;
      // Computed values come after the input and so override it. inOrder then drops what isn't
      // metadata, such as `bytes` and the parents, and fixes the order of members, on which the
      // content's binding depends.
      const meta = inOrder({
        ...input,
        ...{ version: METADATA_VERSION, fileId, contentHash, originalSize: bytes.length },
        ...{ compression, createdAt, deleted, keyGeneration },
      });
      const pathToken = await this.token(fileId, rootScopeId);
      const encryptedMeta = toBase64(
        await sealEnvelope(key, utf8(JSON.stringify(meta)), metaBinding(input, pathToken), this.options),
      );
      if (encryptedMeta.length > ACCOUNT_LIMITS.maxShareMetaLength) throw new ShareCodecError("size-limit");
      const content = deleted ? null : await sealEnvelope(key, packed, contentBinding(input, meta), this.options);
      // The check before packing isn't enough, since gzip can make bytes longer that hardly
      // compress. Unpacked content of the greatest size just fits: its limit is this one less the
      // envelope's 28 bytes.
      if (content && content.length > MAX_CONTENT_BYTES) throw new ShareCodecError("size-limit");
      return { pathToken, content, encryptedMeta, deleted, meta };
    });
  }

  async encodeShareRevisionWithMeta(input: ShareRevisionInput) {
    const { content, meta, ...sealed } = await this.sealShareRevision(input);
    return { encoded: { ...sealed, encryptedContent: content && toBase64(content) }, meta };
  }

  openShareMetadata(revision: Omit<ShareRevisionToDecode, "encryptedContent">): Promise<ShareFileMetadata> {
    return this.withKey(async (key) => {
      checkShareRevisionContext(revision);
      const { pathToken, encryptedMeta, deleted, keyGeneration, rootScopeId } = revision;
      if (!TOKEN.test(pathToken) || typeof deleted !== "boolean") throw new ShareCodecError("invalid-input");
      const sealed = bytesOf(encryptedMeta, ACCOUNT_LIMITS.maxShareMetaLength);
      // The binding holds the context and the token, so metadata taken from another place,
      // generation or parent fails here, before anything in it is read.
      const meta = parseShareFileMetadata(await open(key, sealed, metaBinding(revision, pathToken)));
      if (meta.keyGeneration !== keyGeneration) throw new ShareCodecError("generation-mismatch");
      if (meta.deleted !== deleted) throw new ShareCodecError("tombstone-mismatch");
      if (meta.originalSize > this.options.maxPlaintextBytes) throw new ShareCodecError("size-limit");
      // Whoever holds the key still can't put one file's metadata at another one's address.
      if ((await this.token(meta.fileId, rootScopeId)) !== pathToken) throw new ShareCodecError("token-mismatch");
      return meta;
    });
  }

  async decodeShareRevision(
    revision: ShareRevisionToDecode,
    opened?: ShareFileMetadata,
  ): Promise<ShareDecodedRevision> {
    return this.withKey(async (key) => {
      // A given `opened` skips the checks of openShareMetadata, so it must be that method's result
      // for this revision. Content opens only with the metadata it was sealed with, as that is
      // part of its binding.
      const meta = opened ?? (await this.openShareMetadata(revision));
      const { relativePath, originalSize, compression, contentHash } = meta;
      const { encryptedContent, localRootPath = "" } = revision;
      const found = { relativePath, localPath: joinPath(localRootPath, relativePath), meta };
      // Exactly what sealShareRevision writes for a deletion: no bytes, nothing packed, and the
      // hash of nothing.
      const isEmpty = originalSize === 0 && compression === "identity" && contentHash === EMPTY_HASH;
      if (meta.deleted !== (encryptedContent === null) || (meta.deleted && !isEmpty)) {
        throw new ShareCodecError("tombstone-mismatch");
      }
      if (encryptedContent === null) return { ...found, bytes: null };
      const sealed =
        typeof encryptedContent === "string" ? bytesOf(encryptedContent, MAX_CONTENT_LENGTH) : encryptedContent;
      // Needed for both forms: bytes haven't been measured yet, and text of the permitted length
      // can still decode to a byte or two too many.
      if (sealed.length > MAX_CONTENT_BYTES) throw new ShareCodecError("size-limit");
      const unpacked = await unpack(await open(key, sealed, contentBinding(revision, meta)), meta);
      const { bytes } = unpacked;
      if (bytes.length > this.options.maxPlaintextBytes) throw new ShareCodecError("size-limit");
      if (bytes.length !== originalSize) throw new ShareCodecError("content-size-mismatch");
      if (unpacked.contentHash !== contentHash) throw new ShareCodecError("content-hash-mismatch");
      return { ...found, bytes };
    });
  }

  /**
   * The path is validated on the way, when `token` takes it out of the id again. An empty path
   * becomes "p:" and fails with invalid-path.
   */
  pathTokenFor(relativePath: string, rootScopeId: string): Promise<string> {
    return this.tokenForFileId(fileIdOfPath(relativePath), rootScopeId);
  }

  tokenForFileId(fileId: string, rootScopeId: string): Promise<string> {
    // The lent key isn't used here. withKey is what refuses the call after close, which leaves the
    // token key in place.
    return this.withKey(async () => {
      checkIdentity({ fileId });
      return this.token(fileId, rootScopeId);
    });
  }

  encodePresence(context: SharePresenceContext, presence: SharePresenceNews): Promise<string> {
    return this.withKey(async (key) => {
      const binding = presenceBinding(context);
      if (!isPresenceNews(presence)) throw new ShareCodecError("invalid-input");
      // Rebuilt in a fixed order; a missing `by` vanishes in JSON.
      const { fileId, editing, at, by } = presence;
      const plaintext = utf8(JSON.stringify({ fileId, editing, at, by }));
      if (plaintext.length > MAX_PRESENCE_BYTES) throw new ShareCodecError("size-limit");
      return toBase64(await sealEnvelope(key, plaintext, binding, this.options));
    });
  }

  decodePresence(context: SharePresenceContext, text: string): Promise<SharePresenceNews> {
    return this.withKey(async (key) => {
      const binding = presenceBinding(context);
      const news = parseRecord(await open(key, bytesOf(text, ACCOUNT_LIMITS.maxPresenceLength), binding));
      if (!isPresenceNews(news)) throw new ShareCodecError("invalid-metadata");
      return news;
    });
  }

  /**
   * Wipes the codec's own copy only. A lent one is wiped by withKey when its last user has
   * finished.
   */
  close(): void {
    this.isOpen = false;
    this.key.fill(0);
  }

  /** Whoever closes the codec meanwhile never has it seal with zeros. */
  private async withKey<T>(work: (key: Uint8Array) => Promise<T>): Promise<T> {
    if (!this.isOpen) throw new ShareCodecError("codec-closed");
    // Nothing is awaited between the check above and this copy, so close can't zero the key in
    // between. When decodeShareRevision calls openShareMetadata, users goes 1, 2, 1, 0, and the
    // key is wiped only at 0.
    this.lent ??= { key: this.key.slice(), users: 0 };
    const { lent } = this;
    lent.users += 1;
    try {
      return await work(lent.key);
    } finally {
      lent.users -= 1;
      if (lent.users === 0) {
        lent.key.fill(0);
        this.lent = null;
      }
    }
  }

  /**
   * "p:a/b.md" is signed as root, \0, "a/b.md"; an id "x1" as root, \0, \0, "x1". A file known by
   * its path thus has the address that pathTokenFor gives.
   */
  private async token(fileId: string, rootScopeId: string): Promise<string> {
    if (!isShareId(rootScopeId)) throw new ShareCodecError("invalid-input");
    const path = pathOfFileId(fileId);
    // No path begins with this character, so that neither kind can pass for the other.
    const text = path === null ? `${rootScopeId}\0\0${fileId}` : `${rootScopeId}\0${path}`;
    const mac = new Uint8Array(await crypto.subtle.sign("HMAC", this.tokenKey, utf8(text)));
    // 32 bytes make 44 base64 characters, the last one "=". Removing that single sign leaves the
    // 43 that TOKEN demands.
    return toBase64(mac).replaceAll("+", "-").replaceAll("/", "_").replace("=", "");
  }

  private async pack(
    bytes: Uint8Array,
    deleted: boolean,
    wanted: ShareFileMetadata["compression"] | undefined,
  ): Promise<{ readonly packed: Uint8Array; readonly compression: ShareFileMetadata["compression"] }> {
    if (wanted !== undefined && wanted !== "gzip" && wanted !== "identity") throw new ShareCodecError("invalid-input");
    if (deleted && wanted === "gzip") throw new ShareCodecError("tombstone-mismatch");
    const mode = wanted ?? this.options.compression;
    // Only "auto" falls back to unpacked content. An explicit "gzip" is tried even without gzip
    // streams, and fails with compression-failed if gzipBytes throws.
    const isLeft = deleted || mode === "identity" || (mode === "auto" && !gzipStreamsAvailable());
    if (isLeft) return { packed: bytes, compression: "identity" };
    return { packed: await failingWith("compression-failed", () => gzipBytes(bytes)), compression: "gzip" };
  }
}

async function unpack(
  packed: Uint8Array<ArrayBuffer>,
  { compression, originalSize }: ShareFileMetadata,
): Promise<UnpackedContent> {
  if (compression === "identity") return { bytes: packed, contentHash: await hashOfFile(packed) };
  try {
    return await unpackContent(packed, originalSize);
  } catch (error) {
    // A RangeError is reported as a matter of size, any other failure as damaged packing.
    throw new ShareCodecError(isErrorNamed(error, "RangeError") ? "size-limit" : "decompression-failed", error);
  }
}

function open(key: Uint8Array, sealed: Uint8Array, binding: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
  return failingWith("authentication-failed", () => openEnvelope(key, sealed, binding));
}

/**
 * The cause is kept. Calling `work` inside the try also catches what it throws before returning a
 * promise.
 */
async function failingWith<T>(code: ShareCodecErrorCode, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    throw new ShareCodecError(code, error);
  }
}

/** 32 bytes in the alphabet of addresses. */
const TOKEN = /^[A-Za-z0-9_-]{43}$/;

/**
 * Form and length are checked before decoding, so malformed text gives invalid-input and never
 * reaches the envelope.
 */
function bytesOf(text: string, maxLength: number): Uint8Array<ArrayBuffer> {
  if (!isCanonicalBase64(text, maxLength)) throw new ShareCodecError("invalid-input");
  return fromBase64(text);
}

function utf8(text: string): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(text) as Uint8Array<ArrayBuffer>;
}

/**
 * Sealing and opening must build the same bytes, so the order is part of the format. A missing
 * parent stays in its place as null.
 */
function contextOf({ shareSpaceId, rootScopeId, keyGeneration, ...parents }: ShareRevisionContext): unknown[] {
  return [shareSpaceId, rootScopeId, keyGeneration, parents.parentRevId, parents.mergeParentRevId];
}

function metaBinding(context: ShareRevisionContext, pathToken: string): Uint8Array {
  return utf8(JSON.stringify([META_LABEL, ...contextOf(context), pathToken]));
}

/**
 * The metadata goes in as JSON, where the order of members counts; both sides get it from inOrder.
 */
function contentBinding(context: ShareRevisionContext, meta: ShareFileMetadata): Uint8Array {
  return utf8(JSON.stringify([CONTENT_LABEL, ...contextOf(context), meta]));
}

function presenceBinding({ shareSpaceId, rootScopeId, keyGeneration }: SharePresenceContext): Uint8Array {
  // News has no parents. The nulls only satisfy the shared check and aren't part of the binding.
  checkShareRevisionContext({
    ...{ shareSpaceId, rootScopeId, keyGeneration },
    ...{ parentRevId: null, mergeParentRevId: null },
  });
  return utf8(JSON.stringify([PRESENCE_LABEL, shareSpaceId, rootScopeId, keyGeneration]));
}
