/*
 * Shows a Markdown text as a page and puts an editor in its place when the page is pressed or
 * activate is called. The text comes from an acquired source: its changes flow into page or
 * editor, and edits go back through a SourceWriter unless the editor is bound to the shared text.
 * Work that waits compares its generation with the current one afterwards, so a source that
 * arrives after setTarget or destroy is released instead of shown. What belongs to one target has
 * to be let go before the fields of the next are set.
 */
import { buildElement } from "../../../kit/build-element";
import { claimFocus } from "../../../kit/focus";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import type { PropertyPort } from "../../kit/contracts/property-port";
import type { PropertySource } from "../../kit/property-port";
import { guarded } from "../guarded";
import { openPropertyPort } from "../open-property-port";
import { mountMarkdownPreviewSurface, readSourceText } from "../preview/markdown-preview-surface";
import type {
  EditableMarkdownSurface,
  EditableSource,
  EditableSurfaceOptions,
  LateActivation,
  Point,
  SurfaceEditor,
} from "./contracts";
import { type SavedSource, tellUnsaved } from "./save-notice";
import { SourceWriter } from "./source-writer";

/** What answers a press in a preview itself. */
const PRESSABLE = ".md-wikilink, .md-tag-pill, .md-mention-pill, a, button, input, select, textarea";

/**
 * Checks at run time what a caller without types could get wrong, then hands out a frozen object.
 * Its getters read the surface anew at each call, so they follow a change of target.
 */
export function createEditableMarkdownSurface<Target>(
  container: HTMLElement,
  options: EditableSurfaceOptions<Target>,
): EditableMarkdownSurface<Target> {
  if (!(container instanceof HTMLElement)) throw new TypeError("An editable Markdown surface container is required");
  if (typeof options?.acquire !== "function") {
    throw new TypeError("An editable Markdown surface acquire function is required");
  }
  if (typeof options.createEditor !== "function") {
    throw new TypeError("An editable Markdown surface editor factory is required");
  }
  const surface = new Surface(container, options);
  return Object.freeze<EditableMarkdownSurface<Target>>({
    activate: (point, late) => surface.activate(point, late),
    deactivate: () => surface.deactivate(),
    setTarget: (target, { content = "" } = {}) => surface.setTarget(target, content),
    setReadOnly: (readOnly) => surface.setReadOnly(readOnly === true),
    setContent: (text) => surface.setContent(text),
    getCurrent: () => surface.getCurrent(),
    getEditor: () => surface.mounted?.editor ?? null,
    isEditing: () => surface.isEditing,
    getSource: () => surface.held?.source ?? null,
    destroy: () => surface.destroy(),
  });
}

interface HeldSource {
  readonly source: EditableSource;
  readonly writer: SourceWriter;
  /**
   * Filled while the source is being taken over and run when it is let go. If taking over fails
   * halfway, those collected so far are run.
   */
  readonly endings: (() => void)[];
  /** The editor edits the shared text itself. */
  readonly isBound: boolean;
  /**
   * What the source's authority says, kept apart from isReadOnlyHere: either one is enough to
   * forbid writing, and lifting one leaves the other in force.
   */
  readOnly: boolean;
}

interface MountedEditor {
  readonly editor: SurfaceEditor;
  release(): void;
}

/**
 * Holds the state behind the surface. While isEditing is true no preview is built; on a continuous
 * surface the editor stays mounted when isEditing is false, and is then read-only.
 */
class Surface<Target> {
  isEditing = false;
  held: HeldSource | null = null;
  mounted: MountedEditor | null = null;
  private target: Target;
  private text: string;
  private isReadOnlyHere: boolean;
  private readonly isContinuous: boolean;
  /** What began under another one is undone when it ends. */
  private generation = 0;
  private acquiring = new AbortController();
  /**
   * Doesn't reject: acquire answers null after a failure. So openEditor can wait for it and then
   * just look whether a source is held.
   */
  private acquisition: Promise<EditableSource | null>;
  private activation: Promise<SurfaceEditor | null> = Promise.resolve(null);
  private removePreview = () => {};
  /**
   * Outlives the editor, so that the next one for the same target can start at the old caret. A
   * new target clears it.
   */
  private selection: ReturnType<SurfaceEditor["getSelectionPositions"]> | null = null;
  private destroyed: Promise<void> | null = null;

  constructor(
    private readonly container: HTMLElement,
    private readonly options: EditableSurfaceOptions<Target>,
  ) {
    this.target = options.target;
    this.text = options.content ?? "";
    this.isReadOnlyHere = options.readOnly === true;
    this.isContinuous = options.continuousEditor === true;
    this.showPreview();
    this.acquisition = this.acquire();
  }

