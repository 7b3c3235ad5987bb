/*
 * Shows one vault PDF with toolbar, pages and annotations panel, and keeps its marks in step with
 * the vault. A load reads and hashes the bytes, opens the document and its stored marks together,
 * and only then replaces what is shown; a newer load aborts the older one. Later changes of size
 * or rotation go to the page column, while changes to marks go to the vault, whose answer is taken
 * over and redrawn. Marks are stored for the unturned page and turned only for display. Results
 * that arrive late are checked against what is shown by then.
 */
import { messageOf } from "../../shared/error-message";
import { fileNameOf } from "../../shared/fs/paths";
import { hashOf } from "../../shared/json/digest";
import { normalizePdfAnnotation, type PdfAnnotation } from "../../ui/editor/kit/interactions/pdf-annotations";
import { buildPdfAnnotationQuote, newPdfAnnotationId } from "../../ui/editor/kit/interactions/pdf-quote";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createEmptyState } from "../../ui/kit/controls";
import { copyTextToClipboard } from "../../ui/kit/copy-text";
import { showPromptDialog } from "../../ui/kit/dialogs";
import { showToast } from "../../ui/kit/toast";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { getActiveNoteTarget } from "../../ui/shell/active-note-target";
import type {
  PdfAnnotationChange,
  PdfAnnotationOperations,
  PdfIdentity,
} from "../../ui/vault/data-layer/operations/pdf-annotations";
import type { RawFileOperations } from "../../ui/vault/data-layer/operations/raw-files";
import { type OpenedPdf, openPdf, PdfPasswordError, PdfWorker, pageCountOf } from "../../ui/viewers/pdf/pdf-document";
import { ViewerChoice } from "../../ui/viewers/viewer-choice";
import { AnnotationsPanel } from "./annotations-panel";
import { type PageRect, turnRect } from "./highlight-rects";
import { PageColumn, type PageSlot, pageText } from "./page-column";
import { readPdfSelection, standsIn, steadySelection } from "./pdf-selection";
import { PdfToolbar } from "./pdf-toolbar";
import { selectTextByDrag } from "./text-drag";
import "./pdf.css";

export type PdfVault = PdfAnnotationOperations & Pick<RawFileOperations, "readFile" | "onVaultFileChange">;

/**
 * Must stay in ascending order: zoom takes the first step that lies beyond the current scale. A
 * fitted scale may lie between two steps or outside them.
 */
const ZOOM_STEPS = [0.5, 0.67, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4];
/** Lines that are longer than this page are hard to read, so a wide window leaves room beside it. */
const WIDEST_FITTED_PAGE = 960;
/** Kept free above an annotation that is brought into view. */
const FOCUS_MARGIN = 48;
/** The largest PDF that the vault reads in one piece. */
const MAX_PDF_BYTES = 256 * 1024 * 1024;
/**
 * Only "ok" messages expire after this time; busy and error messages stay until another replaces
 * them.
 */
const STATUS_MS = 4000;
/**
 * The selection changes many times during one drag, and each change starts this wait again.
 */
const SELECTION_REST_MS = 80;
/** Programs that write a PDF anew take several steps. */
const CHANGE_REST_MS = 500;

/**
 * Judges by the name alone, in either case, so "A.PDF" passes. Null and undefined become an empty
 * string and give false.
 */
export function isPdfPath(value: unknown): boolean {
  return /\.pdf$/i.test(String(value ?? ""));
}

/**
 * A jump to a mark whose page wasn't rendered yet. It is repeated with the same behavior when that
 * page reports that it is rendered.
 */
interface PendingFocus {
  readonly annotationId: string;
  readonly behavior: ScrollBehavior;
}

/** What is shown: a PDF as it was read, and its pages. */
interface Shown {
  readonly identity: PdfIdentity;
  readonly pdf: OpenedPdf;
  readonly column: PageColumn;
  stopListening(): void;
}

/** Where each PDF was left, by the hash of its content: it opens there again while the window lives. */
const lastPages = new Map<string, number>();

/** What other editions of a PDF have marked and it doesn't say: to look for that again would take reading its pages. */
const missingMarks = new Set<string>();

