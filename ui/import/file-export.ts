import { Slot } from "../../shared/slot";

/** The largest text that is saved, in bytes of UTF-8. */
export const TEXT_FILE_EXPORT_MAX_BYTES = 8 * 1024 * 1024;
export const BINARY_FILE_EXPORT_MAX_BYTES = 32 * 1024 * 1024;

export type FileExportResult = "saved" | "cancelled";

interface FileExportName {
  readonly filename: string;
  /** A type and a subtype without parameters, such as "text/csv". */
  readonly mimeType: string;
}

export interface TextFileExport extends FileExportName {
  readonly text: string;
}

export interface BinaryFileExport extends FileExportName {
  readonly bytes: Uint8Array;
}

/** What hands a file to the user where a download won't do: a save dialog, a share sheet. */
export interface FileExportAdapter {
  saveText(file: TextFileExport): Promise<FileExportResult> | FileExportResult;
  saveBytes?(file: BinaryFileExport): Promise<FileExportResult> | FileExportResult;
}

const registered = new Slot<FileExportAdapter>();

/** Makes `adapter` the one that saves files. Gives what takes it back. */
export function registerFileExportAdapter(adapter: FileExportAdapter): () => void {
  if (typeof adapter?.saveText !== "function") throw new TypeError("Text file export adapter must implement saveText");
  return registered.put(adapter);
}

/** Lets the user save a text as a file. */
export async function exportTextFile(file: TextFileExport): Promise<FileExportResult> {
  const name = checkName(file);
  if (typeof file.text !== "string") throw new TypeError("Export text must be a string");
  if (new TextEncoder().encode(file.text).length > TEXT_FILE_EXPORT_MAX_BYTES)
    throw new RangeError(`Export text exceeds ${TEXT_FILE_EXPORT_MAX_BYTES} bytes`);
  const request = Object.freeze({ ...name, text: file.text });
  const result = await (registered.current ?? downloads).saveText(request);
  if (!isResult(result)) throw new Error("Text file export adapter returned an invalid result");
  return result;
}

/** Lets the user save bytes as a file. They are copied first, so the caller may go on using them. */
export async function exportBinaryFile(file: BinaryFileExport): Promise<FileExportResult> {
  const name = checkName(file);
  if (!(file.bytes instanceof Uint8Array)) throw new TypeError("Export bytes must be a byte array");
  if (file.bytes.length > BINARY_FILE_EXPORT_MAX_BYTES)
    throw new RangeError(`Export bytes exceed ${BINARY_FILE_EXPORT_MAX_BYTES} bytes`);
  const request = Object.freeze({ ...name, bytes: Uint8Array.from(file.bytes) });
  const adapter: FileExportAdapter = registered.current ?? downloads;
  if (!adapter.saveBytes) throw new Error("Binary file export is unavailable in this runtime");
  const result = await adapter.saveBytes(request);
  if (!isResult(result)) throw new Error("File export adapter returned an invalid result");
  return result;
}

const isResult = (value: unknown) => value === "saved" || value === "cancelled";

const REFUSED_IN_NAMES = /[/\\\u0000-\u001f\u007f]/;
const MIME_TYPE = /^[a-z0-9][a-z0-9!#$&^_.+-]*\/[a-z0-9][a-z0-9!#$&^_.+-]*$/;

function checkName(file: FileExportName): FileExportName {
  if (typeof file !== "object" || file === null) throw new TypeError("File export input is required");
  const filename = typeof file.filename === "string" ? file.filename.normalize("NFC") : "";
  if (filename === "" || filename.length > 128 || /^\.\.?$/.test(filename) || REFUSED_IN_NAMES.test(filename))
    throw new TypeError("Export filename is invalid");
  const mimeType = typeof file.mimeType === "string" ? file.mimeType.toLowerCase() : "";
  if (!MIME_TYPE.test(mimeType)) throw new TypeError("Export MIME type is invalid");
  return { filename, mimeType };
}

/** In a plain browser nobody tells whether the user kept the file, and it counts as saved. */
const downloads: Required<FileExportAdapter> = {
  saveText: (file) => download(file, file.text),
  saveBytes: (file) => download(file, file.bytes as Uint8Array<ArrayBuffer>),
};

async function download({ filename, mimeType }: FileExportName, content: BlobPart): Promise<FileExportResult> {
  if (typeof document === "undefined" || typeof Blob === "undefined" || !URL.createObjectURL)
    throw new Error("File download is unavailable in this runtime");
  const address = URL.createObjectURL(new Blob([content], { type: mimeType }));
  const link = document.createElement("a");
  link.href = address;
  link.download = filename;
  link.hidden = true;
  document.body.append(link);
  try {
    link.click();
    const isSaved = (await globalThis.quimbelNative?.isDownloadSaved(address)) ?? true;
    return isSaved ? "saved" : "cancelled";
  } finally {
    link.remove();
    setTimeout(() => URL.revokeObjectURL(address));
  }
}
