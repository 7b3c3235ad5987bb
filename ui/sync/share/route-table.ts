import { isInFolder } from "../../../shared/fs/paths";
import { compareText, jsonEqual } from "../../../shared/json/values";
import type { NoteMovedOut } from "../records/apply";
import type { FileTraits, ShareHoldings, ShareRoute, ShareRouteTable } from "../records/share-routes";
import { parseOwnerShares } from "./owner-shares";
import { travelsInShare } from "./shared-paths";

/** Nothing is routed until `replace` is given what the vault remembers of its shares. */
export function createShareRouteTable(): ShareRouteTable {
  return new RouteTable();
}

class RouteTable implements ShareRouteTable {
  /** The innermost folder first. */
  private current: readonly ShareRoute[] = [];
  private readonly holdings = new Map<string, ShareHoldings>();
  private readonly listeners = new Set<() => void>();
  /** Somebody has asked what a share has that wasn't open yet. */
  private isAwaited = false;

  routes(): readonly ShareRoute[] {
    return this.current;
  }

  get hasRoutes(): boolean {
    return this.current.length > 0;
  }

  routeFor(path: string): ShareRoute | null {
    return this.current.find(({ sourcePath }) => path !== sourcePath && isInFolder(path, sourcePath)) ?? null;
  }

  isShareRouted(path: string): boolean {
    const route = this.routeFor(path);
    if (!route || route.state === "moving-out" || !travelsInShare(inside(route, path))) return false;
    return !this.holdings.get(route.shareSpaceId)?.refused(path);
  }

  holds(path: string, isHere: boolean): boolean {
    return this.holdingsFor(path)?.holds(path, isHere) ?? false;
  }

  hasLike(path: string, file: FileTraits): boolean {
    return this.holdingsFor(path)?.hasLike(file) ?? false;
  }

  async numberOf(path: string, noteId: string | null): Promise<string | null> {
    for (const holdings of this.holdings.values()) {
      const number = await holdings.numberOf(path, noteId);
      if (number !== null) return number;
    }
    return null;
  }

  async joinMoved(note: NoteMovedOut): Promise<boolean> {
    for (const holdings of this.holdings.values()) if (await holdings.joinMoved(note)) return true;
    return false;
  }

  async sharedContent(path: string): Promise<Uint8Array | null> {
    return (await this.holdingsFor(path)?.sharedContent(path)) ?? null;
  }

  placeOf(path: string, noteId: string | null): string | null | undefined {
    for (const holdings of this.holdings.values()) {
      const place = holdings.placeOf(path, noteId);
      if (place !== null) return place;
    }
    const isClosed = this.routeFor(path) !== null && !this.holdingsFor(path);
    this.isAwaited ||= isClosed;
    return isClosed ? undefined : null;
  }

  holdBack(path: string): void {
    const holdings = this.holdingsFor(path);
    this.isAwaited ||= !holdings;
    holdings?.holdBack(path);
  }

  private holdingsFor(path: string): ShareHoldings | undefined {
    return this.holdings.get(this.routeFor(path)?.shareSpaceId ?? "");
  }

  setHoldings(shareSpaceId: string, holdings: ShareHoldings | null): void {
    if (!holdings) {
      this.holdings.delete(shareSpaceId);
      return;
    }
    this.holdings.set(shareSpaceId, holdings);
    const { isAwaited } = this;
    this.isAwaited = false;
    if (isAwaited) this.tell();
  }

  replace(document: unknown): boolean {
    const next = routesIn(document);
    if (jsonEqual(next, this.current)) return false;
    this.current = next;
    this.tell();
    return true;
  }

  refusalsChanged(): void {
    this.tell();
  }

  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private tell(): void {
    for (const listener of [...this.listeners]) listener();
  }
}

function inside({ sourcePath }: ShareRoute, path: string): string {
  return sourcePath === "" ? path : path.slice(sourcePath.length + 1);
}

function routesIn(document: unknown): readonly ShareRoute[] {
  const routes = Object.entries(parseOwnerShares(document).spaces).flatMap(([shareSpaceId, { roots }]) =>
    Object.entries(roots).map(([rootScopeId, { sourcePath, route: state }]) => ({
      ...{ shareSpaceId, rootScopeId, state },
      sourcePath: sourcePath.normalize("NFC"),
    })),
  );
  return routes.sort((a, b) => b.sourcePath.length - a.sourcePath.length || compareText(a.sourcePath, b.sourcePath));
}
