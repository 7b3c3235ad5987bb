import { asPlainObject } from "../../../shared/json/values";
import type { WorkspaceLayout } from "../../records/workspace/layout";
import { parseWorkspaceLayout } from "../../records/workspace/layout-storage";
import { defaultLayout } from "../../records/workspace/layout-tree";
import type { WorkspacePorts } from "./ports";

const KEY_PREFIX = "quimbel:workspace:";
/** All vaults shared one layout under this key once. */
const SHARED_KEY = "quimbel:workspace";

type StorePorts = Pick<WorkspacePorts, "store" | "vaultKey">;

/** The layout in which the open vault was left, else a fresh one. */
export function loadWorkspaceLayout({ store, vaultKey }: StorePorts): WorkspaceLayout {
  const key = KEY_PREFIX + vaultKey();
  try {
    let text = store.getItem(key);
    if (text === null) {
      text = store.getItem(SHARED_KEY);
      if (text !== null) adopt(store, key, text);
    }
    return (text && parseWorkspaceLayout(text)) || defaultLayout();
  } catch {
    return defaultLayout();
  }
}

function adopt(store: StorePorts["store"], key: string, text: string): void {
  try {
    store.setItem(key, text);
    store.removeItem(SHARED_KEY);
  } catch {
    // The next start tries again.
  }
}

/** Stores a layout without its hover previews. A store that is full or closed changes nothing on the screen. */
export function saveWorkspaceLayout({ store, vaultKey }: StorePorts, layout: WorkspaceLayout): void {
  const floats = layout.floats.filter(({ hover }) => !hover);
  try {
    const text = JSON.stringify({ maximizedNodeId: null, ...layout, floats }, withoutQuestion);
    store.setItem(KEY_PREFIX + vaultKey(), text);
  } catch (error) {
    console.warn("[workspace] The layout could not be saved:", error);
  }
}

/**
 * What somebody asks the assistant about may be words of a locked note. The assistant's page keeps what it may. And a
 * saved session may come from a stranger: whoever opens it hasn't asked what its tabs would.
 */
export function withoutQuestion(this: unknown, name: string, value: unknown): unknown {
  if (name !== "params" || asPlainObject(this)["pageId"] !== "ai") return value;
  const { question: _, ...params } = asPlainObject(value);
  return params;
}
