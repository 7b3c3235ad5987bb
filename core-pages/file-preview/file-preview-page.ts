import { lookupAssetViewers } from "../../shared/asset-viewer-registry/built-in";
import type { AssetViewerCandidate, AssetViewerLookup } from "../../shared/asset-viewer-registry/types";
import { messageOf } from "../../shared/error-message";
import { fileNameOf, folderOf } from "../../shared/fs/paths";
import type { FolderAccess } from "../../shared/html-embed/folder-snapshot";
import { buildElement } from "../../ui/kit/build-element";
import { itemTypePresentation } from "../../ui/note/types/presentation";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { builtAssetPageRoute } from "../../ui/shell/asset-page-route";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { looksBinary } from "../../ui/viewers/decode-text";
import { canOpenExternally, isExternalFileOpenAvailable } from "../../ui/viewers/external-file-open";
import { onPluginFileViewersChange, pluginFileViewers } from "../../ui/viewers/plugin-file-viewers";
import type {
  PreviewPagePorts,
  PreviewReadOptions,
  PreviewRendererHandle,
  PreviewRendererInput,
} from "../../ui/viewers/preview-renderer";
import { PREVIEW_RENDERERS, type PreviewRendererEntry } from "../../ui/viewers/preview-renderers";
import { createViewAction, createViewMessage, overLimitText } from "../../ui/viewers/view-parts";
import { ViewerChoice } from "../../ui/viewers/viewer-choice";
import { FileActions } from "./file-actions";
import { type FilePreviewParams, readPreviewParams } from "./preview-params";
import "./file-preview.css";

interface PreviewedFile {
  readonly kind: "file" | "dir";
  readonly size: number;
  readonly modifiedAt?: number;
}

/** What the page needs of the open vault. */
export interface FilePreviewVault {
  /** For what some files are made into. */
  readonly data: VaultDataLayer;
  readonly kind: string;
  readonly workspaceKey: string;
  stat(path: string): Promise<PreviewedFile | null>;
  read(path: string, options?: { readonly maxBytes: number; readonly signal?: AbortSignal }): Promise<Uint8Array>;
  listFolder: FolderAccess["listChildren"];
  onFileChange(path: string, listener: () => void): () => void;
}

/** Which viewer shows the file, and why that one. */
export interface ViewerDecision {
  readonly path: string;
  readonly viewerId: string | null;
  readonly reason: "plugin" | "built-in" | "sniffed-text" | "missing" | "executable" | "too-large" | "unknown";
}

/** One showing of a file. Whatever arrives after another has begun is dropped. */
interface Render {
  readonly path: string;
  readonly controller: AbortController;
  isCurrent(): boolean;
}

/** The kind of viewer that shows a file which no viewer claims, if it turns out to be text. */
const TEXT_VIEWER = lookupAssetViewers({ path: "a.txt" }).viewer;

/** How long a file has to rest before the reader is told that it changed. Copying a large one takes many writes. */
const CHANGE_REST_MS = 300;

/** How often the state of a plug-in's viewer is stored while it changes, as while somebody scrolls. */
const KEEP_STATE_MS = 100;

export class FilePreviewPage implements PageInstance {
  private params: FilePreviewParams;
  private current: Render | null = null;
  private decision: ViewerDecision | null = null;
  private handle: PreviewRendererHandle | null = null;
  private destroyed = false;
  private stopWatching = () => {};
  private keeping: ReturnType<typeof setTimeout> | undefined;
  private readonly stopListening: () => void;
  private readonly actions: FileActions;
  private readonly headerActions = buildElement("div", { class: "file-preview-path-actions" });
  private readonly viewerChoice = new ViewerChoice((viewerId) => this.showIn(viewerId));
  private readonly header = buildElement("header", { class: "file-preview-path" });
  private body = createBody();
  private readonly root: HTMLElement;

  constructor(
    container: HTMLElement,
    private readonly ctx: PageContext,
    private readonly openVault: () => FilePreviewVault,
  ) {
    this.params = readPreviewParams(ctx.initialParams);
    this.actions = new FileActions({
      path: () => this.params.path,
      read: (path) => openVault().read(path),
      guard: () => {
        const render = this.current;
        return () => render?.isCurrent() ?? false;
      },
      showStatus: (text) => this.showStatus(text),
    });
    this.root = buildElement("div", { class: "kit-focus-frame file-preview-page" }, this.header, this.body);
    container.replaceChildren(this.root);
    const endings = [
      ctx.onNavigate((params) => this.navigate(params)),
      onPluginFileViewersChange(() => this.returnToPluginViewer()),
      () => this.viewerChoice.destroy(),
    ];
    this.stopListening = () => {
      for (const end of endings) end?.();
    };
  }

  getViewerDecision(): ViewerDecision | null {
    return this.decision;
  }

