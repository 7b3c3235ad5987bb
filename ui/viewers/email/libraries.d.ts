/**
 * Describes by hand the types of two libraries: three Turndown plugins, and an HTML parser whose
 * result counts as a DOM `Document`.
 */
declare module "@joplin/turndown-plugin-gfm" {
  import type TurndownService from "turndown";
  export const highlightedCodeBlock: TurndownService.Plugin;
  export const strikethrough: TurndownService.Plugin;
  export const taskListItems: TurndownService.Plugin;
}

declare module "@mixmark-io/domino" {
  export function createDocument(html?: string): Document;
  export const impl: Pick<typeof globalThis, "Element" | "Node">;
}
