import { nextTurn } from "../../../shared/fs/next-turn";
import type { EditorPane } from "../../../ui/editor/pane/contracts";
import { buildElement } from "../../../ui/kit/build-element";
import type { NoteView } from "../../../ui/mindmap/contracts/view-state";
import type { OpenedMap, OpenMapPorts } from "../../../ui/mindmap/host/open-map";
import type { MindmapPaneState } from "./pane-state";
import type { MindmapHost } from "./view-controller";
import "./mindmap-pane.css";

/** On the note's page while the map has its place. */
const MAP_CLASS = "editor-pane-main--map";

export interface MindmapPaneHostOptions extends Omit<OpenMapPorts, "host" | "state" | "signal"> {
  /** The note's page, in which the map takes the place of all but what the note has to say. */
  readonly textHost: HTMLElement;
  readonly editorPane: Pick<EditorPane, "focus">;
  readonly state: MindmapPaneState;
  readonly onModeChange: (mode: "text" | "mindmap") => void;
  /** Loads what draws maps, and opens the note as one. */
  readonly openMap: (ports: OpenMapPorts) => Promise<OpenedMap | null>;
}

/** The place of a note's map. The map is opened when it is first looked at, and then stays open beside the text. */
export class MindmapPaneHost implements MindmapHost {
  readonly ready: MindmapHost["ready"];
  private readonly loaded: MindmapHost["ready"];
  private readonly element = buildElement("div", { class: "mindmap-pane-host", hidden: true });
  /** Where the text was read when the map took its place. */
  private scrollTop = 0;
  private readonly closing = new AbortController();
  private mode: "text" | "mindmap" = "text";
  private changes = 0;
  private mayRestore = true;
  private opening: Promise<OpenedMap | null> | null = null;
  private map: OpenedMap | null = null;

  constructor(private readonly options: MindmapPaneHostOptions) {
    options.textHost.append(this.element);
    this.loaded = this.load();
    this.ready = this.restore();
  }

  getMode(): "text" | "mindmap" {
    return this.mode;
  }

  cancelPendingRestore(): void {
    this.mayRestore = false;
  }

  async setMode(
    mode: "text" | "mindmap",
    { persist, focus }: { readonly persist: boolean; readonly focus: boolean },
  ): Promise<"text" | "mindmap"> {
    this.changes += 1;
    const change = this.changes;
    if (mode === "mindmap") this.map = await this.open();
    if (this.closing.signal.aborted || change !== this.changes) return this.mode;
    this.mode = mode;
    this.show(focus);
    this.options.onModeChange(mode);
    if (persist) void this.persistMode(mode);
    return mode;
  }

  async persistMode(mode: NoteView): Promise<boolean> {
    if (this.closing.signal.aborted) return false;
    await this.options.state.update({ mode });
    return true;
  }

  /** Gives the keys to the map. */
  focus(): boolean {
    this.map?.focus();
    return true;
  }

  destroy(): void {
    if (this.closing.signal.aborted) return;
    // Its note is let go by the signal, and it listens to the note until then.
    this.map?.dispose();
    this.closing.abort();
    void this.options.state.close();
    this.element.remove();
  }

  private async restore(): MindmapHost["ready"] {
    const state = await this.loaded;
    if (state?.mode === "mindmap" && this.mayRestore && this.changes === 0) {
      // The text would show for a moment, and then make way.
      this.hideText();
      await this.setMode("mindmap", { persist: false, focus: false }).catch((error: unknown) => {
        console.error("The stored mind map could not be shown:", error);
      });
      this.options.textHost.classList.toggle(MAP_CLASS, this.mode === "mindmap");
    }
    return state;
  }

  private async load(): Promise<{ readonly mode: NoteView } | null> {
    const state = await this.options.state.load();
    return this.closing.signal.aborted ? null : state;
  }

  /** Several requests share one opening. After a failure, the next request tries again. */
  private open(): Promise<OpenedMap | null> {
    const { signal } = this.closing;
    // A map that opened before its positions are known would take them for none.
    const open = () => this.options.openMap({ ...this.options, host: this.element, signal });
    this.opening ??= this.loaded.then(open).then(
      async (map) => {
        // To open a map and to draw it are two things for the window.
        await nextTurn();
        if (!this.closing.signal.aborted) return map;
        map?.dispose();
        return null;
      },
      (error: unknown) => {
        this.opening = null;
        throw error;
      },
    );
    return this.opening;
  }

  private hideText(): void {
    const { textHost } = this.options;
    if (textHost.classList.contains(MAP_CLASS)) return;
    this.scrollTop = textHost.scrollTop;
    textHost.classList.add(MAP_CLASS);
  }

  private show(focus: boolean): void {
    const { textHost, editorPane } = this.options;
    const isMap = this.mode === "mindmap";
    // A note that opens as a map has given the keys to its text already.
    const takesFocus = focus || (isMap && textHost.contains(document.activeElement));
    const returns = !isMap && textHost.classList.contains(MAP_CLASS);
    if (isMap) this.hideText();
    else textHost.classList.remove(MAP_CLASS);
    this.element.hidden = !isMap;
    if (returns) textHost.scrollTop = this.scrollTop;
    this.map?.setShown(isMap);
    // The map is drawn by the next frame.
    if (takesFocus && isMap) requestAnimationFrame(() => this.map?.focus());
    else if (takesFocus) editorPane.focus();
  }
}
