import { isPlainObject, jsonEqual } from "../../../../shared/json/values";
import { WriteQueues } from "../../../../shared/write-queues";
import { deepFreeze } from "../../../note/properties/plain-data";
import type { IStateStore } from "../../../platform/state-store";
import type { PluginPermission } from "../../../records/plugin-api/constants";
import type { PluginManifestV2 } from "../../../records/plugin-api/manifest";
import type { Disposable } from "../../../records/plugin-api/method-types";
import type { NetworkConnectionDeclaration } from "../../../records/plugin-api/network-connections";
import type { PluginIdentity, StorageSession } from "../../contracts/sessions";
import { findConnectionDeclaration, resolveConnectionOrigin } from "./connections";
import { PluginNetworkError } from "./network-error";

/** A plug-in as somebody approves its connections. */
export interface NetworkApprovalCandidate {
  readonly plugin: Pick<PluginIdentity, "id" | "runtime" | "digest" | "permissions">;
  readonly manifest: Pick<PluginManifestV2, "network">;
  readonly vaultIdentity: string;
  readonly settings: Pick<StorageSession["settings"], "get">;
}

/** Everything that an approval stands for. When any of it changes, nothing is approved. */
export interface NetworkConnectionBinding {
  readonly vaultIdentity: string;
  readonly pluginId: string;
  readonly digest: string;
  readonly permissions: readonly PluginPermission[];
  readonly connectionId: string;
  readonly declaration: NetworkConnectionDeclaration;
  readonly origin: string;
}

export interface NetworkConnectionReview extends NetworkConnectionBinding {
  readonly approved: boolean;
}

/** A connection that leads nowhere now, such as one whose address nobody has set. */
export interface UnresolvedConnection {
  readonly connectionId: string;
  readonly approved: false;
  readonly origin: null;
  readonly reason: string;
}

export type NetworkApprovalReason =
  | "approved"
  | "approval-revoked"
  | "origin-setting-changed"
  | "connection-declaration-changed"
  | "stale-approval-revoked";

export interface NetworkApprovalEvent {
  readonly vaultIdentity: string;
  readonly pluginId: string;
  readonly connectionId: string;
  readonly reason: NetworkApprovalReason;
}

/** The approvals of one plug-in by its connections, each with the time it was given. */
type Approvals = ReadonlyMap<string, unknown>;

/** Keeps on this device which plug-in may reach which origin. */
export class PluginNetworkApprovalController {
  private readonly listeners = new Set<(event: NetworkApprovalEvent) => void>();
  private readonly queues = new WriteQueues();

  constructor(
    private readonly stateStore: IStateStore,
    private readonly now: () => number = Date.now,
  ) {}

  subscribe(listener: (event: NetworkApprovalEvent) => void): Disposable {
    // One of its own for each call, so that the same function can listen twice.
    const call: typeof listener = (event) => listener(event);
    this.listeners.add(call);
    return { dispose: () => void this.listeners.delete(call) };
  }

  /** What a person is to be shown before they approve the connection. */
  async prepare(candidate: NetworkApprovalCandidate, connectionId: string): Promise<NetworkConnectionReview> {
    const binding = await resolveBinding(candidate, connectionId);
    return Object.freeze({ ...binding, approved: await this.isCurrent(binding, candidate) });
  }

  /** Approves exactly what was shown. If anything changed meanwhile, the answer is no. */
  async approve(
    candidate: NetworkApprovalCandidate,
    connectionId: string,
    { approved: _, ...reviewed }: NetworkConnectionReview,
  ): Promise<NetworkConnectionReview> {
    const binding = await resolveBinding(candidate, connectionId);
    if (!jsonEqual(binding, reviewed)) {
      const message = "The plugin connection changed after review.";
      throw new PluginNetworkError("conflict", "approval-review-stale", message);
    }
    await this.change(binding, (all) => all.set(connectionId, { ...binding, approvedAt: this.now() }));
    this.tell(binding, "approved");
    return Object.freeze({ ...binding, approved: true });
  }

  /** Approves the addresses that the manifest names, once somebody has read them with all that the plug-in asks for. */
  async approveNamed(candidate: NetworkApprovalCandidate): Promise<void> {
    for (const { id, origin } of candidate.manifest.network ?? []) {
      if (origin !== undefined) await this.approve(candidate, id, await this.prepare(candidate, id));
    }
  }

  /** What a request needs: where the connection leads, approved as it is now. */
  async requireCurrent(candidate: NetworkApprovalCandidate, connectionId: string): Promise<NetworkConnectionBinding> {
    const binding = await resolveBinding(candidate, connectionId);
    if (await this.isCurrent(binding, candidate)) return binding;
    const message = `The plugin may not connect to ${binding.origin} yet. You can allow it in Settings → Plugins.`;
    throw new PluginNetworkError("permission-denied", "origin-approval-required", message);
  }

  async revoke(
    { plugin, vaultIdentity }: Pick<NetworkApprovalCandidate, "plugin" | "vaultIdentity">,
    connectionId: string,
    reason: NetworkApprovalReason = "approval-revoked",
  ): Promise<void> {
    const place = { vaultIdentity, pluginId: plugin.id, connectionId };
    await this.change(place, (all) => all.delete(connectionId));
    this.tell(place, reason);
  }

