/*
 * Turns the bytes of an office file into a read-only view inside a given container. The handle is
 * returned at once while loading goes on: bytes are read, parsed by the given reader, then drawn
 * into the stage, with notices above it. One AbortController serves the reading, the parsing and
 * the test of whether the view is still live, so cancelling or destroying stops them together.
 * Object URLs made for pictures are gathered in the view and revoked on failure or destruction.
 * Two exported helpers put notices and error codes into words.
 */
import { runTask } from "../../import/worker-task";
import { buildElement } from "../../kit/build-element";
import type { PreviewRendererHandle, PreviewRendererInput } from "../preview-renderer";
import { createContentHeader, createViewAction, createViewMessage, createViewNotice } from "../view-parts";
import { isBlankDocument, type OfficeDocument } from "./document";
import { OFFICE_ARCHIVE_LIMITS } from "./limits";
import "./office.css";
import type { OfficeRequest } from "./office-worker";
import type { OfficeDocumentOptions } from "./read-document";
import { renderOfficeDocument } from "./render-document";

type ReadDocument = (bytes: Uint8Array, options: OfficeDocumentOptions) => Promise<OfficeDocument>;

/** Shows what a Word document or a presentation says. It is only looked at, never written. */
export async function renderOfficeView(
  container: HTMLElement,
  input: PreviewRendererInput,
  readDocument: ReadDocument = readBeside,
): Promise<PreviewRendererHandle> {
  const view = new OfficeView(container, input, readDocument);
  // Not awaited, so the caller can destroy the view while it still loads. Failures of reading and
  // drawing end up as a message in the stage.
  void view.load();
  return { destroy: () => view.destroy() };
}

/**
 * An AbortSignal can't be cloned into a worker, so it is taken out of the options and stays on
 * this side.
 */
const readBeside: ReadDocument = (bytes, { signal, ...options }) =>
  runTask<OfficeRequest, OfficeDocument>(
    () => new Worker(new URL("./office-worker.ts", import.meta.url), { type: "module" }),
    { bytes, options },
    { signal },
  );

class OfficeView {
  private readonly notices = buildElement("div", { class: "office-notices", role: "status", hidden: true });
  private readonly stage: HTMLElement;
  /**
   * Aborted by Cancel as well as by destroy, and not renewed: a cancelled view stays dead.
   */
  private readonly reading = new AbortController();
  /**
   * An object URL keeps its blob in memory until it is revoked, so each one handed out is noted
   * here.
   */
  private readonly addresses: string[] = [];

  constructor(
    private readonly container: HTMLElement,
    private readonly input: PreviewRendererInput,
    private readonly readDocument: ReadDocument,
  ) {
    const { path, viewer } = input;
    this.stage = buildElement("div", {
      class: "office-stage",
      tabindex: "0",
      role: "region",
      "aria-label": `${viewer.label} content`,
    });
    const header = createContentHeader(path, `${viewer.label} · Read-only`, input.fallbackActions());
    container.classList.add("file-preview-body-office");
    container.replaceChildren(header.element, this.notices, this.stage);
  }

  async load(): Promise<void> {
    const { path, viewer, page } = this.input;
    this.showLoading();
    try {
      const { signal } = this.reading;
      // The lower bound holds: a viewer limit of 5,000,000 stays as it is, and without one the
      // archive's 20,000,000 applies.
      const maxBytes = Math.min(viewer.maxBytes ?? Number.POSITIVE_INFINITY, OFFICE_ARCHIVE_LIMITS.maxRawBytes);
      const bytes = await this.input.readBytes({ maxBytes, signal });
      // The view may have been cancelled or replaced during the wait, and then nothing more may be
      // drawn over what stands there.
      if (!this.isLive()) return;
      const document = await this.readDocument(bytes, { fileName: path, signal });
      if (!this.isLive()) return;
      // This comes before the blank test, so a file with nothing to show still says what was left
      // out.
      if (document.notices.length > 0) {
        this.notices.replaceChildren(createViewNotice(noticeText(document.notices)));
        this.notices.hidden = false;
      }
      if (isBlankDocument(document)) {
        const text = "There are no words or pictures in this file that can be shown here.";
        this.stage.replaceChildren(createViewMessage(text, { actions: this.input.waysOut() }));
        return;
      }
      const element = buildElement("div", { class: `office-document office-document--${document.kind}` });
      // The loading line goes, and its Cancel button with it, before drawing begins.
      this.stage.replaceChildren(element);
      await renderOfficeDocument(element, document, {
        isShared: page.workspaceKind !== "personal",
        isLive: () => this.isLive(),
        addressOf: (blob) => {
          const address = URL.createObjectURL(blob);
          this.addresses.push(address);
          return address;
        },
      });
    } catch (error) {
      // An aborted read can land here too, and must not replace the message about cancelling.
      if (!this.isLive()) return;
      this.releaseAddresses();
      const actions = this.input.waysOut();
      this.stage.replaceChildren(createViewMessage(officeErrorMessage(error), { isFailure: true, actions }));
    }
  }

