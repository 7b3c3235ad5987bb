/*
 * Reads which conflicts a report tells of and takes settled ones out again. removeSections waits
 * for the turn of the report, while removeSectionsInTurn expects its caller to hold that turn
 * already. Both end in removeOnce, which reads, filters and replaces the report, and is repeated
 * when the file changed in between. leaveReports removes nothing itself; it registers sections as
 * unfinished.
 */
import { isFileChangedError, isMissingEntryError } from "../../../shared/fs/errors";
import { folderOf } from "../../../shared/fs/paths";
import { hashOf } from "../../../shared/json/digest";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import type { RemoteApplyContext } from "../../records/sync/apply";
import { REPORT_ID_LINE, REPORT_SECTION_START, sectionsOf } from "../../records/sync/conflict";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { SyncedVault } from "../../records/sync/synced-vault";
import { removeIfEmpty } from "../safety/empty-folders";
import { idLineOf } from "./conflict-report";

/** The conflicts that a report tells of. */
export function sectionsIn(text: string): string[] {
  return text.split("\n").flatMap((line) => {
    // The id is the first text between backticks on a line with the prefix of idLineOf; other
    // lines yield nothing.
    const [, id] = line.startsWith(REPORT_ID_LINE) ? (/`([^`]+)`/.exec(line) ?? []) : [];
    return id === undefined ? [] : [id];
  });
}

/** Takes settled conflicts out of a report, and the report away with the last one. */
export function removeSections(
  context: Pick<RemoteApplyContext, "vault">,
  report: string,
  conflictIds: readonly string[],
): Promise<void> {
  return context.vault.inTurn([report], () => removeSectionsInTurn(context, report, conflictIds));
}

/** Nobody will choose any more, or tell what was chosen, as the file is about to be forgotten: its sections go, too. */
export async function leaveReports(
  { unfinishedReports }: Pick<RemoteApplyContext, "unfinishedReports">,
  { conflict, settles }: Pick<ManifestEntry, "conflict" | "settles">,
): Promise<void> {
  // The conflict that is being settled may lie in another report than the current one, so each
  // section is registered with its own path.
  for (const section of settles?.sections ?? []) await unfinishedReports.begin(section, settles!.report);
  for (const section of conflict ? sectionsOf(conflict) : []) {
    await unfinishedReports.begin(section, conflict!.createdPath);
  }
}

/** Somebody may write in the report meanwhile. */
const MAX_TRIES = 5;

export async function removeSectionsInTurn(
  { vault }: Pick<RemoteApplyContext, "vault">,
  report: string,
  conflictIds: readonly string[],
): Promise<void> {
  for (let tries = 1; ; tries += 1) {
    try {
      // The await keeps a rejection inside this try; without it, neither the retry nor the case of
      // a missing report would work.
      return await removeOnce(vault, report, conflictIds);
    } catch (error) {
      // A report that is gone holds no sections, so the work counts as done.
      if (isMissingEntryError(error)) return;
      if (!isFileChangedError(error) || tries === MAX_TRIES) throw error;
    }
  }
}

async function removeOnce(vault: SyncedVault, report: string, conflictIds: readonly string[]): Promise<void> {
  const { fs } = vault;
  const bytes = await fs.read(report);
  const [head, ...sections] = (decodeUtf8(bytes) ?? "").split(REPORT_SECTION_START);
  // A section goes when it holds the id line of any given conflict; the text before the first
  // marker is never searched.
  const left = sections.filter((section) => !conflictIds.some((id) => section.includes(idLineOf(id))));
  // Without a match nothing is kept, written or announced, so a repeated call does no harm.
  if (left.length === sections.length) return;
  const source = "sync-merge";
  // The old bytes are kept before the report is touched, so a failure here leaves it as it was.
  await vault.keep({ path: report, bytes, source, reason: "conflict-resolution", retention: "safety-trash" });
  // Ties the write or delete to the bytes that were read, so that text written meanwhile isn't
  // lost; a changed file leads to another try.
  const condition = { replaces: { size: bytes.length, sha256: await hashOf(bytes) } };
  if (left.length === 0) {
    await fs.delete(report, condition);
    await removeIfEmpty(fs, folderOf(report));
    return vault.changed([{ kind: "delete", path: report }]);
  }
  // Splitting removed the markers, so joining puts one back before each section that stays.
  const after = new TextEncoder().encode([head, ...left].join(REPORT_SECTION_START));
  await fs.write(report, after, condition);
  await vault.changed([{ kind: "upsert", path: report, bytes: after }]);
}
