import type { Extension } from "@codemirror/state";
import { type EditorView, WidgetType } from "@codemirror/view";
import { Code, Maximize2, Pencil, RefreshCw } from "lucide";
import { fileNameOf } from "../../../shared/fs/paths";
import { connectEmbedFrame, resolveEmbedHeight } from "../../../shared/html-embed/embed-bridge";
import { createEmbedFrame } from "../../../shared/html-embed/embed-document";
import { MAX_EMBED_HTML_BYTES } from "../../../shared/html-embed/policies";
import { buildElement } from "../../kit/build-element";
import { showConfirmDialog } from "../../kit/dialogs";
import { createIcon } from "../../kit/icons";
import { selectionTouches, showSourceAt } from "../kit/caret";
import { openAssetTarget } from "../kit/open-asset";
import { editorSourceNoteId, editorVault, isInSharedWorkspace } from "../kit/state-values";
import { sharedWorkspaceHtmlNotice } from "../surfaces/shared-html-notice";
import { blockReplacements } from "./block-replacements";
import { lineEntries } from "./line-entries";
import { loadHtmlEmbed } from "./load-html-embed";
import "./html-embeds.css";

const TOOLBAR_HEIGHT = 30;
const SHARED_NOTICE_HEIGHT = 72;
/** An embed loads when it is this near to the window. */
const ROOT_MARGIN = "600px 0px";

/** How high embeds were when last seen, so that the text doesn't jump when one is drawn again. */
const heights = new Map<string, number>();

interface EmbedSession {
  destroy(): void;
}

/**
 * Keyed by element, because the widget that is asked to destroy an element may be an equal one
 * that never drew it.
 */
const sessions = new WeakMap<HTMLElement, EmbedSession>();

export class HtmlEmbedWidget extends WidgetType {
  constructor(
    readonly path: string,
    readonly explicitHeight: number | null,
    readonly readOnly: boolean,
    readonly isShared: boolean,
  ) {
    super();
  }

  /**
   * CodeMirror keeps the drawn element, and with it the running frame, when this is true. Whatever
   * renderHtmlEmbed reads from the widget must therefore be compared here.
   */
  override eq(other: HtmlEmbedWidget): boolean {
    return (
      this.path === other.path &&
      this.explicitHeight === other.explicitHeight &&
      this.readOnly === other.readOnly &&
      this.isShared === other.isShared
    );
  }

  override get estimatedHeight(): number {
    if (this.isShared) return SHARED_NOTICE_HEIGHT;
    const { path, explicitHeight } = this;
    // The map holds the height of the body alone, so a body last set to 400 pixels is estimated at
    // 430 with its toolbar.
    return (heights.get(`${path}|${explicitHeight}`) ?? resolveEmbedHeight(explicitHeight)) + TOOLBAR_HEIGHT;
  }

  override toDOM(view: EditorView): HTMLElement {
    return renderHtmlEmbed(view, this);
  }

  override destroy(element: HTMLElement): void {
    sessions.get(element)?.destroy();
  }

  /**
   * The editor leaves events within the embed to its own buttons and frame.
   */
  override ignoreEvent(): boolean {
    return true;
  }
}

