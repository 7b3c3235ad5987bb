export type InkFormatCode = "invalid-json" | "too-large" | "invalid-points" | "invalid-model" | InkDrawingCode;
type InkDrawingCode = "invalid-geometry" | "invalid-paint";

/** Handwriting breaks the rules of its format, or is too large for it. */
export class InkFormatError extends Error {
  override readonly name = "InkFormatError";
  constructor(
    readonly code: InkFormatCode,
    message: string,
  ) {
    super(message);
  }
}

export type InkCommandCode = "invalid-command" | "rekey-required" | "unsupported-brush" | "stale-proof";

/** An edit of a sheet is refused. The sheet stays as it was, and the message is for the person. */
export class InkCommandError extends Error {
  override readonly name = "InkCommandError";
  constructor(
    message: string,
    readonly code: InkCommandCode = "invalid-command",
  ) {
    super(message);
  }
}

export type InkFileOperationCode =
  | "storage"
  /** Something is in the way. */
  | "collision"
  /** What lies on disk isn't what the operation expects. */
  | "source-changed"
  | "inaccessible"
  /** A stored record of an operation can't be trusted. Nothing repairs it in place. */
  | "operation-conflict"
  | "invalid-input";

/** One window at a time has the right to write a vault's handwriting. */
export const INK_WRITTEN_ELSEWHERE =
  "Another window is writing in the handwritten notes of this vault. Close it first.";

export const INK_NEEDS_DESKTOP =
  "A browser can't change handwriting in a folder, only in its own storage. The desktop application can.";

/** Work on the files of an ink note stopped. */
export class InkFileOperationError extends Error {
  override readonly name = "InkFileOperationError";
  constructor(
    readonly code: InkFileOperationCode,
    message: string = MESSAGES[code],
  ) {
    super(message);
  }
}

const MESSAGES: Readonly<Record<InkFileOperationCode, string>> = {
  storage: "The vault's storage can't do this for handwriting.",
  collision: "Something else is in the place of the handwriting.",
  "source-changed": "The files of the handwriting have changed in the meantime.",
  inaccessible: "The files of the handwriting can't be reached.",
  "operation-conflict": "The record of an earlier change to the handwriting is damaged.",
  "invalid-input": "The handwriting can't be changed like this.",
};
