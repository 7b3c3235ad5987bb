/*
 * Registers makers for handwriting embeds and cards, and returns a function that ends both
 * registrations. A maker returns its handle at once, while mountLater shows a note and waits for
 * the module to load.
 */
import { installEmbeddedPage, type MountEmbeddedPage } from "../../editor/surfaces/transclusion/embedded-pages";
import { type InkCardPreview, installInkCardPreview, type MountInkPreview } from "../../item-card/ink-preview";
import { buildElement } from "../../kit/build-element";

/** Lets notes and cards show handwriting. What draws it is loaded when some is first seen. */
export function installInkViews(): () => void {
  const endings = [installEmbeddedPage("ink", mountEmbed), installInkCardPreview(mountCard)];
  return () => {
    for (const end of endings) end();
  };
}

const mountEmbed: MountEmbeddedPage = (container, options) =>
  mountLater(container, async () => {
    const { mountInkEmbed } = await import("./ink-embed");
    // The note's id is the key for the rows, so embeds of the same note share their stored number.
    return () => mountInkEmbed(container, { ...options, rowsKey: options.noteId });
  });

const mountCard: MountInkPreview = (host, noteId, options) => {
  // Keeps the latest view asked for, since setView may come before the card is mounted.
  let view: Parameters<InkCardPreview["setView"]>[0] | null = null;
  let mounted: InkCardPreview | null = null;
  const { destroy } = mountLater(host, async () => {
    const { mountInkCard } = await import("./ink-card");
    return () => {
      mounted = mountInkCard(host, noteId, options);
      if (view) mounted.setView(view);
      return mounted;
    };
  });
  return {
    setView(next) {
      view = next;
      mounted?.setView(next);
    },
    // Zero until the card is mounted.
    visibleRows: () => mounted?.visibleRows() ?? 0,
    destroy,
  };
};

function mountLater(container: HTMLElement, load: () => Promise<() => { destroy(): void }>): { destroy(): void } {
  const note = buildElement("p", { class: "quimbel-item-card-note", text: "Loading ink…" });
  container.append(note);
  let isDestroyed = false;
  let mounted: { destroy(): void } | null = null;
  load()
    .then((mount) => {
      // Mounting after destroy would leave a view that nobody takes down.
      if (isDestroyed) return;
      note.remove();
      mounted = mount();
    })
    .catch((error: unknown) => {
      console.error("[ink] A preview could not be shown", error);
      // Reached when loading fails and also when mounting throws.
      if (!isDestroyed) container.replaceChildren("Ink preview unavailable");
    });
  return {
    destroy() {
      isDestroyed = true;
      mounted?.destroy();
      note.remove();
    },
  };
}
