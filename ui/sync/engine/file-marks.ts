import { decodeReadable } from "../../../shared/decode-readable";
import { isErrorNamed } from "../../../shared/fs/errors";
import { fileNameOf, folderOf, isMarkdownPath } from "../../../shared/fs/paths";
import { hashOfFile } from "../../../shared/json/digest";
import { inSlices } from "../../../shared/slices";
import type { PresentEntry } from "../../records/sync/apply";
import { MAX_OPENED_BYTES } from "../../records/sync/constants";
import type { FileMark, ManifestEntry } from "../../records/sync/manifest";
import { foldCase } from "../../records/sync/path-kinds";
import type { SecretFile } from "../../records/sync/share-routes";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { UndecidedError } from "../../vault/fs/share-admission";
import { extractInSteps } from "../../vault/references/extract";
import { movedAside } from "../apply/arrival";
import { freePathBeside, spareNameHere } from "../apply/free-path";
import { isHiddenNote } from "../apply/private-note";
import { canBeMarked, isSecretHere, isTakenBack } from "../apply/secrecy";
import { acceptedContent } from "./accepted-content";
import { stemOf } from "./departed";
import type { EngineInternals } from "./internals";
import type { ContentOfFile } from "./remote";
import type { Sight } from "./sight";
import { bringTheirs, moveHere, stepAside } from "./step-aside";

/** By then, both of two files are seen that somebody has exchanged. */
const EXCHANGE_MS = 60_000;
/** As much of a long file is compared with another one. */
const SEEN_BYTES = 64 * 1024;
/** What somebody puts into a folder at once is seen in this time. */
const TOGETHER_MS = 4_000;
/** By then, two computers that are online have heard what was done on the other one. */
const TOLD_MS = 60_000;

/** What is known of who may see a file. What the others of a folder have is theirs, too, until its owner takes it back. */
export function markOf({ addressing }: EngineInternals, entry: ManifestEntry): FileMark | undefined {
  if (entry.mark) return entry.mark;
  return addressing === "by-file" && entry.baseHash !== null && !entry.isWithdrawn ? "shared" : undefined;
}

/**
 * Whether a canvas or the like may be that of a private note, which needn't lie beside it any more: the others don't have it. Under
 * a name that belongs to no note, nothing else would keep it from them.
 */
export function isOfHiddenNote(engine: EngineInternals, entry: ManifestEntry): boolean {
  const { path } = entry;
  const isBesideNote = path !== null && !isMarkdownPath(path) && !canBeMarked(path);
  return engine.addressing === "by-file" && isBesideNote && !markOf(engine, entry);
}

/**
 * Whether a new file is its owner's alone from the start: it was to be so, or holds what such a file does, or did. It may be
 * a copy, or back from the trash. Or it is one that another program has moved and changed at the same time.
 */
export function isBornSecret(
  engine: EngineInternals,
  path: string,
  sight: Pick<Sight, "contentHash" | "size" | "inode" | "createdAt">,
): boolean {
  const { manifest, options, privatePlaces, secretContents } = engine;
  const { contentHash, size } = sight;
  if (!canBeMarked(path) || contentHash === null || size === 0) return false;
  if (privatePlaces.has(path) || secretContents.has(contentHash)) return true;
  if (hasNumberOfSecret(engine, sight)) return true;
  if ([...manifest.withContent(contentHash)].some(({ mark }) => mark === "secret")) return true;
  // It may come from elsewhere in the vault.
  return options.before?.isBornSecret(path, sight) ?? false;
}

/**
 * Whether this device's storage calls a file as it did another one: they are the same. Some storages give the number of a
 * deleted file to the next one, which was made later. Programs that save a file anew free one each time.
 */
export function hasNumberOf(
  { inode, createdAt }: Pick<Sight, "inode" | "createdAt">,
  known: Pick<ManifestEntry, "inode" | "changedAt">,
): boolean {
  const isLater = createdAt !== undefined && known.changedAt !== undefined && createdAt > known.changedAt;
  return inode !== undefined && inode === known.inode && !isLater;
}

