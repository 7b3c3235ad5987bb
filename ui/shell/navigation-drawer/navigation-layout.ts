import { asPlainObject } from "../../../shared/json/values";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";

export type NavigationState = "shown" | "more" | "hidden";

/** How the user arranged the icons of the sidebar. An icon without a state is shown. */
export interface NavigationLayout {
  readonly order: readonly string[];
  readonly states: Readonly<Record<string, Exclude<NavigationState, "shown">>>;
}

export interface AppliedLayout {
  readonly shown: readonly string[];
  readonly more: readonly string[];
  readonly hidden: readonly string[];
}

export function normalizeNavigationLayout(value: unknown): NavigationLayout {
  const { order, states } = asPlainObject(value);
  const ids = (Array.isArray(order) ? order : []).filter((id): id is string => typeof id === "string" && id !== "");
  const known = Object.entries(asPlainObject(states)).filter(
    (entry): entry is [string, "more" | "hidden"] => entry[1] === "more" || entry[1] === "hidden",
  );
  return { order: [...new Set(ids)], states: Object.fromEntries(known) };
}

/** Sorts icons as the user has them. Those that are new to the layout come last. */
export function applyNavigationLayout(ids: readonly string[], { order, states }: NavigationLayout): AppliedLayout {
  const present = new Set(ids);
  const ordered = [...new Set([...order.filter((id) => present.has(id)), ...ids])];
  const stateOf = (id: string) => (Object.hasOwn(states, id) ? states[id] : "shown");
  const having = (state: NavigationState) => ordered.filter((id) => stateOf(id) === state);
  return { shown: having("shown"), more: having("more"), hidden: having("hidden") };
}

/** Puts an icon before another one of a state, or at its end. Icons of plug-ins that aren't loaded keep their turn. */
export function moveNavigationItem(
  ids: readonly string[],
  layout: NavigationLayout,
  id: string,
  state: NavigationState,
  before: string | null = null,
): NavigationLayout {
  if (!ids.includes(id) || !["shown", "more", "hidden"].includes(state)) return layout;
  const { [id]: _, ...others } = layout.states;
  const states = state === "shown" ? others : { ...others, [id]: state };
  const applied = applyNavigationLayout(ids, { order: layout.order, states });
  const lists = { shown: [...applied.shown], more: [...applied.more], hidden: [...applied.hidden] };
  const target = lists[state].filter((other) => other !== id);
  const at = before === null ? -1 : target.indexOf(before);
  target.splice(at < 0 ? target.length : at, 0, id);
  lists[state] = target;
  const absent = layout.order.filter((other) => !ids.includes(other));
  return { order: [...lists.shown, ...lists.more, ...lists.hidden, ...absent], states };
}

const KEY = "quimbel:navigation-layout";

/** The arrangement on this device, which all its windows follow. */
export class NavigationLayoutStore {
  private readonly listeners = new Set<(layout: NavigationLayout) => void>();

  constructor(
    private readonly store: DeviceStore = localStorage,
    events: EventTarget = window,
  ) {
    events.addEventListener("storage", (event) => {
      if ((event as StorageEvent).key === KEY) this.tell();
    });
  }

  get layout(): NavigationLayout {
    try {
      return normalizeNavigationLayout(JSON.parse(readDeviceKey(this.store, KEY) ?? "null"));
    } catch {
      return normalizeNavigationLayout(null);
    }
  }

  save(layout: NavigationLayout | null): void {
    writeDeviceKey(this.store, KEY, layout && JSON.stringify(layout));
    this.tell();
  }

  /** The listener hears the present arrangement at once. */
  subscribe(listener: (layout: NavigationLayout) => void): () => void {
    this.listeners.add(listener);
    listener(this.layout);
    return () => this.listeners.delete(listener);
  }

  private tell(): void {
    for (const listener of this.listeners) listener(this.layout);
  }
}
