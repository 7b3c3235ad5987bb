/*
 * Shows an email file in the preview pane. The file's bytes go to a worker, which returns the
 * parsed message, and a view is then built from that: header, notice, attachments and a sandboxed
 * frame with the body. The body is prepared first, because it reports which pictures it shows and
 * the attachment list leaves those out. Asking for remote images builds the body again under a
 * looser policy and replaces only the frame and the notice. Saving, converting and creating a task
 * use the vault and the functions of the page that holds the preview.
 */
import { EMAIL_FRAME_PAGE, EMAIL_IMAGES_FRAME_PAGE, EMAIL_SANDBOX } from "../../../shared/email-frame";
import { messageOf } from "../../../shared/error-message";
import { createEmbedFrame } from "../../../shared/html-embed/embed-document";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { showToast } from "../../kit/toast";
import { linkedNoteDialogOptions } from "../../note-actions/linked-note";
import { shellActions } from "../../records/workspace/shell-actions";
import type { PreviewRenderer, PreviewRendererInput } from "../preview-renderer";
import { convertEmailFileToNote } from "./convert-email";
import { readEmail } from "./email-readers";
import { buildEmailFrameDocument, type EmailFrameDocument } from "./frame-document";
import { type EmailAttachment, formatEmailAddress } from "./message";
import { saveEmailAttachment } from "./save-attachment";
import type { ShownEmail } from "./shown-body";
import "./email.css";

/** Shows a message: who wrote to whom, its text in a frame of its own, and its files. */
export const renderEmailView: PreviewRenderer = async (container, input) => {
  const { path, viewer, signal } = input;
  const bytes = await input.readBytes({ maxBytes: viewer.maxBytes, signal });
  // Reading hands the memory of these bytes over to the worker, so nothing after this call may use
  // them.
  const email = await readEmail(path, bytes, signal);
  // Another file may have been chosen while the worker ran. The check comes again after the view
  // is built, since that waits too, and until then the container is left untouched.
  if (!input.isCurrent()) return null;
  const view = await EmailView.create(input, email);
  if (!input.isCurrent()) return null;
  container.classList.add("file-preview-body-email");
  container.replaceChildren(view.element);
  return {
    destroy() {
      view.element.remove();
      // The class was put on a container that outlives this view, so it has to go with it.
      container.classList.remove("file-preview-body-email");
    },
  };
};

/**
 * Words for an attachment that came without content, by its reason. A reason that isn't listed, or
 * none at all, reads "Unavailable".
 */
const UNAVAILABLE: Readonly<Record<string, string>> = {
  "embedded-message": "Attached email message (not supported yet)",
  "ole-object": "Embedded Office object (not supported)",
  missing: "No content",
  unsupported: "Could not be read",
};

/**
 * The elements of one shown message. They are made once and stay, and only the children of the
 * notice and the frame's holder change later. Building waits for the body, which a constructor
 * can't do, so `create` is the only way in.
 */
class EmailView {
  readonly element = buildElement("article", { class: "email-view" });
  private readonly notice = buildElement("div", { class: "email-view-notice", role: "status", hidden: true });
  private readonly frame = buildElement("div", { class: "email-view-frame" });

  private constructor(
    private readonly input: PreviewRendererInput,
    private readonly email: ShownEmail,
  ) {}

  static async create(input: PreviewRendererInput, email: ShownEmail): Promise<EmailView> {
    const view = new EmailView(input, email);
    const body = await view.renderBody(false);
    view.element.setAttribute("aria-label", email.message.subject || "Email message");
    view.element.append(view.createHeader(), view.notice, view.createAttachments(body), view.frame);
    return view;
  }

  private createHeader(): HTMLElement {
    const { message } = this.email;
    // A missing date stays empty here, and the filter below drops its row, as it does for a
    // message without any Cc.
    const date = message.date && new Date(message.date);
    const facts = [
      ["From", formatEmailAddress(message.from)],
      ["To", message.to.map(formatEmailAddress).join(", ")],
      ["Cc", message.cc.map(formatEmailAddress).join(", ")],
      ["Date", date && new Intl.DateTimeFormat(undefined, { dateStyle: "full", timeStyle: "short" }).format(date)],
    ].filter(([, value]) => value);
    return buildElement(
      "header",
      { class: "email-view-header" },
      buildElement(
        "div",
        { class: "email-view-title-row" },
        buildElement("h1", { class: "email-view-subject", text: message.subject || "(no subject)" }),
        button("Create task", () => this.createTask()),
        button("Convert to note", () => this.convert(), "email-view-convert"),
      ),
      buildElement(
        "dl",
        { class: "email-view-meta" },
        facts.map(([label, value]) => [buildElement("dt", { text: label }), buildElement("dd", { text: value })]),
      ),
    );
  }

