import { fileNameOf } from "../../../../shared/fs/paths";
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { NoteSessionAcquisitionError } from "../../../note-session/errors";
import { subscribeNoteLockNotices } from "../../../note-session/lock-notices";
import { sidecarKindOf } from "../../../vault/fs/classification";
import { findBoardFile } from "../../kit/interactions/follow-links";
import { tell } from "../../kit/interactions/link-presses";
import { lookupAssetLink, resolveLinkTitle } from "../../kit/preview/asset-links";
import { whenVaultChanges } from "../../live-preview/vault-changes";
import { mountDrawingPreview } from "../drawing/drawing-preview";
import { mountLockedTransclusion } from "../locked-transclusion";
import type { NoteProjection } from "../projection/contracts";
import { openNoteProjection } from "../projection/open-projection";
import type { EmbeddedPart, EmbedHost, TransclusionRequest } from "./contracts";
import { embeddedPageOf } from "./embedded-pages";
import { embeddedPartOf } from "./transclusion-message";
import "./transclusion.css";

/** Deeper embeds are links. */
const MAX_TRANSCLUSION_DEPTH = 3;

interface LastSeen {
  /** The text around an embed doesn't jump while it loads. */
  readonly height: number;
  /** Whoever writes in an embed goes on there when its note is opened anew. */
  readonly caret: number;
}

const lastSeen = new Map<string, LastSeen>();
const MAX_SEEN = 500;

/** One embed: the target's title, and below it what the text around it shows of the note. */
export class TransclusionCard {
  readonly element: HTMLElement;
  private readonly body = buildElement("div", { class: "cm-transclusion-body" });
  private text: EmbeddedPart | null = null;
  private projection: NoteProjection | null = null;
  private loading = new AbortController();
  /** The file that is shown. */
  private shown: string | null = null;
  private isLocked = false;
  private endContent = () => {};
  private stopWatching = () => {};

  constructor(
    private readonly host: EmbedHost,
    private request: TransclusionRequest,
  ) {
    const { behavior, depth } = request;
    const isHidden = behavior?.state === "unavailable";
    const title = buildElement(
      isHidden ? "span" : "button",
      { class: "cm-transclusion-title", onClick: (event: Event) => this.open(event) },
      this.label,
    );
    if (title instanceof HTMLButtonElement) title.type = "button";
    this.element = buildElement(
      "div",
      { class: "cm-transclusion", contenteditable: "false" },
      buildElement("div", { class: "cm-transclusion-header" }, title),
      this.body,
    );
    if (isHidden) {
      title.classList.add("cm-transclusion-title-unavailable");
      this.element.classList.add("cm-transclusion-unresolved");
      this.body.textContent = "Not shared";
    } else if (depth >= MAX_TRANSCLUSION_DEPTH) this.showLink();
    else {
      void this.load();
      const stops = [
        whenVaultChanges(host.vault, () => this.followVault()),
        // A note that an embed has open can't be locked.
        subscribeNoteLockNotices(({ noteId, phase }) => {
          if (noteId !== this.shown) return;
          if (phase === "changing") this.clear();
          else void this.load();
        }),
      ];
      this.stopWatching = () => {
        for (const stop of stops) stop();
      };
    }
  }

  setHostReadOnly(readOnly: boolean): void {
    this.text?.setHostReadOnly?.(readOnly);
  }

  destroy(): void {
    if (this.text) {
      lastSeen.delete(this.seenKey);
      lastSeen.set(this.seenKey, { height: this.body.offsetHeight, caret: this.text.getCaret?.() ?? 0 });
      if (lastSeen.size > MAX_SEEN) lastSeen.delete(lastSeen.keys().next().value!);
    }
    this.stopWatching();
    this.clear();
  }

  /** Shows the same part of the same note under another name. False when it is another part, or another note. */
  follow(request: TransclusionRequest): boolean {
    const before = this.request;
    const [old, next] = [before.reference, request.reference];
    const isSameKind =
      old.blockId === next.blockId &&
      Boolean(old.heading) === Boolean(next.heading) &&
      before.depth === request.depth &&
      before.behavior?.state === request.behavior?.state;
    if (!isSameKind || !this.projection) return false;
    this.request = request;
    const isSamePart =
      this.isShown(this.findTarget()) &&
      (old.heading === next.heading || Boolean(next.blockId) || this.projection.followHeading(next.heading ?? ""));
    if (!isSamePart) this.request = before;
    else this.element.querySelector(".cm-transclusion-title")!.textContent = this.label;
    return isSamePart;
  }

