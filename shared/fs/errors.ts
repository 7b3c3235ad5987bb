import type { StorageAvailability } from "./types";

/**
 * Operations that meet a lookalike: an entry that exists only under another letter case or Unicode form.
 * Only the first four cross from the host to the window.
 */
export type PathIdentityOperation = "write" | "rename" | "rename-dir" | "stat" | (string & {});

/** A path names an existing entry, but not by its exact name; going on would hit somebody else's file. */
export class PathIdentityError extends Error {
  override readonly name = "PathIdentityError";
  readonly operation: PathIdentityOperation;
  readonly requestedPath: string;
  readonly actualPath: string | null;
  readonly requestedName: string | null;
  readonly actualName: string | null;

  constructor(fields: {
    operation: PathIdentityOperation;
    requestedPath: string;
    actualPath?: string | null;
    requestedName?: string | null;
    actualName?: string | null;
    message?: string;
  }) {
    const actual = fields.actualName ?? fields.actualPath ?? "unknown";
    super(
      fields.message ?? `SAF ${fields.operation} changed path identity for ${fields.requestedPath}: actual ${actual}`,
    );
    this.operation = fields.operation;
    this.requestedPath = fields.requestedPath;
    this.actualPath = fields.actualPath ?? null;
    this.requestedName = fields.requestedName ?? null;
    this.actualName = fields.actualName ?? null;
  }
}

/** The storage that holds the vault can't be used now. */
export class VaultStorageUnavailableError extends Error {
  override readonly name = "VaultStorageUnavailableError";

  constructor(readonly availability: StorageAvailability) {
    super(`Vault storage is ${availability.kind}`);
  }
}

/** The error of every operation while the vault's folder is out of reach: its drive was pulled out, say. */
export function vaultFolderGoneError(): Error {
  return Object.assign(new Error("The vault's folder is gone."), { name: "VaultFolderGoneError" });
}

export function isVaultFolderGoneError(error: unknown): boolean {
  return isErrorNamed(error, "VaultFolderGoneError");
}

/** The error of a read that finds no such file. */
export function fileNotFoundError(path: string): Error {
  return new DOMException(`File not found: ${path}`, "NotFoundError");
}

/** The error of an exclusive create where something is already. */
export function alreadyExistsError(): Error {
  return new DOMException("File already exists", "AlreadyExistsError");
}

/** The error of a write that finds another file than it was to replace. */
export function fileChangedError(message = "The file was changed meanwhile."): Error {
  return Object.assign(new Error(message), { name: "FileChangedError" });
}

export function isFileChangedError(error: unknown): boolean {
  return isErrorNamed(error, "FileChangedError");
}

/** Whether something couldn't be stored because there is no room for it. */
export function isDiskFullError(error: unknown): boolean {
  const { code } = (error ?? {}) as { code?: unknown };
  return code === "ENOSPC" || code === "EDQUOT" || isErrorNamed(error, "QuotaExceededError");
}

/** The error of a write to a file that its owner has protected. Whoever is asked may allow it. */
export function readOnlyFileError(): Error {
  return Object.assign(new Error("The file is set to read-only."), { name: "ReadOnlyFileError" });
}

export function isReadOnlyFileError(error: unknown): boolean {
  return isErrorNamed(error, "ReadOnlyFileError");
}

export function readCancelledError(): Error {
  return new DOMException("The read was cancelled.", "AbortError");
}

/** Whether a caught value is an error of that name, whatever class it was made from. */
export function isErrorNamed(error: unknown, name: string): boolean {
  return typeof error === "object" && error !== null && (error as { name?: unknown }).name === name;
}

function isNotFoundError(error: unknown): boolean {
  return isErrorNamed(error, "NotFoundError");
}

/** Whether an operation failed because nothing is at its path, by our own error or the system's. */
export function isMissingEntryError(error: unknown): boolean {
  return isNotFoundError(error) || (error as { code?: unknown } | null)?.code === "ENOENT";
}