export class PdfPage implements PageInstance {
  private path = "";
  /** What the reader has entered for this PDF. It is kept nowhere else. */
  private password = "";
  /**
   * Each column gets this same set, so it is filled and cleared but never replaced. It outlives a
   * reload of the same path, which is how the next column knows what to leave out.
   */
  private readonly tooComplexPages = new Set<number>();
  /**
   * Asynchronous work remembers this value when it starts and compares it afterwards, to learn
   * whether its result still belongs here.
   */
  private shown: Shown | null = null;
  /**
   * Belongs to the latest load only, whereas `life` lasts as long as the page does.
   */
  private loading = new AbortController();
  private annotations: readonly PdfAnnotation[] = [];
  private currentId: string | null = null;
  private pendingFocus: PendingFocus | null = null;
  private scale = 1;
  /**
   * While true, resizing and rotating compute the scale anew. Choosing a zoom step ends that, and
   * fitting the width starts it again.
   */
  private fitsWidth = true;
  /**
   * The reader's turn in degrees, one of 0, 90, 180 and 270. The column adds it to the rotation
   * that a page has by itself.
   */
  private rotation = 0;
  /** Null until the reader has decided. */
  private wantsPanel: boolean | null = null;
  private offerTimer: ReturnType<typeof setTimeout> | undefined;
  private statusTimer: ReturnType<typeof setTimeout> | undefined;
  private changeTimer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Does nothing at first, so that load and destroy can call it before any file is watched.
   */
  private stopWatching = () => {};
  private readonly life = new AbortController();
  private readonly viewer = buildElement("div", {
    class: "pdf-viewer kit-focus-framed",
    tabindex: "0",
    "aria-label": "Pages",
  });
  private readonly status = buildElement("p", { class: "pdf-status", role: "status" });
  /**
   * Has to be created before the toolbar, which takes the id of the panel's element.
   */
  private readonly panel = new AnnotationsPanel({
    show: ({ id }) => this.focusAnnotation(id),
    copy: (annotation) => void this.copyQuote(annotation),
    insert: (annotation) => void this.insertQuote(annotation),
    remove: (annotation) => void this.removeAnnotation(annotation),
    collapse: () => this.togglePanel(),
  });
  private readonly toolbar = new PdfToolbar(
    {
      goToPage: (index) => this.shown?.column.scrollToPage(index),
      focusPages: () => this.focus(),
      zoom: (direction) => this.zoom(direction),
      fitWidth: () => this.fitWidth(),
      rotate: () => this.rotate(),
      highlight: () => void this.highlightSelection(),
      toggleAnnotations: () => this.togglePanel(),
    },
    this.panel.element.id,
  );
  private readonly offer = createButton({
    label: "Highlight",
    kind: "primary",
    small: true,
    onClick: () => void this.highlightSelection(),
    attributes: { class: "kit-button kit-button--primary kit-button--small pdf-selection-offer", hidden: true },
  });
  private readonly viewerChoice = new ViewerChoice((pluginViewerId) =>
    this.ctx.navigate("file-preview", { path: this.path, pluginViewerId }),
  );
  private readonly body: HTMLElement;

  constructor(
    container: HTMLElement,
    private readonly ctx: PageContext,
    private readonly openVault: () => PdfVault,
  ) {
    // The offer and the status lie beside the viewer, not in it: the column and the empty state
    // replace all children of the viewer and would take them away.
    const pages = buildElement("div", { class: "kit-focus-frame pdf-stage" }, this.viewer, this.offer, this.status);
    this.body = buildElement("div", { class: "pdf-body" }, pages, this.panel.element);
    container.replaceChildren(buildElement("div", { class: "pdf-reader" }, this.toolbar.element, this.body));
    this.toolbar.element.append(this.viewerChoice.element);
    this.syncPanel();
    this.toolbar.update({});
    this.listen();
    ctx.setTitle("PDF");
    // Comes last because load runs at once up to its first await, and uses the toolbar, the status
    // and the viewer on the way.
    void this.load(ctx.initialParams ?? {});
  }

  focus(): void {
    this.viewer.focus({ preventScroll: true });
  }

  destroy(): void {
    // Aborting comes first, so that a load that is still waiting ends at its next check instead of
    // showing its PDF on a page that is gone.
    this.life.abort();
    this.loading.abort();
    this.stopWatching();
    this.viewerChoice.destroy();
    clearTimeout(this.statusTimer);
    clearTimeout(this.offerTimer);
    this.letGo();
  }

