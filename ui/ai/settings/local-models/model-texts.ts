/*
 * Turns the state of a model into the sentences shown to the user. Tiers and fits have tables
 * keyed by the catalogue's own types, so a new value there won't compile without a text, while
 * error codes are open strings with a general sentence to fall back on. The status line takes its
 * percentage from `downloadedShare`, so a progress bar fed by the same function agrees with it.
 */
import type { CatalogueModel } from "../../../../shared/ai/local/ports";
import { formatSize } from "../../../kit/format-size";

/** What is said of models, and of what becomes of them. */

export const TIER_TITLES: Readonly<Record<CatalogueModel["tier"], string>> = {
  compact: "Small and quick",
  standard: "Larger, with better answers",
};

export const FIT_LABELS: Readonly<Record<CatalogueModel["fit"], string>> = {
  default: "recommended for this device",
  fits: "runs well here",
  slow: "runs slowly here",
  "no-fit": "too large for this device",
};

const FAILURES: Readonly<Record<string, string>> = {
  network: "The connection was lost.",
  "http-error": "The server refused the download.",
  "bad-range": "The server could not continue the download.",
  "size-exceeded": "The server sent another file than expected.",
  "redirect-blocked": "The server led to an address that is not allowed.",
  incomplete: "The download ended too early.",
  storage: "The file could not be read or written.",
  "insufficient-storage": "There is not enough free disk space.",
  "hash-mismatch": "The file was damaged and has been deleted.",
  "file-missing": "The file is no longer there.",
};

export function failureText(errorCode: string | undefined): string {
  return FAILURES[errorCode ?? ""] ?? "The download did not finish.";
}

/** How much of a model has arrived, from 0 to 1. */
export function downloadedShare({ bytesDownloaded = 0, sizeBytes }: CatalogueModel): number {
  // A size of 0 gives 0 instead of a division by zero, and 120 bytes of an expected 100 give 1,
  // not 1.2.
  return sizeBytes > 0 ? Math.min(1, bytesDownloaded / sizeBytes) : 0;
}

/** How far a download is. `retryInMs` is given while a lost connection waits to be tried again. */
export function downloadStatus(model: CatalogueModel, retryInMs?: number): string {
  // Rounded down, so 995 of 1000 bytes read as 99% and 100% has to wait for the last byte.
  const percent = Math.floor(downloadedShare(model) * 100);
  switch (model.state) {
    case "queued":
      return "Waiting to start…";
    case "downloading":
      // Rounded up, so the last 400 ms still read as 1 s. Other states ignore `retryInMs`.
      if (retryInMs !== undefined) return `Connection lost. Trying again in ${Math.ceil(retryInMs / 1000)} s…`;
      return `Downloading ${percent}% (${formatSize(model.bytesDownloaded ?? 0)} of ${formatSize(model.sizeBytes)})`;
    case "paused":
      return `Paused at ${percent}%`;
    case "verifying":
      return "Checking the file…";
    case "failed":
      return `Failed. ${failureText(model.errorCode)}`;
    default:
      return "";
  }
}
