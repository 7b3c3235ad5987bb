/*
 * Shows an HTML file in an embedded frame, in one of two ways. Where the folder or one above it is
 * trusted, its files are read and fingerprinted, and if nothing has changed, the page is taken
 * from that same snapshot, joined with its files and mounted as trusted. Otherwise the file is
 * read alone and mounted without them, next to a button that starts the review of the folder.
 * Giving or withdrawing trust changes nothing in place: the view calls onReload and relies on its
 * owner to render it again. Pages of a shared workspace are not run at all.
 */
import { FolderSync, RefreshCw, ShieldCheck, ShieldOff } from "lucide";
import { fileNameOf, folderOf } from "../../../shared/fs/paths";
import { connectEmbedFrame } from "../../../shared/html-embed/embed-bridge";
import { buildEmbedDocument, createEmbedFrame } from "../../../shared/html-embed/embed-document";
import { type FolderAccess, type FolderSnapshot, fingerprintFolder } from "../../../shared/html-embed/folder-snapshot";
import { isParsedSoon } from "../../../shared/html-embed/parsing-work";
import { MAX_EMBED_HTML_BYTES, MAX_TRUSTED_EMBED_HTML_BYTES } from "../../../shared/html-embed/policies";
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { checkFolderTrust, findTrustedFolder, forgetFolderTrust } from "./folder-trust";
import { inlineFolderAssets } from "./inline-folder-assets";
import { sharedWorkspaceHtmlNotice } from "./shared-html-notice";
import { reviewAndTrustFolder } from "./trust-folder-flow";
import "./html-view.css";

const NOTES = {
  single:
    "This page runs by itself: it can read nothing of your vault, and has no internet. What it needs has to be in this one file.",
  trusted:
    "This page may use the files of its folder, which you trust, and pictures and fonts of the web. It can read nothing else of your vault.",
  changed:
    "The folder has changed since you trusted it, so the page runs without the other files in it. Look at them to trust it again.",
  complex: "This page is too complex to be joined with the files of its folder, so it runs without them.",
  checking: "Checking this folder…",
} as const;

export interface HtmlViewOptions {
  readonly path: string;
  readonly workspaceKind: string;
  readonly workspaceKey: string;
  /**
   * Called only when the page runs alone; a trusted page comes out of the folder's snapshot.
   */
  readBytes(): Promise<Uint8Array>;
  /** Shows the file again from the start. */
  onReload(): void;
  /**
   * Without it the page runs alone and no trust is offered.
   */
  readonly folderAccess?: FolderAccess | null;
}

export interface HtmlView {
  destroy(): void;
}