  private listen(): void {
    const { signal } = this.life;
    const stopNavigating = this.ctx.onNavigate((params) => this.navigate(params));
    // A viewer without room, as in a hidden pane, changes nothing here: the fitting scale is then
    // the current one.
    const resizing = new ResizeObserver(() => this.fitsWidth && this.applyScale(this.fittingScale()));
    resizing.observe(this.viewer);
    // Neither the navigation listener nor the observer is given the signal, so both are ended by
    // hand when it aborts.
    signal.addEventListener("abort", () => {
      stopNavigating();
      resizing.disconnect();
    });
    selectTextByDrag(this.viewer, signal);
    steadySelection(this.viewer, signal);
    // Pressing the button would otherwise move the focus and could clear the selection before the
    // click reads it.
    this.offer.addEventListener("mousedown", (event) => event.preventDefault());
    this.followSelection(signal);
    this.viewer.addEventListener("keydown", (event) => this.handleKey(event), { signal });
    this.viewer.addEventListener("click", (event) => this.pressHighlight(event), { signal });
  }

  /** Offers to highlight what is selected, once the selection rests. */
  private followSelection(signal: AbortSignal): void {
    // While the pointer is down, changes only withdraw the offer. The wait begins when it is
    // released.
    let isDrawing = false;
    const offerSoon = () => {
      this.withdrawOffer();
      if (!isDrawing) this.offerTimer = setTimeout(() => this.offerHighlight(), SELECTION_REST_MS);
    };
    const draw = (drawing: boolean) => () => {
      isDrawing = drawing;
      offerSoon();
    };
    this.viewer.addEventListener("pointerdown", draw(true), { signal });
    for (const end of ["pointerup", "pointercancel"] as const) {
      // Listens on the document because a drag may end outside the viewer. Releases without a
      // press in the viewer are ignored; otherwise pressing the offer would hide it on pointerup,
      // before its click.
      document.addEventListener(end, () => isDrawing && draw(false)(), { signal });
    }
    document.addEventListener("selectionchange", offerSoon, { signal });
    // The offer is placed relative to the stage and doesn't move with the text, so scrolling
    // withdraws it and places it anew afterwards.
    this.viewer.addEventListener("scroll", offerSoon, { signal });
  }

  private navigate(params: PageParams): void {
    const path = typeof params.pdfPath === "string" ? params.pdfPath : this.path;
    // Parameters without a path mean the present PDF. If it is shown, only the annotation is
    // sought and nothing is read; after a failed load the same path is tried again.
    if (path !== this.path || !this.shown) void this.load({ ...params, pdfPath: path });
    else if (typeof params.annotationId === "string") this.focusAnnotation(params.annotationId);
  }

