import { isErrorNamed, isMissingEntryError } from "../../../shared/fs/errors";
import { fileNameOf, isMarkdownPath } from "../../../shared/fs/paths";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { COMPANION_ENDINGS } from "../../records/files/companions";
import type { NewFile, PresentEntry } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { SharedBodyAccess } from "../../records/sync/synced-vault";
import { NOTE_COMPANION_SUFFIXES, pathBesideNote } from "../../vault/data-layer/vault-files";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { movedAside } from "../apply/arrival";
import { strayedFrom } from "../apply/beside-notes";
import { isFromHere } from "../apply/decide";
import { freePathHere } from "../apply/free-path";
import { LocalFiles } from "../apply/local-files";
import { isHiddenNote } from "../apply/private-note";
import { isTakenBack, keepsItsName } from "../apply/secrecy";
import { isDirty } from "../safety/manifest-entry";
import { acceptedContent } from "./accepted-content";
import type { EngineInternals } from "./internals";
import { isKnownInVault } from "./moved-out";
import type { OutgoingStep } from "./outgoing";
import { WithheldError } from "./remote";
import { requireNoteBeside } from "./seal";
import { untilGone } from "./until-gone";

/** Whoever adds a picture to a note writes both, one soon after the other. */
const TOGETHER_MS = 10_000;
/** By then, a new file has its name on the server, unless it is long. */
const NAMED_MS = 60_000;

/** Gives a file a free name here, because the server has another one at its path. What is written here goes on to show it. */
export async function stepAside(
  engine: EngineInternals,
  { entry, to: wanted }: Pick<Extract<OutgoingStep, { kind: "step-aside" }>, "entry" | "to">,
): Promise<void> {
  if (entry.serverRevId === null) await engine.options.before?.hideSuccessor(entry.path!);
  // Its note may be about to come, and be private.
  if (entry.serverRevId === null) requireNoteBeside(engine, entry as PresentEntry);
  // It needs no other name, since it doesn't go there.
  if (await keepsItsName(engine, entry)) {
    if (await isKnownInVault(engine, entry)) return;
    const reason = entry.mark === "secret" ? "private-asset" : "private-note";
    throw new WithheldError(engine.isPersonal?.(entry.path!) ? "personal-inbox" : reason);
  }
  const from = entry.path!;
  const to = (await engine.vault.fs.stat(wanted)) === null ? wanted : await freePathHere(engine, from);
  const file = { name: fileNameOf(from), since: (entry.changedAt ?? entry.mtime) - TOGETHER_MS };
  const sources = new Set([...writtenBeside(engine, file), ...(await writtenInShares(engine, file))]);
  sources.delete(from);
  const outside = engine.options.before?.writtenBeside(file);
  const others = await linesOfOthers(engine, sources, file.name);
  const follow = await engine.vault.planMove?.({ from, to }, [...sources], outside, others);
  if (!(await moveHere(engine, from, to))) return engine.lookNow([from, to]);
  await storeMoved(engine, entry, (present) => movedAside(present, to));
  await bringBeside(engine, from, to);
  await follow?.();
}

/** What others have written where these notes name a file: it goes on to mean theirs. */
async function linesOfOthers({ departed, manifest, vault }: EngineInternals, notes: Iterable<string>, name: string) {
  const others = new Map<string, string>();
  for (const path of notes) {
    const entry = isMarkdownPath(path) ? manifest.at(path) : undefined;
    const text = entry && decodeUtf8((await readOrNull(vault.fs, path)) ?? new Uint8Array());
    const theirs = text ? departed.linesOfOthers(entry.file, text, name) : null;
    if (theirs !== null) others.set(path, theirs);
  }
  return others;
}

/**
 * What stands beside a note, and was never sent or has been taken back by its owner, goes along when the note gets another name
 * from sync: no revision will bring it there.
 */
export async function bringBeside(engine: EngineInternals, from: string, to: string): Promise<void> {
  if (from === to || !isMarkdownPath(from)) return;
  const { manifest } = engine;
  const hasInk = manifest.at(pathBesideNote(from, COMPANION_ENDINGS.ink)) && !(await namesItsInk(engine, to));
  for (const ending of [...NOTE_COMPANION_SUFFIXES, ...(hasInk ? [COMPANION_ENDINGS.ink] : [])]) {
    const [left, place] = [pathBesideNote(from, ending), pathBesideNote(to, ending)];
    const entry = manifest.at(left);
    const isWithOthers = entry && entry.serverRevId !== null && !isTakenBack(engine, entry);
    if (!engine.isSyncedHere(left) || isWithOthers || entry?.conflict || entry?.applying) continue;
    // Another program may have written it just now, before anybody has looked there.
    const isMoved = await moveHere(engine, left, place);
    if (entry && isMoved) await manifest.write({ files: new Map([[entry.file, movedAside(entry, place)]]) });
    else if (entry || isMoved) engine.lookNow([left, place]);
  }
}

