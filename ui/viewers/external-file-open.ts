import { openingElsewhere } from "../../shared/asset-viewer-registry/open-elsewhere";
import { messageOf } from "../../shared/error-message";
import { fileNameOf } from "../../shared/fs/paths";
import { Slot } from "../../shared/slot";
import { buildElement } from "../kit/build-element";
import { showConfirmDialog } from "../kit/dialogs";

/** What a platform provides to show files in other applications. Its answers are checked here. */
export interface ExternalFileOpenAdapter {
  openFile(path: string, options: { readonly signal?: AbortSignal }): Promise<unknown>;
  /** Shows the file in the system's file manager. */
  showInFolder?(path: string): Promise<unknown>;
  /** The name of the application that opens the file: empty when there is none, null where nobody knows. */
  applicationFor?(path: string): Promise<string | null>;
  /** What the system calls `showInFolder`. */
  readonly showInFolderLabel?: string;
}

export type ExternalOpenResult =
  { readonly status: "opened" | "cancelled" | "unavailable" } | { readonly status: "failed"; readonly message: string };

/** Kept on this device for each kind of file that opens without a question. */
const SKIP_KEY_PREFIX = "quimbel:external-open:skip-confirm:";

const installed = new Slot<ExternalFileOpenAdapter>();

/** Makes `adapter` the one that opens files. The answer takes it back. */
export function registerExternalFileOpenAdapter(adapter: ExternalFileOpenAdapter): () => void {
  if (typeof adapter?.openFile !== "function") {
    throw new TypeError("External file open adapter must implement openFile");
  }
  return installed.put(adapter);
}

export function isExternalFileOpenAvailable(): boolean {
  return installed.current !== null;
}

/** Whether a file of this kind can be opened in another application, on this system. */
export function canOpenExternally(path: string): boolean {
  return installed.current !== null && openingElsewhere(path).eligible;
}

export function canShowInFolder(): boolean {
  return typeof installed.current?.showInFolder === "function";
}

export function getShowInFolderLabel(): string {
  return installed.current?.showInFolderLabel || "Show in folder";
}

/** Says which application on this device opens a file, or that none does. Empty where nobody knows. */
export async function describeOpeningApplication(path: string): Promise<string> {
  const name = await installed.current?.applicationFor?.(path).catch(() => null);
  if (typeof name !== "string") return "";
  return name === "" ? "No application on this device is set up for such files." : `${name} opens it on this device.`;
}

/** Opens a file of the vault in the system's default application, after a question that most kinds can skip. */
export async function openFileExternally(
  path: string,
  { signal }: { readonly signal?: AbortSignal } = {},
): Promise<ExternalOpenResult> {
  // The one that is there now: what the question is about must not change while it is open.
  const adapter = installed.current;
  if (!adapter) return { status: "unavailable" };
  const { eligible, macroCapable, extension } = openingElsewhere(path);
  if (!eligible) return { status: "failed", message: "This kind of file cannot be opened in another app." };
  if (macroCapable || !isQuestionSkipped(extension)) {
    const { body, isSkipWanted } = describeOpening(extension, macroCapable);
    const confirmed = await showConfirmDialog({
      heading: "Open in default app?",
      message: fileNameOf(path) || path,
      bodyNode: body,
      confirmText: "Open",
      cancelText: "Cancel",
      careful: true,
      ...(signal && { signal }),
    });
    if (!confirmed) return { status: "cancelled" };
    if (isSkipWanted()) skipQuestion(extension);
  }
  if (signal?.aborted) return { status: "cancelled" };
  return normalizeAnswer(() => adapter.openFile(path, signal ? { signal } : {}));
}

/** Shows a file of the vault in the system's file manager. */
export async function showFileInFolder(path: string): Promise<ExternalOpenResult> {
  const adapter = installed.current;
  if (!adapter?.showInFolder) return { status: "unavailable" };
  if (!openingElsewhere(path).eligible) {
    return { status: "failed", message: "This kind of file cannot be shown here." };
  }
  return normalizeAnswer(async () => adapter.showInFolder?.(path));
}

/** Has every kind of file ask again. Tells for how many that changed something. */
export function clearExternalOpenSkipConfirmations(): number {
  try {
    const keys = Object.keys(localStorage).filter((key) => key.startsWith(SKIP_KEY_PREFIX));
    for (const key of keys) localStorage.removeItem(key);
    return keys.length;
  } catch {
    return 0;
  }
}

function isQuestionSkipped(extension: string): boolean {
  try {
    return localStorage.getItem(SKIP_KEY_PREFIX + extension) === "1";
  } catch {
    return false;
  }
}

function skipQuestion(extension: string): void {
  try {
    localStorage.setItem(SKIP_KEY_PREFIX + extension, "1");
  } catch {
    // It is asked again next time.
  }
}

function describeOpening(extension: string, macroCapable: boolean) {
  const skip = buildElement("input", { type: "checkbox" });
  const body = buildElement(
    "div",
    { class: "external-open-confirm-body", style: "display: grid; gap: var(--space-3)" },
    buildElement("p", {
      class: "external-open-confirm-note",
      text: "The file opens where it is stored. Changes you save in the other app update the file in your vault.",
    }),
    macroCapable
      ? buildElement("p", {
          class: "external-open-confirm-warning kit-notice kit-notice--warning",
          role: "note",
          text: "Files that arrive through sync lack the “downloaded from the internet” mark, so Office will not open this one in Protected View. Open it only if you trust where it came from.",
        })
      : buildElement("label", { class: "external-open-confirm-skip kit-check" }, [
          skip,
          buildElement("span", { text: `Don't ask again for .${extension} files` }),
        ]),
  );
  return { body, isSkipWanted: () => skip.checked };
}

/** An adapter answers for a system that may say anything. */
export async function normalizeAnswer(ask: () => Promise<unknown>): Promise<ExternalOpenResult> {
  const failed = (message: unknown) =>
    ({
      status: "failed",
      message: typeof message === "string" && message ? message : "The file could not be opened.",
    }) as const;
  try {
    const answer = (await ask()) as { status?: unknown; message?: unknown } | null | undefined;
    return answer?.status === "opened" ? { status: "opened" } : failed(answer?.message);
  } catch (error) {
    return failed(error instanceof Error && error.message ? messageOf(error) : null);
  }
}