  /** Opens the PDF that the parameters name. One that only has another place now stays as it is. */
  private async load(params: PageParams): Promise<void> {
    const { pdfPath, annotationId } = params;
    // The older load finds its signal aborted after an await and ends there without a message.
    this.loading.abort();
    const loading = new AbortController();
    this.loading = loading;
    const { signal } = loading;
    this.stopWatching();
    const path = typeof pdfPath === "string" ? pdfPath : "";
    // The password and the pages left out belong to one path. A reload of the same path must keep
    // them, since entering a password and leaving out a page both work by loading again.
    if (path !== this.path) {
      this.password = "";
      this.tooComplexPages.clear();
    }
    this.path = path;
    this.viewerChoice.show(path, null);
    // Also drops a jump left from the previous load, so that it can't scroll the new PDF.
    this.pendingFocus = typeof annotationId === "string" && annotationId ? { annotationId, behavior: "instant" } : null;
    if (path === "") return this.showEmpty("Choose a PDF from the file panel.");
    if (!isPdfPath(path)) return this.showEmpty("This file is not a PDF.");
    const name = fileNameOf(path);
    this.ctx.setTitle(name);
    this.ctx.setContext({ docId: null });
    this.say("Loading PDF...", "busy");
    // Holds the opened PDF only until `shown` takes it over. Until then this load has to destroy
    // it when anything fails.
    let pdf: OpenedPdf | null = null;
    /** What is wrong with a PDF that can be read all the same. */
    let problem = "";
    const worker = new PdfWorker();
    worker.onTooComplexPage((pageIndex) => this.leaveOut(pageIndex));
    try {
      const vault = this.openVault();
      // Watching begins before reading, so a change that happens during the read leads to another
      // load.
      this.watch(vault, path);
      const bytes = await vault.readFile(path, { maxBytes: MAX_PDF_BYTES, signal });
      signal.throwIfAborted();
      // Hashing is started but not awaited, so that a first PDF can be opened at the same time. It
      // is awaited early only if something is shown that may have the same content.
      const identifying = hashOf(bytes).then((contentHash): PdfIdentity => ({ path, contentHash }));
      const before = this.shown;
      // The same bytes, perhaps under another path: document, pages, scale and scroll position
      // stay, and only the identity is exchanged. The new worker has nothing to do and is ended.
      if (before && (await identifying).contentHash === before.identity.contentHash) {
        worker.destroy();
        signal.throwIfAborted();
        this.shown = { ...before, identity: await identifying };
      } else {
        // The reader takes over what it is given, while the content is still being identified.
        pdf = await openPdf(worker, bytes.slice(), { password: this.password, signal });
        signal.throwIfAborted();
        // Has to come before the column is opened, which asks for page 1 right away.
        if (pdf.document.numPages === 0) {
          void pdf.destroy();
          this.showEmpty("This PDF has no pages.");
          return;
        }
        const { document } = pdf;
        // Tells the vault whether a stored record can be found in this document. It answers from
        // what is known where it can, because looking means reading a page.
        const stillStands = async (record: unknown) => {
          const annotation = normalizePdfAnnotation(record);
          // To read such a page would end the worker again.
          if (annotation && this.tooComplexPages.has(annotation.pageIndex)) return false;
          // The hash is part of the key because a mark that is missing in one edition may well
          // stand in another.
          const key = `${(await identifying).contentHash} ${annotation?.id}`;
          if (missingMarks.has(key)) return false;
          // An aborted load must throw here: as a plain false it would be remembered as a missing
          // mark, although nobody finished looking.
          const stands = await standsIn(document, annotation).catch((error: unknown) => {
            signal.throwIfAborted();
            console.warn("[pdf] A page with an annotation could not be read:", error);
            return false;
          });
          if (!stands) missingMarks.add(key);
          return stands;
        };
        // Its own catch keeps a failure here from failing the load. The PDF then opens with an
        // empty list, and the reason is said at the end.
        const annotating = identifying
          .then((identity) => vault.openPdfAnnotations(identity, stillStands))
          .catch((error: unknown) => {
            console.error("[pdf] Annotations could not be read:", error);
            problem = `The annotations can't be shown: ${messageOf(error)}`;
            return [];
          });
        const [column, identity, stored] = await Promise.all([this.openColumn(pdf), identifying, annotating]);
        signal.throwIfAborted();
        // Nothing is awaited from here until the pages are shown, so a load that was aborted
        // earlier leaves no listener behind, and none can be aborted halfway through the exchange.
        const stopListening = vault.onPdfAnnotationsChange(identity, () => void this.readAgain());
        // A reload of the same path goes on at the page in view. Another path begins where its
        // content was last left, or at index 0.
        const start =
          before?.identity.path === path ? before.column.currentPage : (lastPages.get(identity.contentHash) ?? 0);
        if (before && before.identity.path !== path) this.rotation = 0;
        this.letGo();
        this.shown = { identity, pdf, column, stopListening };
        // The document now belongs to `shown`. Were it still held here, an error further down
        // would destroy the PDF on display.
        pdf = null;
        // Has to precede showPages, which looks up the awaited annotation in this list to begin on
        // its page.
        this.takeAnnotations(stored);
        this.showPages(start);
      }
      this.say(problem, problem ? "error" : "ok");
      // Needed after both branches: where the content was the same, no page may be rendered anew
      // that would bring the jump about.
      if (this.pendingFocus) this.focusAnnotation(this.pendingFocus.annotationId, "instant");
    } catch (error) {
      // The opened PDF is destroyed if there is one that isn't shown yet, otherwise the worker
      // itself.
      if (pdf) void pdf.destroy();
      else worker.destroy();
      // A newer load or the end of the page has taken over, so this one must not touch the
      // display.
      if (signal.aborted) return;
      if (error instanceof PdfPasswordError) {
        this.showLocked(params);
        return;
      }
      console.error("[pdf] Failed to load PDF:", error);
      // A PDF that is being written anew can't be read for a while. What was shown of it stays until it can.
      if (this.shown?.identity.path !== path) this.showEmpty(`Could not open ${name}.`);
      // Comes after showEmpty, which clears the status.
      this.say((error instanceof Error && messageOf(error)) || "PDF failed to load.", "error");
    }
  }

  /** Goes on without a page that would have filled the memory. */
  private async leaveOut(pageIndex: number): Promise<void> {
    // Noted before loading, because both the new column and the check of stored marks ask this
    // set.
    this.tooComplexPages.add(pageIndex);
    // Without this, load would find the same hash in `shown` and keep the old document and its
    // column.
    this.letGo();
    await this.load({ pdfPath: this.path });
    // Waits for the load, whose own closing message would replace this one.
    this.say(`${pageText(pageIndex)} is too complex to be shown.`, "error");
  }