  /** Whoever asks again while the editor is on its way gets the same one. */
  activate(point?: Point, late: LateActivation = {}): Promise<SurfaceEditor | null> {
    if (this.destroyed) return Promise.resolve(null);
    if (!this.isEditing) this.activation = this.openEditor(point, late);
    return this.activation;
  }

  private async openEditor(point: Point | undefined, late: LateActivation): Promise<SurfaceEditor | null> {
    const { generation } = this;
    // False once the target has changed or somebody has called deactivate during the wait. The
    // state then belongs to others, and this call must not reset it.
    const isWanted = () => generation === this.generation && this.isEditing;
    this.isEditing = true;
    // With a source at hand nothing is awaited, so the editor stands in the same turn as the press
    // that asked for it.
    if (!this.held) await this.acquisition;
    if (!isWanted() || !this.held || late.isWanted?.() === false) {
      if (isWanted()) this.stopEditing();
      return null;
    }
    // Until here the preview stays, so that nothing blinks.
    let editor: SurfaceEditor | null = null;
    try {
      // An editor may be there already: on a continuous surface, or when activate, deactivate and
      // activate again were all called before the source came and two openings wait for it.
      editor = this.mounted?.editor ?? this.mountEditor();
    } finally {
      // Also runs when mounting throws. Otherwise isEditing would stay true with no editor, and
      // later calls would get the failed activation again.
      if (!editor && isWanted()) this.stopEditing();
    }
    if (!editor) return null;
    this.removePreview();
    this.applyReadOnly();
    const { selection } = this;
    guarded(() => this.options.onEditorActivated?.(editor, this.target));
    guarded(() => {
      if (point) editor.focusAtCoords(point.clientX, point.clientY);
      else {
        // A continuous editor was never taken down and still has its own selection. A new one
        // starts without, so it gets the kept one before the focus.
        if (selection && !this.isContinuous) editor.setSelectionPositions(selection);
        if (late.mayFocus?.() !== false) editor.focus();
      }
    });
    return editor;
  }

  deactivate(): void {
    if (!this.isEditing) return;
    // Comes while isEditing still holds, so that nothing this sets off can put a page beside the
    // editor that is still mounted.
    this.held?.writer.retry();
    this.isEditing = false;
    if (this.isContinuous) {
      this.keepSelection();
      this.applyReadOnly();
      return;
    }
    this.destroyEditor();
    this.showPreview();
  }

  setTarget(target: Target, content: string): Promise<EditableSource | null> {
    if (this.destroyed) return Promise.resolve(null);
    // Runs up to the release of the source before it returns. So the old editor is taken down
    // while target is still the old one, and the selection it leaves behind is cleared below.
    void this.letGo();
    this.target = target;
    this.text = content;
    this.selection = null;
    this.showPreview();
    this.acquisition = this.acquire();
    return this.acquisition;
  }

  setReadOnly(readOnly: boolean): void {
    // Has to be read before the field changes, since applyReadOnly rebuilds the page only when the
    // two answers differ.
    const before = this.isReadOnly();
    this.isReadOnlyHere = readOnly;
    this.applyReadOnly(before);
  }

  setContent(text: string): void {
    this.text = text;
    if (!this.held && !this.isEditing) this.showPreview();
  }

  getCurrent(): unknown {
    return this.held?.source.getCurrent() ?? { body: this.text, revision: null, origin: null, local: null };
  }

  destroy(): Promise<void> {
    // Later calls get the same promise, so the source is released once.
    this.destroyed ??= this.letGo();
    return this.destroyed;
  }

  private stopEditing(): void {
    this.isEditing = false;
    this.showPreview();
  }

  /** Ends everything that belongs to the target. */
  private async letGo(): Promise<void> {
    // Goes up first, so that whatever still waits for the old target finds itself outdated.
    this.generation += 1;
    // The source is still held here, so an edit that the editor reports while it is being
    // destroyed can still be written.
    this.destroyEditor();
    this.isEditing = false;
    this.removePreview();
    this.acquiring.abort();
    const { held } = this;
    // Cleared before the endings run: callbacks of the old source compare themselves with this
    // field and then do nothing.
    this.held = null;
    if (!held) return;
    for (const end of held.endings) guarded(end);
    held.writer.end();
    await held.source.release();
  }

