import type { VaultDataLayer } from "./vault-data-layer";
import { PERSONAL_WORKSPACE, type WorkspaceContext } from "./workspace/workspace-context";

/** The open vault at one moment. Whoever keeps it asks before each use whether it is still current. */
export interface WorkspaceScope {
  readonly context: WorkspaceContext;
  readonly dataLayer: VaultDataLayer | null;
  /** Names the workspace: state that is kept for one is never shown in another. */
  readonly workspaceKey: string;
  readonly epoch: number;
}

/** A vault that was handed in. Its data layer alone tells whether another one has taken its place. */
export type HeldVault = Pick<WorkspaceScope, "dataLayer"> & Partial<Pick<WorkspaceScope, "epoch">>;

/** Use of a data layer after another one, or none, took its place. */
export class WorkspaceScopeError extends Error {
  override readonly name = "WorkspaceScopeError";
  readonly code = "workspace-scope-changed";

  constructor() {
    super("Another workspace is open now.");
  }
}

let active: VaultDataLayer | null = null;
let context: WorkspaceContext = PERSONAL_WORKSPACE;
let epoch = 0;
/** Data layers that were the open vault, and are no more. */
const former = new WeakSet<VaultDataLayer>();
const waiting = new Set<(dataLayer: VaultDataLayer) => void>();
const contextListeners = new Set<(context: WorkspaceContext) => void>();

/** Puts a data layer, or none, in place of the one that pages and services use. */
export function installActiveDataLayer(next: VaultDataLayer | null): void {
  const isOther = next !== active;
  if (isOther) epoch += 1;
  if (isOther && active) former.add(active);
  if (next) former.delete(next);
  active = next;
  next?.setWorkspaceContext(context);
  if (isOther) tellContext();
  if (!next) return;
  const callbacks = [...waiting];
  waiting.clear();
  for (const callback of callbacks) {
    try {
      callback(next);
    } catch (error) {
      console.warn("A listener for the open vault failed", error);
    }
  }
}

/** Calls once, at the next installation. The answer takes it back. */
export function whenDataLayerInstalled(callback: (dataLayer: VaultDataLayer) => void): () => void {
  waiting.add(callback);
  return () => waiting.delete(callback);
}

/** Switches the open data layer, and every later one, to another workspace. */
export function setActiveWorkspaceContext(next: WorkspaceContext): void {
  context = next;
  active?.setWorkspaceContext(next);
  tellContext();
}

export function getWorkspaceContext(): WorkspaceContext {
  return context;
}

/** Hears of every switch to another workspace or another data layer. The answer removes the listener. */
export function subscribeWorkspaceContext(listener: (context: WorkspaceContext) => void): () => void {
  contextListeners.add(listener);
  return () => contextListeners.delete(listener);
}

function tellContext(): void {
  for (const listener of [...contextListeners]) {
    try {
      listener(context);
    } catch (error) {
      console.warn("A listener for the open workspace failed", error);
    }
  }
}

export function getWorkspaceScope(): WorkspaceScope {
  return { context, dataLayer: active, workspaceKey: keyOf(context, active), epoch };
}

/** The data of the open vault, for what can do nothing without one. */
export function requireVaultData(): VaultDataLayer {
  if (!active) throw new Error("No vault is open.");
  return active;
}

/** Whether another vault, or none, has taken its place since. */
export function isFormerVault(dataLayer: VaultDataLayer): boolean {
  return former.has(dataLayer);
}

/** To be called after each wait: the answer of a vault that was left belongs nowhere. */
export function assertWorkspaceScopeCurrent(held: HeldVault): void {
  const isLeft = held.dataLayer ? former.has(held.dataLayer) : active !== null;
  if (isLeft || (held.epoch !== undefined && held.epoch !== epoch)) throw new WorkspaceScopeError();
}

type NamedVault = Pick<VaultDataLayer, "workspaceContext" | "getPersonalPluginVaultIdentity">;

/** Names the workspace of a vault, as a scope does. */
export function workspaceKeyOf(vault: NamedVault): string {
  return keyOf(vault.workspaceContext, vault);
}

function keyOf(current: WorkspaceContext, dataLayer: NamedVault | null): string {
  if (current.kind === "personal") return `personal:${dataLayer?.getPersonalPluginVaultIdentity() ?? ""}`;
  return current.kind === "unavailable" ? "unavailable" : `shared:${current.originVaultId}:${current.shareSpaceId}`;
}
