import { isInFolder } from "../../../shared/fs/paths";
import { compareText, jsonEqual } from "../../../shared/json/values";
import type { ShareHoldings, ShareRoute, ShareRouteTable } from "../records/share-routes";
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
  /** Notes that became private on another device, and whether they are so here by now. */
  private readonly takenBack = new Map<string, boolean>();

  routes(): readonly ShareRoute[] {
    return this.current;
  }

  routeFor(path: string): ShareRoute | null {
    return this.current.find(({ sourcePath }) => path !== sourcePath && isInFolder(path, sourcePath)) ?? null;
  }

  isShareRouted(path: string): boolean {
    const route = this.routeFor(path);
    if (!route || route.state === "moving-out" || !travelsInShare(inside(route, path))) return false;
    if (this.takenBack.has(path)) return false;
    return !this.holdings.get(route.shareSpaceId)?.refused(path);
  }

  holds(path: string, isHere: boolean): boolean {
    return this.holdingsFor(path)?.holds(path, isHere) ?? false;
  }

  async sharedContent(path: string): Promise<Uint8Array | null> {
    return (await this.holdingsFor(path)?.sharedContent(path)) ?? null;
  }

  takeBack(path: string): void {
    this.takenBack.set(path, false);
    this.holdingsFor(path)?.holdBack(path);
  }

  tookBack(path: string): void {
    if (this.takenBack.has(path)) this.takenBack.set(path, true);
  }

  mayLeave(path: string): boolean {
    if (this.takenBack.get(path) === false) return false;
    // From now on the share itself refuses what is private.
    this.takenBack.delete(path);
    return true;
  }

  private holdingsFor(path: string): ShareHoldings | undefined {
    return this.holdings.get(this.routeFor(path)?.shareSpaceId ?? "");
  }

  setHoldings(shareSpaceId: string, holdings: ShareHoldings | null): void {
    if (holdings) this.holdings.set(shareSpaceId, holdings);
    else this.holdings.delete(shareSpaceId);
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
