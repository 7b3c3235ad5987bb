import { isMissingEntryError } from "../../../shared/fs/errors";
import { fileNameOf, isMarkdownPath } from "../../../shared/fs/paths";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { LONGEST_READ_BYTES } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { CARRIED_REVISION } from "../apply/apply-by-file";
import type { EngineInternals } from "./internals";
import { WithheldError } from "./remote";
import { sealDeletion } from "./seal";
import type { Work } from "./work";

/** What becomes of a file for which an owner has these reasons: nobody new is to get it. */
const TAKEN_BACK: readonly ShareRefusal[] = ["private-note", "private-asset", "personal-inbox"];

/** The same for what belongs to a private note. */
const PRIVATE_WITH_NOTE: readonly ShareRefusal[] = ["private-asset", "sidecar-owner-unavailable"];

/**
 * Takes a file off the server that its owner keeps to themselves by now. Else whoever is invited later would get it as it
 * was before.
 */
export function nextWithdrawal(engine: EngineInternals): Work | null {
  const { withheld, manifest, remote, incoming, missing, worklist } = engine;
  if (!remote.mayWithdraw) return null;
  for (const [file, reason] of withheld) {
    const entry = manifest.get(file);
    // A picture is as it was: only the note that shows it has changed.
    const isChanged = worklist.dirty.has(file) || reason === "private-asset";
    const isKept = TAKEN_BACK.includes(reason) && isChanged && !entry?.isWithdrawn;
    if (!entry || !isKept || entry.path === null || !isWithOthers(engine, entry)) continue;
    const isBusy = manifest.outgoing(file) !== undefined || missing.has(file);
    if (!isBusy && !incoming.concerns(entry.serverPath, file)) return () => withdraw(engine, entry);
  }
  return null;
}

/**
 * Finds what others have and what is private with a note: its canvas and the like, and the pictures that only private
 * notes show by now. A note names what it shows.
 */
export async function holdWhatNoteShows(engine: EngineInternals, note: string): Promise<void> {
  const { manifest, vault, remote, withheld } = engine;
  const path = manifest.get(note)?.path ?? null;
  const bytes = remote.mayWithdraw && path !== null ? await readOrNull(vault.fs, path) : null;
  const text = bytes && decodeUtf8(bytes);
  if (!text) return;
  const beside = path!.replace(/\.md$/i, ".");
  const isNamed = (name: string) => text.includes(name) || text.includes(encodeURI(name));
  const shown = [...manifest.entries()].filter(
    (entry) =>
      entry.path !== null &&
      !isMarkdownPath(entry.path) &&
      entry.size <= LONGEST_READ_BYTES &&
      (entry.path.startsWith(beside) || isNamed(fileNameOf(entry.path))) &&
      isWithOthers(engine, entry),
  );
  for (const { file, path: place } of shown) {
    const reason = await refusalOf(engine, file, place!);
    if (reason !== null && PRIVATE_WITH_NOTE.includes(reason)) withheld.set(file, "private-asset");
  }
}

/** Others may see a note again. What is private with such notes needn't wait for its next turn. */
export function releaseWhatNotesShow({ withheld, resting }: EngineInternals): void {
  for (const [file, reason] of withheld) if (PRIVATE_WITH_NOTE.includes(reason)) resting.delete(file);
}

async function withdraw(engine: EngineInternals, entry: ManifestEntry): Promise<void> {
  const { file, path, serverPath, serverRevId } = entry;
  // Another file may have come to this number, or the owner has changed their mind.
  const reasons = engine.withheld.get(file) === "private-asset" ? PRIVATE_WITH_NOTE : TAKEN_BACK;
  if (!reasons.includes((await refusalOf(engine, file, path!)) ?? "unreadable")) {
    engine.withheld.delete(file);
    return engine.lookNow([path!]);
  }
  await sealDeletion(engine, { entry, path: serverPath!, baseRevId: serverRevId!, withdrawn: true });
  engine.sendNow();
}

/** Why a file may not leave as it is now; null if it may, or isn't there. */
export async function refusalOf(
  { remote, vault }: EngineInternals,
  file: string,
  path: string,
): Promise<ShareRefusal | null> {
  try {
    await remote.sealContent({ file, path, bytes: await vault.fs.read(path) });
    return null;
  } catch (error) {
    if (isMissingEntryError(error)) return null;
    if (error instanceof WithheldError) return error.code;
    throw error;
  }
}

/** Whether the server gives a file to whoever comes, as its owner had shared it. */
function isWithOthers({ manifest }: EngineInternals, { file, serverPath, serverRevId, conflict }: ManifestEntry) {
  if (serverPath === null || serverRevId === null || serverRevId === CARRIED_REVISION || conflict) return false;
  const head = manifest.head(file);
  return head?.file !== null || head.revId !== serverRevId;
}