/** Whether a file is one that only its owner may see, as its number tells. */
export function hasNumberOfSecret(
  { departed, manifest, now, worklist }: EngineInternals,
  sight: Pick<Sight, "inode" | "createdAt">,
): boolean {
  const { inode } = sight;
  const exchanged = inode === undefined ? undefined : departed.exchanged.get(inode);
  if (exchanged && now() - exchanged.at < EXCHANGE_MS && hasNumberOf(sight, { ...exchanged, inode })) return true;
  return [...worklist.secret.keys()].some((file) => hasNumberOf(sight, manifest.get(file)!));
}

/** Whether a new file holds, or is, one of which nobody could find out yet whether it is its owner's alone by now. */
export function isMadeOfDoubtful(
  { manifest, worklist }: EngineInternals,
  path: string,
  sight: Pick<Sight, "contentHash" | "size" | "inode" | "createdAt">,
): boolean {
  const { contentHash, size } = sight;
  const isIt = (one: ManifestEntry) => one.contentHash === contentHash || hasNumberOf(sight, one);
  const others = canBeMarked(path) && size > 0 ? [...worklist.doubtful].map((file) => manifest.get(file)!) : [];
  return others.some((one) => one.doubt === "shown" && isIt(one));
}

/**
 * The same of one that came together with the file of which it is a copy, or as a private one of its kind was gone: nobody may
 * have asked yet whose that is. Fails with an `UndecidedError` while nobody can tell.
 */
export async function isCopyOfSecret(
  engine: EngineInternals,
  { file, bytes }: Pick<ContentOfFile, "file" | "bytes">,
): Promise<boolean> {
  const { departed, manifest } = engine;
  const { contentHash = null, size = 0, serverRevId, path = null, made } = manifest.get(file) ?? {};
  if (contentHash === null || size === 0 || serverRevId !== null) return false;
  // Nothing else tells one that somebody has renamed and changed from a new one.
  if (path !== null && made && departed.mayBeSecret(path, made.at)) return true;
  if (path !== null && made && (await isMadeOfPrivate(engine, path, made.at))) return true;
  for (const other of [...manifest.withContent(contentHash)]) {
    if (other.file === file || other.path === null) continue;
    await learnWhose(engine, other.path);
    if (isOfHiddenNote(engine, other) || (await isSecretHere(engine, other.path))) return true;
  }
  if (path !== null && (await isBegunCopy(engine, path, bytes))) {
    throw new UndecidedError("Another program may still be copying a private file there.");
  }
  return false;
}

/**
 * Whether a new file has come beside a private note or file whose name it has: programs that export notes, or convert pictures and
 * tables, mostly call it so. What was there before anybody looked had come with that one.
 */
async function isMadeOfPrivate(
  { manifest, vault, worklist }: EngineInternals,
  path: string,
  cameAt: number,
): Promise<boolean> {
  const isOriginal = (file: string) => {
    const { path: from = null, made } = manifest.get(file) ?? {};
    return made !== undefined && cameAt - made.at > TOGETHER_MS && from !== null && isNamedAfter(path, from);
  };
  if ([...worklist.secret.keys()].some(isOriginal)) return true;
  // Private notes are among those that never left, or were taken back.
  for (const file of [...worklist.dirty, ...worklist.withdrawn].filter(isOriginal)) {
    const from = manifest.get(file)?.path ?? "";
    const bytes = isMarkdownPath(from) ? await readOrNull(vault.fs, from) : null;
    if (bytes && isHiddenNote(from, bytes)) return true;
  }
  return false;
}

