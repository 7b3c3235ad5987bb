import { Compartment, type Extension } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import type { PluginExtensionContext } from "./contracts";

/** An editor as plug-ins know it. */
export interface EditorPane extends PluginExtensionContext {
  readonly noteId: string;
  readonly readOnly: boolean;
}

/** Something that a plug-in adds to one editor. */
export interface PluginExtension {
  readonly extension: Extension;
  /** Tells that the editor can't take it. */
  refuse(error: unknown): void;
}

/** Finds what plug-ins add to note editors. */
export interface EditorExtensionHost {
  /** Gives it to `show`, in order, now and whenever plug-ins change. */
  openPane(pane: EditorPane, show: (extensions: readonly PluginExtension[]) => void): EditorExtensionPane;
}

export interface EditorExtensionPane {
  updateContext(changes: Partial<EditorPane>): void;
  close(): void;
}

let host: EditorExtensionHost | null = null;
const slots = new Set<PluginExtensionSlot>();

export function getEditorExtensionHost(): EditorExtensionHost | null {
  return host;
}

/** Plug-ins come after the first screen: the editors that are open then get theirs as well. */
export function setEditorExtensionHost(next: EditorExtensionHost | null): void {
  host = next;
  for (const slot of slots) slot.connect();
}

/** The place of plug-ins in one editor, after all that is its own. */
export class PluginExtensionSlot {
  private readonly compartment = new Compartment();
  readonly extension: Extension = this.compartment.of([]);
  private pane: EditorExtensionPane | null = null;
  private view: EditorView | null = null;

  constructor(private context: EditorPane | null) {}

  open(view: EditorView): void {
    if (!this.context) return;
    this.view = view;
    slots.add(this);
    this.connect();
  }

  connect(): void {
    this.pane?.close();
    this.pane = (this.context && getEditorExtensionHost()?.openPane(this.context, (all) => this.show(all))) ?? null;
    if (!this.pane) this.show([]);
  }

  updateContext(changes: Partial<EditorPane>): void {
    if (!this.context) return;
    this.context = { ...this.context, ...changes };
    this.pane?.updateContext(changes);
  }

  close(): void {
    slots.delete(this);
    this.pane?.close();
    this.view = null;
  }

  private show(offered: readonly PluginExtension[]): void {
    const { view, compartment } = this;
    if (!view || (offered.length === 0 && isEmpty(compartment.get(view.state)))) return;
    const taken: Extension[] = [];
    for (const { extension, refuse } of offered) {
      try {
        // A state that isn't shown tells whether the editor can take it.
        void view.state.update({ effects: compartment.reconfigure([...taken, extension]) }).state;
        taken.push(extension);
      } catch (error) {
        refuse(error);
      }
    }
    view.dispatch({ effects: compartment.reconfigure(taken) });
  }
}

function isEmpty(extension: Extension | undefined): boolean {
  return extension === undefined || (Array.isArray(extension) && extension.length === 0);
}