  private get seenKey(): string {
    return JSON.stringify([this.request.reference, this.request.hostNoteId]);
  }

  private get label(): string {
    const { heading } = this.request.reference;
    return heading ? `${this.title} > ${heading}` : this.title;
  }

  private get title(): string {
    const { reference, hostNoteId } = this.request;
    // "#Heading" alone names a part of the note itself.
    return reference.title || (hostNoteId && this.host.vault?.getFile(hostNoteId)?.title) || "This note";
  }

  private async load(): Promise<void> {
    this.clear();
    const loading = new AbortController();
    this.loading = loading;
    const { signal } = loading;
    const { reference, hostNoteId, ancestors } = this.request;
    const { element, body, host } = this;
    for (const name of ["cm-transclusion-unresolved", "cm-transclusion-depth-limit"]) element.classList.remove(name);
    delete element.dataset.projectionError;
    body.style.minHeight = `${lastSeen.get(this.seenKey)?.height ?? 0}px`;
    body.replaceChildren(buildElement("span", { class: "cm-transclusion-loading", text: "Loading…" }));
    const noteId = this.findTarget();
    this.shown = noteId;
    this.isLocked = this.isLockedNote(noteId);
    const around = hostNoteId ? [...ancestors.filter((id) => id !== hostNoteId), hostNoteId] : ancestors;
    try {
      if (!noteId && (await this.showDrawingFile(signal))) return;
      if (!noteId) throw new NoteSessionAcquisitionError("missing-note", null);
      if (this.isShownAround(noteId)) {
        this.showLink();
        return;
      }
      const part = embeddedPartOf(reference);
      const meta = host.vault?.getFile(noteId);
      const mountPage = embeddedPageOf(meta?.type);
      element.classList.toggle("cm-transclusion--page", mountPage !== null);
      if (mountPage) {
        body.replaceChildren();
        const page = mountPage(body, {
          vault: host.vault,
          noteId,
          title: this.title,
          onOpen: () => this.open(),
          onResize: () => host.onResize(),
        });
        this.endContent = () => page.destroy();
        return;
      }
      if (meta?.locked) {
        const partial = part.kind !== "whole";
        const locked = mountLockedTransclusion(body, {
          vault: host.vault,
          noteId,
          title: this.title,
          partial,
          embeddedIn: around,
          readOnly: host.isReadOnly(),
          onOpen: () => this.open(),
        });
        this.endContent = () => locked.destroy();
        return;
      }
      const projection = await openPart(noteId, part, signal);
      if (signal.aborted) return;
      this.projection = projection;
      const { title, request } = this;
      const caret = lastSeen.get(this.seenKey)?.caret ?? 0;
      this.text = host.showPart({ card: element, parent: body, projection, title, request, ancestors: around, caret });
    } catch (error) {
      if (signal.aborted) return;
      // Also lets go of a note that was opened before the failure.
      loading.abort();
      this.showFailure(error);
    } finally {
      if (!signal.aborted || this.loading === loading) {
        body.style.minHeight = "";
        host.onResize();
      }
    }
  }

  /** A drawing that is named by its file, as other programs do. False where there is no such file. */
  private async showDrawingFile(signal: AbortSignal): Promise<boolean> {
    const { title } = this.request.reference;
    const { vault } = this.host;
    const path = vault && sidecarKindOf(title) === "drawing" ? await findBoardFile(vault, title) : null;
    if (signal.aborted || path === null) return signal.aborted;
    this.element.classList.add("cm-transclusion--page");
    this.body.replaceChildren();
    const preview = mountDrawingPreview(this.body, {
      vault,
      drawing: { path },
      title: fileNameOf(path),
      onOpen: () => this.open(),
      onResize: () => this.host.onResize(),
    });
    this.endContent = () => preview.destroy();
    return true;
  }

  private clear(): void {
    this.text?.destroy();
    this.text = null;
    this.projection = null;
    this.endContent();
    this.endContent = () => {};
    this.loading.abort();
  }