  private openColumn(pdf: OpenedPdf): Promise<PageColumn> {
    return PageColumn.open(this.viewer, pdf.document, {
      tooComplexPages: this.tooComplexPages,
      onCurrentPage: (pageIndex) => {
        this.toolbar.update({ pageIndex });
        // Kept by content, so the same PDF under another path opens at this page too.
        if (this.shown) lastPages.set(this.shown.identity.contentHash, pageIndex);
      },
      // Highlights are drawn now because turning a page empties their layer. Then a waiting jump
      // to this page is repeated, with the page's real size.
      onRendered: (slot) => {
        this.drawHighlights(slot);
        const annotation = this.pendingFocus && this.find(this.pendingFocus.annotationId);
        if (this.pendingFocus && annotation?.pageIndex === slot.pageIndex) {
          this.focusAnnotation(annotation.id, this.pendingFocus.behavior);
        }
      },
    });
  }

  private showPages(start: number): void {
    const { column, pdf } = this.shown!;
    const pageCount = pageCountOf(pdf.document);
    // The scale is settled before the pages are laid out, so that they are not laid out and
    // rendered twice.
    if (this.fitsWidth) this.scale = this.fittingScale();
    const focused = this.pendingFocus && this.find(this.pendingFocus.annotationId);
    // An annotation that is being jumped to decides the first page, even when it is index 0; only
    // without one does `start` count.
    const first = focused?.pageIndex ?? start;
    column.show({ scale: this.scale, rotation: this.rotation }, first);
    // Takes the page from the column, which limits it to the pages there are: a PDF written anew
    // may be shorter than before.
    this.toolbar.update({ pageIndex: column.currentPage, pageCount, scale: this.scale });
  }

  /**
   * Forgets the PDF before ending its parts, so that late answers no longer match it. The column
   * cancels its renders before the document they use is destroyed. Does nothing when nothing is
   * shown.
   */
  private letGo(): void {
    const { shown } = this;
    this.shown = null;
    shown?.stopListening();
    shown?.column.destroy();
    void shown?.pdf.destroy();
  }

  private showEmpty(text: string, actions?: HTMLElement): void {
    this.letGo();
    // The next PDF starts unturned, while scale and width fitting are kept.
    this.rotation = 0;
    this.takeAnnotations([]);
    this.say("");
    this.toolbar.update({ pageIndex: 0, pageCount: 0 });
    this.viewer.replaceChildren(createEmptyState({ icon: "file", title: text, ...(actions && { actions }) }));
  }

  private showLocked(params: PageParams): void {
    // A password that is still set here has been tried and refused. It has to be looked at before
    // it is cleared.
    const isWrong = this.password !== "";
    this.password = "";
    const { path } = this;
    const enter = async () => {
      const password = await showPromptDialog({
        heading: "Enter password",
        message: fileNameOf(path),
        confirmText: "Open",
        onInputReady: (input) => {
          input.type = "password";
          input.autocomplete = "off";
        },
      });
      // The dialog may stay open for long. The entry counts only if there is one, the same path is
      // still chosen and the page still lives.
      if (!password || this.path !== path || this.life.signal.aborted) return;
      this.password = password;
      // Passes on the original parameters, so that a jump to an annotation survives the question
      // for the password.
      await this.load(params);
    };
    this.showEmpty(
      `${fileNameOf(path)} is protected with a password.`,
      createButton({ label: "Enter password", kind: "primary", onClick: () => void enter() }),
    );
    if (isWrong) this.say("This isn't its password.", "error");
  }

  /** A PDF that another program writes anew is shown anew, at the page that was in view. */
  private watch(vault: PdfVault, path: string): void {
    const stop = vault.onVaultFileChange(path, () => {
      // Every further change starts the wait again, so a series of writes leads to one load after
      // the last of them.
      clearTimeout(this.changeTimer);
      this.changeTimer = setTimeout(() => {
        // It may still be on its way to an annotation.
        if (this.path === path) void this.load({ pdfPath: path, annotationId: this.pendingFocus?.annotationId });
      }, CHANGE_REST_MS);
    });
    // Ends the waiting reload as well, not just the listener; otherwise it could still start after
    // the page is gone.
    this.stopWatching = () => {
      clearTimeout(this.changeTimer);
      stop();
    };
  }

  // Size and place

  private fittingScale(): number {
    const { shown, viewer } = this;
    if (!shown) return this.scale;
    // The left padding is taken off twice, for both sides. A viewer of 1240 px with 20 px padding
    // has 1200, cut to 960; a page 640 wide then gets the scale 1.5.
    const room = Math.min(
      viewer.clientWidth - 2 * Number.parseFloat(getComputedStyle(viewer).paddingLeft),
      WIDEST_FITTED_PAGE,
    );
    return room > 0 ? room / shown.column.pageSize(this.rotation).width : this.scale;
  }

