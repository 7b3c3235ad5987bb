import { type EditorView, runScopeHandlers } from "@codemirror/view";
import { messageOf } from "../../../../shared/error-message";
import { asPlainObject, jsonEqual } from "../../../../shared/json/values";
import { buildElement } from "../../../kit/build-element";
import { commandKey } from "../../../kit/command-key";
import { focusableElements } from "../../../kit/focus";
import { showToast } from "../../../kit/toast";
import type { NoteBlock } from "../../../records/editor/note-blocks";
import type { MountedView } from "../../kit/preview/ports";
import { editorVault } from "../../kit/state-values";
import { leaveBlock, removeBlock } from "./block-keys";
import { addSettingsStep, type StoredChange } from "./settings-step";
import { changeStoredBlock } from "./stored-block";
import "./stored-blocks.css";

/** How high blocks were when last seen, by what they show: drawn again, they don't make the text jump. */
const heights = new Map<string, number>();
/** An empty frame that is still loading says nothing about the height. */
const MIN_KNOWN_HEIGHT = 48;

export function knownHeight(key: string): number {
  return heights.get(key) ?? -1;
}

const hosts = new WeakMap<Element, BlockHost>();

export function blockHostOf(element: Element): BlockHost | undefined {
  return hosts.get(element);
}

/** The element that stands in place of a block's anchor, and what is shown in it. */
export class BlockHost {
  readonly element: HTMLElement;
  private readonly endings: (() => void)[] = [];
  private readonly observer: ResizeObserver;
  private drawing = 0;
  private heightKey = "";
  private redraw = () => {};
  private live: { readonly view: MountedView; config: unknown } | null = null;
  private stopFollowing = () => {};

  constructor(
    readonly view: EditorView,
    className: string,
    label: string,
  ) {
    this.element = buildElement("div", {
      class: `cm-stored-block ${className}`,
      contenteditable: "false",
      tabindex: "-1",
      role: "group",
      "aria-label": label,
      onKeydown: (event) => this.handleKey(event),
    });
    this.observer = new ResizeObserver(() => this.rememberHeight());
    this.observer.observe(this.element);
    hosts.set(this.element, this);
  }

  /** Starts a drawing. The answer tells, after each wait, whether it is still the newest one and can be seen. */
  begin(heightKey: string, redraw: () => void): () => boolean {
    const drawing = ++this.drawing;
    this.redraw = redraw;
    if (heightKey !== this.heightKey) {
      this.heightKey = heightKey;
      const height = heights.get(heightKey);
      this.element.style.minHeight = height ? `${height}px` : "";
    }
    return () => drawing === this.drawing && this.element.isConnected;
  }

  /** Draws again whenever the source tells of a change. */
  follow(source: (changed: () => void) => () => void): void {
    this.stopFollowing = source(() => this.redraw());
  }

  drawAgain(): void {
    this.redraw();
  }

  /**
   * Shows a live view, or hands a new configuration to the one that is there. What the person changes in the view is
   * stored; the view itself shows it already.
   */
  showView(config: unknown, mount: (store: (change: StoredChange) => void) => MountedView | null): void {
    if (this.live) {
      if (!jsonEqual(this.live.config, config)) this.live.view.update(config);
      this.live.config = config;
      return;
    }
    const view = mount((change) => {
      const before = this.live?.config ?? config;
      if (this.live) this.live.config = change.props;
      this.addStep(change, asPlainObject(before));
      void this.store(change);
    });
    if (!view) return;
    this.live = { view, config };
    this.own(() => {
      this.live = null;
      view.destroy();
    });
  }

  /** Lets undo in the note take back what the person has set up in the block. */
  addStep(change: StoredChange, before: NoteBlock["props"]): void {
    addSettingsStep(this.view, change, before, (error) => this.tellFailure(error));
  }

  tellFailure(error: unknown): void {
    showToast({ message: `The change could not be saved. ${messageOf(error)}` });
  }

  private async store({ noteId, blockId, type, props }: StoredChange): Promise<void> {
    try {
      const changed = await changeStoredBlock(this.view.state.facet(editorVault), noteId, blockId, (stored) =>
        stored?.type === type ? { ...stored, props } : null,
      );
      if (!changed) throw new Error("The block is no longer in the note's blocks file.");
    } catch (error) {
      this.tellFailure(error);
    }
  }

  /** Puts content into the element in place of what was there. */
  show(...content: HTMLElement[]): void {
    this.clear();
    this.element.replaceChildren(...content);
  }

  showProblem(text: string, ...actions: (HTMLElement | null)[]): void {
    this.show(buildElement("div", { class: "cm-stored-block-problem" }, buildElement("span", { text }), actions));
  }

  /** Runs when what is shown now goes. */
  own(ending: () => void): void {
    this.endings.push(ending);
  }

  clear(): void {
    for (const end of this.endings.splice(0)) end();
  }

  destroy(): void {
    this.drawing += 1;
    this.observer.disconnect();
    this.stopFollowing();
    this.clear();
  }

  private rememberHeight(): void {
    const { element, heightKey } = this;
    // While the windows' parts are being resized, heights are those of a moment.
    if (!element.isConnected || element.childElementCount === 0 || document.body.classList.contains("ws-resizing")) {
      return;
    }
    const content = Math.max(...Array.from(element.children, (child) => child.getBoundingClientRect().height));
    if (content < MIN_KNOWN_HEIGHT) return;
    element.style.minHeight = "";
    heights.set(heightKey, Math.ceil(element.getBoundingClientRect().height));
  }

  /** The block itself has the focus after an arrow key led to it. Enter goes on into it, Escape comes back. */
  private handleKey(event: KeyboardEvent): void {
    if (event.defaultPrevented || event.altKey) return;
    if (event.ctrlKey || event.metaKey) {
      this.undoInNote(event);
      return;
    }
    if (event.target === this.element ? this.runKey(event.key) : event.key === "Escape") {
      event.preventDefault();
      event.stopPropagation();
      if (event.target !== this.element) this.element.focus({ preventScroll: true });
    }
  }

  /** What was done to the block is undone with the note's text. Fields, and other notes that it shows, have their own. */
  private undoInNote(event: KeyboardEvent): void {
    const target = event.target as Element;
    if (!/^[zy]$/.test(commandKey(event)) || target.closest("input, textarea, [data-other-notes]")) return;
    if (target.closest('[contenteditable="true"]') !== this.view.contentDOM) return;
    if (!runScopeHandlers(this.view, event, "editor")) return;
    event.preventDefault();
    event.stopPropagation();
  }

  private runKey(key: string): boolean {
    switch (key) {
      case "ArrowUp":
      case "ArrowLeft":
      case "ArrowDown":
      case "ArrowRight":
        leaveBlock(this.view, this.element, key === "ArrowDown" || key === "ArrowRight");
        return true;
      case "Backspace":
      case "Delete":
        return removeBlock(this.view, this.element);
      case "Enter":
        focusableElements(this.element)[0]?.focus();
        return true;
      default:
        return false;
    }
  }
}