/** Runs an HTML file of the vault in a frame of its own, with the files of its folder where that is trusted. */
export async function renderHtmlView(container: HTMLElement, options: HtmlViewOptions): Promise<HtmlView> {
  container.classList.add("file-preview-body-html");
  container.replaceChildren();
  // Returned wherever no frame is mounted, so a caller can call destroy in every case.
  const nothing: HtmlView = { destroy() {} };
  // Comes before the lookup of trust and before any reading, so a record under the same key can't
  // make such a page run.
  if (options.workspaceKind === "shared-workspace") {
    container.append(createMessage(sharedWorkspaceHtmlNotice));
    return nothing;
  }
  const { path, folderAccess, onReload, workspaceKey } = options;
  const folder = folderOf(path);
  const fileName = fileNameOf(path);
  // Trust is for personal workspaces and real folders only. A file whose folder is "" gets none,
  // as that would take in the whole vault.
  const access = options.workspaceKind === "personal" && folder !== "" ? (folderAccess ?? null) : null;
  const trustedFolder = access && findTrustedFolder(workspaceKey, folder);
  // The nearest trusted folder counts, not always the file's own: with "a" trusted, a page in
  // "a/b" is checked against "a", and withdrawing or renewing trust applies to "a" too.
  const trustRoot = trustedFolder ?? folder;

  const note = buildElement("span", { class: "file-preview-html-note", text: NOTES.single });
  // Stays hidden until setAction gives it a label, so a page without folder access shows no empty
  // button.
  const trust = createAction("file-preview-html-trust", true);
  const reload = createAction("file-preview-html-reload");
  setAction(reload, RefreshCw, "Reload");
  reload.setAttribute("aria-label", `Reload ${fileName}`);
  reload.addEventListener("click", onReload);
  const stage = buildElement("div", { class: "file-preview-html-stage" });
  container.append(buildElement("div", { class: "file-preview-html-bar" }, note, trust, reload), stage);

  const mount = (srcdoc: string, trusted: boolean): HtmlView => {
    const frame = createEmbedFrame({ srcdoc, title: `Interactive file: ${fileName}`, trusted });
    frame.classList.add("file-preview-html-frame");
    stage.replaceChildren(frame);
    const disconnect = connectEmbedFrame(frame);
    return {
      destroy() {
        disconnect();
        frame.remove();
      },
    };
  };
  // Takes bytes and shows megabytes: 2097152 would read as 2 MB.
  const refuse = (maxBytes: number): HtmlView => {
    const limit = maxBytes / 1024 ** 2;
    stage.replaceChildren(createMessage(`This file is larger than ${limit} MB, so it isn't run.`));
    return nothing;
  };

  let state: "untrusted" | "trusted" | "changed" = "untrusted";
  let snapshot: FolderSnapshot | null = null;
  if (access && trustedFolder) {
    note.textContent = NOTES.checking;
    // A folder that can't be read counts as changed, so the page runs without its files instead of
    // failing.
    try {
      snapshot = await fingerprintFolder({ ...access, folder: trustRoot });
      state = checkFolderTrust(workspaceKey, trustRoot, snapshot.fingerprint);
    } catch {
      state = "changed";
    }
    note.textContent = NOTES.single;
  }
  // Snapshot paths start below the trusted folder. For "site/index.html" and "site", the cut at 4
  // + 1 also drops the slash and leaves "index.html".
  const relativePath = trustRoot === "" ? path : path.slice(trustRoot.length + 1);
  // Taken from the files that were just fingerprinted. A second read could return other bytes than
  // those the check was made on.
  const page = state === "trusted" ? snapshot?.files.get(relativePath) : undefined;
  const html = page && new TextDecoder().decode(page);
  // Compared with undefined, since an empty page decodes to "" and is still a page. The check
  // comes before inlining, which has to parse the whole text.
  const isTooComplex = html !== undefined && !isParsedSoon(html);
  if (isTooComplex) note.textContent = NOTES.complex;
  else if (snapshot && html !== undefined) {
    const inlined = inlineFolderAssets({ html, files: snapshot.files, htmlPath: relativePath });
    const built = buildEmbedDocument(inlined.html, { trusted: true });
    if (!built.ok) return refuse(MAX_TRUSTED_EMBED_HTML_BYTES);
    const { unresolved: missing, withheld } = inlined;
    // The bar gives only the numbers, such as "1 referenced file(s) not found in this folder"; the
    // names are in the tooltip.
    note.textContent = [
      NOTES.trusted,
      ...(missing.length > 0 ? [`${missing.length} referenced file(s) not found in this folder`] : []),
      ...(withheld.length > 0 ? [`${withheld.length} referenced file(s) of other kinds left out`] : []),
    ].join(" · ");
    note.title = [
      `Trusted folder: ${trustRoot}`,
      ...(missing.length > 0 ? [`Not found: ${missing.join(", ")}`] : []),
      ...(withheld.length > 0 ? [`Left out: ${withheld.join(", ")}`] : []),
    ].join(". ");
    setAction(trust, ShieldOff, "Stop trusting");
    // This branch returns below, so the button never gets the listener for giving trust as well.
    // The record has to go before the reload, or the next render would find it again.
    trust.addEventListener("click", () => {
      forgetFolderTrust(workspaceKey, trustRoot);
      onReload();
    });
    return mount(built.srcdoc, true);
  }

  // A page that is too complex keeps its own note and gets no button, as renewed trust would lead
  // to the same result.
  if (access && !isTooComplex) {
    const changed = state === "changed";
    if (changed) note.textContent = NOTES.changed;
    setAction(trust, changed ? FolderSync : ShieldCheck, changed ? "Review and trust…" : "Trust this folder…");
    trust.classList.toggle("file-preview-html-action--emphasis", changed);
    trust.addEventListener("click", async () => {
      trust.disabled = true;
      // The button is off while the review is open, so a second click can't start another. It
      // comes back even when the review fails.
      const outcome = await reviewAndTrustFolder(workspaceKey, trustRoot, access).finally(() => {
        trust.disabled = false;
      });
      // Any other outcome leaves the running page as it is.
      if (outcome === "trusted") onReload();
    });
  }
  const bytes = await options.readBytes();
  // Measured before decoding, so a huge file isn't turned into text first. The built document has
  // a limit of its own, which can still refuse below.
  if (bytes.byteLength > MAX_EMBED_HTML_BYTES) return refuse(MAX_EMBED_HTML_BYTES);
  const built = buildEmbedDocument(new TextDecoder().decode(bytes));
  return built.ok ? mount(built.srcdoc, false) : refuse(built.maxBytes);
}

function createMessage(text: string): HTMLElement {
  return buildElement("p", { class: "file-preview-empty", role: "status", text });
}

function createAction(className: string, hidden = false): HTMLButtonElement {
  return buildElement("button", { type: "button", class: `file-preview-html-action ${className}`, hidden });
}

function setAction(button: HTMLButtonElement, icon: Parameters<typeof createIcon>[0], label: string): void {
  // Also replaces what the button showed before, so it can be called again with another label.
  button.hidden = false;
  button.replaceChildren(createIcon(icon), buildElement("span", { text: label }));
}
