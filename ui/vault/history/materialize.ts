/*
 * Restores one kept file from a pack item by writing its bytes to the note's History, to the
 * safety trash, or to both. The item's shape, length and hash are checked before the first write,
 * so a refused item leaves nothing behind. Copies are then made one after another, and each result
 * joins a list that goes back to the caller even when a later copy fails. The results are finally
 * folded into one kind for the whole item.
 */
import { validateVaultRelativePath } from "../../../shared/fs/paths";
import type { IVaultFs } from "../../../shared/fs/types";
import { hashOf } from "../../../shared/json/digest";
import { PREIMAGE_RETENTIONS, PREIMAGE_SOURCES, type PreimagePackItem } from "./records/preimage";
import { identityDigits, isTime } from "./records/version-name";
import { preserveSafetyTrashPreimage, type SafetyTrashArtifactResult } from "./safety-trash";
import { copyFailure } from "./verified-copy";
import { type HistoryArtifactResult, isSafeNoteId, type VersionHistory } from "./version-history";

export type PreimageArtifactResult = HistoryArtifactResult | SafetyTrashArtifactResult;

export type MaterializeResult =
  /** "created" when something was written now. */
  | { readonly kind: "created" | "already_verified" | "deduped"; readonly artifacts: readonly PreimageArtifactResult[] }
  | {
      readonly kind: "failure";
      readonly failure: Extract<PreimageArtifactResult, { kind: "failure" }>;
      /** What was finished before. */
      readonly artifacts: readonly PreimageArtifactResult[];
    };

export interface MaterializeRequest {
  readonly item: PreimagePackItem;
  readonly preparedAtMs: number;
  readonly retentionDays?: number;
}

/** Puts a kept file where the person finds it: into its note's History, the safety trash, or both. */
export async function materializeRecoveredPreimage(
  history: VersionHistory,
  fs: IVaultFs,
  request: MaterializeRequest,
): Promise<MaterializeResult> {
  const { item, preparedAtMs, retentionDays } = request;
  if (!isTime(preparedAtMs) || !item || !isSound(item)) return refused();
  const { preimage, itemId, canonicalPath, noteId, source } = item;
  if (preimage.kind === "absent") {
    const empty = preimage.bytes === null && preimage.contentHash === null && preimage.byteLength === 0;
    // There was no file before the change, so there is nothing to write, and the item counts as
    // done. An "absent" item that still carries bytes, a hash or a length contradicts itself and
    // is refused.
    return empty ? { kind: "deduped", artifacts: [] } : refused();
  }
  const { bytes, contentHash, byteLength } = preimage;
  if (!(bytes instanceof Uint8Array) || bytes.length !== byteLength) return refused();
  // The hash is computed anew from the bytes, so a pack item damaged in storage is not kept as if
  // it were the old text.
  if (`sha256:${await hashOf(bytes)}` !== contentHash) return refused();

  const artifacts: PreimageArtifactResult[] = [];
  if (noteId !== undefined && canonicalPath.toLowerCase().endsWith(".md")) {
    const preimage = { noteId, preparedAtMs, itemId, source, bytes, contentHash, retentionDays };
    const version = await history.preserveHistoryPreimage(preimage, fs);
    if (version.kind === "failure") return { kind: "failure", failure: version, artifacts };
    artifacts.push(version);
  }
  if (item.retention === "safety-trash") {
    const copy = await preserveSafetyTrashPreimage(fs, { preparedAtMs, itemId, canonicalPath, bytes, contentHash });
    // The History version may already be written here; `artifacts` then names it beside the
    // failure.
    if (copy.kind === "failure") return { kind: "failure", failure: copy, artifacts };
    artifacts.push(copy);
  }
  // One new file is enough to make the whole "created": "already_verified" and "created" together
  // give "created".
  const kinds = artifacts.map((artifact) => artifact.kind);
  const kind = kinds.includes("created")
    ? "created"
    : kinds.includes("already_verified")
      ? "already_verified"
      : "deduped";
  return { kind, artifacts };
}

function isSound(item: PreimagePackItem): boolean {
  // These checks run before any field is used to build a path.
  return (
    identityDigits("spi1", item.itemId) !== null &&
    validateVaultRelativePath(item.canonicalPath) !== null &&
    PREIMAGE_SOURCES.includes(item.source) &&
    PREIMAGE_RETENTIONS.includes(item.retention) &&
    (item.noteId === undefined || isSafeNoteId(item.noteId)) &&
    typeof item.preimage === "object" &&
    item.preimage !== null
  );
}

function refused(): MaterializeResult {
  // "invalid-input" is not retryable, and `artifacts` is empty because each refusal comes before
  // the first write.
  return { kind: "failure", failure: { ...copyFailure("invalid-input"), artifact: "history" }, artifacts: [] };
}