/** Whether a file has the whole name of another one beside it, alone or with more after it: `Will-final.docx`, not `William.pdf`. */
function isNamedAfter(path: string, original: string): boolean {
  const [name, stem] = [foldCase(fileNameOf(path)), foldCase(stemOf(original))];
  if (stem === "" || !name.startsWith(stem) || folderOf(path) !== folderOf(original)) return false;
  return !/^[\p{L}\p{M}\p{N}]/u.test(name.slice(stem.length));
}

/** Whether a new file says what a private one begins with, whose name it has but for a few words, such as "film copy.mp4". */
async function isBegunCopy(
  { manifest, vault, worklist }: EngineInternals,
  path: string,
  bytes: Uint8Array,
): Promise<boolean> {
  const [, stem = "", ending = ""] = /^(.*)(\.\w+)$/.exec(foldCase(fileNameOf(path))) ?? [];
  for (const { path: from, size } of [...worklist.secret.keys()].map((each) => manifest.get(each)!)) {
    if (from === null || size === undefined || size <= bytes.length || size > MAX_OPENED_BYTES) continue;
    const name = foldCase(fileNameOf(from));
    if (!name.endsWith(ending) || !stem.includes(name.slice(0, -ending.length))) continue;
    const all = await readOrNull(vault.fs, from).catch(() => null);
    // Where they are the same at both ends, so they are between.
    const ends = [0, Math.max(0, bytes.length - SEEN_BYTES)].map((start) => [start, start + SEEN_BYTES] as const);
    const isSame = ([start, end]: readonly [number, number]) =>
      bytes.subarray(start, end).every((byte, at) => byte === all?.[start + at]);
    if (ends.every(isSame)) return true;
  }
  return false;
}

/**
 * Finds out whose a new file is before somebody else's comes to its place: if it is private, nothing of theirs may join it,
 * and it keeps its name. Fails with an `UndecidedError` while nobody can tell.
 */
export async function learnWhose(engine: EngineInternals, path: string): Promise<void> {
  const { addressing, manifest, options } = engine;
  const entry = manifest.at(path);
  const isNew = addressing === "by-file" && entry?.serverRevId === null && !entry.conflict;
  if (!isNew || entry.mark || !canBeMarked(path) || !options.shownFiles) return;
  if (await options.shownFiles.isPrivate(path)) await markSecret(engine, entry.file);
}

/** The same. False while nobody can tell. */
export async function knowsWhose(engine: EngineInternals, path: string): Promise<boolean> {
  try {
    await learnWhose(engine, path);
    return true;
  } catch (error) {
    if (isErrorNamed(error, "UndecidedError")) return false;
    throw error;
  }
}

/**
 * From now on the file stays its owner's alone, whatever becomes of the notes that show it. "unless shown" if that was only
 * found out: its owner may have let others see it meanwhile.
 */
export async function markSecret(
  { manifest }: EngineInternals,
  file: string,
  when: "always" | "unless shown" = "always",
): Promise<void> {
  await manifest.write(() => {
    const entry = manifest.get(file);
    const isKnown = entry?.mark === "secret" || (entry?.mark === "shared" && when === "unless shown");
    const isNews = entry?.path != null && !isKnown && canBeMarked(entry.path);
    return isNews ? { files: new Map([[file, { ...entry, mark: "secret" }]]) } : {};
  });
}

/** The same for whatever lies at a path, or is about to be written there with this content. */
export async function keepSecret(engine: EngineInternals, path: string, contentHash?: string): Promise<void> {
  const { addressing, manifest, privatePlaces, secretContents } = engine;
  const { file } = manifest.at(path) ?? {};
  if (file === undefined) {
    // Another program may have moved it on before anybody looks there.
    if (contentHash !== undefined) {
      privatePlaces.expect(path, contentHash);
      await secretContents.keep(contentHash);
    }
    return privatePlaces.keep(path);
  }
  await markSecret(engine, file);
  // The owner's other devices are to know.
  await manifest.write(() => {
    const entry = manifest.get(file);
    const isKnown = addressing === "by-path" && entry?.mark === "secret" && entry.serverRevId !== null;
    return isKnown ? { files: new Map([[file, { ...entry, mustSend: true }]]) } : {};
  });
}