  /** What a plug-in's viewer wants to be given when it is shown again. */
  getState(): { readonly pluginViewerId: string; readonly pluginViewerState: unknown } | null {
    const { pluginViewerId, pluginViewerState } = this.params;
    if (pluginViewerId === null) return null;
    return { pluginViewerId, pluginViewerState: this.handle?.getState?.() ?? pluginViewerState };
  }

  focus(): void {
    const place = this.body.querySelector<HTMLElement>(
      '.file-preview-text:not([hidden]), [role="grid"], video, audio, iframe',
    );
    (place ?? this.body).focus({ preventScroll: true });
  }

  async destroy(): Promise<void> {
    this.destroyed = true;
    this.actions.cancel("file-preview-destroyed");
    this.current?.controller.abort("file-viewer-destroyed");
    this.current = null;
    this.stopWatching();
    clearTimeout(this.keeping);
    const { handle } = this;
    this.handle = null;
    await handle?.destroy();
    this.stopListening();
  }

  private navigate(given: PageParams): void {
    const next = readPreviewParams(given.path === undefined ? { ...given, path: this.params.path } : given);
    if (next.path === this.params.path && next.pluginViewerId === this.params.pluginViewerId) return;
    this.params = next;
    void this.render();
  }

  /** Shows the file in another viewer: a plug-in's, or with null the application's own. */
  private showIn(pluginViewerId: string | null): void {
    const { path } = this.params;
    const route = pluginViewerId === null ? builtAssetPageRoute(path) : null;
    if (route && route.pageId !== "file-preview") {
      this.ctx.navigate(route.pageId, route.params);
      return;
    }
    const params = { path, ...(pluginViewerId !== null && { pluginViewerId }) };
    this.params = readPreviewParams(params);
    this.ctx.keepNav?.(params);
    void this.render();
  }

  /** After a start, the file is there before the plug-in that showed it. */
  private returnToPluginViewer(): void {
    const { path, pluginViewerId } = this.params;
    if (pluginViewerId === null || this.decision?.reason === "plugin") return;
    if (
      pluginFileViewers()
        ?.candidates(path)
        .some(({ id }) => id === pluginViewerId)
    )
      void this.render();
  }

  /** Shows the file from the start. */
  async render(): Promise<void> {
    await this.drawFile();
    // Whoever came before there was anything to read.
    if (document.activeElement === this.body) this.focus();
  }

  private async drawFile(): Promise<void> {
    const render = this.begin();
    const { path } = render;
    this.ctx.setTitle(fileNameOf(path) || "File Preview");
    this.ctx.setContext({ docId: null });
    await this.letGo();
    if (!render.isCurrent()) return;
    this.clear();
    this.drawHeader(path, null);
    try {
      if (this.params.pluginViewerId !== null && (await this.mountPluginViewer(render, this.params.pluginViewerId))) {
        return;
      }
      const vault = this.openVault();
      const stat = await vault.stat(path);
      if (!render.isCurrent()) return;
      if (stat?.kind !== "file") {
        this.decide(path, null, "missing");
        this.showMessage(`“${fileNameOf(path)}” isn't in the vault any more.`);
        // To open it again only brings this page to the front.
        this.stopWatching = vault.onFileChange(path, () => void this.render());
        return;
      }
      this.watch(vault, render, stat);
      const lookup = lookupAssetViewers({ path, sizeBytes: stat.size });
      this.drawHeader(path, lookup);
      if (lookup.viewer) await this.showWith(render, lookup.viewer);
      else await this.showWithoutViewer(render, lookup, stat.size);
    } catch (error) {
      if (render.isCurrent()) this.showMessage(explain(error, "Could not open this file."), true);
    }
  }

  private begin(): Render {
    this.actions.cancel("file-preview-navigated");
    this.current?.controller.abort("file-viewer-replaced");
    const controller = new AbortController();
    const render: Render = {
      path: this.params.path,
      controller,
      isCurrent: () => !this.destroyed && this.current === render && !controller.signal.aborted,
    };
    this.current = render;
    return render;
  }

  /** Takes down what is shown, before anything else draws in its place. */
  private async letGo(): Promise<void> {
    this.stopWatching();
    this.stopWatching = () => {};
    const { handle } = this;
    this.handle = null;
    try {
      await handle?.destroy();
    } catch (error) {
      console.error("[file-preview] A viewer could not be taken down:", error);
    }
  }

  /** Renderers leave marks on the body, so each gets a new one. */
  private clear(): void {
    const body = createBody();
    const hadFocus = this.body.contains(document.activeElement);
    this.body.replaceWith(body);
    this.body = body;
    if (hadFocus) body.focus({ preventScroll: true });
    this.showStatus("");
  }

