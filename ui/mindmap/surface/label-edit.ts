import { messageOf } from "../../../shared/error-message";
import { commandKey } from "../../kit/command-key";
import { blankBehind } from "../../note-session/merge-bodies";
import type { MindmapController } from "../contracts/controller";
import { ANCHOR_PREFIX } from "../contracts/ids";
import type { MindmapHeadingNode } from "../contracts/layout";
import type { LabelBinding, LabelEditorSurface, MindmapSurfaceProps } from "../contracts/surface";
import { type HeadingLine, joinHeadingLine, splitHeadingLine } from "./label-text";
import { NodeEditor } from "./node-editor";

/** What a key in a label leads to, once the edit has ended. */
export type LabelAction = "child" | "text" | "indent" | "outdent";

export interface LabelEnding {
  readonly refocus: boolean;
  readonly action?: LabelAction;
}

export interface LabelEditPorts
  extends Pick<MindmapSurfaceProps, "vault" | "noteId" | "onBindLabel" | "onEnsureAnchor"> {
  readonly controller: MindmapController;
  /** The edit is about to end: a heading that got no name goes with it. */
  readonly onEnding: () => void;
  /** The edit is over, whoever ended it. `refocus` tells that the keys belong to the heading again. */
  readonly onEnd: (ending: LabelEnding) => void;
  /** The heading can't be written, and the person should know. */
  readonly onFailure: (message: string) => void;
  /** What was typed is not in the note, and may be nowhere else. */
  readonly onUnwritten: (text: string, reason: string) => void;
}

const GONE = "The heading can't be found in the note any more.";

const EMPTY_LINE: HeadingLine = { before: "", label: "", after: "" };

/**
 * One edit of a heading's label, from the first key to the last. What is typed stands in the note at once; what is typed
 * before the note is ready is written as soon as it is.
 */
export class LabelEdit implements LabelEditorSurface {
  private id: string;
  private blockId: string | null;
  private line: HeadingLine = EMPTY_LINE;
  private label: string;
  private hasTyped = false;
  private hasTypedEarly = false;
  private editor: NodeEditor | null = null;
  private binding: LabelBinding | null = null;
  private isOver = false;
  /** How the edit ends once the note has what was typed early. */
  private lateEnding: LabelEnding | null = null;
  private readonly listeners = new Set<(text: string) => void>();

  constructor(
    private readonly heading: MindmapHeadingNode,
    private readonly ports: LabelEditPorts,
  ) {
    this.id = heading.id;
    this.blockId = heading.blockId;
    this.label = heading.label;
    void this.bind();
  }

  /** A heading gets another id with its first anchor, and stays the one that is edited. */
  matches(node: { readonly id: string; readonly key: string; readonly blockId?: string | null }): boolean {
    if (node.id === this.id) return true;
    return this.blockId === null ? node.key === this.heading.key : node.blockId === this.blockId;
  }

  /** Shows the editor in an element. It moves along when the heading is drawn anew. */
  mount(element: HTMLElement): void {
    if (this.isOver) return;
    if (this.editor) element.append(this.editor.view.dom);
    this.editor ??= new NodeEditor({
      parent: element,
      text: this.label,
      name: "Heading",
      vault: this.ports.vault,
      noteId: this.ports.noteId,
      onText: (text) => this.hearText(text),
      onKey: (event) => this.hearKey(event),
      onLeave: () => this.end({ refocus: false }),
    });
    this.editor.focus();
  }

  /** Ends the edit, once what was typed is in the note. */
  end(ending: LabelEnding): void {
    if (this.isOver) return;
    if (this.hasTypedEarly) {
      this.lateEnding ??= ending;
      return;
    }
    this.isOver = true;
    this.ports.onEnding();
    this.binding?.destroy();
    this.binding = null;
    this.ports.controller.endLabelEdit();
    this.ports.onEnd(ending);
    this.editor?.destroy();
    this.editor = null;
  }

  getText(): string {
    return joinHeadingLine(this.line, this.label);
  }

