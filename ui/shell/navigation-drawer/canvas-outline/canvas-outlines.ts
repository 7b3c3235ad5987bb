import { pathBesideNote, SIDECAR_KINDS } from "../../../vault/data-layer/vault-files";
import type { MarkdownItem } from "../panel-items";
import type { PanelVault } from "../panel-vault";
import { type OutlineItem, type OutlineRows, outlineItems, statusItem } from "./outline-items";
import type { CanvasOutline } from "./project-outline";

/** An open canvas. `load` tells whether an answer still belongs to it. */
interface OpenOutline {
  status: "loading" | "ready" | "error";
  /** As it was read. */
  stored: unknown;
  outline: CanvasOutline | null;
  load: number;
  readonly frames: Set<string>;
  /** The file that is watched, and what ends that. */
  path: string;
  unsubscribe: () => void;
  /** What the tree was last given, for as long as nothing changes. */
  items: { readonly canvas: MarkdownItem; readonly list: readonly OutlineItem[] } | null;
}

/** The canvases that are unfolded in the tree, and what lies on them. */
export class CanvasOutlines implements OutlineRows {
  private readonly open = new Map<string, OpenOutline>();
  private vault: PanelVault | null = null;
  private loads = 0;
  private projection: typeof import("./project-outline") | null = null;

  constructor(private readonly onChange: () => void) {}

  /** Shows the canvases of another vault, or of none. */
  setVault(vault: PanelVault | null): void {
    this.clear();
    this.vault = vault;
  }

  clear(): void {
    for (const { unsubscribe } of this.open.values()) unsubscribe();
    this.open.clear();
  }

  get hasOpen(): boolean {
    return this.open.size > 0;
  }

  isOpen(canvasId: string): boolean {
    return this.open.has(canvasId);
  }

  toggle({ meta, path }: MarkdownItem, wanted = !this.open.has(meta.id)): void {
    const known = this.open.get(meta.id);
    if (Boolean(known) === wanted) return;
    if (known) {
      known.unsubscribe();
      this.open.delete(meta.id);
      this.onChange();
      return;
    }
    const opened: OpenOutline = {
      ...{ status: "loading", stored: null, outline: null, load: 0, frames: new Set(), path: "", items: null },
      unsubscribe: () => {},
    };
    this.open.set(meta.id, opened);
    this.follow(meta.id, path);
    void this.load(meta.id);
  }

  toggleFrame({ canvas, row, expanded }: OutlineItem, wanted = !expanded): void {
    const opened = this.open.get(canvas.meta.id);
    if (!opened || !row) return;
    const key = row.nodeId ?? row.type;
    if (wanted) opened.frames.add(key);
    else opened.frames.delete(key);
    this.changed(opened);
  }

  /** Reads a canvas anew. What was shown before is shown until then. */
  async load(canvasId: string): Promise<void> {
    const { vault } = this;
    const opened = this.open.get(canvasId);
    if (!vault || !opened) return;
    const load = ++this.loads;
    opened.load = load;
    if (opened.status === "error") opened.status = "loading";
    this.changed(opened);
    const isCurrent = () => this.open.get(canvasId) === opened && opened.load === load;
    try {
      const [stored] = await Promise.all([vault.getCanvas(canvasId), this.loadProjection()]);
      if (!isCurrent()) return;
      opened.stored = stored;
      this.project(opened);
      opened.status = "ready";
    } catch (error) {
      if (!isCurrent()) return;
      console.warn("[file-panel] The outline of a canvas can't be shown:", error);
      opened.status = "error";
    }
    this.changed(opened);
  }

  /** Notes may have other titles now, or be gone. A canvas of another program may have got its id. */
  vaultChanged(): void {
    for (const [key, opened] of [...this.open]) {
      const present = this.vault?.getFile(key)?.id ?? key;
      if (present === key) continue;
      this.open.delete(key);
      this.open.set(present, opened);
    }
    for (const opened of this.open.values()) if (opened.status === "ready") this.project(opened);
  }

  itemsOf(canvas: MarkdownItem): readonly OutlineItem[] {
    const opened = this.open.get(canvas.meta.id);
    if (!opened) return [];
    // The canvas may have been renamed or moved since.
    this.follow(canvas.meta.id, canvas.path);
    if (opened.items?.canvas !== canvas) opened.items = { canvas, list: this.list(canvas, opened) };
    return opened.items.list;
  }

  private list(canvas: MarkdownItem, { status, outline, frames }: OpenOutline): readonly OutlineItem[] {
    if (status === "error") return [statusItem(canvas, "error")];
    if (!outline || !this.projection) return [statusItem(canvas, "loading")];
    return outlineItems(canvas, this.projection.flattenCanvasOutline(outline, frames), frames);
  }

  private project(opened: OpenOutline): void {
    const lookUp = (id: string) => this.vault?.getFile(id) ?? null;
    opened.outline = this.projection?.readCanvasOutline(opened.stored, lookUp) ?? null;
    opened.items = null;
  }

  /** Most people look at their files without ever unfolding a canvas. */
  private async loadProjection(): Promise<void> {
    this.projection ??= await import("./project-outline");
  }

  private follow(canvasId: string, path: string): void {
    const opened = this.open.get(canvasId);
    if (!opened || !this.vault || opened.path === path) return;
    opened.unsubscribe();
    opened.path = path;
    const file = pathBesideNote(path, SIDECAR_KINDS.canvas);
    opened.unsubscribe = this.vault.onVaultFileChange(file, () => void this.load(canvasId));
  }

  private changed(opened: OpenOutline): void {
    opened.items = null;
    this.onChange();
  }
}