  private async acquire(): Promise<EditableSource | null> {
    const { generation, target, options } = this;
    this.acquiring.abort();
    const acquiring = new AbortController();
    this.acquiring = acquiring;
    try {
      const source = await options.acquire(target, { signal: acquiring.signal });
      if (!source) throw new TypeError("The editable Markdown source is required");
      // The target changed or the surface was destroyed during the wait. Nobody else knows this
      // source, so it has to be released here.
      if (generation !== this.generation) {
        await source.release();
        return null;
      }
      this.hold(source);
      return source;
    } catch (error) {
      // An acquisition that was called off may fail because of that, which is no error to report.
      if (generation === this.generation && !acquiring.signal.aborted) {
        guarded(() => options.onAcquireError?.(error, target));
      }
      return null;
    }
  }

  private hold(source: EditableSource): void {
    const endings: (() => void)[] = [];
    try {
      const text = readSourceText(source) ?? this.text;
      const held: HeldSource = {
        source,
        writer: new SourceWriter(source, text, () => {
          if (held === this.held) this.showPreview();
        }),
        endings,
        isBound: this.bindsSharedText(source),
        readOnly: source.getAuthority?.().readOnly === true,
      };
      // The current text was read above. A first call now would be dropped anyway, since held
      // isn't set yet.
      endings.push(source.subscribe(() => this.followSource(held), { emitCurrent: false }));
      const stop = source.subscribeAuthority?.(({ readOnly }) => {
        const before = this.isReadOnly();
        held.readOnly = readOnly;
        this.applyReadOnly(before);
      });
      if (stop) endings.push(stop);
      if (savesItself(source)) endings.push(tellUnsaved(source, this.options.showsDeletion));
      this.text = text;
      this.held = held;
      // On a continuous surface this mounts the editor. If that throws, the source is given back
      // below and acquire reports the error.
      if (!this.isEditing) this.showPreview();
    } catch (error) {
      this.held = null;
      for (const end of endings) guarded(end);
      void source.release();
      throw error;
    }
  }

  private bindsSharedText(source: EditableSource): boolean {
    if (!source.ytext) return false;
    const { bindYText } = this.options;
    if (bindYText) return bindYText(source, this.target) === true;
    // The shared text is that of the whole note. An editor for a part must not be bound to it by
    // default, or it would show and change the rest too.
    return !source.descriptor || source.descriptor.kind === "whole";
  }

  private followSource(held: HeldSource): void {
    const text = readSourceText(held.source);
    if (text === null || held !== this.held) return;
    // Puts what the source has refused so far into its new text. With "one typed" unsaved and "two
    // written" coming in, both paragraphs are kept.
    this.text = held.writer.join(text);
    const editor = this.mounted?.editor;
    // A page with unsaved text isn't given the source to follow, so it has to be built anew here.
    if (!editor && held.writer.hasUnsaved) this.showPreview();
    // A bound editor gets changes through the shared text itself, and while the writer writes, the
    // change is the echo of what was typed.
    if (!editor || held.isBound || held.writer.isWriting || editor.getContent() === this.text) return;
    // Without suppressOnChange the editor would report this text as an edit, and it would be
    // written back to where it came from.
    guarded(() => editor.setContent(this.text, { suppressOnChange: true, minimalChange: true }));
  }

  private applyReadOnly(before = this.isReadOnly()): void {
    guarded(() => this.mounted?.editor.setReadOnly(this.isReadOnly()));
    // Its tasks can be ticked, or no longer.
    if (before !== this.isReadOnly()) this.showPreview();
  }

  private isReadOnly(): boolean {
    return this.isReadOnlyHere || this.held?.readOnly === true || (this.isContinuous && !this.isEditing);
  }

  private showPreview(): void {
    if (this.destroyed || this.isEditing) return;
    if (this.isContinuous && this.held) {
      // The page goes only when an editor is there, so if none could be mounted the text stays
      // visible.
      if (this.mounted ?? this.mountEditor()) this.removePreview();
      return;
    }
    this.removePreview();
    const { options, target, held } = this;
    const element = options.createPreviewElement?.(target) ?? buildElement("div");
    if (!(element instanceof HTMLElement)) throw new TypeError("createPreviewElement must return an HTMLElement");
    this.container.append(element);
    const report = (text: string) => guarded(() => options.onPreviewContent?.(element, text, target));
    report(this.text);
    const { previewOptions } = options;
    const given = typeof previewOptions === "function" ? previewOptions(target, held?.source ?? null) : previewOptions;
    const mount = options.mountPreview ?? mountMarkdownPreviewSurface;
    const preview = mount(element, {
      ...given,
      data: options.data,
      readOnly: this.isReadOnly(),
      content: this.text,
      // What the source refused shows all the same.
      contentSource: held?.writer.hasUnsaved ? null : (held?.source ?? null),
      onRendered: (result) => {
        report(result.content);
        given?.onRendered?.(result);
      },
    });
    const press = (event: MouseEvent) => this.pressPreview(event);
    element.addEventListener("mousedown", press);
    // Puts an empty function in its own place first, so that a second call finds nothing left to
    // remove.
    this.removePreview = () => {
      this.removePreview = () => {};
      element.removeEventListener("mousedown", press);
      guarded(() => preview?.destroy());
      element.remove();
    };
  }

