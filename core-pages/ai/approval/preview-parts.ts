import type { AssistantData } from "../../../ui/ai/assistant/contracts";
import { askBeforeLeaving } from "../../../ui/editor/kit/ask-before-leaving";
import { renderMarkdown } from "../../../ui/editor/kit/preview/render-markdown";
import { buildElement, type ElementChild } from "../../../ui/kit/build-element";

/** What the question to the person shows. */
export interface ToolPreview {
  readonly heading: string;
  readonly message: string;
  readonly bodyNode: HTMLElement;
}

/** In place of a folder, for what lies in none. */
export const ROOT = "(vault root)";

export function previewBody(...children: ElementChild[]): HTMLElement {
  return buildElement("div", { class: "ai-preview" }, children);
}

export function previewRow(label: string, value: string): HTMLElement {
  return buildElement("p", { class: "ai-preview-row" }, buildElement("strong", { text: `${label}: ` }), value);
}

export function previewNote(text: string): HTMLElement {
  return buildElement("p", { class: "ai-preview-note", text });
}

export function previewCode(text: string): HTMLElement {
  return buildElement("pre", { class: "ai-preview-code", text });
}

export function previewSection(label: string): HTMLElement {
  return buildElement("p", { class: "ai-preview-section" }, buildElement("strong", { text: label }));
}

/** The text itself, for those who want to see what a rendering hides: addresses and comments. */
export function previewSource(text: string): HTMLElement {
  return buildElement("details", null, buildElement("summary", { text: "Show as text" }), previewCode(text));
}

/** Nothing of the web is loaded before the person has agreed. */
export function previewMarkdown(text: string, { links }: Pick<AssistantData, "links">): HTMLElement {
  const element = buildElement("div", { class: "ai-preview-markdown" });
  askBeforeLeaving(element, "The assistant");
  void renderMarkdown(element, text.trim() === "" ? "_(empty)_" : text, { dataModule: links, remoteImages: false });
  return element;
}
