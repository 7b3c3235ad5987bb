export interface ReadProgress {
  readonly loaded: number;
  readonly total: number;
}

export interface FileReadOptions {
  readonly maxBytes: number;
  readonly signal?: AbortSignal;
  onProgress?(progress: ReadProgress): void;
}

/** A file is larger than what can be imported, or isn't there. */
export class SourceFileError extends Error {
  override readonly name = "SourceFileError";

  constructor(readonly code: "source-size-limit" | "source-missing") {
    super(`The source of the import can't be read: ${code}.`);
  }
}

/** Reads a file of the person's, and never more of it than the limit: it may grow meanwhile. */
export async function readFileWithinLimit(
  file: File | null,
  { maxBytes, signal, onProgress }: FileReadOptions,
): Promise<Uint8Array> {
  if (!file || !Number.isSafeInteger(maxBytes) || maxBytes < 1 || file.size > maxBytes) {
    throw new SourceFileError("source-size-limit");
  }
  signal?.throwIfAborted();
  const total = file.size;
  onProgress?.({ loaded: 0, total });
  const reader = file.stream().getReader();
  const cancel = () => void reader.cancel().catch(() => {});
  signal?.addEventListener("abort", cancel);
  const chunks: Uint8Array[] = [];
  let loaded = 0;
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) {
      loaded += next.value.length;
      if (loaded > maxBytes) throw new SourceFileError("source-size-limit");
      chunks.push(next.value);
      onProgress?.({ loaded, total });
    }
  } catch (error) {
    // The system takes the file away from whoever has chosen it once another program has changed it.
    throw error instanceof SourceFileError || signal?.aborted ? error : new SourceFileError("source-missing");
  } finally {
    signal?.removeEventListener("abort", cancel);
    reader.releaseLock();
  }
  signal?.throwIfAborted();
  const bytes = new Uint8Array(loaded);
  let at = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, at);
    at += chunk.length;
  }
  return bytes;
}
