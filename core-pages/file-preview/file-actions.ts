import { messageOf } from "../../shared/error-message";
import { fileNameOf } from "../../shared/fs/paths";
import { exportBinaryFile } from "../../ui/import/file-export";
import { buildElement } from "../../ui/kit/build-element";
import { showFileInSystemBrowser, systemFileBrowserAvailable } from "../../ui/note-actions/file-reveal";
import {
  canOpenExternally,
  canShowInFolder,
  describeOpeningApplication,
  type ExternalOpenResult,
  getShowInFolderLabel,
  isExternalFileOpenAvailable,
  openFileExternally,
  showFileInFolder,
} from "../../ui/viewers/external-file-open";
import { createViewAction, createViewMessage } from "../../ui/viewers/view-parts";

export interface FileActionPorts {
  path(): string;
  read(path: string): Promise<Uint8Array>;
  /** Remembers what is shown now. The answer tells whether that still holds. */
  guard(): () => boolean;
  /** Shows what an action has to say; empty for nothing. */
  showStatus(text: string): void;
}

/** What can be done with a file besides looking at it here. */
export class FileActions {
  private opening = new AbortController();

  constructor(private readonly ports: FileActionPorts) {}

  /** Closes the question whether to open the file elsewhere. */
  cancel(reason: string): void {
    this.opening.abort(reason);
  }

  createOpenAction(): HTMLElement {
    const action = createViewAction("Open in default app", () => this.openElsewhere());
    void describeOpeningApplication(this.ports.path()).then((text) => {
      action.title = text;
    });
    return action;
  }

  /** In place of a file that only other applications show. */
  createExternalFallback(label: string): HTMLElement {
    const canOpen = isExternalFileOpenAvailable();
    const kind = `Quimbel can't preview ${label.toLowerCase()} files yet.`;
    const box = createViewMessage(
      canOpen
        ? `${kind} Open it in your default app to read or edit it there.`
        : `${kind} Save a copy to open it in another app.`,
      {
        actions: canOpen
          ? this.createWaysToOpen()
          : [
              createViewAction("Save a copy", () => this.saveCopy(this.ports.showStatus)),
              buildElement("p", {
                class: "file-preview-external-hint",
                text: "The desktop and Android apps can open this file directly.",
              }),
            ],
      },
    );
    box.classList.add("file-preview-external");
    return box;
  }

  /** To the system's application; for what it might run as a program, only to the folder. */
  createWayOut(): readonly HTMLElement[] {
    const path = this.ports.path();
    if (canOpenExternally(path)) return this.createWaysToOpen();
    if (!systemFileBrowserAvailable()) return [this.createFallbackActions()];
    return [createViewAction("Show in system file browser", async () => void (await showFileInSystemBrowser(path)))];
  }

  private createWaysToOpen(): HTMLElement[] {
    const show = createViewAction(getShowInFolderLabel(), () => this.report(showFileInFolder(this.ports.path())));
    return [this.createOpenAction(), ...(canShowInFolder() ? [show] : []), this.createApplicationHint()];
  }

  private createApplicationHint(): HTMLElement {
    const hint = buildElement("p", { class: "file-preview-external-hint" });
    void describeOpeningApplication(this.ports.path()).then((text) => {
      hint.textContent = text;
    });
    return hint;
  }

  /** For beside a message; says itself how it went. */
  createFallbackActions(): HTMLElement {
    const status = buildElement("span", { class: "file-preview-copy-status", role: "status" });
    const save = createViewAction("Save a copy", () =>
      this.saveCopy((text) => {
        status.textContent = text;
      }),
    );
    return buildElement("div", { class: "file-preview-fallback-actions" }, save, status);
  }

  private async openElsewhere(): Promise<void> {
    this.opening = new AbortController();
    await this.report(openFileExternally(this.ports.path(), { signal: this.opening.signal }));
  }

  /** Says what went wrong, unless another file is shown by then. */
  private async report(work: Promise<ExternalOpenResult>): Promise<void> {
    const { ports } = this;
    const isCurrent = ports.guard();
    ports.showStatus("");
    const result = await work;
    if (isCurrent()) ports.showStatus(describeFailure(result));
  }

  private async saveCopy(showStatus: (text: string) => void): Promise<void> {
    const isCurrent = this.ports.guard();
    const path = this.ports.path();
    showStatus("");
    try {
      const bytes = await this.ports.read(path);
      if (!isCurrent()) return;
      await exportBinaryFile({ filename: fileNameOf(path), mimeType: "application/octet-stream", bytes });
    } catch (error) {
      if (!isCurrent()) return;
      showStatus(error instanceof Error && error.message ? messageOf(error) : "Could not save a copy of this file.");
    }
  }
}

function describeFailure(result: ExternalOpenResult): string {
  if (result.status === "failed") return result.message || "The file could not be opened.";
  return result.status === "unavailable" ? "This device cannot open files in other apps." : "";
}
