import { buildElement } from "./build-element";

/** Shows what stands between `<mark>` tags as marked, and everything else as it is written. */
export function markedText(excerpt: string): (string | HTMLElement)[] {
  return excerpt
    .split(/(<mark>[\s\S]*?<\/mark>)/)
    .filter(Boolean)
    .map((part) => {
      const marked = /^<mark>([\s\S]*)<\/mark>$/.exec(part)?.[1];
      return marked === undefined ? part : buildElement("mark", { text: marked });
    });
}
