import type { EditorPane } from "../../../ui/editor/pane/contracts";
import { NOTE_VIEWS, type NoteView } from "../../../ui/mindmap/contracts/view-state";

/** What shows a note as a map, in the place of its text. */
export interface MindmapHost {
  /** Settles once the stored view is known, and shown if it is the map; null when nothing is known. */
  readonly ready: Promise<{ readonly mode: NoteView } | null>;
  getMode(): "text" | "mindmap";
  /** Settles with the mode that is shown then. Rejects when the map can't be opened. */
  setMode(
    mode: "text" | "mindmap",
    options: { readonly persist: boolean; readonly focus: boolean },
  ): Promise<"text" | "mindmap">;
  persistMode(mode: NoteView): Promise<boolean>;
  /** From now on the stored view isn't restored any more. */
  cancelPendingRestore(): void;
}

export interface SwitchOptions {
  /** Remembers the view for this note. True unless given. */
  readonly persist?: boolean;
  /** True unless given. */
  readonly focus?: boolean;
}

type ViewedPane = Pick<EditorPane, "setOutlinePresentation" | "canPresentOutline" | "whenCompositionEnded" | "focus">;

export interface PaneViewOptions {
  readonly editorPane: ViewedPane;
  readonly mindmapHost?: MindmapHost;
  /** Settles once the text is open: it can't be an outline before. */
  readonly whenEditorOpens?: () => Promise<unknown>;
  readonly isOutlineAvailable?: () => boolean;
  readonly onModeChange?: (mode: NoteView) => void;
  readonly onError?: (error: unknown) => void;
}

export function createPaneViewController(options: PaneViewOptions): PaneViewController {
  return new PaneViewController(options);
}

/** Switches a note between its views. Of several requests, only the last one counts. */
export class PaneViewController {
  /** Settles with the view that is shown once the stored one is restored. */
  readonly ready: Promise<NoteView>;
  private mode: NoteView = "text";
  private target: NoteView = "text";
  private switches = 0;
  private hostSwitches = 0;
  private isHostShown = false;
  private isDestroyed = false;
  private switching = new AbortController();

  constructor(private readonly options: PaneViewOptions) {
    this.ready = this.restore();
  }

  getMode(): NoteView {
    return this.mode;
  }

  getAvailableModes(): readonly NoteView[] {
    const { editorPane, mindmapHost, isOutlineAvailable } = this.options;
    const hasOutline = (isOutlineAvailable?.() ?? true) && editorPane.canPresentOutline();
    return NOTE_VIEWS.filter((mode) => mode === "text" || (mode === "outline" ? hasOutline : mindmapHost));
  }

  async setMode(requested: NoteView, { persist = true, focus = true }: SwitchOptions = {}): Promise<NoteView> {
    if (this.isDestroyed) return this.mode;
    const { editorPane, mindmapHost, onModeChange, onError } = this.options;
    mindmapHost?.cancelPendingRestore();
    this.switching.abort();
    this.switching = new AbortController();
    this.switches += 1;
    const number = this.switches;
    const isStale = () => this.isDestroyed || number !== this.switches;
    const mode = this.getAvailableModes().includes(requested) ? requested : "text";
    this.target = mode;
    // A word that an input method still composes would be cut off.
    await editorPane.whenCompositionEnded(this.switching.signal);
    if (isStale()) return this.mode;
    try {
      if (mode === "mindmap") {
        editorPane.setOutlinePresentation(false);
        await this.switchHost("mindmap", focus);
        if (isStale()) return this.mode;
      } else {
        if (this.isHostShown || this.mode === "mindmap" || mindmapHost?.getMode() === "mindmap") {
          await this.switchHost("text", false);
          if (isStale()) return this.mode;
        }
        editorPane.setOutlinePresentation(mode === "outline");
        if (focus) editorPane.focus();
      }
    } catch (error) {
      if (isStale()) return this.mode;
      this.target = this.mode;
      editorPane.setOutlinePresentation(this.mode === "outline");
      onError?.(error);
      return this.mode;
    }
    const hasChanged = mode !== this.mode;
    this.mode = mode;
    if (persist) mindmapHost?.persistMode(mode).catch(() => {});
    if (hasChanged) onModeChange?.(mode);
    return mode;
  }

  cycle(options?: SwitchOptions): Promise<NoteView> {
    const modes = this.getAvailableModes();
    return this.setMode(modes[(modes.indexOf(this.target) + 1) % modes.length]!, options);
  }

  /** The host has changed its mode by itself, as when it restores the stored one. */
  hostModeChanged(mode: "text" | "mindmap"): void {
    if (this.isDestroyed || this.hostSwitches > 0) return;
    if ((mode === "mindmap") === (this.mode === "mindmap")) return;
    if (mode === "mindmap") this.options.editorPane.setOutlinePresentation(false);
    this.isHostShown = mode === "mindmap";
    this.mode = mode;
    this.target = mode;
    this.options.onModeChange?.(mode);
  }

  /** Whether the map is shown, or about to be. */
  isTextHidden(): boolean {
    return this.target === "mindmap" || this.mode === "mindmap";
  }

  /** Leaves the map, which has no lines, before the text is scrolled to one. */
  async prepareForLineNavigation(): Promise<NoteView> {
    if (!this.isTextHidden()) return this.mode;
    return this.setMode(this.mode === "outline" ? "outline" : "text", { persist: false, focus: false });
  }

  destroy(): void {
    this.isDestroyed = true;
    this.switching.abort();
  }

  private async switchHost(mode: "text" | "mindmap", focus: boolean): Promise<void> {
    this.isHostShown = mode === "mindmap";
    this.hostSwitches += 1;
    try {
      await this.options.mindmapHost?.setMode(mode, { persist: false, focus });
    } finally {
      this.hostSwitches -= 1;
    }
  }

  private async restore(): Promise<NoteView> {
    const stored = await this.options.mindmapHost?.ready.catch(() => null);
    if (stored?.mode === "outline") await this.options.whenEditorOpens?.();
    if (this.switches === 0 && stored?.mode === "outline" && this.mode === "text") {
      await this.setMode("outline", { persist: false, focus: false });
    }
    return this.mode;
  }
}
