import { buildElement } from "../../kit/build-element";
import { SUBJECT_ATTRIBUTE } from "../../kit/focus-place";
import { BREADCRUMB_ANCHOR_ATTRIBUTE } from "../kit/view-modes/focus-breadcrumb";
import "./editor-pane.css";

/** The elements of a pane: a bar of facts, and below it the side panel beside the page that scrolls. */
export interface PaneFrame {
  readonly root: HTMLElement;
  readonly context: HTMLElement;
  readonly typeLabel: HTMLElement;
  readonly body: HTMLElement;
  readonly main: HTMLElement;
  /** What stands above the text, in order: title, header, properties, the page's own blocks. */
  readonly head: HTMLElement;
  readonly topBlock: HTMLElement;
  readonly bottomBlock: HTMLElement;
  readonly text: HTMLElement;
}

/** Names the note that a pane shows. */
export const PANE_NOTE_ATTRIBUTE = "data-pane-note";

export interface PaneFrameOptions {
  readonly noteId: string;
  readonly autoHeight?: boolean;
}

export function createPaneFrame({ noteId, autoHeight = false }: PaneFrameOptions): PaneFrame {
  const typeLabel = buildElement("span", { class: "editor-context-type", [BREADCRUMB_ANCHOR_ATTRIBUTE]: true });
  const context = buildElement(
    "div",
    { class: "editor-pane-context" },
    typeLabel,
    buildElement("span", { class: "editor-pane-context-space" }),
  );
  const head = buildElement("div", { class: "editor-pane-head" });
  const topBlock = buildElement("div", { class: "editor-pane-top-block" });
  const text = buildElement("div", { class: "editor-pane-text" });
  const bottomBlock = buildElement("div", { class: "editor-pane-bottom-block" });
  const main = buildElement(
    "div",
    { class: "editor-pane-main editor-pane-main--scrolling" },
    buildElement("div", { class: "editor-pane-column" }, head, topBlock, text, bottomBlock),
  );
  const body = buildElement("div", { class: "editor-pane-body" }, main);
  const root = buildElement(
    "div",
    {
      class: `editor-pane${autoHeight ? " editor-pane--auto-height" : ""}`,
      [PANE_NOTE_ATTRIBUTE]: noteId,
      [SUBJECT_ATTRIBUTE]: noteId,
    },
    context,
    body,
  );
  return { root, context, typeLabel, body, main, head, topBlock, bottomBlock, text };
}