  private drawHeader(path: string, lookup: AssetViewerLookup | null): void {
    const icon = buildElement("span", { class: "file-preview-identity" });
    icon.innerHTML = itemTypePresentation({ path }, 16).icon;
    const folder = folderOf(path);
    this.viewerChoice.show(path, this.params.pluginViewerId);
    this.headerActions.replaceChildren(
      this.viewerChoice.element,
      // Where nothing is shown, the way out stands in the middle.
      ...(lookup?.viewer && lookup.viewer.loader !== "external-open" && canOpenExternally(path)
        ? [this.actions.createOpenAction()]
        : []),
    );
    this.header.replaceChildren(
      icon,
      buildElement(
        "span",
        { class: "file-preview-path-value", title: path },
        folder !== "" && buildElement("span", { class: "file-preview-path-folder", text: `${folder}/` }),
        fileNameOf(path),
      ),
      this.headerActions,
    );
  }

  private decide(path: string, viewerId: string | null, reason: ViewerDecision["reason"]): void {
    this.decision = Object.freeze({ path, viewerId, reason });
    this.root.dataset.viewerId = viewerId ?? "";
    this.root.dataset.viewerReason = reason;
  }

  private async showWith(render: Render, viewer: AssetViewerCandidate): Promise<void> {
    this.decide(render.path, viewer.id, "built-in");
    if (viewer.loader === "external-open") {
      this.body.replaceChildren(this.actions.createExternalFallback(viewer.label));
      return;
    }
    const entry = Object.hasOwn(PREVIEW_RENDERERS, viewer.loader ?? "") ? PREVIEW_RENDERERS[viewer.loader ?? ""] : null;
    if (entry) await this.runRenderer(render, entry, viewer);
    else this.showMessage(`Quimbel can't show ${viewer.label.toLowerCase()} files yet.`, false, true);
  }

  private async runRenderer(render: Render, entry: PreviewRendererEntry, viewer: AssetViewerCandidate): Promise<void> {
    const { body } = this;
    body.replaceChildren(this.createLoadingLine(render));
    body.classList.add(`file-preview-body-${viewer.loader}`);
    try {
      const draw = await entry.load();
      if (!render.isCurrent()) return;
      const handle = await draw(body, this.inputFor(render, viewer));
      if (render.isCurrent()) this.handle = handle;
      else await handle?.destroy();
    } catch (error) {
      if (!render.isCurrent()) return;
      console.error("[file-preview] Failed to show", render.path, error);
      this.showMessage(entry.explainsErrors ? explain(error, entry.failure) : entry.failure, true, true);
    }
  }

  private createLoadingLine(render: Render): HTMLElement {
    const cancel = createViewAction("Cancel", () => {
      render.controller.abort("file-viewer-cancelled");
      const actions = createViewAction("Try again", () => this.render());
      this.body.replaceChildren(
        createViewMessage("Loading was cancelled. Reopen this file to try again.", { actions }),
      );
    });
    return buildElement("div", { class: "file-preview-loading", role: "status" }, "Loading…", cancel);
  }

  private inputFor(render: Render, viewer: AssetViewerCandidate): PreviewRendererInput {
    const { path, controller } = render;
    const vault = this.openVault();
    return {
      path,
      viewer,
      signal: controller.signal,
      isCurrent: render.isCurrent,
      readBytes: ({ maxBytes = viewer.maxBytes, signal = controller.signal }: PreviewReadOptions = {}) =>
        maxBytes === null ? vault.read(path) : vault.read(path, { maxBytes, signal }),
      fallbackActions: () => (isExternalFileOpenAvailable() ? null : this.actions.createFallbackActions()),
      waysOut: () => this.actions.createWayOut(),
      page: this.pagePorts(vault),
    };
  }

  private pagePorts(vault: FilePreviewVault): PreviewPagePorts {
    const { ctx } = this;
    const { openNewFileDialog } = ctx;
    return {
      navigate: (pageId, params) => ctx.navigate(pageId, params),
      ...(openNewFileDialog && { openNewFileDialog: (options) => openNewFileDialog.call(ctx, options) }),
      workspaceKind: vault.kind,
      workspaceKey: vault.workspaceKey,
      vault: vault.data,
      folderAccess: { listChildren: vault.listFolder, readBytes: (path) => vault.read(path) },
      reload: () => void this.render(),
    };
  }

