import { canvasTargetKey } from "../../records/item-card/targets";
import type { PageParams } from "../../records/workspace/layout";
import { canvasCards, onCanvasCardsChange } from "../canvas-cards";
import type { FileItem } from "./panel-items";
import type { PanelVault } from "./panel-vault";

/** What a file has to do with what the workspace shows. */
export type FileMark = "on-canvas" | "linked";

/** A burst of changes is one reading. */
const READ_DELAY_MS = 200;
const NO_LINKS: ReadonlySet<string> = new Set();

/** Which files lie on the canvas that the workspace shows, or are linked from its note. */
export class FileMarks {
  private vault: PanelVault | null = null;
  private canvasId: string | null = null;
  private noteId: string | null = null;
  private links = NO_LINKS;
  private readings = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private endings: readonly (() => void)[] = [];

  constructor(private readonly onChange: () => void) {}

  /** Marks the files of another vault, or of none. */
  open(vault: PanelVault | null): void {
    for (const end of this.endings) end();
    this.follow({});
    this.vault = vault;
    this.endings = vault
      ? [
          onCanvasCardsChange((id) => id === this.canvasId && this.onChange()),
          vault.onVaultChange(() => {
            this.timer ??= setTimeout(() => void this.readLinks(), READ_DELAY_MS);
          }),
        ]
      : [];
  }

  /** The workspace shows something else. */
  follow(shown: PageParams): void {
    const canvasId = idOf(shown.canvasId);
    const noteId = canvasId === null ? idOf(shown.noteId) : null;
    if (canvasId === this.canvasId && noteId === this.noteId) return;
    this.canvasId = canvasId;
    this.noteId = noteId;
    this.links = NO_LINKS;
    this.onChange();
    void this.readLinks();
  }

  of(file: FileItem): FileMark | null {
    if (this.placeOf(file)) return "on-canvas";
    return this.links.has(keyOf(file)) ? "linked" : null;
  }

  /** Where a file lies on the canvas, as the page of canvases is asked for it. */
  placeOf(file: FileItem): PageParams | null {
    const { canvasId } = this;
    const canvasNodeId = canvasId === null ? undefined : canvasCards(canvasId).get(keyOf(file));
    return canvasNodeId ? { canvasId, canvasNodeId } : null;
  }

  private async readLinks(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    const reading = ++this.readings;
    const { vault, noteId } = this;
    if (!vault || noteId === null) return;
    try {
      const { noteIds, paths } = await vault.getOutgoingLinkTargets(noteId);
      if (reading !== this.readings) return;
      const links = [
        ...noteIds.map((id) => canvasTargetKey({ kind: "meta", id })),
        ...paths.map((path) => canvasTargetKey({ kind: "asset", path })),
      ];
      if (links.length === this.links.size && links.every((key) => this.links.has(key))) return;
      this.links = new Set(links);
      this.onChange();
    } catch (error) {
      console.debug("active note link presence unavailable", error);
    }
  }
}

function keyOf(file: FileItem): string {
  return canvasTargetKey(
    file.kind === "note" ? { kind: "meta", id: file.meta.id } : { kind: "asset", path: file.path },
  );
}

function idOf(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}
