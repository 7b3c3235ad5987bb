import type { AiActionNote, AiActionOp, AiActionPlugin, StoredAiAction } from "../../records/ai/actions";

/** Lists what one action of the assistant changed, so that it can be undone. */
export class AiActionRecord {
  readonly timestamp: string;
  private readonly notes = new Map<string, Omit<AiActionNote, "id">>();
  private readonly plugins = new Map<string, Omit<AiActionPlugin, "pluginId">>();

  constructor(
    readonly actionId: string,
    now: Date = new Date(),
  ) {
    this.timestamp = now.toISOString();
  }

  /** The first record of a note counts, but for the properties that it was given since. */
  recordNote(noteId: string, title: string, op: AiActionOp, added: readonly string[] = []): void {
    const known = this.notes.get(noteId) ?? { title, op };
    const all = [...new Set([...(known.added ?? []), ...added])];
    this.notes.set(noteId, { ...known, ...(all.length > 0 && { added: all }) });
  }

  recordPlugin(pluginId: string, revision: string, op: string): void {
    if (!this.plugins.has(pluginId)) this.plugins.set(pluginId, { revision, op });
  }

  get hasWrites(): boolean {
    return this.notes.size > 0 || this.plugins.size > 0;
  }

  toJSON(): StoredAiAction {
    return {
      id: this.actionId,
      timestamp: this.timestamp,
      notes: Array.from(this.notes, ([id, note]) => ({ id, ...note })),
      plugins: Array.from(this.plugins, ([pluginId, { revision, op }]) => ({ pluginId, revision, op })),
    };
  }
}

/**
 * Letters, digits and single hyphens, as names in History want it. They sort by time.
 */
export function createActionId(now: Date = new Date()): string {
  const time = now.toISOString().replace(/\D/g, "").slice(0, 17);
  return `${time}-${crypto.randomUUID().slice(0, 8)}`;
}
