import { isPlainObject } from "../../shared/json/values";
import type { ToastOptions } from "../kit/toast";
import type { WorkspaceLayout } from "../records/workspace/layout";
import { showsNothing, withTabsOf } from "../records/workspace/layout-operations";
import { parseWorkspaceLayout } from "../records/workspace/layout-storage";
import { defaultLayout } from "../records/workspace/layout-tree";
import type { WorkspaceState } from "../records/workspace/workspace-state";
import { CLOSED_TABS_KEY_PREFIX, readDeviceKey, writeDeviceKey } from "../vault/startup/device-keys";
import type { QuickOpenEntry } from "./quick-open/entries";
import { loadWorkspaceLayout, saveWorkspaceLayout } from "./workspace-renderer/layout-store";
import type { DeviceStore } from "./workspace-renderer/ports";
import type { Workspace } from "./workspace-renderer/workspace-contract";

export interface ClosedTabsPorts {
  readonly store: DeviceStore;
  vaultKey(): string;
  readonly state: Pick<WorkspaceState, "workspace">;
  workspace(): Pick<Workspace, "restoreWorkspace"> | null;
  showToast(options: ToastOptions): void;
}

interface StoredTabs {
  readonly layout: WorkspaceLayout;
  /** The person doesn't want to be asked again. Quick Open still has them. */
  readonly isDismissed: boolean;
}

/**
 * The tabs of a window that failed. One of them may have been the reason, and would fail every start to come: they are
 * offered, not opened.
 */
export class ClosedTabs {
  constructor(private readonly ports: ClosedTabsPorts) {}

  /** Lets the workspace begin empty. To be called before anything of it is read. */
  keepClosed(): void {
    const last = loadWorkspaceLayout(this.ports);
    if (showsNothing(last)) return;
    const before = this.read();
    this.write({ layout: before ? withTabsOf(last, before.layout) : last, isDismissed: false });
    // A store that is full must not cost the tabs.
    if (this.read()) saveWorkspaceLayout(this.ports, defaultLayout());
  }

  /** Asks at every start until the person has decided. */
  offer(): void {
    const stored = this.read();
    if (!stored || stored.isDismissed) return;
    this.ports.showToast({
      message: "Quimbel stopped responding last time, so your tabs were not opened.",
      action: { label: "Open them", onClick: () => this.open() },
      duration: 0,
      onDismiss: ({ reason }) => reason === "close" && this.write({ ...stored, isDismissed: true }),
    });
  }

  commands(): QuickOpenEntry[] {
    if (!this.read()) return [];
    return [
      {
        id: "command:closed-tabs",
        title: "Open the tabs that stayed closed",
        type: "command",
        typeLabel: "Command",
        keywords: "restore last workspace",
        target: { kind: "command", run: () => this.open() },
      },
    ];
  }

  /** What was opened since stays open. */
  private open(): void {
    const stored = this.read();
    const { workspace: open } = this.ports.state;
    if (!stored || !open) return;
    this.write(null);
    this.ports.workspace()?.restoreWorkspace(withTabsOf(stored.layout, open));
  }

  private get key(): string {
    return CLOSED_TABS_KEY_PREFIX + this.ports.vaultKey();
  }

  private read(): StoredTabs | null {
    try {
      const value: unknown = JSON.parse(readDeviceKey(this.ports.store, this.key) ?? "null");
      if (!isPlainObject(value)) return null;
      const layout = parseWorkspaceLayout(JSON.stringify(value.layout));
      return layout && { layout, isDismissed: value.isDismissed === true };
    } catch {
      return null;
    }
  }

  private write(tabs: StoredTabs | null): void {
    writeDeviceKey(this.ports.store, this.key, tabs && JSON.stringify(tabs));
  }
}
