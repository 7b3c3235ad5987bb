/*
 * Sets up what a surface needs for writing and keeps the bars over the page in step with it. The
 * controller, the pen input and the toolbar are made together at the first `begin` or the first
 * opening of the bookmarks, and serve every later editing session; before that, questions about
 * them get null, false or an empty list. Strokes go from the input to the controller and the view,
 * and sheet and session are asked for through the ports instead of being stored. `updateSoon`
 * refreshes the bars at most once a frame, while `place` needs the position of a finished drawing.
 */
import type { MenuEntry } from "../../kit/menu";
import type { InkSheet } from "../../records/ink/types";
import type { InkBookmarksPanel, InkBox, InkSelectionBar, InkToolbar } from "../contracts/controls";
import type { InkEditController, InkGesturePreview } from "../contracts/edit-controller";
import type { InkBounds } from "../contracts/geometry";
import type { InkInputController } from "../contracts/pen-input";
import type { InkEditingSession } from "../contracts/session";
import type { InkSurfaceOptions } from "../contracts/surface";
import { createInkEditController } from "../editing/edit-controller";
import { drawsWithFinger, keepFinger } from "../editing/pen-memory";
import { createInkInputController } from "../input/input-controller";
import { createInkBookmarksPanel } from "../toolbar/bookmarks-panel";
import { createInkSelectionBar } from "../toolbar/selection-bar";
import { createInkToolbar } from "../toolbar/toolbar";
import type { SurfaceControls } from "./controls";
import { toView } from "./overlay";
import type { DrawnPlace, SurfaceView } from "./surface-view";

export interface EditToolsPorts {
  readonly options: InkSurfaceOptions;
  readonly root: HTMLElement;
  readonly controls: SurfaceControls;
  readonly view: SurfaceView;
  getSheet(): InkSheet | null;
  /** Null outside editing. */
  getSession(): InkEditingSession | null;
  canEdit(): boolean;
  notify(text: string): void;
  openLink(linkId: string): void;
  onChange(): void;
}

interface Parts {
  readonly controller: InkEditController;
  readonly input: InkInputController;
  readonly toolbar: InkToolbar;
}

/** What one writes with: pen input, the tools and their bars. All of it comes when somebody first writes. */
export class EditTools {
  private parts: Parts | null = null;
  private selectionBar: InkSelectionBar | null = null;
  private bookmarks: InkBookmarksPanel | null = null;
  private readonly endings = new AbortController();
  /**
   * 0 while no frame is asked for; the browser's handles are never 0.
   */
  private frame = 0;

  constructor(private readonly ports: EditToolsPorts) {}

  /** Null until somebody writes. */
  controller(): InkEditController | null {
    return this.parts?.controller ?? null;
  }

  isPointerDown(): boolean {
    return this.parts !== null && this.parts.input.state().activePointer !== null;
  }

  selectionBounds(): InkBounds | null {
    return this.parts?.controller.state().selection.bounds ?? null;
  }

  gesturePreview(): InkGesturePreview | null {
    return this.parts?.controller.state().preview ?? null;
  }

  overflowItems(): readonly MenuEntry[] {
    return this.parts?.toolbar.overflowItems() ?? [];
  }

  hasOverflow(): boolean {
    return this.parts?.toolbar.hasOverflow() ?? false;
  }

  /** Editing has begun. The keys may belong to somebody else by now. */
  begin(takesFocus: boolean): void {
    this.parts ??= this.create();
    this.parts.input.setEnabled(this.ports.canEdit());
    if (takesFocus) this.ports.view.input.focus({ preventScroll: true });
  }

  setEnabled(on: boolean): void {
    this.parts?.input.setEnabled(on);
  }

  /** Editing is about to end. What the pen wrote by now stays. */
  suspend(): void {
    this.parts?.input.suspend();
    this.parts?.input.setEnabled(false);
    this.selectionBar?.hide();
  }

  /** Each stroke is several changes of the session, and to measure the bars after each would hold up the pen. */
  updateSoon(): void {
    if (this.frame !== 0 || !this.parts) return;
    this.frame = requestAnimationFrame(() => {
      // Cleared before the updates: the toolbar can report a new overflow while it updates, which
      // comes back to `updateSoon` and needs a frame of its own.
      this.frame = 0;
      this.parts?.toolbar.update();
      this.bookmarks?.update();
    });
  }

  toggleBookmarks(): void {
    this.bookmarks ??= this.createBookmarks();
    this.setBookmarksOpen(!this.bookmarks.isOpen());
  }

  /** Puts what floats over the page to where the page was drawn. */
  place(place: DrawnPlace | null, canShowSelection: boolean): void {
    const { view, root, controls } = this.ports;
    if (place && this.bookmarks?.isOpen()) {
      const top = view.input.offsetTop + place.band.top;
      // The panel starts below the bar where the bar covers the page. With the drawn part at 10
      // and the bar ending at 48, it is placed at 48 and made 38 shorter.
      const below = Math.max(top, controls.element.offsetTop + controls.element.offsetHeight);
      this.bookmarks.place(below, top + place.band.height - below);
    }
    const bounds = this.selectionBounds();
    if (!place || !canShowSelection || !bounds || this.gesturePreview()) {
      this.selectionBar?.hide();
      return;
    }
    // There are no bounds without parts, so they exist here.
    const controller = this.parts!.controller;
    this.selectionBar ??= createInkSelectionBar({
      controller,
      onDismiss: () => view.input.focus({ preventScroll: true }),
    });
    const page = view.input.getBoundingClientRect();
    const { zoom } = place.band;
    // `toView` gives bounds before zooming: with the page at 40 and a zoom of 2, a `minX` of 100
    // ends up at 240 in the window.
    const { minX, minY, maxX, maxY } = toView(bounds, place.transform);
    const box: InkBox = {
      left: page.left + minX * zoom,
      top: page.top + minY * zoom,
      right: page.left + maxX * zoom,
      bottom: page.top + maxY * zoom,
    };
    // An open bookmarks panel takes the left of the page, so the selection bar may use only what
    // lies to the right of it.
    const panel = this.bookmarks?.isOpen() ? this.bookmarks.element.getBoundingClientRect().width : 0;
    const area: InkBox = {
      left: Math.max(0, page.left + panel),
      top: Math.max(0, page.top, root.getBoundingClientRect().top),
      right: Math.min(window.innerWidth, page.right),
      bottom: Math.min(window.innerHeight, page.bottom),
    };
    this.selectionBar.update({ box, area });
  }