function renderHtmlEmbed(view: EditorView, widget: HtmlEmbedWidget): HTMLElement {
  const { path, explicitHeight, readOnly, isShared } = widget;
  const vault = view.state.facet(editorVault);
  const fileName = fileNameOf(path);
  // Number of the newest load. Both start and destroy raise it, which makes the result of an older
  // load stale.
  let load = 0;
  let shown: { readonly path?: string; readonly text?: string } = {};
  let endFrame = () => {};
  let observer: IntersectionObserver | null = null;

  const reload = createHtmlEmbedButton("reload", `Reload ${fileName}`, RefreshCw, () => void start());
  const open = createHtmlEmbedButton("open", `Open ${fileName} full size`, Maximize2, () => {
    if (shown.path) void openAssetTarget(vault, shown.path);
  });
  const source = createHtmlEmbedButton("source", `Show source of ${fileName}`, Code, () => {
    if (shown.path && shown.text !== undefined) void showHtmlEmbedSource(fileName, shown.path, shown.text);
  });
  const edit = createHtmlEmbedButton("edit", `Edit the line of ${fileName}`, Pencil, () => {
    // The position is looked up at the press, since edits above may have moved the embed after it
    // was drawn.
    const line = view.state.doc.lineAt(view.posAtDOM(root));
    showSourceAt(view, line.to);
  });
  const body = buildElement("div", { class: "cm-html-embed-body" });
  const toolbar = buildElement(
    "div",
    { class: "cm-html-embed-toolbar", role: "toolbar", "aria-label": `Interactive embed ${fileName}` },
    buildElement("span", { class: "cm-html-embed-name", text: fileName }),
    isShared ? null : [reload, open, source],
    !readOnly && edit,
  );
  const panel = buildElement("div", { class: "cm-html-embed-panel" }, toolbar, body);
  const root = buildElement(
    "div",
    { class: "cm-html-embed", contenteditable: "false", "data-embed-path": path },
    panel,
  );

  // Ends the former frame's connection before any new state. The buttons follow what is in shown,
  // so that must be set before this is called.
  const enter = (state: string) => {
    endFrame();
    endFrame = () => {};
    root.dataset.state = state;
    open.disabled = !shown.path;
    source.disabled = shown.text === undefined;
  };
  const setHeight = (height: number) => {
    body.style.height = `${height}px`;
    // The written height is part of the key: the same page embedded with 600 and with no height
    // has two entries, ending in "|600" and "|null".
    heights.set(`${path}|${explicitHeight}`, height);
  };
  const tell = (state: string, text: string) => {
    enter(state);
    // A message takes the height it needs, so the fixed one goes and the editor is asked to
    // measure again.
    body.style.height = "";
    body.replaceChildren(buildElement("div", { class: "cm-html-embed-status", role: "status", text }));
    view.requestMeasure();
  };

  async function start(): Promise<void> {
    load += 1;
    const mine = load;
    shown = {};
    enter("pending");
    body.replaceChildren(buildElement("div", { class: "cm-html-embed-placeholder", text: fileName }));
    // Keeps the room of the last drawing while the file loads, so a reload doesn't collapse the
    // embed.
    body.style.height = `${heights.get(`${path}|${explicitHeight}`) ?? resolveEmbedHeight(explicitHeight)}px`;
    const noteId = view.state.facet(editorSourceNoteId) ?? "";
    const noteDirectory = vault?.getFile(noteId)?.subdir ?? "";
    const result = await loadHtmlEmbed(path, { noteDirectory, data: vault });
    // If Reload is pressed during the first load, that load holds 1 while the counter says 2, and
    // its result is dropped here.
    if (mine !== load) return;
    shown = "path" in result ? result : {};
    if (result.status === "missing") tell("missing", `Embedded file not found: ${path}`);
    else if (result.status === "error") tell("error", `Couldn't load embedded file: ${path}`);
    else if (result.status === "too-large") {
      tell("too-large", `Embedded file is larger than ${MAX_EMBED_HTML_BYTES / 1024 ** 2} MB: ${path}`);
    } else {
      enter("ready");
      const frame = createEmbedFrame({ srcdoc: result.srcdoc, title: `Interactive embed: ${fileName}` });
      frame.classList.add("cm-html-embed-frame");
      body.replaceChildren(frame);
      setHeight(resolveEmbedHeight(explicitHeight));
      endFrame = connectEmbedFrame(frame, {
        explicitHeight,
        onHeight(height) {
          setHeight(height);
          view.requestMeasure();
        },
      });
    }
  }

  sessions.set(root, {
    destroy() {
      // A load still waiting for its file then stops after the await and connects no frame to a
      // removed element.
      load += 1;
      observer?.disconnect();
      endFrame();
    },
  });
  if (isShared) {
    root.dataset.state = "shared";
    body.append(
      buildElement("div", { class: "cm-html-embed-status", role: "status", text: sharedWorkspaceHtmlNotice }),
    );
  } else if (typeof IntersectionObserver === "undefined") void start();
  else {
    enter("pending");
    // The estimate includes the toolbar, but this style is for the body alone: 430 becomes 400.
    body.style.height = `${widget.estimatedHeight - TOOLBAR_HEIGHT}px`;
    observer = new IntersectionObserver(
      (entries) => {
        // An observer also reports once right after observe, even for an element far away.
        // Disconnecting at the first real approach keeps later scrolling from loading the file
        // again.
        if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
        observer?.disconnect();
        void start();
      },
      { rootMargin: ROOT_MARGIN },
    );
    observer.observe(root);
  }
  return root;
}

function createHtmlEmbedButton(
  kind: string,
  label: string,
  icon: Parameters<typeof createIcon>[0],
  run: () => void,
): HTMLButtonElement {
  return buildElement(
    "button",
    {
      type: "button",
      class: `cm-html-embed-button cm-html-embed-${kind}`,
      title: label,
      "aria-label": label,
      onClick: (event) => {
        event.preventDefault();
        event.stopPropagation();
        run();
      },
    },
    createIcon(icon, 14),
  );
}

async function showHtmlEmbedSource(fileName: string, path: string, text: string): Promise<void> {
  await showConfirmDialog({
    heading: fileName,
    message: `${path} · read-only`,
    bodyNode: buildElement("pre", { class: "cm-html-embed-source-text", text }),
    confirmText: "Close",
    cancelText: "",
    width: 760,
  });
}

/**
 * The path can't contain brackets, a bar, "#" or "^", so an embed that points to a heading doesn't
 * match. The height is one to five digits.
 */
const EMBED = /^\s*!\[\[([^[\]|#^]+\.html?)(?:\|(\d{1,5}))?\]\]\s*$/i;

/** An HTML file of the vault that a note shows in place: `![[page.html]]` or `![[page.html|600]]` on a line alone. */
const embedLines = lineEntries((line) => {
  const match = line.includes("![[") ? EMBED.exec(line) : null;
  // Without a bar the height is null, while "|0" gives the number 0. For "![[page.html|600]]" the
  // result is page.html and 600.
  return match && { path: match[1]!.trim(), height: match[2] === undefined ? null : Number(match[2]) };
});

export const htmlEmbedField = blockReplacements({
  ...embedLines,
  isRevealed: (state, { from, to }) => selectionTouches(state, from, to),
  createWidget: (state, { path, height }) =>
    new HtmlEmbedWidget(path, height, state.readOnly, isInSharedWorkspace(state)),
  version: isInSharedWorkspace,
});

/** Runs HTML files where a note embeds them. */
export const htmlEmbeds: Extension = htmlEmbedField;
