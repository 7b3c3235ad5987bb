import type { LinkCandidate, LinkPolicy } from "../../../editor/kit/contracts/link-policy";
import { openWikilinkTarget, type PressedLink } from "../../../editor/kit/interactions/follow-links";
import type { ServiceContext } from "../service-context";

/** Links as plug-ins may know of them: one to a hidden note shows its words and nothing else. */
export function createPluginLinkPolicy({ vault }: Pick<ServiceContext, "vault">): LinkPolicy {
  return {
    context: "plugin",
    getLinkBehavior(sourceNoteId, target) {
      if (!vault.readableNote(sourceNoteId)) return { state: "unavailable" };
      const noteId = vault.resolveTitle(target.target, sourceNoteId);
      if (noteId === null) return { state: "unresolved" };
      return vault.readableNote(noteId)
        ? { state: "target", target: { kind: "note", noteId } }
        : { state: "unavailable" };
    },
    getWikilinkCandidates: () =>
      vault.run((data) =>
        data.listFiles().flatMap((meta): LinkCandidate[] => {
          const { id, title, filename, type, subdir } = meta;
          const kind = type === "drawing" ? "drawing" : "note";
          return !data.mayRead(meta, "outside")
            ? []
            : [{ id, title: title || filename || "Untitled", type, subdir, filename, kind }];
        }),
      ),
    getWikilinkTarget: (_sourceNoteId, { title }) => title,
    bindTarget: () => undefined,
  };
}

/** What links ask of the window besides, which is none of a plug-in's business. */
const OTHER_PRESSES = ["tagClick", "urlClick", "pdfLinkClick", "wikilinkReconnect"];

/** Whether links in the plug-in's views lead anywhere. */
export function mayNavigate({ activation }: Pick<ServiceContext, "activation">): boolean {
  return activation.plugin.permissions.includes("workspace.navigate");
}

/** Opens what is pressed in a component as the plug-in itself could open it, or not at all. The answer ends that. */
export function followPluginLinks(element: HTMLElement, context: ServiceContext): () => void {
  const { navigation } = context.host;
  const openNote = (noteId: string) => {
    if (context.vault.readableNote(noteId)) navigation.openNote(noteId);
  };
  const handlers = {
    ...{ openNote, openCanvas: openNote, openDrawing: openNote, openMissing: () => undefined },
    openAsset: (path: string) => navigation.openAsset(path),
  };
  const listening = new AbortController();
  const { signal } = listening;
  const open = (event: Event) => {
    event.stopPropagation();
    if (!mayNavigate(context)) return;
    const { detail } = event as CustomEvent<PressedLink>;
    context.vault
      .run((vault) => openWikilinkTarget(detail, { vault, ...handlers }))
      .catch((error: unknown) => {
        console.warn("[plugins] a link could not be opened:", error);
      });
  };
  element.addEventListener("wikilinkClick", open, { signal });
  for (const type of OTHER_PRESSES) element.addEventListener(type, (event) => event.stopPropagation(), { signal });
  return () => listening.abort();
}