  setText(text: string, { readOnly }: { readonly readOnly?: boolean } = {}): void {
    if (readOnly !== undefined) this.editor?.setReadOnly(readOnly);
    this.line = splitHeadingLine(text);
    if (this.hasTypedEarly) return;
    const { label } = this.line;
    this.label = label + blankBehind(label, this.label);
    this.editor?.setText(this.label);
  }

  onTextChange(listener: (text: string) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private async bind(): Promise<void> {
    const { noteId, controller, onBindLabel, onEnsureAnchor, onFailure } = this.ports;
    try {
      this.blockId ??= (await onEnsureAnchor?.(this.heading)) || null;
      if (this.isOver) return;
      if (!this.blockId || !onBindLabel) throw new Error(GONE);
      this.id = this.heading.blockId ? this.heading.id : ANCHOR_PREFIX + this.blockId;
      const begun = controller.beginLabelEdit(this.id);
      if (begun.status === "failed") throw new Error("The note can't be changed now.");
      const binding = await onBindLabel({
        noteId,
        blockId: this.blockId,
        mode: "block",
        surface: this,
        origin: begun.origin,
        onLost: () => {
          this.editor?.setReadOnly(true);
          // The map's own undo has closed the edit's step before it takes the heading away.
          if (controller.getSnapshot().labelEdit) this.tellLoss(GONE);
          this.end({ refocus: this.editor?.view.hasFocus ?? false });
        },
        onRefused: ({ text }) => onFailure(`The note didn't take this text: ${splitHeadingLine(text).label}`),
      });
      if (this.isOver) binding?.destroy();
      else if (!binding) throw new Error(GONE);
      else this.connect(binding);
    } catch (error) {
      if (this.isOver) return;
      this.hasTypedEarly = false;
      this.tellLoss(messageOf(error));
      this.end({ refocus: true });
    }
  }

  private tellLoss(reason: string): void {
    if (this.hasTyped && this.label.trim() !== "") this.ports.onUnwritten(this.label, reason);
    else this.ports.onFailure(reason);
  }

  private connect(binding: LabelBinding): void {
    this.binding = binding;
    if (!this.hasTypedEarly) return;
    this.hasTypedEarly = false;
    this.write();
    if (this.lateEnding) this.end(this.lateEnding);
  }

  private hearText(text: string): void {
    this.label = text;
    this.hasTyped = true;
    if (this.binding) this.write();
    else this.hasTypedEarly = true;
  }

  private write(): void {
    // Undo has closed the step that the typing belonged to: what comes now is another.
    if (!this.ports.controller.getSnapshot().labelEdit) this.ports.controller.beginLabelEdit(this.id);
    const text = this.getText();
    for (const listener of this.listeners) listener(text);
  }

  private hearKey(event: KeyboardEvent): boolean {
    const { key, shiftKey, altKey } = event;
    const take = (work: () => void) => {
      event.preventDefault();
      event.stopPropagation();
      work();
      return true;
    };
    const isCommand = event.ctrlKey || event.metaKey;
    if (isCommand && commandKey(event) === "z") return take(() => this.step(shiftKey ? "redo" : "undo"));
    if (isCommand && commandKey(event) === "y") return take(() => this.step("redo"));
    if (isCommand) return false;
    switch (key) {
      case "Enter": {
        if (event.repeat) return take(() => {});
        const action = shiftKey ? "child" : altKey ? "text" : undefined;
        const isNamed = this.label.trim() !== "";
        return take(() => this.end({ refocus: true, ...(isNamed && action && { action }) }));
      }
      case "Tab":
        return take(() => this.end({ refocus: true, action: shiftKey ? "outdent" : "indent" }));
      case "Escape":
        return take(() => this.end({ refocus: true }));
      case "ArrowUp":
      case "ArrowDown":
        return altKey && take(() => {});
      default:
        // The map must not take the heading away while a letter of it is deleted. Keys with Alt are the window's.
        if (!altKey || key.length > 1) event.stopPropagation();
        return false;
    }
  }

  /** The map's own undo: it closes the label's step first, or that step couldn't be undone any more. */
  private step(direction: "undo" | "redo"): void {
    this.ports.controller[direction]();
  }
}
