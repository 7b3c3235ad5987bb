import { isText } from "../../../shared/account/checks";
import { sectionsOf } from "../../records/sync/conflict";
import { STATE_KEYS } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { SyncStateStore } from "../../records/sync/state-store";

/**
 * Sections of conflict reports that are being written. If their conflict isn't recorded in the end, because this device
 * stopped in between and found its files changed afterwards, nobody else would ever remove them.
 */
export class UnfinishedReports {
  /** Where each section is written, by its conflict. */
  private readonly sections = new Map<string, string>();

  constructor(
    private readonly state: SyncStateStore,
    private readonly scope: string,
  ) {}

  async load(): Promise<void> {
    for await (const [key, report] of this.state.entries(this.scope, STATE_KEYS.report)) {
      if (isText(report)) this.sections.set(key.slice(STATE_KEYS.report.length), report);
    }
  }

  /** Before a section is written. */
  async begin(conflictId: string, report: string): Promise<void> {
    await this.state.write(this.scope, new Map([[STATE_KEYS.report + conflictId, report]]));
    this.sections.set(conflictId, report);
  }

  /** Its conflict is recorded, or the section is gone. */
  async end(conflictId: string): Promise<void> {
    if (!this.sections.has(conflictId)) return;
    await this.state.write(this.scope, new Map([[STATE_KEYS.report + conflictId, undefined]]));
    this.sections.delete(conflictId);
  }

  reportOf(conflictId: string): string | undefined {
    return this.sections.get(conflictId);
  }

  first(): { readonly conflictId: string; readonly report: string } | null {
    for (const [conflictId, report] of this.sections) return { conflictId, report };
    return null;
  }
}

/** The records of the sections that are about a file. Where its conflict isn't known any more, they have them removed. */
export function* reportedSections({ conflict, settles }: ManifestEntry): Generator<[key: string, report: string]> {
  for (const section of conflict ? sectionsOf(conflict) : [])
    yield [STATE_KEYS.report + section, conflict!.createdPath];
  for (const section of settles?.sections ?? []) yield [STATE_KEYS.report + section, settles!.report];
}
