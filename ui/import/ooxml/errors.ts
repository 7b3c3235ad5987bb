import { isErrorNamed } from "../../../shared/fs/errors";

export interface OfficeErrorPlace {
  readonly entry?: string | undefined;
  readonly sheet?: string | undefined;
  readonly cell?: string | undefined;
}

/**
 * Why a package could not be read. The code is for machines, in words joined by hyphens; every code that ends in
 * "limit" means that the file is too large or too complex.
 */
export class OfficePackageError extends Error {
  override readonly name = "OfficePackageError";
  readonly entry: string | undefined;
  readonly sheet: string | undefined;
  readonly cell: string | undefined;

  constructor(
    readonly code: string,
    { entry, sheet, cell }: OfficeErrorPlace = {},
    options?: ErrorOptions,
  ) {
    const place = [entry, sheet, cell].filter((part) => part !== undefined).join(", ");
    super(`This Office file can't be read: ${code}${place && ` (${place})`}.`, options);
    this.entry = entry;
    this.sheet = sheet;
    this.cell = cell;
  }
}

/** Thrown by a reader's handler that has seen enough of a part. What it has built stays. */
export class OfficeParseStop extends Error {
  override readonly name = "OfficeParseStop";
}

/** What escapes a read, as the one error that readers of packages throw. */
export function normalizeOfficeError(
  error: unknown,
  signal?: AbortSignal | null,
  place?: OfficeErrorPlace,
): OfficePackageError {
  if (signal?.aborted || isErrorNamed(error, "AbortError"))
    return new OfficePackageError("cancelled", place, { cause: error });
  if (error instanceof OfficePackageError) return error;
  return new OfficePackageError("malformed-archive", place, { cause: error });
}