  /** A title may lead to another note by now, or to one at last. */
  private followVault(): void {
    const target = this.findTarget();
    if (target === this.shown) {
      // Another device may have locked it.
      if (this.isLockedNote(target) !== this.isLocked) void this.load();
      return;
    }
    if (this.isShown(target)) this.shown = target;
    // Some programs delete a file to write it anew. Whoever writes in it goes on, and hears if it can't be saved.
    else if (target === null && this.isInUse) {
      this.text?.tellDeleted?.();
      this.element.addEventListener("focusout", this.followOnceLeft);
    } else void this.load();
  }

  private readonly followOnceLeft = () => {
    setTimeout(() => {
      if (this.isInUse) return;
      this.element.removeEventListener("focusout", this.followOnceLeft);
      if (this.element.isConnected) this.followVault();
    });
  };

  private get isInUse(): boolean {
    return this.text !== null && this.body.contains(document.activeElement);
  }

  /** A file gets its id with the first words that are typed into it, and must not be drawn anew for that. */
  private isShown(target: string | null): boolean {
    const { shown } = this;
    return shown !== null && (target === shown || this.host.vault?.getFile(shown)?.id === target);
  }

  private findTarget(): string | null {
    const { reference, behavior, hostNoteId } = this.request;
    if (behavior) return behavior.state === "target" ? behavior.target.noteId : null;
    const { title: target, heading, blockId: block } = reference;
    if (target === "") return hostNoteId;
    const parts = { target, ...(heading && { heading }), ...(block && { block }) };
    return resolveLinkTitle(this.host.vault, parts, hostNoteId ?? "");
  }

  private isLockedNote(noteId: string | null): boolean {
    return noteId !== null && this.host.vault?.getFile(noteId)?.locked === true;
  }

  /** A note inside itself would have no end. Only the note itself may show another part of its own text. */
  private isShownAround(noteId: string): boolean {
    const { reference, hostNoteId, depth, ancestors } = this.request;
    if (depth === 0 && (reference.heading || reference.blockId)) return false;
    return noteId === hostNoteId || ancestors.includes(noteId);
  }

  private showLink(text = `Open “${this.title}” in full editor`): void {
    this.element.classList.add("cm-transclusion-depth-limit");
    this.body.replaceChildren(
      buildElement("a", {
        class: "cm-transclusion-open-link",
        href: "#",
        text,
        onClick: (event) => this.open(event),
      }),
    );
  }

  private showFailure(error: unknown): void {
    const { kind, code, name } = (error ?? {}) as {
      readonly kind?: string;
      readonly code?: string;
      readonly name?: string;
    };
    const { element, body } = this;
    // Any file may be embedded, also one that nothing shows here.
    if (kind === "missing-note" && lookupAssetLink(this.request.reference.title, this.host.vault)?.state === "found") {
      this.showLink(`Open “${this.title}”`);
      return;
    }
    element.classList.add("cm-transclusion-unresolved");
    element.dataset.projectionState = "error";
    element.dataset.projectionError = code || name || "unknown";
    if (kind === "missing-note") body.replaceChildren("Note not found");
    else if (kind === "authorization" || kind === "policy") body.replaceChildren("Unavailable");
    else {
      const retry = createButton({ label: "Try again", small: true, onClick: () => void this.load() });
      body.replaceChildren("Live editing is unavailable ", retry);
    }
  }

  private open(event?: Event): void {
    event?.preventDefault();
    event?.stopPropagation();
    const { reference, hostNoteId, behavior } = this.request;
    if (behavior?.state === "unavailable") return;
    const { title } = reference;
    const noteId = behavior?.state === "target" ? behavior.target.noteId : title === "" ? hostNoteId : null;
    const detail = { target: title, raw: title, sourceNoteId: hostNoteId, ...(noteId && { noteId }) };
    tell(this.host.element, "wikilinkClick", hostNoteId ? detail : title);
  }
}

async function openPart(
  noteId: string,
  part: ReturnType<typeof embeddedPartOf>,
  signal: AbortSignal,
): Promise<NoteProjection> {
  const projection = await openNoteProjection(noteId, part, { signal });
  const { identityEvidence } = projection.getCurrent().resolution;
  if (part.kind !== "anchor" || part.extent === "section") return projection;
  if (identityEvidence.kind !== "anchor" || identityEvidence.blockKind !== "heading") return projection;
  // Who embeds a heading by its anchor means what stands below it.
  const section = await openNoteProjection(noteId, { ...part, extent: "section" }, { signal });
  void projection.release();
  return section;
}