  /** A file that no viewer claims, or none that takes one so large. Many of the former are plain text. */
  private async showWithoutViewer(render: Render, lookup: AssetViewerLookup, size: number): Promise<void> {
    const { path } = render;
    const name = lookup.extension ? `.${lookup.extension} files` : "this file";
    if (lookup.fallback === "executable") {
      this.decide(path, null, "executable");
      this.showWayOut(`Quimbel doesn't open programs, and ${name} can start one.`);
      return;
    }
    const tooLarge = lookup.viewers[0];
    if (lookup.fallback === "too-large" && tooLarge) {
      this.decide(path, null, "too-large");
      this.showWayOut(overLimitText(size, tooLarge));
      return;
    }
    const text = PREVIEW_RENDERERS.text;
    if (text && TEXT_VIEWER && size <= (TEXT_VIEWER.maxBytes ?? 0)) {
      const bytes = await this.openVault().read(path, {
        maxBytes: Math.max(size, 1),
        signal: render.controller.signal,
      });
      if (!render.isCurrent()) return;
      if (!looksBinary(bytes)) {
        await this.runRenderer(render, text, TEXT_VIEWER);
        if (render.isCurrent()) this.decide(path, TEXT_VIEWER.id, "sniffed-text");
        return;
      }
    }
    this.decide(path, null, "unknown");
    this.showWayOut(`Quimbel can't show ${name}.`);
  }

  /** False when there is no such viewer any more; a built-in one shows the file then. */
  private async mountPluginViewer(render: Render, viewerId: string): Promise<boolean> {
    const container = buildElement("div", { class: "file-preview-plugin-leaf" });
    const { pluginViewerSelection, pluginViewerState } = this.params;
    const isShown = () => render.isCurrent() && this.params.pluginViewerId === viewerId;
    try {
      const viewers = pluginFileViewers();
      if (!viewers) return false;
      this.body.replaceChildren(container);
      const handle = await viewers.mount({
        viewerId,
        path: render.path,
        container,
        initialState: pluginViewerState,
        selection: pluginViewerSelection,
        signal: render.controller.signal,
        publishState: (state) => {
          if (!isShown()) return;
          this.params = { ...this.params, pluginViewerState: state };
          this.keepState();
        },
        setTitle: (title) => {
          if (isShown()) this.ctx.setTitle(title);
        },
        onInvalidated: () => {
          if (isShown()) void this.render();
        },
      });
      if (!render.isCurrent()) {
        await handle.destroy();
        return true;
      }
      this.handle = handle;
      this.decide(render.path, viewerId, "plugin");
      return true;
    } catch (error) {
      if (!render.isCurrent()) return true;
      this.showStatus(explain(error, "The file viewer failed."));
      return false;
    }
  }

  /** Keeps the state of a plug-in's viewer with the pane: Back and a restart show the file as it was. */
  private keepState(): void {
    this.keeping ??= setTimeout(() => {
      this.keeping = undefined;
      if (this.params.pluginViewerId !== null) this.ctx.keepNav?.({ ...this.params });
    }, KEEP_STATE_MS);
  }

  /** Tells when another program changes the file. The reader decides when to see it: they would lose their place. */
  private watch(vault: FilePreviewVault, render: Render, shown: PreviewedFile): void {
    let resting: ReturnType<typeof setTimeout> | undefined;
    const notice = buildElement("div", { class: "file-preview-changed", role: "status" });
    const tell = async () => {
      const stat = await vault.stat(render.path);
      if (!render.isCurrent()) return;
      // It may only have come to another place.
      if (stat?.size === shown.size && stat.modifiedAt === shown.modifiedAt) return notice.remove();
      notice.replaceChildren(
        // What is still shown may be the last there is of it.
        ...(stat
          ? ["This file has changed.", createViewAction("Show changes", () => this.render())]
          : ["This file isn't in the vault any more."]),
      );
      this.root.append(notice);
    };
    const stop = vault.onFileChange(render.path, () => {
      clearTimeout(resting);
      resting = setTimeout(() => void tell().catch(() => {}), CHANGE_REST_MS);
    });
    this.stopWatching = () => {
      clearTimeout(resting);
      notice.remove();
      stop();
    };
  }

  private showMessage(text: string, isFailure = false, withActions = false): void {
    const actions = withActions ? this.actions.createFallbackActions() : null;
    this.body.replaceChildren(createViewMessage(text, { isFailure, actions }));
  }

  /** In place of a file that nothing shows here: says why, and where it can be seen. */
  private showWayOut(text: string): void {
    this.body.replaceChildren(createViewMessage(text, { actions: this.actions.createWayOut() }));
  }

  /** One line below the header, for what an action has to say. */
  private showStatus(text: string): void {
    this.root.querySelector(":scope > .file-preview-action-status")?.remove();
    if (text === "") return;
    this.header.after(
      buildElement("p", { class: "file-preview-action-status file-preview-error", role: "alert", text }),
    );
  }
}

function createBody(): HTMLElement {
  return buildElement("div", { class: "file-preview-body kit-focus-framed", tabindex: "-1" });
}

function explain(error: unknown, fallback: string): string {
  return error instanceof Error && error.message ? messageOf(error) : fallback;
}
