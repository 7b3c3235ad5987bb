/*
 * Turns outbox entries into the bytes of client frames, and brings content that travels apart from
 * its frame to the server first. An upload yields the reference and size that the entry must carry
 * by the time it is encoded, since the frame takes them from there. What exceeds a limit ends in a
 * WireCapacityError, whether it is a blob or a frame.
 */
import { encodeClientFrame } from "../../../shared/account/encode-frame";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import type { FileRevisionPut, FileRevisionRename } from "../../../shared/account/vault-frames";
import { toBase64 } from "../../../shared/base64";
import { updatesIn } from "../../records/sync/file-payload";
import type { FileOutboxEntry, OutgoingMove, OutgoingPut } from "../../records/sync/outbox";
import { blobOfContent, type SealedBlob, travelsAsBlob } from "./blobs";
import { WireCapacityError } from "./delivery";
import type { OutboxWire, StoredBlob } from "./file-outbox";
import type { SealedBytes } from "./payload";

export interface VaultWireOptions {
  readonly vaultId: string;
  /** Resolves once the server has the bytes. */
  uploadBlob(path: string, blob: SealedBlob): Promise<void>;
  /** Longer sealed content goes beside the line. */
  readonly maxInlineContentLength?: number;
}

/** How files of a vault are sent to the server. */
export class VaultWire implements OutboxWire {
  constructor(private readonly wire: VaultWireOptions) {}

  travelsAsBlob(path: string, size: number): boolean {
    return travelsAsBlob(path, size, this.wire.maxInlineContentLength);
  }

  /**
   * The content matters only for a put; a move ignores it. Being async, this turns an error from
   * encoding into a rejection.
   */
  async encode(entry: FileOutboxEntry, content: Uint8Array | null): Promise<Uint8Array> {
    return encodeFrame(entry.kind === "move" ? this.moveFrame(entry) : this.putFrame(entry, content));
  }

  /**
   * The size is checked before anything is sent. The reference is returned only once the upload
   * has resolved, so no frame built from it can name a blob that is still on its way.
   */
  async upload(entry: OutgoingPut, content: SealedBytes): Promise<StoredBlob> {
    const blob = await blobOfContent(this.wire.vaultId, content);
    if (blob.size > ACCOUNT_LIMITS.maxBlobBytes) throw new WireCapacityError("field-too-large");
    await this.wire.uploadBlob(entry.path, blob);
    return { blobRef: blob.blobRef, blobSize: blob.size };
  }

  /**
   * Null content stays null in the frame, while an empty array is still converted. Optional fields
   * are left out altogether instead of being set to undefined or false.
   */
  private putFrame(entry: OutgoingPut, content: Uint8Array | null): FileRevisionPut {
    const { path, baseRevId, clientSeq, encryptedMeta, deleted, compression, blobRef, blobSize } = entry;
    return {
      type: "file-revision-put",
      vaultId: this.wire.vaultId,
      path,
      baseRevId,
      clientSeq,
      encryptedContent: content && toBase64(content),
      ...(updatesIn(compression) > 0 && { isUpdate: true }),
      ...(blobRef !== undefined && { blobRef }),
      ...(blobSize !== undefined && { blobSize }),
      encryptedMeta,
      deleted,
    };
  }

  private moveFrame(entry: OutgoingMove): FileRevisionRename {
    const { fromPath, toPath, fromBaseRevId, toBaseRevId, clientSeq, encryptedMeta, encryptedMetaDelete } = entry;
    return {
      type: "file-revision-rename",
      vaultId: this.wire.vaultId,
      fromPath,
      toPath,
      fromBaseRevId,
      toBaseRevId,
      clientSeq,
      encryptedMeta,
      encryptedMetaDelete,
    };
  }
}

/** Fails for a frame that the server would never take. */
export function encodeFrame(frame: object): Uint8Array {
  const encoded = encodeClientFrame(frame);
  if (!encoded.ok) throw new WireCapacityError(encoded.reason);
  return encoded.bytes;
}
