import { jsonEqual } from "../../../shared/json/values";
import type { LayoutFieldWrite } from "../../../ui/mindmap/contracts/history";
import type { MindmapViewport, MindmapViewState } from "../../../ui/mindmap/contracts/view-state";
import type { MindmapStateStore } from "../../../ui/mindmap/host/open-map";
import { withLayoutFields } from "../../../ui/mindmap/view-state/layout-fields";
import { normalizeMindmapProps } from "../../../ui/records/canvas/mindmap-state";
import type { CanvasProps } from "../../../ui/records/canvas/types";

export interface CardMapPorts {
  /** What the card's node holds of the map now. */
  read(): unknown;
  /** Keeps changed members with the card. */
  write(change: CanvasProps): void;
  readonly viewport: MindmapViewport | null;
  /** Keeps where the person looks, apart from the canvas. */
  writeViewport(viewport: MindmapViewport): void;
}

/** The members that belong to the canvas. Folds last as long as the map is open. */
const STORED = ["layout", "overrides", "showBlocks"] as const;

/** How the map on a card is drawn: kept in the card's node, so that it is undone and synced with the canvas. */
export class CardMapState implements MindmapStateStore {
  readonly keepsFolds = false;
  private session: MindmapViewState;
  private readonly listeners = new Set<() => void>();

  constructor(private readonly ports: CardMapPorts) {
    this.session = ports.viewport ? { viewport: ports.viewport } : {};
  }

  getState(): MindmapViewState {
    const { layout, overrides, showBlocks } = normalizeMindmapProps(this.ports.read()) as MindmapViewState;
    return { ...this.session, ...withoutUndefined({ layout, overrides, showBlocks }) };
  }

  hasSavedViewport(): boolean {
    return this.ports.viewport !== null;
  }

  async update(patch: MindmapViewState): Promise<boolean> {
    this.keep(patch);
    return true;
  }

  applyFields(fields: readonly LayoutFieldWrite[]): void {
    this.keep(withLayoutFields(this.getState(), fields) as MindmapViewState);
  }

  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private keep(patch: MindmapViewState): void {
    const before = this.getState();
    const changed = Object.entries(patch).filter(([name, value]) => {
      return value !== undefined && !jsonEqual(value, before[name as keyof MindmapViewState]);
    });
    if (changed.length === 0) return;
    const isStored = ([name]: readonly [string, unknown]) => (STORED as readonly string[]).includes(name);
    const stored = changed.filter(isStored);
    const session: MindmapViewState = Object.fromEntries(changed.filter((entry) => !isStored(entry)));
    this.session = { ...this.session, ...session };
    if (stored.length > 0) this.ports.write(Object.fromEntries(stored));
    if (session.viewport) this.ports.writeViewport(session.viewport);
    if (changed.some(([name]) => name !== "viewport")) for (const listener of [...this.listeners]) listener();
  }
}

function withoutUndefined(state: Readonly<Record<string, unknown>>): MindmapViewState {
  return Object.fromEntries(Object.entries(state).filter(([, value]) => value !== undefined));
}