  /** To be called when a setting changes: the connections whose address it holds lead elsewhere now. */
  async revokeForSetting(candidate: NetworkApprovalCandidate, key: string): Promise<readonly string[]> {
    const connections = candidate.manifest.network ?? [];
    const ids = connections.flatMap(({ id, originSetting }) => (originSetting === key ? [id] : []));
    await Promise.all(ids.map((id) => this.revoke(candidate, id, "origin-setting-changed")));
    return Object.freeze(ids);
  }

  /** Drops what was approved for another version of the plug-in. */
  async reconcile(candidate: NetworkApprovalCandidate): Promise<void> {
    const { plugin, vaultIdentity } = candidate;
    const approvals = await this.read({ vaultIdentity, pluginId: plugin.id });
    const mayRequest = plugin.permissions.includes("network.request");
    for (const connectionId of approvals.keys()) {
      try {
        if (mayRequest) await this.prepare(candidate, connectionId);
        else await this.revoke(candidate, connectionId, "connection-declaration-changed");
      } catch (error) {
        if (!(error instanceof PluginNetworkError)) throw error;
        await this.revoke(candidate, connectionId, "connection-declaration-changed");
      }
    }
  }

  /** How all declared connections stand, in the order of the manifest. */
  async inspectAll(
    candidate: NetworkApprovalCandidate,
  ): Promise<readonly (NetworkConnectionReview | UnresolvedConnection)[]> {
    const reviews = (candidate.manifest.network ?? []).map(({ id }) =>
      this.prepare(candidate, id).catch((error: unknown): UnresolvedConnection => {
        const reason = error instanceof PluginNetworkError ? error.reason : "connection-unavailable";
        return Object.freeze({ connectionId: id, approved: false, origin: null, reason });
      }),
    );
    return Object.freeze(await Promise.all(reviews));
  }

  /** Whether the connection is approved as it is. An approval of anything else goes. */
  private async isCurrent(
    binding: NetworkConnectionBinding,
    { plugin }: Pick<NetworkApprovalCandidate, "plugin">,
  ): Promise<boolean> {
    const { connectionId, digest } = binding;
    const state = await this.change(binding, (all) => {
      const stored = all.get(connectionId);
      if (stored === undefined) return "absent";
      const { approvedAt: _, ...approved } = isPlainObject(stored) ? stored : {};
      // A live plug-in goes on with its next version by itself only if that one asks for nothing new.
      const known = plugin.runtime === "live-sandboxed" ? { ...approved, digest } : approved;
      if (jsonEqual(known, binding)) return "current";
      all.delete(connectionId);
      return "stale";
    });
    if (state === "stale") this.tell(binding, "stale-approval-revoked");
    return state === "current";
  }

  private tell(
    { vaultIdentity, pluginId, connectionId }: Omit<NetworkApprovalEvent, "reason">,
    reason: NetworkApprovalReason,
  ): void {
    const event = Object.freeze({ vaultIdentity, pluginId, connectionId, reason });
    for (const listener of [...this.listeners]) {
      try {
        listener(event);
      } catch (error) {
        console.warn("[plugins] a listener to network approvals failed:", error);
      }
    }
  }

  /** Works on the approvals of one plug-in, one piece of work after another, and saves what it changed. */
  private change<T>(place: Place, work: (approvals: Map<string, unknown>) => T): Promise<T> {
    return this.queues.run(JSON.stringify([place.vaultIdentity, place.pluginId]), async () => {
      const before = await this.read(place);
      const approvals = new Map(before);
      const result = work(approvals);
      const isSame = approvals.size === before.size && [...approvals].every(([id, each]) => before.get(id) === each);
      if (!isSame) await this.write(place, approvals);
      return result;
    });
  }

  private async read({ vaultIdentity, pluginId }: Place): Promise<Approvals> {
    const stored = await this.stateStore.get(vaultIdentity, keyOf(pluginId)).catch(storeUnavailable);
    return new Map(isPlainObject(stored) ? Object.entries(stored) : []);
  }

  private async write({ vaultIdentity, pluginId }: Place, approvals: Approvals): Promise<void> {
    const key = keyOf(pluginId);
    const writing =
      approvals.size === 0
        ? this.stateStore.delete(vaultIdentity, key)
        : this.stateStore.put(vaultIdentity, key, Object.fromEntries(approvals));
    await writing.catch(storeUnavailable);
  }
}

type Place = Pick<NetworkConnectionBinding, "vaultIdentity" | "pluginId">;

async function resolveBinding(
  { plugin, manifest, vaultIdentity, settings }: NetworkApprovalCandidate,
  connectionId: string,
): Promise<NetworkConnectionBinding> {
  const declaration = findConnectionDeclaration(manifest, connectionId);
  const origin = await resolveConnectionOrigin(declaration, settings);
  const permissions = [...new Set(plugin.permissions)].sort();
  const { id: pluginId, digest } = plugin;
  return deepFreeze({ vaultIdentity, pluginId, digest, permissions, connectionId, declaration, origin });
}

function keyOf(pluginId: string): string {
  return `plugin-network:${pluginId}`;
}

function storeUnavailable(): never {
  const message = "Device-local plugin network approvals are unavailable.";
  throw new PluginNetworkError("workspace-unavailable", "approval-store-unavailable", message);
}
