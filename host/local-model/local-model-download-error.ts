export type DownloadErrorCode =
  | "cancelled"
  | "redirect-blocked"
  | "network"
  | "http-error"
  | "bad-range"
  | "size-exceeded"
  | "storage"
  | "incomplete";

const RETRYABLE: ReadonlySet<DownloadErrorCode> = new Set(["network", "bad-range", "incomplete"]);

export class DownloadError extends Error {
  override readonly name = "DownloadError";
  /** Whether another try from the start of the way may succeed. */
  readonly retryable: boolean;
  /** Of the server's answer. */
  readonly status: number | null;

  constructor(
    readonly code: DownloadErrorCode,
    message: string,
    details: { readonly status?: number; readonly retryable?: boolean } = {},
  ) {
    super(message);
    this.retryable = details.retryable ?? RETRYABLE.has(code);
    this.status = details.status ?? null;
  }
}
