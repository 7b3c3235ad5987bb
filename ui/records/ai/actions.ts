/** What an action of the assistant did to a note first: a note it created and then changed is "create". */
export type AiActionOp = "create" | "update";

export interface AiActionNote {
  readonly id: string;
  readonly title: string;
  readonly op: AiActionOp;
  /** Properties that the note didn't have before. */
  readonly added?: readonly string[];
}

export interface AiActionPlugin {
  readonly pluginId: string;
  readonly revision: string;
  readonly op: string;
}

/** One action of the assistant as the vault keeps it. `id` names the versions in History that belong to it. */
export interface StoredAiAction {
  readonly id: string;
  /** ISO time. */
  readonly timestamp: string;
  readonly notes: readonly AiActionNote[];
  readonly plugins: readonly AiActionPlugin[];
}

/** The source under which the writes of an action stand in History. */
export function aiActionSource(actionId: string | undefined): string {
  return actionId ? `ai-${actionId}` : "ai";
}

/** The source of the versions that show what a write under `source` left. What it changed is what undo takes back. */
export function aiResultSource(source: string): string {
  return `after-${source}`;
}