/** Its owner lets others see the file. */
export async function reveal(engine: EngineInternals, path: string): Promise<void> {
  const { manifest, privatePlaces, resting, secretContents, lookNow } = engine;
  const { file = "" } = manifest.at(path) ?? (await findMovedTo(engine, path)) ?? {};
  const contentHash = manifest.get(file)?.contentHash ?? privatePlaces.expectedAt(path);
  if (contentHash != null) await secretContents.forget(contentHash);
  if (canBeMarked(path) && privatePlaces.has(path)) await privatePlaces.settle(path);
  await manifest.write(() => {
    const entry = manifest.get(file);
    const shown = { mark: "shared", isWithdrawn: undefined } as const;
    return entry?.mark === "secret" ? { files: new Map([[file, { ...entry, ...shown }]]) } : {};
  });
  resting.delete(file);
  lookNow([path]);
}

/**
 * The same of a file that got another name here, just as its owner let others see it on another device. These have it by its
 * former name, and their notes name it as it is called now.
 */
export async function revealRenamed(engine: EngineInternals, shown: ManifestEntry): Promise<void> {
  const { addressing, manifest, now, options } = engine;
  const { path, contentHash } = shown;
  if (addressing !== "by-file" || path === null || !canBeMarked(path)) return;
  // Whoever renamed it long ago may well have shared a copy.
  const isNew = ({ changedAt = 0 }: ManifestEntry) => Math.abs(now() - changedAt) < TOLD_MS;
  for (const entry of [...manifest.withContent(contentHash)]) {
    const isIt = entry.mark === "secret" && entry.contentHash === contentHash && entry.path !== null && isNew(entry);
    if (!isIt || folderOf(entry.path) !== folderOf(path) || !entry.formerNames?.includes(fileNameOf(path))) continue;
    await reveal(engine, entry.path);
    await options.before?.reveal(entry.path);
  }
}

/** The private file that has just been moved to a path, as nobody has seen yet. */
async function findMovedTo(
  { manifest, vault, worklist }: EngineInternals,
  path: string,
): Promise<ManifestEntry | undefined> {
  const bytes = worklist.secret.size > 0 ? await readOrNull(vault.fs, path) : null;
  const contentHash = bytes && (await hashOfFile(bytes));
  for (const entry of [...manifest.withContent(contentHash)]) {
    const isIt = entry.mark === "secret" && entry.path !== null && entry.contentHash === contentHash;
    if (isIt && (await vault.fs.stat(entry.path)) === null) return entry;
  }
  return undefined;
}

/** Whether a file has yet to leave for the first time, and nobody has found out whose it is. */
function isUnasked(entry: ManifestEntry | undefined): entry is PresentEntry {
  if (entry?.path == null || entry.serverRevId !== null || entry.conflict) return false;
  return !entry.mark && canBeMarked(entry.path);
}

/** Nobody has to find out any more whose a new file is: whoever works here has just shown it to the others. */
async function letLeave({ manifest, resting, lookNow }: EngineInternals, path: string): Promise<void> {
  await manifest.write(() => {
    const entry = manifest.at(path);
    return isUnasked(entry) ? { files: new Map([[entry.file, { ...entry, mark: "shared" }]]) } : {};
  });
  resting.delete(manifest.at(path)?.file ?? "");
  lookNow([path]);
}

/**
 * Lets the others see what a note shows that is about to leave: whoever works here has typed the link, or published the
 * note. What stood in it before ends nothing, since others may have written that.
 */