  /** Nothing of the web is loaded before the person asks, and then for this one view. */
  private async renderBody(allowsRemoteImages: boolean): Promise<EmailFrameDocument> {
    const { message, body } = this.email;
    const document = await buildEmailFrameDocument(body, message.attachments, allowsRemoteImages);
    // The page around the body has to match the policy written into the document, so both follow
    // from the same flag.
    const page = allowsRemoteImages ? EMAIL_IMAGES_FRAME_PAGE : EMAIL_FRAME_PAGE;
    const frame = createEmbedFrame({
      srcdoc: document.html,
      title: "Email message body",
      frameUrl: new URL(page, `${location.origin}/`).href,
      sandbox: EMAIL_SANDBOX,
    });
    // The frame starts a process of its own, which can take a while.
    const loading = buildElement("p", { class: "email-view-loading", role: "status", text: "Loading…" });
    // Set before the frame enters the page, because only then does it begin to load.
    frame.addEventListener("load", () => loading.remove(), { once: true });
    // On a second call this throws out the earlier frame, together with its loading line if that
    // is still there.
    this.frame.replaceChildren(loading, frame);
    // With three remote references the first call offers to load them. The second call counts them
    // again but allows them, so the offer disappears.
    const isBlocked = !allowsRemoteImages && document.remoteReferences > 0;
    this.notice.replaceChildren(
      body.isReduced ? buildElement("span", { text: "This message is too long to be shown as it was written." }) : "",
      isBlocked ? buildElement("span", { text: "Remote images are blocked to protect your privacy." }) : "",
      isBlocked ? button("Load remote images", () => this.renderBody(true)) : "",
    );
    this.notice.hidden = !isBlocked && !body.isReduced;
    return document;
  }

  private createAttachments({ shownIds }: EmailFrameDocument): HTMLElement {
    // The ids of shown pictures are in lower case, hence the conversion. An inline picture that
    // the body never refers to, or that was too large to embed, isn't among them and stays in the
    // list, where it can still be saved.
    const isShown = ({ inline, contentId }: EmailAttachment) =>
      inline && contentId !== null && shownIds.has(contentId.toLowerCase());
    const attachments = this.email.message.attachments.filter((attachment) => !isShown(attachment));
    return buildElement(
      "ul",
      { class: "email-view-attachments", "aria-label": "Attachments", hidden: attachments.length === 0 },
      attachments.map((attachment) => this.createAttachment(attachment)),
    );
  }

  private createAttachment(attachment: EmailAttachment): HTMLElement {
    const { filename, content, size, unavailable = "" } = attachment;
    const details = content
      ? [
          buildElement("span", { class: "email-view-attachment-size", text: emailSize(size) }),
          button("Save to vault", () => this.save(attachment), "", `Save ${filename} to vault`),
        ]
      : buildElement("span", { class: "email-view-attachment-size", text: UNAVAILABLE[unavailable] ?? "Unavailable" });
    return buildElement(
      "li",
      { class: "email-view-attachment" },
      buildElement("span", { class: "email-view-attachment-name", text: filename }),
      details,
    );
  }

  private async save(attachment: EmailAttachment): Promise<void> {
    // A failure ends in a toast and goes no further, so the button just becomes usable again.
    try {
      const path = await saveEmailAttachment(this.input.page.vault, this.input.path, attachment);
      showToast({ message: `Saved ${path}` });
    } catch (error) {
      showToast({ message: `Could not save ${attachment.filename}: ${messageOf(error)}` });
    }
  }

  private createTask(): void {
    const { path, page } = this.input;
    const options = linkedNoteDialogOptions(
      page.vault,
      { path, title: this.email.message.subject },
      { defaultType: "task" },
    );
    // A page without a dialog of its own falls back to the shell's, and without either nothing
    // happens.
    (page.openNewFileDialog ?? shellActions.newNoteFromShell)?.(options);
  }

  private async convert(): Promise<void> {
    const { path, page } = this.input;
    // Awaited so that the button stays disabled until the conversion is over.
    await convertEmailFileToNote(path, {
      vault: page.vault,
      openNote: (noteId) => page.navigate("notes", { noteId }),
    });
  }
}

/** A button that can't be pressed again while its work runs. */
function button(label: string, run: () => unknown, more = "", name?: string): HTMLButtonElement {
  const element = createButton({
    label,
    kind: "secondary",
    onClick: async () => {
      element.disabled = true;
      try {
        // Work that returns no promise passes straight through. The button is released even if the
        // work throws.
        await run();
      } finally {
        element.disabled = false;
      }
    },
    attributes: { ...(name && { "aria-label": name }) },
  });
  element.classList.add("kit-button--small", "email-view-button", ...(more ? [more] : []));
  return element;
}

const KB = 1024;

/**
 * Sizes in steps of 1024: 900 gives "900 B", 1536 is rounded to "2 KB", and 1572864 gives "1.5
 * MB".
 */
function emailSize(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  return bytes < KB * KB ? `${Math.round(bytes / KB)} KB` : `${(bytes / KB / KB).toFixed(1)} MB`;
}