  private fitWidth(): void {
    this.fitsWidth = true;
    this.applyScale(this.fittingScale());
  }

  private zoom(direction: -1 | 1): void {
    const steps = direction > 0 ? ZOOM_STEPS : [...ZOOM_STEPS].reverse();
    // The direction turns the difference positive either way. From 1.07, zooming in finds 1.1 and
    // zooming out finds 1. From 1.095, the step 1.1 is too near to be noticed, so 1.25 is taken.
    const next = steps.find((step) => (step - this.scale) * direction > 0.01);
    // Beyond the last step nothing happens, and a fitted width stays fitted.
    if (next === undefined) return;
    this.fitsWidth = false;
    this.applyScale(next);
  }

  private rotate(): void {
    // Four turns lead back to the start: 270 + 90 gives 0.
    this.rotation = (this.rotation + 90) % 360;
    if (this.fitsWidth) this.scale = this.fittingScale();
    // Goes to the column directly, because applyScale stops when the scale is unchanged, as it is
    // at a chosen zoom step, and the turn would be lost.
    this.shown?.column.setView({ scale: this.scale, rotation: this.rotation });
    this.toolbar.update({ scale: this.scale });
  }

  private applyScale(scale: number): void {
    // Updated before the check below: whether the width is fitted may have changed though the
    // scale has not.
    this.toolbar.update({ scale, fitsWidth: this.fitsWidth });
    // Tiny differences are ignored because every new view cancels the renders under way and starts
    // them again.
    if (!this.shown || Math.abs(scale - this.scale) < 0.001) return;
    this.scale = scale;
    this.withdrawOffer();
    this.shown.column.setView({ scale, rotation: this.rotation });
  }

  private handleKey(event: KeyboardEvent): void {
    // Keys with Alt are left alone, since AltGr can report itself as Ctrl and Alt together.
    if (!(event.ctrlKey || event.metaKey) || event.altKey) return;
    if (event.key === "=" || event.key === "+") this.zoom(1);
    else if (event.key === "-") this.zoom(-1);
    else if (event.key === "0") this.fitWidth();
    else return;
    // Reached only for the keys handled above, to keep the browser from zooming the whole window
    // as well.
    event.preventDefault();
    event.stopPropagation();
  }

  // Annotations

  private find(id: string): PdfAnnotation | null {
    return this.annotations.find((annotation) => annotation.id === id) ?? null;
  }

  private takeAnnotations(stored: readonly unknown[]): void {
    // Records that can't be normalised come back as null and are left out.
    this.annotations = stored.map(normalizePdfAnnotation).filter((annotation) => annotation !== null);
    // The current annotation stays current as long as it is still in the new list.
    if (this.currentId !== null && !this.find(this.currentId)) this.currentId = null;
    this.syncPanel();
    this.drawAnnotations();
  }

  private drawAnnotations(): void {
    this.panel.draw(this.annotations, this.currentId);
    const { column, pdf } = this.shown ?? {};
    for (let index = 0; column && pdf && index < pageCountOf(pdf.document); index += 1) {
      const slot = column.slot(index);
      // Pages that aren't rendered yet are passed over; they get their highlights when they report
      // that they are.
      if (slot?.status === "rendered") this.drawHighlights(slot);
    }
  }

  private drawHighlights({ inside, pageIndex }: PageSlot): void {
    const ofPage = this.annotations.filter((annotation) => annotation.pageIndex === pageIndex);
    inside?.highlights.replaceChildren(
      ...ofPage.flatMap(({ id, text, rects, color }) =>
        (rects as readonly unknown[] as readonly PageRect[]).map((stored) => {
          // Turned by 90 degrees, a stored x 0.1, y 0.2, w 0.3, h 0.05 becomes x 0.75, y 0.1, w
          // 0.05, h 0.3, which is left 75% and top 10%. Percentages let the highlight follow the
          // page at any scale.
          const { x, y, w, h } = turnRect(stored, this.rotation);
          // A mark over several lines becomes several buttons with the same id, so pressing any of
          // them focuses the whole mark.
          return buildElement("button", {
            type: "button",
            class: `pdf-highlight${id === this.currentId ? " active" : ""}`,
            tabindex: "-1",
            title: text || pageText(pageIndex),
            "data-annotation-id": id,
            "data-color": color,
            style: `left: ${x * 100}%; top: ${y * 100}%; width: ${w * 100}%; height: ${h * 100}%`,
            onClick: () => this.focusAnnotation(id),
          });
        }),
      ),
    );
  }

