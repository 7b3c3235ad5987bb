import type { FileRevision, VaultServerFrame } from "../../../shared/account/vault-frames";
import type { IncomingRevision, RevisionAncestor, ServerAddressing } from "../records/apply";
import type { FilePayloadMeta } from "../records/file-payload";
import type { OutboxWire } from "../safety/file-outbox";
import type {
  DecodedFilePayload,
  EncodedFilePayload,
  FilePayloadInput,
  MovePayloadInput,
  SealedBytes,
  SealedContent,
} from "../safety/payload";

/** What is to be said of a file, but for its content. */
export interface RevisionToSeal extends Pick<FilePayloadInput, "file" | "now" | "movedTo" | "settles"> {
  readonly path: string;
  /** The head that it replaces. */
  readonly baseRevId: string | null;
}

export interface ContentOfFile {
  readonly file: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
}

/**
 * The other end of an engine: a person's vault on the server, or a shared folder. The engine decides what happens to
 * files. How that is sealed, said and asked for, its remote knows.
 */
export interface SyncRemote extends OutboxWire {
  readonly addressing: ServerAddressing;

  /** Seals a file's content as far as that can be done before anybody knows where it goes. */
  sealContent(content: ContentOfFile): Promise<SealedContent>;
  /** The same for a video, whose bytes are gone afterwards. */
  sealLongContent(content: ContentOfFile): Promise<SealedContent>;
  /** Null content for a deletion. */
  sealRevision(revision: RevisionToSeal, content: SealedContent | null): Promise<EncodedFilePayload<SealedBytes>>;
  sealMove(
    move: Omit<MovePayloadInput, "vaultId">,
  ): Promise<{ readonly encryptedMeta: string; readonly encryptedMetaDelete: string }>;
  openMeta(received: FileRevision): Promise<FilePayloadMeta>;
  openRevision(received: FileRevision, content: string | SealedBytes | null): Promise<DecodedFilePayload>;
  /** The revisions before this one, newest first, as far as they can be known. */
  lineageOf(revision: IncomingRevision): Promise<readonly RevisionAncestor[]>;

  /** The sealed content that a revision refers to; undefined when there is a newer one. */
  download(
    revision: Pick<FileRevision, "path" | "revId"> & { readonly blobRef: string },
  ): Promise<SealedBytes | undefined>;
  /** What the server has at a path now; null for nothing. */
  askForHead(path: string): Promise<FileRevision | null>;
  /** Everything on a page of the catch-up was taken in, or is on its way. */
  acknowledge(catchUpId: string): Promise<void>;
  /** Whether the frame answers a question that was asked here. */
  takeAnswer(frame: VaultServerFrame): boolean;
  lineLost(): void;
}
