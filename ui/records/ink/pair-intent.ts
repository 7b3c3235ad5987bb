import { checkInkRecord } from "./check-record";
import { INK_ATTACHMENT_SUFFIXES } from "./constants";
import { InkFileOperationError } from "./errors";
import { isInkOperationId } from "./lifecycle";
import type { InkPair } from "./note-paths";
import { readInkJson } from "./read-json";
import { checkInkPairLocations, type InkAttachmentSuffix } from "./trash";

/**
 * A change of place of an ink note, written down before its first file moves. Files whose content stays are renamed; of
 * a note that gets another title, the new text lies beside this record until it is in the vault.
 */
export interface InkPairIntent {
  readonly version: 3;
  readonly operationId: string;
  readonly noteId: string;
  readonly kind: "move" | "trash" | "restore";
  /** 0: what is done already, the files tell. */
  readonly stage: 0;
  readonly expectedLifecycleRevision: string;
  /** SHA-256 in hexadecimal, of nothing where no file is. By them the operation knows its own files. */
  readonly hashes: { readonly wrapperBefore: string; readonly wrapperAfter: string; readonly inkBefore: string };
  readonly source: InkPair;
  readonly destination: InkPair;
  readonly attachments: readonly { readonly suffix: InkAttachmentSuffix; readonly hash: string }[];
}

export const MAX_PAIR_INTENT_BYTES = 64 * 1024;
const MAX_TEXT = 8192;
const KEYS = [
  "version",
  "operationId",
  "noteId",
  "kind",
  "stage",
  "expectedLifecycleRevision",
  "hashes",
  "source",
  "destination",
  "attachments",
];
const HASH = /^[a-f0-9]{64}$/;

/** Throws for a record that can't be trusted. */
export function parseInkPairIntent(bytes: Uint8Array): InkPairIntent {
  try {
    const intent = checkInkRecord(readInkJson(bytes, { maxStringLength: MAX_TEXT }), KEYS) as unknown as InkPairIntent;
    const { version, operationId, noteId, kind, stage, expectedLifecycleRevision, attachments } = intent;
    const hashes = Object.values(checkInkRecord(intent.hashes, ["wrapperBefore", "wrapperAfter", "inkBefore"]));
    const places = [intent.source, intent.destination].map((pair) =>
      checkInkRecord(pair, ["wrapperPath", "sidecarPath"]),
    );
    checkInkPairLocations(kind, noteId, places[0]!, places[1]!);
    const suffixes = attachments.map((attachment) => {
      const { suffix, hash } = checkInkRecord(attachment, ["suffix", "hash"]);
      hashes.push(hash);
      return suffix;
    });
    const isSound =
      version === 3 &&
      stage === 0 &&
      isInkOperationId(operationId) &&
      ["move", "trash", "restore"].includes(kind) &&
      (expectedLifecycleRevision === "legacy" || isInkOperationId(expectedLifecycleRevision)) &&
      hashes.every((hash) => typeof hash === "string" && HASH.test(hash)) &&
      suffixes.every((suffix) => INK_ATTACHMENT_SUFFIXES.includes(suffix)) &&
      new Set(suffixes).size === suffixes.length;
    if (isSound) return intent;
  } catch {
    // Whatever is wrong with the file, its reader learns the same.
  }
  throw new InkFileOperationError("operation-conflict");
}

export interface InkPairFileMove {
  readonly from: string;
  readonly to: string;
  readonly before: string;
  readonly after: string;
}

/** The files of a note in the order in which they move: a note is never anywhere without its handwriting. */
export function inkPairFileMoves(intent: Omit<InkPairIntent, "version" | "stage">): readonly InkPairFileMove[] {
  const { source, destination, hashes, attachments } = intent;
  const beside = (path: string, suffix: string) => path.replace(/\.(?:md|markdown)$/, "") + suffix;
  const { inkBefore, wrapperBefore: before, wrapperAfter: after } = hashes;
  return [
    { from: source.sidecarPath, to: destination.sidecarPath, before: inkBefore, after: inkBefore },
    ...attachments.map(({ suffix, hash }) => ({
      from: beside(source.wrapperPath, suffix),
      to: beside(destination.wrapperPath, suffix),
      before: hash,
      after: hash,
    })),
    { from: source.wrapperPath, to: destination.wrapperPath, before, after },
  ];
}