  /** The text lies over the highlights, so that it can be selected there, and takes their clicks. */
  private pressHighlight(event: MouseEvent): void {
    // The button has its own handler. This also stops a loop: the click sent below bubbles up to
    // the viewer and arrives here again.
    if (event.target instanceof Element && event.target.closest(".pdf-highlight")) return;
    // A drag that selects text ends in a click too, and that must not jump to a highlight beneath.
    if (document.getSelection()?.isCollapsed === false) return;
    const pressed = document
      .elementsFromPoint(event.clientX, event.clientY)
      .find((element) => element.classList.contains("pdf-highlight"));
    if (pressed instanceof HTMLElement) pressed.click();
  }

  /** Brings an annotation into view, and does so again once its page is drawn: only then it has its real size. */
  private focusAnnotation(id: string, behavior: ScrollBehavior = "smooth"): void {
    const annotation = this.find(id);
    if (!annotation) {
      // A mark that no longer exists must not be waited for.
      if (this.pendingFocus?.annotationId === id) this.pendingFocus = null;
      this.say("Annotation was not found.", "error");
      return;
    }
    this.currentId = id;
    const { column } = this.shown ?? {};
    const slot = column?.slot(annotation.pageIndex);
    // Only the first piece counts, turned as the page is shown. A mark without any still becomes
    // current but isn't scrolled to.
    const [rect] = (annotation.rects as readonly unknown[] as readonly PageRect[]).map((each) =>
      turnRect(each, this.rotation),
    );
    if (column && slot && rect) {
      // Set on a page that isn't rendered, cleared on one that is, so the repeated call from
      // onRendered ends the waiting.
      this.pendingFocus = slot.status === "rendered" ? null : { annotationId: id, behavior };
      column.scrollToPlace(annotation.pageIndex, rect.y, FOCUS_MARGIN, behavior);
    }
    this.drawAnnotations();
  }

  private offerHighlight(): void {
    if (document.getSelection()?.isCollapsed !== false) return;
    const selected = readPdfSelection(this.viewer);
    // The offer goes to the end of the selection, below its last piece.
    const last = selected.ok ? selected.rects.at(-1) : null;
    const page = selected.ok && this.shown?.column.slot(selected.pageIndex)?.element.getBoundingClientRect();
    if (!last || !page) return;
    const stage = this.viewer.getBoundingClientRect();
    // Goes from page fractions to pixels in the stage: with the page at 100 and 600 wide, the
    // stage at 50, and a piece of x 0.5 and w 0.2, the right end is 100 + 420 - 50 = 470.
    const right = page.left + (last.x + last.w) * page.width - stage.left;
    const below = page.top + (last.y + last.h) * page.height - stage.top + 8;
    // Shown before it is measured, because a hidden element has no width or height.
    this.offer.hidden = false;
    const { offsetWidth, offsetHeight } = this.offer;
    // Centred on that end and kept within the stage: at 470 a button 80 wide starts at 430. In a
    // stage too narrow for both margins, the right limit wins.
    const left = Math.min(Math.max(right - offsetWidth / 2, 8), stage.width - offsetWidth - 16);
    this.offer.style.left = `${left}px`;
    this.offer.style.top = `${Math.min(Math.max(below, 8), stage.height - offsetHeight - 8)}px`;
  }

  private withdrawOffer(): void {
    // A wait that is still running would otherwise bring the offer back.
    clearTimeout(this.offerTimer);
    this.offer.hidden = true;
  }

  private async highlightSelection(): Promise<void> {
    const selected = readPdfSelection(this.viewer);
    if (!this.shown) return;
    if (!selected.ok) {
      this.say(selected.message, "error");
      return;
    }
    // The selection is read from the page as it is turned, so its pieces are turned back before
    // they are stored. At 90 degrees, -90 counts as 270, and x 0.75, y 0.1, w 0.05, h 0.3 becomes
    // x 0.1, y 0.2, w 0.3, h 0.05 again.
    const annotation: PdfAnnotation = {
      id: newPdfAnnotationId(),
      pageIndex: selected.pageIndex,
      text: selected.text,
      rects: selected.rects.map((rect) => ({ ...turnRect(rect, -this.rotation) })),
      color: "yellow",
      createdAt: new Date().toISOString(),
    };
    // On failure the selection stays as it is, so the reader can try again.
    if (!(await this.change({ add: { ...annotation } }, "The highlight could not be saved"))) return;
    this.currentId = annotation.id;
    document.getSelection()?.removeAllRanges();
    this.withdrawOffer();
    // The change has drawn the new mark already, but before it was the current one.
    this.drawAnnotations();
    await this.insertQuote(annotation);
  }

