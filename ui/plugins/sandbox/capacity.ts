/*
 * Hands out places for views and controllers, and refuses with a PluginHostError once a limit is
 * reached. A reservation checks its limits before it changes a count, so a refused one leaves
 * nothing to undo. What it returns is the only way to give the place back, so the holder must
 * dispose of it when the cage ends.
 */
import type { Disposable } from "../../records/plugin-api/method-types";
import { PluginHostError } from "../contracts/errors";

export interface SandboxCapacityLimits {
  readonly viewsPerPlugin: number;
  readonly viewsGlobal: number;
  readonly controllersGlobal: number;
}

/** Each cage is a process of its own, or nearly. */
const DEFAULT_LIMITS: SandboxCapacityLimits = { viewsPerPlugin: 12, viewsGlobal: 32, controllersGlobal: 32 };

/** Counts the cages of a window, and lets no plug-in fill it with them. */
export class SandboxCapacity {
  readonly limits: SandboxCapacityLimits;
  private readonly views = new Map<string, number>();
  private controllers = 0;

  constructor(limits: SandboxCapacityLimits = DEFAULT_LIMITS) {
    // A frozen copy, so that later changes to the caller's object cannot move the limits.
    this.limits = Object.freeze({ ...limits });
  }

  reserve(pluginId: string, kind: "controller" | "view"): Disposable {
    const give = kind === "controller" ? this.takeController() : this.takeView(pluginId);
    let isHeld = true;
    return Object.freeze({
      dispose() {
        // A second call does nothing; otherwise it would free a place that another cage still
        // holds.
        if (isHeld) give();
        isHeld = false;
      },
    });
  }

  private takeController(): () => void {
    if (this.controllers >= this.limits.controllersGlobal) {
      throw refusal("controller-capacity", "The global sandbox controller capacity is full.");
    }
    this.controllers += 1;
    return () => {
      this.controllers -= 1;
    };
  }

  private takeView(pluginId: string): () => void {
    const own = this.views.get(pluginId) ?? 0;
    if (own >= this.limits.viewsPerPlugin) {
      const message = "This plugin already owns the maximum number of sandbox views.";
      throw refusal("plugin-view-capacity", message);
    }
    // The total is summed from the map each time, so there is no second count to keep in step.
    if (this.snapshot().views >= this.limits.viewsGlobal) {
      throw refusal("view-capacity", "The global sandbox view capacity is full.");
    }
    this.views.set(pluginId, own + 1);
    return () => {
      // The entry exists, because each reservation gives back once at most. The last one deletes
      // it, so snapshots name only plug-ins with open views.
      const left = this.views.get(pluginId)! - 1;
      if (left > 0) this.views.set(pluginId, left);
      else this.views.delete(pluginId);
    };
  }

  snapshot(): {
    readonly views: number;
    readonly controllers: number;
    readonly pluginViews: Readonly<Record<string, number>>;
  } {
    const views = [...this.views.values()].reduce((sum, count) => sum + count, 0);
    return Object.freeze({ views, controllers: this.controllers, pluginViews: Object.fromEntries(this.views) });
  }
}

function refusal(problem: string, message: string): PluginHostError {
  return new PluginHostError(`plugin.sandbox.${problem}`, message);
}
