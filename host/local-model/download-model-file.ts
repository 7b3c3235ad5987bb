/*
 * Downloads one model file into its part file and pauses between tries when the connection is
 * lost. Each try first makes the folder and checks the storage, then calls the downloader. A stop
 * ends the loop without an error, so the caller has to look at its signal to tell a stopped
 * download from a finished one.
 */
import { STORAGE_MARGIN_BYTES } from "../../shared/ai/local/device-fit";
import type { ManifestFile } from "../../shared/ai/local/manifest";
import { DownloadError } from "./local-model-download-error";
import type { ModelFs } from "./local-model-fs-types";
import type { ModelDownloader } from "./model-downloader";
import { ModelManagerError } from "./model-manager-error";

/**
 * One pause for each retry: four entries allow five tries, and the fifth failure is thrown.
 */
export const DEFAULT_RETRY_DELAYS_MS: readonly number[] = [1000, 4000, 16_000, 60_000];

export interface DownloadPorts {
  readonly fs: Pick<ModelFs, "mkdirp" | "stat" | "freeBytes">;
  readonly downloader: Pick<ModelDownloader, "download">;
  readonly retryDelaysMs?: readonly number[];
  /** Fails when the signal aborts. */
  sleep?(ms: number, signal: AbortSignal): Promise<void>;
}

export interface FileDownload {
  readonly file: ManifestFile;
  readonly folder: string;
  readonly partPath: string;
  readonly signal: AbortSignal;
  onProgress(bytes: number): void;
  /** The connection was lost. It is tried again after a while. */
  onRetry(retry: { readonly number: number; readonly delayMs: number; readonly code: string }): void;
}

/** Brings a whole file to the disk, in several tries if need be. Also settles when it was stopped. */
export async function downloadModelFile(ports: DownloadPorts, download: FileDownload): Promise<void> {
  const { downloader, retryDelaysMs = DEFAULT_RETRY_DELAYS_MS, sleep = wait } = ports;
  const { file, partPath, signal, onProgress } = download;
  for (let attempt = 0; !signal.aborted; attempt++) {
    try {
      await makeRoom(ports.fs, download);
      const url = file.sources[0]!.url;
      await downloader.download({ url, partPath, expectedSize: file.sizeBytes, signal, onProgress });
      return;
    } catch (error) {
      if (signal.aborted) return;
      const delayMs = retryDelaysMs[attempt];
      // Short storage is a `ModelManagerError`, so it is thrown at once and not tried again.
      if (!(error instanceof DownloadError) || !error.retryable || delayMs === undefined) throw error;
      download.onRetry({ number: attempt + 1, delayMs, code: error.code });
      // An abort makes `sleep` fail. That is swallowed here, and the loop's condition then ends
      // the download.
      await sleep(delayMs, signal).catch(() => {});
    }
  }
}

async function makeRoom(fs: DownloadPorts["fs"], { file, folder, partPath }: FileDownload): Promise<void> {
  await fs.mkdirp(folder);
  // What the part file holds counts as done: of 5 GB with 2 GB there, 3 GB and the margin must be
  // free.
  const missing = file.sizeBytes - ((await fs.stat(partPath))?.size ?? 0);
  // If the free storage can't be found out, the download goes ahead.
  const free = await fs.freeBytes(folder).catch(() => Number.POSITIVE_INFINITY);
  if (missing > 0 && free < missing + STORAGE_MARGIN_BYTES) throw new ModelManagerError("insufficient-storage");
}

function wait(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(end, ms);
    signal.addEventListener("abort", end, { once: true });
    // A signal that was aborted earlier doesn't fire again, so it is checked here.
    if (signal.aborted) end();

    function end(): void {
      clearTimeout(timer);
      signal.removeEventListener("abort", end);
      if (signal.aborted) reject(new Error("aborted"));
      else resolve();
    }
  });
}