export async function revealShown(engine: EngineInternals, { file, path, bytes }: ContentOfFile): Promise<void> {
  const { departed, manifest, now, options, privatePlaces, worklist } = engine;
  const lastKey = options.shownFiles?.lastKey;
  const isChosen = engine.withheld.get(file) === "private-note";
  if (isChosen) departed.published.set(file, now());
  const entry = manifest.get(file);
  // A new picture goes with the words that show it, also in a note in which others have written.
  const isWithNew = entry?.serverRevId != null && [...worklist.dirty].some((other) => isUnasked(manifest.get(other)));
  const hasSecret = worklist.secret.size > 0 || privatePlaces.hasFiles || options.before?.isSecret(null) === true;
  if (!hasSecret && !isWithNew) return;
  const here = entry?.path ?? path;
  const shown = await options.shownFiles?.shownIn(here, bytes);
  const isNewPicture = (place: string) => isWithNew && isUnasked(manifest.at(place));
  const secret = [...(shown?.keys() ?? [])].filter(
    (place) => isMarked(engine, place) || options.before?.isSecret(place) === true || isNewPicture(place),
  );
  if (!entry || secret.length === 0) return;
  // All that the others have goes out once more under a new key, or to a server that was set back.
  const isNew = entry.serverRevId === null && entry.lastUploadedAt === null && entry.lastAppliedRemoteAt === null;
  const isPublished = isNew || isTakenBack(engine, entry);
  const before = (await acceptedContent(engine, file, entry.serverRevId)) ?? (await lastKey?.acceptedContent(file));
  const known = before ? await options.shownFiles!.shownIn(here, before) : null;
  for (const place of secret) {
    const isTheirs = manifest.at(place)?.baseHash != null;
    const names = [...(manifest.at(place)?.formerNames ?? []), ...(known ? nameElsewhere(here, place, known) : [])];
    const isNews = known ? !known.has(place) && !(await hasNamed(here, before!, names)) : isNew;
    // Whoever types a link may go on with the sentence after others have got that.
    const last = known?.has(place) ? { path: here, bytes: before! } : null;
    const wasTheirs = last !== null && (await options.shownFiles!.isOthersWish(place, last));
    if (!isNews && !wasTheirs && !(isPublished && isTheirs)) continue;
    // Words of others may have been moved or copied here, or their link follows a file that its owner has renamed.
    const changed = known ? { path: here, bytes, ...(wasTheirs && { before: before! }) } : undefined;
    const text = isChosen ? { path: here, bytes, isPublished: true } : changed;
    if (await options.shownFiles!.isOthersWish(place, text)) continue;
    if (isNewPicture(place)) {
      await letLeave(engine, place);
      continue;
    }
    await reveal(engine, place);
    await lastKey?.reveal(place);
    // The vault's engine looks there at once. It would take the mark back from a share that still has it.
    await options.before?.reveal(place);
  }
}

/**
 * The same of a file that has only now come to where a note shows it: another computer has renamed it, just as its owner
 * published the note here.
 */
export async function revealFollowing(engine: EngineInternals, path: string): Promise<void> {
  const { departed, manifest, now, options, vault } = engine;
  for (const [file, publishedAt] of departed.published) {
    const note = manifest.get(file);
    if (now() - publishedAt > TOLD_MS || note?.path == null) {
      departed.published.delete(file);
      continue;
    }
    const bytes = await readOrNull(vault.fs, note.path);
    if (!bytes || isHiddenNote(note.path, bytes) || manifest.at(path)?.mark !== "secret") continue;
    const shown = await options.shownFiles!.shownIn(note.path, bytes);
    const text = { path: note.path, bytes, isPublished: true };
    if (!shown.has(path) || (await options.shownFiles!.isOthersWish(path, text))) continue;
    await reveal(engine, path);
    await options.before?.reveal(path);
  }
}

/**
 * The name of a private file, if a card may have led to it where it lay before its folder was renamed. Nobody types the path of
 * a card. Where the text led to another file of that name (`shown`), it meant that one.
 */