  private async removeAnnotation(annotation: PdfAnnotation): Promise<void> {
    // Taken before the deletion is awaited, so that undoing adds the mark to the PDF it came from.
    const identity = this.shown?.identity;
    if (!(await this.change({ remove: { id: annotation.id } }, "The annotation could not be deleted"))) return;
    const vault = this.openVault();
    // The page may show another PDF by then. It hears what comes back to its own.
    const undo = () =>
      vault.changePdfAnnotations(identity!, { add: { ...annotation } }).catch((error: unknown) => {
        showToast({ message: `The annotation could not be brought back: ${messageOf(error)}` });
      });
    showToast({ message: "Annotation deleted.", action: { label: "Undo", onClick: () => void undo() } });
  }

  /** False when it failed, which the reader has been told then. */
  private async change(change: PdfAnnotationChange, failure: string): Promise<boolean> {
    const { shown } = this;
    if (!shown) return false;
    try {
      const stored = await this.openVault().changePdfAnnotations(shown.identity, change);
      // Compares the content, not the object: a reload may have replaced `shown` meanwhile, and
      // the answer still fits the same content. For another PDF it is ignored, though the change
      // itself has succeeded.
      if (this.shown?.identity.contentHash === shown.identity.contentHash) this.takeAnnotations(stored);
      return true;
    } catch (error) {
      console.error("[pdf] Annotations could not be written:", error);
      this.say(`${failure}: ${messageOf(error)}`, "error");
      return false;
    }
  }

  /** Another pane, or another device, has marked something. */
  private async readAgain(): Promise<void> {
    const { shown } = this;
    if (!shown) return;
    try {
      const stored = await this.openVault().readPdfAnnotations(shown.identity);
      // An answer for a PDF that has been replaced since is dropped. After a failure the list
      // stays as it was.
      if (this.shown === shown) this.takeAnnotations(stored);
    } catch (error) {
      console.warn("[pdf] Annotations could not be read again:", error);
    }
  }

  private quoteOf(annotation: PdfAnnotation): string {
    return buildPdfAnnotationQuote(this.path, annotation);
  }

  private tryCopy(annotation: PdfAnnotation): Promise<boolean> {
    return copyTextToClipboard(this.quoteOf(annotation)).then(
      () => true,
      () => false,
    );
  }

  private async copyQuote(annotation: PdfAnnotation): Promise<void> {
    const copied = await this.tryCopy(annotation);
    this.say(copied ? "Annotation quote copied." : "Copying failed.", copied ? "ok" : "error");
  }

  private async insertQuote(annotation: PdfAnnotation): Promise<void> {
    const note = getActiveNoteTarget();
    const gap = note?.gapBeforeParagraph?.() ?? "";
    // Without an active note, or when the note doesn't take the text, the quote goes to the
    // clipboard instead. The blank line at the end closes its paragraph.
    if (note?.insert?.(`${gap}${this.quoteOf(annotation)}\n\n`)) {
      this.say("Annotation quote inserted into the last active note.", "ok");
      return;
    }
    const copied = await this.tryCopy(annotation);
    this.say(copied ? "Annotation quote copied." : "Annotation created. Copy failed.", copied ? "ok" : "error");
  }

  private togglePanel(): void {
    // Starts from what is visible, so the first press opens the panel although nothing was decided
    // before.
    this.wantsPanel = !this.isPanelShown;
    this.syncPanel();
  }

  private get isPanelShown(): boolean {
    return this.wantsPanel ?? false;
  }

  private syncPanel(): void {
    const shown = this.isPanelShown;
    // The body's class, the panel's hidden state and the toolbar's button are set together here so
    // that they can't differ.
    this.body.classList.toggle("annotations-collapsed", !shown);
    this.panel.element.hidden = !shown;
    this.toolbar.update({ showsAnnotations: shown });
  }

  private say(text: string, kind: "busy" | "ok" | "error" = "ok"): void {
    // The timer of an earlier message would otherwise clear this one too soon.
    clearTimeout(this.statusTimer);
    this.status.textContent = text;
    this.status.dataset.kind = kind;
    // An alert is announced by screen readers at once, a status when they are idle.
    this.status.setAttribute("role", kind === "error" ? "alert" : "status");
    // An empty text starts no timer, so the clearing call doesn't repeat itself.
    if (text !== "" && kind === "ok") this.statusTimer = setTimeout(() => this.say(""), STATUS_MS);
  }
}
