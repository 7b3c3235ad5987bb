import { type SyncConflictRecord, sectionsOf } from "../../records/sync/conflict";
import type { SyncRecordsChange } from "../../records/sync/manifest";
import { leaveReports, removeSections } from "../conflicts/report-file";
import type { EngineInternals } from "./internals";
import type { Work } from "./work";

/** Removes sections that no conflict needs any more. A revision that is still to come may need them after all. */
export function nextUnfinishedReport(engine: EngineInternals): Work | null {
  const { unfinishedReports, incoming, resting, options, remote } = engine;
  const unfinished = unfinishedReports.first();
  if (!unfinished || incoming.size > 0 || resting.has(unfinished.conflictId)) return null;
  const { conflictId, report } = unfinished;
  return () =>
    engine.guard(conflictId, async () => {
      // A file that has gone from a shared folder to the vault may have the same two versions there.
      const isNeeded =
        isRecorded(engine, conflictId) ||
        options.before?.asksAbout(conflictId, report) === true ||
        remote.asksAboutInShare(conflictId, report);
      if (!isNeeded) await removeSections(engine, report, [conflictId]);
      await unfinishedReports.end(conflictId);
    });
}

/**
 * Whether somebody is asked about two versions of which a report tells, or will be in a moment: its section is written first.
 * The vault alone says that: if it and a shared folder left a section to each other, it would stay.
 */
export function asksAbout(engine: EngineInternals, conflictId: string, report: string): boolean {
  const mayAsk = engine.addressing === "by-path" && engine.unfinishedReports.reportOf(conflictId) === report;
  return mayAsk || isRecorded(engine, conflictId, report);
}

function isRecorded({ manifest }: EngineInternals, conflictId: string, report?: string): boolean {
  const isMeant = ({ createdPath }: SyncConflictRecord) => report === undefined || createdPath === report;
  return manifest
    .summary()
    .conflicts.some(({ conflict }) => isMeant(conflict!) && sectionsOf(conflict!).includes(conflictId));
}

/**
 * Nobody hears any more what was chosen here just before this device may only read, or the folder is shared no longer. Whoever
 * has chosen needs the report no more.
 */
export function nextUntoldChoice(engine: EngineInternals): Work | null {
  const { manifest, resting, worklist } = engine;
  for (const file of worklist.dirty) {
    const { settles } = manifest.get(file) ?? {};
    if (!settles || manifest.outgoing(file) || resting.has(file)) continue;
    return () =>
      engine.guard(file, async () => {
        await removeSections(engine, settles.report, settles.sections);
        await manifest.write(() => {
          const present = manifest.get(file);
          return present ? { files: new Map([[file, { ...present, settles: undefined }]]) } : {};
        });
      });
  }
  return null;
}

/** With the files that are about to be forgotten go their conflicts, and who would have told that those are settled. */
export async function settleForgotten(
  { manifest, unfinishedReports }: EngineInternals,
  files: SyncRecordsChange["files"] = new Map(),
): Promise<void> {
  for (const [file, entry] of files) {
    const forgotten = entry ? undefined : manifest.get(file);
    if (forgotten) await leaveReports({ unfinishedReports }, forgotten);
  }
}