function nameElsewhere(from: string, file: string, shown: ReadonlyMap<string, boolean>): readonly string[] {
  const name = fileNameOf(file);
  const isNamesake = (other: string) => foldCase(fileNameOf(other)) === foldCase(name);
  return isMarkdownPath(from) || [...shown.keys()].some(isNamesake) ? [] : [name];
}

/** Whether a text led to a file under one of the names that it has had. */
async function hasNamed(path: string, bytes: Uint8Array, formerNames: readonly string[]): Promise<boolean> {
  if (formerNames.length === 0) return false;
  const names = new Set(formerNames.map(foldCase));
  const text = new TextDecoder().decode(bytes);
  // Whatever lies beside a note has paths between quotes.
  if (!isMarkdownPath(path)) return text.split(/["/]/).some((word) => names.has(foldCase(word)));
  const { specifications } = await inSlices(extractInSteps("markdown", text));
  return specifications.some(({ raw }) => {
    const target = decodeReadable(raw.replace(/[#?].*/s, ""));
    return names.has(foldCase(fileNameOf(target)));
  });
}

/** Also one that is to be secret, and of which nobody has taken note yet. */
export function isMarked({ manifest, privatePlaces }: EngineInternals, path: string): boolean {
  const entry = manifest.at(path);
  return entry ? entry.mark === "secret" : canBeMarked(path) && privatePlaces.has(path);
}

/** Whether a file may not leave as it is. */
export function isWithheld({ withheld, worklist }: EngineInternals, file: string): boolean {
  // Another file may have its place on the server by now.
  const isUnsent = worklist.dirty.has(file) || worklist.homeless.has(file);
  return worklist.withdrawn.has(file) || (withheld.has(file) && isUnsent);
}

/** Leaves a path to a file that its owner keeps to themselves, unless that very file lies there. */
export async function makeWay(engine: EngineInternals, path: string, { file, contentHash }: SecretFile): Promise<void> {
  const { manifest, missing, outbox, privatePlaces } = engine;
  // One that is private itself keeps its name. Under another, no note may show it, and everybody would get it.
  if (!(await knowsWhose(engine, path))) return;
  const entry = manifest.at(path);
  if (!entry || entry.conflict || entry.applying || missing.has(entry.file)) return;
  if (!(await outbox.withdraw([entry.file]))) return;
  if (entry.file === file || entry.contentHash === contentHash) {
    await markSecret(engine, entry.file);
    return engine.lookNow([path]);
  }
  if (await isSecretHere(engine, path)) return;
  const hasNameThere = entry.serverPath === path;
  const to = hasNameThere ? await spareNameHere(engine, path) : freePathBeside(manifest, path);
  if (entry.serverRevId === null) return stepAside(engine, { entry, to });
  if (!(await moveHere(engine, path, to))) return engine.lookNow([path]);
  // The name isn't free: the secret file is about to come there.
  await privatePlaces.keep(path);
  // Everybody else has it under its own name, unless it was only just moved to this one. What was taken back there is the
  // secret file, and not this one.
  const moved = isTakenBack(engine, entry) ? null : { ...movedAside(entry, to), ...(hasNameThere && { staysAt: to }) };
  await manifest.write({ files: new Map([[entry.file, moved]]) });
  if (!moved) return engine.lookNow([to]);
  await bringTheirs(engine, entry.file);
}

/**
 * The same for a file that was deleted here, and is about to come back: notes have shown it by its name. False if nobody
 * knows that only its owner had it, or something else keeps that name.
 */
export async function leaveName(engine: EngineInternals, path: string, contentHash: string): Promise<boolean> {
  const { manifest } = engine;
  const there = manifest.at(path);
  if (!there || there.contentHash === contentHash) return false;
  if (!isBornSecret(engine, path, { contentHash, size: 1 })) return false;
  await makeWay(engine, path, { file: "", contentHash });
  if (manifest.at(path)) return false;
  // At once: the other one would have its name back.
  await keepSecret(engine, path, contentHash);
  return true;
}
