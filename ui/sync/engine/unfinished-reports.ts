import { sectionsOf } from "../../records/sync/conflict";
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
        options.before?.asksAbout(conflictId) === true ||
        remote.asksAboutInShare(conflictId);
      if (!isNeeded) await removeSections(engine, report, [conflictId]);
      await unfinishedReports.end(conflictId);
    });
}

/** Whether somebody is asked about two versions, or will be in a moment: their section in the report is written first. */
export function asksAbout(engine: EngineInternals, conflictId: string): boolean {
  return isRecorded(engine, conflictId) || engine.unfinishedReports.reportOf(conflictId) !== undefined;
}

function isRecorded({ manifest }: EngineInternals, conflictId: string): boolean {
  return manifest.summary().conflicts.some(({ conflict }) => sectionsOf(conflict!).includes(conflictId));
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
