import { type ChangeSet, EditorState, type Extension, Prec, Transaction } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { hasOpenKeyLayer } from "../../kit/key-layers";
import { TypingClock } from "../../kit/while-typing";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { routeKeyToMenus } from "../kit/autocomplete/menu-host";
import { linkPreviews, pressesInText } from "../kit/interactions/interaction-extensions";
import { inlineEditorExtensions } from "../kit/nested-editors";
import { editorLinkPolicy, editorPropertyPort, editorSourceNoteId, editorTagInputMode } from "../kit/state-values";
import { endsTag } from "../kit/tag-list";
import { editSharedText } from "../note-editor/shared-text";
import type { PropertyEdit, PropertyEditOptions, PropertyEditorHost, PropertyEditorHostOptions } from "./contracts";
import { openFieldLayer } from "./field-layer";
import { commitFocusedControl, followValueEditor } from "./focused-control";
import "./property-editor.css";

/** Surfaces that an editor opens beside itself. It isn't left while the focus is in one. */
const OWN_SURFACES = ".kit-popover, .quimbel-color-picker, .cm-tooltip";

/**
 * The one small editor of a surface. It stands in whichever value is being edited, so that hundreds of values cost
 * no editor. The note editor must have been loaded.
 */
export function createPropertyEditorHost(options: PropertyEditorHostOptions): PropertyEditorHost {
  return new EditorHost(options);
}

/** What is being edited now. */
interface ActiveEdit {
  readonly target: HTMLElement;
  readonly options: PropertyEditOptions;
  readonly view: EditorView;
  readonly leaveKeys: () => void;
  /** The text that was committed last. */
  committed: string;
  /** The text with the last tag that was entered whole, by a blank or a choice. */
  entered: string | null;
  readonly clock: TypingClock;
}

class EditorHost implements PropertyEditorHost {
  private active: ActiveEdit | null = null;
  private isDestroyed = false;
  private readonly listeners = new AbortController();
  private readonly leaveWindow = followValueEditor(() => this.flush());

  constructor(private readonly options: PropertyEditorHostOptions) {
    const { signal } = this.listeners;
    const keep = () => document.visibilityState === "hidden" && this.flush();
    document.addEventListener("visibilitychange", keep, { signal });
    // Before the sessions of notes save, and before the vault ends.
    window.addEventListener("pagehide", () => this.flush(), { capture: true, signal });
  }

  get vault(): VaultDataLayer | null {
    return this.options.vault;
  }

  attach(target: HTMLElement, options: PropertyEditOptions): PropertyEdit {
    if (this.isDestroyed) throw new Error("PropertyEditorHost is destroyed");
    this.detach();
    const text = options.ytext ? options.ytext.toString() : (options.value ?? "");
    const view = new EditorView({
      parent: target,
      state: EditorState.create({
        doc: text,
        selection: { anchor: text.length },
        extensions: this.extensionsFor(options),
      }),
    });
    const leaveLayer = hasOpenKeyLayer() ? openFieldLayer(target, target) : () => {};
    const takeTab = (event: KeyboardEvent) => this.takeTab(event);
    target.addEventListener("keydown", takeTab, true);
    const edit: ActiveEdit = {
      target,
      options,
      view,
      leaveKeys() {
        leaveLayer();
        target.removeEventListener("keydown", takeTab, true);
      },
      // The editor has its own line ends.
      committed: view.state.doc.toString(),
      entered: null,
      clock: new TypingClock(() => this.handOver(edit)),
    };
    this.active = edit;
    placeCaret(view, options);
    const host = this;
    return {
      get value() {
        return view.state.doc.toString();
      },
      focusRange: (from, to) => selectRange(view, from, to),
      detach(ending) {
        if (host.active === edit) host.detach(ending);
      },
    };
  }

  detach({ commit = true }: { readonly commit?: boolean } = {}): void {
    const edit = this.active;
    if (!edit) return;
    if (commit) this.flush();
    else tell(edit.options.onCancel);
    // What was called may have moved on already.
    if (this.active === edit) this.tearDown(edit);
  }

  flush(): void {
    commitFocusedControl();
    if (this.active) this.handOver(this.active);
  }

  isActive(target: HTMLElement): boolean {
    return this.active?.target === target;
  }

  destroy(): void {
    commitFocusedControl();
    this.detach();
    this.isDestroyed = true;
    this.leaveWindow();
    this.listeners.abort();
  }

  private handOver(edit: ActiveEdit): void {
    edit.clock.stop();
    const text = edit.view.state.doc.toString();
    if (edit.options.ytext || text === edit.committed) return;
    edit.committed = text;
    tell(() => edit.options.onCommit(text));
  }

  private tearDown(edit: ActiveEdit): void {
    edit.clock.stop();
    this.active = null;
    edit.leaveKeys();
    edit.view.destroy();
    tell(edit.options.onDetached);
  }