  destroy(): void {
    this.reading.abort();
    this.releaseAddresses();
    this.container.classList.remove("file-preview-body-office");
  }

  private isLive(): boolean {
    return !this.reading.signal.aborted && this.input.isCurrent();
  }

  private showLoading(): void {
    // The abort comes before the message, so that the pending load finds the view dead and leaves
    // the message alone.
    const cancel = createViewAction("Cancel", () => {
      this.reading.abort();
      this.stage.replaceChildren(createViewMessage("Loading was cancelled. Reopen this file to try again."));
    });
    const line = buildElement("p", { class: "file-preview-loading", role: "status" }, "Reading document…", cancel);
    this.stage.replaceChildren(line);
  }

  private releaseAddresses(): void {
    // The list is emptied as it is read, so a failure followed by destroy revokes each address
    // once.
    for (const address of this.addresses.splice(0)) URL.revokeObjectURL(address);
  }
}

/** Notices of what is shown all the same, though not as it is. All others name something that is left out. */
const REMARKS: Readonly<Record<string, string>> = {
  Fields: "Fields show what was last saved",
  "Tracked changes": "Tracked changes are shown as accepted",
};
/**
 * "Slide limit reached" is known by its ending, "External resources (links require activation)" by
 * its beginning.
 */
const IS_REMARK = /^External resources| limit reached$|^Unsupported numbering|^Legacy table merges$/;

/** All notices in one line, what isn't shown first. */
export function noticeText(notices: readonly string[]): string {
  const remarks = notices.filter((notice) => Object.hasOwn(REMARKS, notice) || IS_REMARK.test(notice));
  // Only a capital followed by small letters up to the end of the word is lowered: "Text boxes"
  // becomes "text boxes".
  const missing = notices
    .filter((notice) => !remarks.includes(notice))
    // "SmartArt" is a name.
    .map((notice) => notice.replace(/^[A-Z](?=[a-z]+\b)/, (letter) => letter.toLowerCase()));
  return [
    ...(missing.length > 0 ? [`Not shown: ${missing.join(", ")}`] : []),
    ...remarks.map((notice) => REMARKS[notice] ?? notice),
  ].join(" · ");
}

/**
 * The last three codes are chosen from the content type of the main part when the document is
 * read.
 */
const MESSAGES: Readonly<Record<string, string>> = {
  "encrypted-package": "This file is password-protected. Open it in its default app to read it.",
  "holds-macros": "This file holds macros. Open it in its default app to read it.",
  "slide-show": "This is a slide show. Open it in its default app to see it.",
  template: "This is a template. Open it in its default app to use it.",
};

/** Why a document isn't shown, in one sentence, and what to do instead. */
export function officeErrorMessage(error: unknown): string {
  // Anything can be thrown, even null. Without a code the last sentence below is the answer.
  const code = String((error as { code?: unknown } | null)?.code ?? "");
  const message = MESSAGES[code];
  if (message) return message;
  if (code.endsWith("limit"))
    return "This file is too large or too complex to preview safely. Open it in its default app for the full document.";
  if (code === "unavailable" || code === "not-indexed") return "This file is no longer available.";
  return "This file is damaged or uses an unsupported Office format.";
}