  private pressPreview(event: MouseEvent): void {
    // The listener sits on the outer element, so whatever lies inside has had the press before and
    // may have prevented its default.
    if (this.destroyed || this.isEditing || event.defaultPrevented) return;
    if (event.target instanceof Element && event.target.closest(PRESSABLE)) return;
    event.preventDefault();
    // What was to get the keys before no longer does.
    claimFocus();
    const { clientX, clientY } = event;
    if (this.options.onPreviewActivate?.(this.target, { clientX, clientY }) === true) return;
    void this.activate({ clientX, clientY });
  }

  /**
   * Builds the property port, the columns controller and then the editor that uses both. If the
   * editor fails or is outdated, the other two are released again.
   */
  private mountEditor(): SurfaceEditor | null {
    const { held, target, options, container } = this;
    if (!held) return null;
    const { source, writer, isBound } = held;
    const { generation } = this;
    const propertyPort = createPort(options.data, source);
    let columnsController: ReturnType<NonNullable<typeof options.createColumnsController>> = null;
    guarded(() => {
      columnsController = options.createColumnsController?.({ source, target, propertyPort }) ?? null;
    });
    // The controller was given the port, so it goes first.
    const release = () => {
      guarded(() => columnsController?.destroy?.());
      guarded(() => propertyPort?.release());
    };
    let editor: SurfaceEditor;
    try {
      editor = options.createEditor({
        container,
        target,
        source,
        propertyPort,
        columnsController,
        content: this.text,
        ...(isBound && source.ytext && { ytext: source.ytext }),
        readOnly: this.isReadOnly(),
        continuous: this.isContinuous,
        onChange: (text) => {
          // A bound editor has already changed the shared text, and writing here would apply the
          // edit a second time. A late report for a source that was let go is dropped.
          if (isBound || this.isReadOnly() || held !== this.held) return;
          this.text = text;
          writer.write(text);
        },
      });
    } catch (error) {
      release();
      throw error;
    }
    // Code called while the editor was made may have changed the target or destroyed the surface.
    // Such an editor must not be mounted.
    if (generation !== this.generation) {
      guarded(() => editor.destroy());
      release();
      return null;
    }
    this.mounted = { editor, release };
    this.applyReadOnly();
    guarded(() => options.onEditorMounted?.(editor, target));
    return editor;
  }

  private destroyEditor(): void {
    const { mounted, target } = this;
    if (!mounted) return;
    // Reads the selection from the mounted editor, so it has to come before the field is cleared.
    // That in turn precedes destroy, so that changes arriving meanwhile find no editor.
    this.keepSelection();
    this.mounted = null;
    guarded(() => mounted.editor.destroy());
    mounted.release();
    guarded(() => this.options.onEditorDestroyed?.(mounted.editor, target));
  }

  private keepSelection(): void {
    guarded(() => {
      const selection = this.mounted?.editor.getSelectionPositions();
      // Positions that aren't whole numbers are ignored, and the selection kept before stays.
      if (selection && Number.isSafeInteger(selection.anchor) && Number.isSafeInteger(selection.head)) {
        this.selection = selection;
      }
    });
  }
}

/** An open note does, in contrast to a part of one. */
function savesItself(source: EditableSource): source is EditableSource & SavedSource {
  return Boolean(source.subscribePersistence && source.getPersistence && source.flushPersistence);
}

function createPort(vault: VaultDataLayer | null, source: EditableSource): PropertyPort | null {
  if (!vault) return null;
  // A source's own way to make a port goes first. One that has none and can't give a snapshot of
  // properties gets null, as after a failure, and the editor is mounted without a port.
  try {
    if (source.createPropertyPort) return source.createPropertyPort(vault);
    return "getPropertySnapshot" in source ? openPropertyPort(vault, source as unknown as PropertySource) : null;
  } catch {
    return null;
  }
}
