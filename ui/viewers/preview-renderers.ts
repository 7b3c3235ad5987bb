import type { PreviewRenderer } from "./preview-renderer";

/** How the preview page comes to a renderer. */
export interface PreviewRendererEntry {
  /** Loads the renderer's module, when a file first needs it. */
  load(): Promise<PreviewRenderer>;
  /** Said when the module or the renderer fails. Renderers report what is wrong with a file themselves. */
  readonly failure: string;
  /** Whether an error's own message, where it has one, says more than `failure`. */
  readonly explainsErrors?: boolean;
}

const TABLE: PreviewRendererEntry = {
  load: async () => (await import("./tabular/tabular-view")).renderTabularView,
  failure: "Could not load the table viewer.",
};
const OFFICE: PreviewRendererEntry = {
  load: async () => (await import("./office/office-view")).renderOfficeView,
  failure: "Could not load the Office viewer.",
};

/**
 * The renderers of the preview page by the `loader` key of their viewers in `shared/asset-viewer-registry`.
 * A new one needs only its line here. Modules are imported on demand: some bring large parsers.
 */
export const PREVIEW_RENDERERS: Readonly<Record<string, PreviewRendererEntry>> = {
  csv: TABLE,
  xlsx: TABLE,
  docx: OFFICE,
  "pptx-outline": OFFICE,
  email: {
    load: async () => (await import("./email/email-view")).renderEmailView,
    failure: "Could not open this email.",
    explainsErrors: true,
  },
  text: contentView("renderTextView"),
  code: contentView("renderTextView"),
  image: contentView("renderImageView"),
  audio: contentView("renderMediaView"),
  video: contentView("renderMediaView"),
  mermaid: contentView("renderMermaidFileView"),
  "interactive-html": {
    load: async () => (await import("./html-file-view")).renderHtmlFileView,
    failure: "Could not open this file.",
    explainsErrors: true,
  },
};

function contentView(name: "renderTextView" | "renderImageView" | "renderMediaView" | "renderMermaidFileView") {
  return { load: async () => (await import("./content-views"))[name], failure: "Could not open this file." };
}
