/** What a file holds or will hold. */
export type ContentFingerprint =
  | { readonly kind: "absent" }
  /** `contentHash` is "sha256:" and 64 lower-case hexadecimal digits. */
  | { readonly kind: "bytes"; readonly contentHash: string; readonly byteLength: number };

export const PREIMAGE_RETENTIONS = ["history-only", "safety-trash"] as const;
export type PreimageRetention = (typeof PREIMAGE_RETENTIONS)[number];

export const PREIMAGE_SOURCES = ["sync-remote", "sync-delete", "sync-merge"] as const;
export type PreimageSource = (typeof PREIMAGE_SOURCES)[number];

export const PREIMAGE_REASONS = [
  "clean-replacement",
  "destructive-delete",
  "dirty-merge",
  "divergent-winner",
  "conflict-resolution",
] as const;
export type PreimageReason = (typeof PREIMAGE_REASONS)[number];

/** One file as it was before a synced change replaced it. */
export interface PreimagePackItem {
  /** "spi1:" and 64 hexadecimal digits, derived from everything else in the item. */
  readonly itemId: string;
  readonly sourceEntryId: string;
  readonly canonicalPath: string;
  readonly retention: PreimageRetention;
  readonly source: PreimageSource;
  readonly reason: PreimageReason;
  readonly noteId?: string;
  readonly preimage:
    | { readonly kind: "absent"; readonly contentHash: null; readonly byteLength: 0; readonly bytes: null }
    | {
        readonly kind: "bytes";
        readonly contentHash: string;
        readonly byteLength: number;
        readonly bytes: Uint8Array;
      };
  readonly targetFingerprint: ContentFingerprint;
}

export type PreimagePackErrorCode =
  | "invalid-contract"
  | "invalid-identity"
  | "invalid-enum"
  | "invalid-length"
  | "invalid-hash"
  | "limit-exceeded"
  | "hash-mismatch"
  | "identity-mismatch"
  | "duplicate-path"
  | "duplicate-item-id"
  | "duplicate-source-entry-id"
  | "unsupported-version"
  | "bad-magic"
  | "truncated"
  | "trailing-bytes"
  | "integer-overflow"
  | "transition-conflict"
  | "corrupt-storage"
  | "quota-exceeded"
  | "store-unavailable";

export interface PreimagePackErrorDetails {
  readonly limit?: string;
  readonly declaredBytes?: number;
  readonly itemIndex?: number;
}

/** A pack of kept files, or its store, refused something. */
export class PreimagePackError extends Error {
  override readonly name = "PreimagePackError";
  constructor(
    readonly code: PreimagePackErrorCode,
    readonly details?: PreimagePackErrorDetails,
  ) {
    super(`The pack of kept files was refused: ${code}.`);
  }
}