  destroy(): void {
    this.endings.abort();
    cancelAnimationFrame(this.frame);
    this.parts?.input.destroy();
    this.parts?.toolbar.destroy();
    this.selectionBar?.destroy();
    this.bookmarks?.destroy();
  }

  private create(): Parts {
    const { options, controls, view, getSession, getSheet, canEdit, notify, onChange } = this.ports;
    const controller = createInkEditController({
      canEdit,
      getSheet,
      getSession,
      getLayout: () => view.layouts.layoutOf(getSheet()),
      getWrapWidth: () => view.layouts.wrapWidth(),
      allocateId: () => crypto.randomUUID(),
      notify,
      onChange,
      openLink: (id) => this.ports.openLink(id),
      links: options.links,
      ...(options.askName && { askName: options.askName }),
    });
    const input = createInkInputController(view.input, {
      getSession,
      getViewTransform: () => view.placement(),
      getWrapWidth: () => view.layouts.wrapWidth(),
      getTool: () => controller.state().tool,
      getStyleId: (tool) => controller.getStyleId(tool),
      createToolGesture: (start) => controller.createToolGesture(start),
      onPan: (pan) => view.pan(pan),
      onStrokeEnd: (point) => view.follow(point),
      onStrokeComplete: (stroke) => controller.handleStrokeComplete(stroke),
      onPredictions: (samples) => view.setPredictions(samples),
      onError: (error) => notify(error instanceof Error ? error.message : "That stroke could not be kept"),
    });
    const toolbar = createInkToolbar(controls.tools, {
      controller,
      getSheet,
      onFingerDrawing(on) {
        input.setFingerDrawing(on);
        keepFinger(on);
      },
      foldIntoMenu: true,
      // While the toolbar is being made `parts` is still null, and a refresh then would be told
      // that nothing overflows.
      onOverflowChange: () => this.parts && onChange(),
    });
    // Input and toolbar are each told on their own, so the remembered setting goes to both.
    input.setFingerDrawing(drawsWithFinger());
    toolbar.setFingerDrawing(drawsWithFinger());
    this.listenToKeys(controller);
    return { controller, input, toolbar };
  }

  /**
   * Added once with the parts, not for each session, hence the look for a session at each key.
   */
  private listenToKeys(controller: InkEditController): void {
    const { view, canEdit, getSession } = this.ports;
    const { signal } = this.endings;
    view.input.addEventListener(
      "keydown",
      (event) => {
        if (!getSession() || event.defaultPrevented || event.target !== view.input) return;
        // The controller comes first. On a suspended page, where `canEdit` is false, the keys can
        // still scroll.
        if (canEdit() && controller.handleKey(event)) event.stopPropagation();
        else if (this.scrollByKey(event)) event.preventDefault();
      },
      { signal },
    );
  }

  private scrollByKey({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
    if (ctrlKey || metaKey || altKey) return false;
    const { view } = this.ports;
    // At a height of 600 this moves by 510, so 90 of what was read stay in sight.
    const page = view.input.clientHeight * 0.85;
    const steps: Readonly<Record<string, number>> = {
      ArrowDown: 64,
      ArrowUp: -64,
      PageDown: page,
      PageUp: -page,
      Home: Number.NEGATIVE_INFINITY,
      End: Number.POSITIVE_INFINITY,
    };
    // Only own entries count, not names that objects inherit.
    const step = Object.hasOwn(steps, key) ? steps[key]! : null;
    // A key counts as used only if `scrollBy` returns true; otherwise the browser does with it
    // what it usually does.
    return step !== null && view.scrollBy(0, step);
  }

  // Bookmarks

  private createBookmarks(): InkBookmarksPanel {
    const { root, view, getSheet, canEdit } = this.ports;
    // Bookmarks may be opened before anybody writes, and their panel needs the controller.
    this.parts ??= this.create();
    return createInkBookmarksPanel(root, {
      controller: this.parts.controller,
      getSheet,
      canEdit,
      onJump: (id) => {
        this.setBookmarksOpen(false);
        view.revealBookmark(id);
      },
      onClose: () => {
        this.setBookmarksOpen(false);
        // The button takes the focus, as the panel it opened is closed now.
        this.ports.controls.bookmarks.focus();
      },
    });
  }

  private setBookmarksOpen(isOpen: boolean): void {
    // Brought up to date before it is opened, since `updateSoon` may still be waiting for its
    // frame. The drawing asked for below then leads to `place`, which positions the panel.
    this.bookmarks?.update();
    this.bookmarks?.setOpen(isOpen);
    this.ports.controls.showBookmarks(isOpen);
    this.ports.view.schedule();
  }
}
