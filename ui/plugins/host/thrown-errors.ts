import type { ReportPluginError } from "../contracts/errors";

const MAX_PER_PLUGIN = 10;
const MAX_CHARACTERS = 4000;

export interface ThrownError {
  readonly phase: string;
  /** With the places in its code, as far as the error knows them. */
  readonly text: string;
}

/** What went wrong in the code of plug-ins, word for word. It is for their authors, and may hold what the plug-in has read. */
export class ThrownErrors {
  private readonly byPlugin = new Map<string, readonly ThrownError[]>();

  readonly note: ReportPluginError = (error, { pluginId, phase }) => {
    const text = (error instanceof Error && error.stack) || String(error);
    const latest = this.of(pluginId).slice(1 - MAX_PER_PLUGIN);
    this.byPlugin.set(pluginId, [...latest, { phase, text: text.slice(0, MAX_CHARACTERS) }]);
  };

  /** Oldest first. */
  of(pluginId: string): readonly ThrownError[] {
    return this.byPlugin.get(pluginId) ?? [];
  }
}