  /** Ends an edit by a key. The keyboard goes back to the field that it came from. */
  private endByKey(edit: ActiveEdit, commit: boolean): void {
    const field = edit.target.closest<HTMLElement>('[tabindex="0"]');
    const { view, entered } = edit;
    // Tags that were entered stay. Only the one goes that was still being typed.
    const keepsEntered = !commit && entered !== null;
    if (keepsEntered) view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: entered } });
    this.detach({ commit: commit || keepsEntered });
    if (document.activeElement === document.body) field?.focus();
  }

  private extensionsFor(options: PropertyEditOptions): Extension {
    const { singleLine = false, blockMarkdown = false, ytext, label = "Value" } = options;
    const linkPolicy = this.options.linkPolicy ?? null;
    const editOf = (view: EditorView) => (this.active?.view === view ? this.active : null);
    return [
      inlineEditorExtensions({
        vault: this.vault,
        linkPolicy,
        blockMarkdown,
        hasOwnHistory: Boolean(ytext),
        // After the menus of the text, before its commands.
        keys: Prec.high(
          EditorView.domEventHandlers({
            keydown: (event, view) => {
              const edit = editOf(view);
              return edit !== null && !event.isComposing && !view.composing && this.takeKey(event, edit);
            },
          }),
        ),
      }),
      ytext ? [EditorState.lineSeparator.of("\n"), editSharedText(ytext)] : [],
      pressesInText(null),
      linkPreviews(this.options.onHoverWikilink),
      editorLinkPolicy.of(linkPolicy),
      editorSourceNoteId.of(options.sourceNoteId || null),
      editorPropertyPort.of(options.propertyPort ?? this.options.propertyPort ?? null),
      editorTagInputMode.of(options.tagInputMode ?? false),
      EditorView.editorAttributes.of({ class: "prop-editor" }),
      EditorView.contentAttributes.of({
        "aria-label": label,
        "aria-multiline": String(!singleLine),
        spellcheck: "true",
      }),
      singleLine ? oneLine : [],
      EditorView.updateListener.of(({ docChanged, changes, view, state }) => {
        const edit = docChanged ? editOf(view) : null;
        if (!edit) return;
        options.onChange?.(state.doc.toString());
        if (ytext) return;
        // Half a tag would be another one, so tags wait for a pause.
        if (options.tagInputMode) edit.clock.stop();
        if (options.tagInputMode && insertsText(changes) && endsTag(state.sliceDoc(0, state.selection.main.head))) {
          edit.entered = state.doc.toString();
        }
        edit.clock.typed();
      }),
      EditorView.domEventHandlers({
        blur: (_, view) => {
          setTimeout(() => {
            const edit = editOf(view);
            const focused = document.activeElement;
            if (edit && !view.dom.contains(focused) && !focused?.closest(OWN_SURFACES)) this.detach();
          });
        },
      }),
    ];
  }

  /** In a single line Tab goes on to the next field. The editor would indent the text, so it never hears of it. */
  private takeTab(event: KeyboardEvent): void {
    const edit = this.active;
    if (event.key !== "Tab" || event.isComposing || !edit?.options.singleLine) return;
    event.stopPropagation();
    if (routeKeyToMenus(edit.view, event) || edit.options.onTab?.(event, edit.view)) event.preventDefault();
  }

  private takeKey(event: KeyboardEvent, edit: ActiveEdit): boolean {
    const { singleLine = false, onEnter } = edit.options;
    const isEnter = event.key === "Enter" && !event.shiftKey && singleLine;
    if (!isEnter && event.key !== "Escape") return false;
    // Whatever holds the field has its own use for these keys.
    event.stopPropagation();
    if (isEnter && onEnter?.(event, edit.view)) return true;
    this.endByKey(edit, isEnter);
    return true;
  }
}

/** Whatever a key or a command tries, a person adds no line. Text that came with several keeps them. */
const oneLine: Extension = [
  EditorView.clipboardInputFilter.of((text) => text.trim().replace(/(?<!\s)\s*\n\s*/g, " ")),
  EditorState.transactionFilter.of((transaction) => {
    const isOwn = transaction.docChanged && transaction.annotation(Transaction.userEvent) !== undefined;
    return isOwn && transaction.newDoc.lines > transaction.startState.doc.lines ? [] : transaction;
  }),
];

function insertsText(changes: ChangeSet): boolean {
  let inserts = false;
  changes.iterChanges((_from, _to, _fromNow, _toNow, inserted) => {
    inserts ||= inserted.length > 0;
  });
  return inserts;
}

function placeCaret(view: EditorView, { selectionRange, caretCoords }: PropertyEditOptions): void {
  if (selectionRange) {
    selectRange(view, selectionRange.from, selectionRange.to);
    return;
  }
  const position = caretCoords ? view.posAtCoords(caretCoords) : null;
  if (position !== null) view.dispatch({ selection: { anchor: position } });
  view.focus();
}

function selectRange(view: EditorView, from: number, to = from): void {
  const { length } = view.state.doc;
  const anchor = Math.max(0, Math.min(from, length));
  view.dispatch({ selection: { anchor, head: Math.max(anchor, Math.min(to, length)) }, scrollIntoView: true });
  view.focus();
}

/** A page that fails to take a text must not leave the editor half open. */
function tell(listener: (() => void) | undefined): void {
  try {
    listener?.();
  } catch (error) {
    console.error("[properties] an edited value could not be handed over:", error);
  }
}

export interface InlineCellCallbacks
  extends Pick<
    PropertyEditOptions,
    "onCommit" | "onCancel" | "onEnter" | "onTab" | "onDetached" | "sourceNoteId" | "propertyPort" | "label"
  > {}

/** Edits the text of a table cell or of a block in a note's header. The press that began it places the caret. */
export function attachInlineCellEditor(
  host: PropertyEditorHost,
  value: string,
  cell: HTMLElement,
  callbacks: InlineCellCallbacks,
  press?: MouseEvent | null,
  options: Pick<PropertyEditOptions, "singleLine" | "blockMarkdown" | "tagInputMode"> = {},
): PropertyEdit {
  cell.classList.add("quimbel-inline-cell-cm");
  return host.attach(cell, {
    singleLine: true,
    ...options,
    ...callbacks,
    value,
    ...(press && { caretCoords: { x: press.clientX, y: press.clientY } }),
  });
}