/** Whether a note says which file has its handwriting. Else it is the one beside it. */
async function namesItsInk({ vault }: EngineInternals, note: string): Promise<boolean> {
  const text = decodeUtf8((await readOrNull(vault.fs, note)) ?? new Uint8Array());
  return text !== null && parseFrontmatter(text).data["inkFile"] !== undefined;
}

/** The same for what others have beside a note that has another name here than there, or has that again. */
export async function bringTheirs(engine: EngineInternals, file: string): Promise<void> {
  const { manifest, vault } = engine;
  const note = manifest.get(file);
  for (const { entry, to } of note ? strayedFrom(engine, note) : []) {
    // One that has just gone from there may turn up elsewhere. Once that is known, the name is free.
    if (entry.conflict || entry.applying || manifest.at(to)) continue;
    const from = entry.path!;
    // The window may have been faster.
    const isThere = async () => !(await vault.fs.stat(from)) && (await vault.fs.stat(to)) !== null;
    if ((await moveHere(engine, from, to)) || (await isThere())) {
      const staysAt = to === entry.serverPath ? undefined : to;
      await storeMoved(engine, entry, (present) => ({ ...movedAside(present, to), staysAt }));
    } else engine.lookNow([from, to]);
  }
}

/** Brings along what came too late for a folder that somebody has renamed here. */
export async function bringLate(engine: EngineInternals): Promise<void> {
  for (const { from, to } of engine.renamedFolders.takeLate()) {
    if (await moveHere(engine, from, to)) engine.lookNow([from, to]);
  }
}

/**
 * To be called before words of others join a file. What it said until then tells later whether it was written here that it
 * names a new file of this device.
 */
export async function rememberSent(engine: EngineInternals, entry: ManifestEntry): Promise<void> {
  const { file, path, serverRevId, lastUploadedAt } = entry;
  if (path === null || !isFromHere(entry) || lastUploadedAt! < engine.now() - NAMED_MS) return;
  const bytes = await acceptedContent(engine, file, serverRevId);
  if (bytes) engine.departed.keepSent(file, bytes);
}

/**
 * The files that may mean a new file of this device by its name, and not one that others have: those with something to send,
 * and those that this device has sent since the file is here. Once words of others have joined what it sent, that has to
 * have named the file.
 */
export function writtenBeside({ departed, manifest }: EngineInternals, { name, since }: NewFile): string[] {
  const isWrittenHere = (entry: ManifestEntry) =>
    isDirty(entry) ||
    ((entry.lastUploadedAt ?? 0) >= since && (isFromHere(entry) || departed.hasSent(entry.file, name)));
  return [...manifest.entries()].flatMap((entry) => (entry.path !== null && isWrittenHere(entry) ? [entry.path] : []));
}

/**
 * The same in shared folders. To one that isn't open yet nothing comes from the others: what has changed there was written
 * here.
 */
async function writtenInShares({ isShared, remote, vault }: EngineInternals, file: NewFile): Promise<string[]> {
  const written = [...remote.writtenInShares(file)];
  for (const folder of remote.closedShares) {
    for await (const { kind, path, modifiedAt } of untilGone(vault.fs.walk(folder))) {
      if (kind === "file" && modifiedAt >= file.since && isShared(path)) written.push(path);
    }
  }
  return written;
}

/**
 * Remembers where a file lies once it was moved here. Something may have joined it meanwhile from outside its shared folder,
 * about which somebody is to be asked.
 */
export function storeMoved(
  { manifest }: EngineInternals,
  entry: ManifestEntry,
  after: (present: ManifestEntry) => ManifestEntry,
): Promise<void> {
  return manifest.write(() => ({ files: new Map([[entry.file, after(manifest.get(entry.file) ?? entry)]]) }));
}

/** False when the files aren't as this device thought, or the name is another's here. */
export function moveHere(engine: EngineInternals, from: string, to: string): Promise<boolean> {
  const { vault } = engine;
  return vault
    .inTurn([from, to], async (open) => {
      const files = new LocalFiles(engine);
      if (!(await leavePlace(engine, from, open.get(from), () => files.move(from, to)))) return false;
      await vault.changed(files.changes);
      return true;
    })
    .catch((error: unknown) => {
      if (isMissingEntryError(error) || isErrorNamed(error, "AlreadyExistsError")) return false;
      throw error;
    });
}

/**
 * What other programs go on writing where a private note was makes a new file there, and is as private. Only the vault has to
 * remember such places: its shared folders ask it.
 */
async function leavePlace(
  { addressing, privatePlaces, vault }: EngineInternals,
  from: string,
  open: SharedBodyAccess | undefined,
  move: () => Promise<boolean>,
): Promise<boolean> {
  if (addressing === "by-file" || !isMarkdownPath(from)) return move();
  if (!isHiddenNote(from, open?.getCurrentBytes() ?? (await vault.fs.read(from)))) return move();
  // Before it goes, since anything may stop right after that.
  await privatePlaces.keep(from);
  let isMoved = false;
  try {
    isMoved = await move();
  } finally {
    // The note itself is still there, and may be published.
    if (!isMoved) await privatePlaces.settle(from);
  }
  return isMoved;
}
