import { WidgetType } from "@codemirror/view";
import { buildElement } from "../../kit/build-element";
import type { LinkData } from "../kit/preview/ports";
import { createTaskLinkToggle, type LinkedTask } from "../kit/preview/task-links";

export interface WikilinkLabel {
  readonly target: string;
  /** The target without its heading or block. */
  readonly name: string;
  readonly label: string;
  readonly kind: "note" | "heading" | "block";
  readonly block?: string;
  readonly heading?: string;
  readonly noteId?: string;
  readonly unresolved?: boolean;
  readonly task?: LinkedTask | null;
  /** Nobody writes there, so Tab goes to the link. */
  readonly isRead?: boolean;
}

/** A link shown by its label. The editor's click routing reads its data attributes. */
export class WikilinkLabelWidget extends WidgetType {
  readonly target: string;
  readonly name: string;
  readonly label: string;
  readonly kind: WikilinkLabel["kind"];
  readonly block: string;
  readonly heading: string;
  readonly noteId: string;
  readonly unresolved: boolean;
  readonly task: LinkedTask | null;
  readonly isRead: boolean;

  constructor(
    link: WikilinkLabel,
    private readonly vault: LinkData | null,
  ) {
    super();
    this.target = link.target;
    this.name = link.name;
    this.label = link.label;
    this.kind = link.kind;
    // Absent values get one fixed default each, so `eq` sees a missing block and an empty one as
    // the same.
    this.block = link.block ?? "";
    this.heading = link.heading ?? "";
    this.noteId = link.noteId ?? "";
    this.unresolved = link.unresolved ?? false;
    this.task = link.task ?? null;
    this.isRead = link.isRead ?? false;
  }

  /**
   * When this is true, CodeMirror may keep the old DOM, so a visible change must show up in one of
   * these fields. A link without a task yields undefined for `complete`, which differs from false,
   * so gaining an open task also redraws it.
   */
  override eq(other: WikilinkLabelWidget): boolean {
    return (
      this.target === other.target &&
      this.label === other.label &&
      this.kind === other.kind &&
      this.block === other.block &&
      this.heading === other.heading &&
      this.noteId === other.noteId &&
      this.unresolved === other.unresolved &&
      this.isRead === other.isRead &&
      this.task?.complete === other.task?.complete &&
      this.task?.priority === other.task?.priority
    );
  }

  override toDOM(): HTMLElement {
    const { task } = this;
    // `filter(Boolean)` drops the conditions that failed: an unresolved link without a task gets
    // "cm-wikilink cm-wikilink--unresolved".
    const link = buildElement("span", {
      class: [
        "cm-wikilink",
        this.unresolved && "cm-wikilink--unresolved",
        task && "cm-wikilink--task",
        task?.complete && "cm-wikilink--task-complete",
      ]
        .filter(Boolean)
        .join(" "),
      role: "link",
      tabindex: this.isRead ? "0" : undefined,
      "data-wikilink-target": this.target,
      "data-wikilink-note-target": this.name,
      "data-wikilink-kind": this.kind,
      "data-wikilink-heading": this.heading,
      "data-wikilink-block": this.block || undefined,
    });
    // Both attributes are set together or not at all, depending on whether a note ID is known.
    if (this.noteId) {
      link.dataset.wikilinkNoteId = this.noteId;
      link.dataset.wikilinkPolicyTarget = "true";
    }
    if (task) {
      link.dataset.wikilinkTask = "true";
      link.dataset.wikilinkTaskComplete = String(task.complete);
      link.append(createTaskLinkToggle(task, { dataModule: this.vault }));
    }
    link.append(buildElement("span", { class: "cm-wikilink-label", text: this.label || "Untitled" }));
    if (this.kind === "block") {
      const badge = buildElement("span", { class: "cm-wikilink-block-badge", "aria-label": "Block link", text: "¶" });
      link.append(" ", badge);
    }
    return link;
  }

  /**
   * CodeMirror's own handling, such as placing the caret, skips events that start inside the link.
   */
  override ignoreEvent(): boolean {
    return true;
  }
}

/** A link whose target this workspace may not know. It opens nothing. */
export class UnavailableWikilinkWidget extends WidgetType {
  constructor(readonly label: string) {
    super();
  }

  override eq(other: UnavailableWikilinkWidget): boolean {
    return this.label === other.label;
  }

  override toDOM(): HTMLElement {
    return buildElement("span", { class: "cm-wikilink-unavailable", text: this.label || "Untitled" });
  }

  /**
   * Unlike the link above, this one leaves its events to the editor, as if it were text.
   */
  override ignoreEvent(): boolean {
    return false;
  }
}
