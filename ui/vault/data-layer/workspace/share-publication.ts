/*
 * Decides which vault files may go out to, or come in from, those whom folders are shared with,
 * and tells an owner beforehand what a share would hold. File checks run through
 * `admitShareContent`, whose view of the vault is one context built from the index, the workspace
 * and the disk. Publishing hands the bytes back unchanged or throws the refusal, the check of
 * incoming files turns a refusal into false, and the preview collects its code. The link
 * projection judges no file content: it records which notes links mean, for notes that members may
 * know of.
 */
import { isHiddenVaultPath, isInFolder, isMarkdownPath } from "../../../../shared/fs/paths";
import { Slices } from "../../../../shared/slices";
import { createShareLinkBinding, projectOwnerBinding } from "../../../note/links/share-link-bindings";
import { parseWikilinkTarget } from "../../../note/links/wikilinks";
import type { ShareRefusal } from "../../../records/sync/share-refusals";
import { classifyVaultPath } from "../../fs/classification";
import {
  admitShareContent,
  type ShareAdmissionContext,
  ShareAdmissionError,
  type ShareNote,
} from "../../fs/share-admission";
import { validateSidecarBytes } from "../../fs/sidecar-validation";
import { NotePrivacyProbe } from "../../index/note-privacy";
import { fileKeyOf, notePath, pathOfFileKey } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { DataLayerInternals } from "../internals";
import { ownerVaultId } from "../links/vault-link-bindings";
import { resolveWikilink } from "../links/wikilink-resolution";
import type { KnownFile, ShareContentPreview, SharingOperations, ShownFile } from "../operations/sharing";
import { isPersonalInbox } from "./audience";

/** What the admission of a file asks of the vault. */
export function shareAdmissionContext(
  data: DataLayerInternals,
  roots: readonly string[],
  known?: KnownFile,
): ShareAdmissionContext {
  const { index, workspace } = data;
  // Null passes through, so a note that the index doesn't know stays distinct from one that is
  // known and not private.
  const find = (meta: NoteMeta | null): ShareNote | null =>
    meta && { id: meta.id, path: notePath(meta), private: isWithheld(meta) };
  return {
    roots,
    originVaultId: workspace.policy.originVaultId ?? ownerVaultId(data),
    isMember: !workspace.isPersonal,
    isPersonal: (path) => isPersonalInbox(data, path),
    noteAtPath: (path) => find(index.getNoteMetaByPath(path)),
    noteById: (noteId) => find(index.getNoteMeta(noteId)),
    // If the sent version holds note a and the file now names a and b, only b is asked about. With
    // no sent version at hand, every id is. A file that isn't fresh needs no such check, because
    // the index has had time to notice the notes written along with it.
    async mayBeUnseen(path, noteIds) {
      if (!known?.sentBefore || !(await isFresh(data, path))) return false;
      // Others know of these already.
      const sent = await known.sentBefore();
      const shown = sent && notesShownIn(path, sent);
      return noteIds.filter((id) => !shown?.has(id) && data._mayNoteBeThere(id)).length > 0;
    },
    hasAsset: (path) => index.getAssetMeta(path) !== null,
    inkOwnerAtPath(path) {
      // Ink with two owners gets null just like ink with none, so neither note's privacy is taken
      // to stand for the other's.
      const [owner, ...others] = index.listInkSidecarOwners(path);
      return owner === undefined || others.length > 0 ? null : find(index.getNoteMeta(owner));
    },
    isSecret: (path) => data.isSecretFile(path, roots, known),
    sharedContent: async () => (await known?.sharedContent?.()) ?? null,
    isDuplicate: (noteId) => index.isDuplicateNoteId(noteId),
    isWithOthers: (path, noteId) => known?.isWithOthers?.(path, noteId) === true,
    read: (path) => data.fs.read(path),
  };
}

/** By then, the index knows of whatever was written together with a file. */
const NOTICED_MS = 60_000;

/**
 * An owed scan makes every file fresh, as the index may then lag by any length of time, and so
 * does a missing file. The difference counts in both directions: a file dated 10 seconds ahead of
 * the clock is fresh, and one that is exactly 60,000 ms old no longer is.
 */
async function isFresh(data: DataLayerInternals, path: string): Promise<boolean> {
  if (data._isScanOwed()) return true;
  const stat = await data.fs.stat(path);
  return !stat || Math.abs(data.now() - stat.modifiedAt) < NOTICED_MS;
}

export async function prepareOwnerSharePublication(
  data: DataLayerInternals,
  path: string,
  bytes: Uint8Array | null,
  roots: readonly string[],
  known?: KnownFile,
): Promise<Uint8Array | null> {
  assertOwnersVault(data);
  return publish(data, path, bytes, roots, known);
}

/** Whether the owner takes in what a member has made of a file, or another device of their own. */
export async function acceptsFromMember(
  data: DataLayerInternals,
  path: string,
  bytes: Uint8Array,
  roots: readonly string[],
  isByOwner = false,
): Promise<boolean> {
  assertOwnersVault(data);
  const here = await notesShownAt(data, path);
  // Only null falls through to `ANY_NOTE`. The empty set of a file that is no sidecar stays empty.
  const shownHere = (isByOwner ? null : here) ?? ANY_NOTE;
  // `isHere` follows from what could be read, not from `isByOwner`. For a file that is no sidecar
  // it is true without a look at the disk.
  const context = { ...shareAdmissionContext(data, roots), isIncoming: true, isHere: here !== null, shownHere };
  // Any failure counts as a no, be it a refusal or an error while the vault was asked.
  return admitShareContent(context, path, bytes).then(
    () => true,
    () => false,
  );
}

/** But for files that go by their paths: others could guess these, and the owner shares none. */
const ANY_NOTE = { has: (noteId: string) => pathOfFileKey(noteId) === null };

/** The notes on the canvas, drawing or outline that lies at a path. Null if none does: nobody can tell what it showed. */
async function notesShownAt(data: DataLayerInternals, path: string): Promise<ReadonlySet<string> | null> {
  if (classifyVaultPath(path).category !== "note-sidecar") return new Set();
  const bytes = await data.fs.read(path).catch(() => null);
  return bytes && notesShownIn(path, bytes);
}

function notesShownIn(path: string, bytes: Uint8Array): ReadonlySet<string> {
  // Every note and asset path is let through here, because the ids are wanted as a plain list and
  // not as a judgement of who may see them.
  const everything = { accessibleNoteIds: { has: () => true }, isApprovedAssetPath: () => true };
  return new Set(validateSidecarBytes({ path, bytes, ...everything }).targetNoteIds);
}

export async function prepareSharedWorkspacePublication(
  data: DataLayerInternals,
  path: string,
  bytes: Uint8Array | null,
  known?: KnownFile,
): Promise<Uint8Array | null> {
  const { context, policy } = data.workspace;
  if (context.kind !== "shared-workspace") throw new Error("Shared workspace required");
  // The policy speaks before admission reads anything. Null bytes stand for a deletion.
  policy.assertCanMutate(path, bytes === null ? "delete" : "update");
  // A root without a state counts as active; one with any other state gives no place to publish
  // from.
  const roots = policy.roots.filter(({ state = "active" }) => state === "active");
  const places = roots.map(({ localMountPath }) => localMountPath);
  return publish(data, path, bytes, places, known);
}

async function publish(
  data: DataLayerInternals,
  path: string,
  bytes: Uint8Array | null,
  roots: readonly string[],
  known: KnownFile | undefined,
): Promise<Uint8Array | null> {
  try {
    await admitShareContent(shareAdmissionContext(data, roots, known), path, bytes);
    return bytes;
  } catch (error) {
    if (error instanceof ShareAdmissionError && error.code === "missing-note-identity") {
      // Whoever asks may have the file's turn, for which this has to wait. The file is published once it has changed.
      data.ensureId(fileKeyOf(path)).catch((cause) => console.warn("A shared note got no id", cause));
    }
    // The refusal stands even when an id has just been asked for, as the bytes at hand still lack
    // it.
    throw error;
  }
}

type PreviewOptions = Parameters<SharingOperations["previewOwnerShare"]>[1];

export async function previewOwnerShare(
  data: DataLayerInternals,
  roots: readonly string[],
  shown: readonly ShownFile[],
  { signal, onProgress }: PreviewOptions = {},
): Promise<ShareContentPreview> {
  assertOwnersVault(data);
  const comingAlong = new Set(shown.map(({ path }) => path));
  const context = { ...shareAdmissionContext(data, roots), comingAlong };
  const heldBack: ShareContentPreview["heldBack"][number][] = [];
  const unshown: string[] = [];
  // Also what was typed a moment ago.
  await data.getFileReferences([], { limit: 0 });
  const { index } = data._referenceSources();
  const bytes = shown.reduce((sum, { size }) => sum + size, 0);
  // Files that come along are counted from the start: with two of 100 and 50 bytes, the walk
  // begins at 2 assets and 150 bytes, and an admitted note of 30 bytes makes that 1 note and 180
  // bytes.
  const preview = { noteCount: 0, assetCount: shown.length, bytes, adoptedCount: 0 };
  const slices = new Slices();
  let files = 0;
  for (const root of roots) {
    for await (const { path, kind, size } of data.backgroundFs.walk(root)) {
      signal?.throwIfAborted();
      // Nobody sees what is hidden: it would only fill the list of what stays.
      if (kind !== "file" || isHiddenVaultPath(path)) continue;
      const { category } = classifyVaultPath(path);
      // Nobody wants to wait until each video has been read.
      const isRead = category === "ordinary-note" || category === "note-sidecar";
      // Files of other categories are judged by their size, which takes the place of the bytes. A
      // read that fails rejects the same promise, so it ends up as a refusal below and doesn't
      // stop the walk.
      const admission = (isRead ? data.backgroundFs.read(path) : Promise.resolve(size)).then((content) =>
        admitShareContent(context, path, content),
      );
      const code = await admission.then(() => null, refusalIn);
      // A missing id holds nothing back, since publishing such a note asks for one. It counts as a
      // note to be adopted.
      const isAdopted = code === "missing-note-identity";
      if (code && !isAdopted) heldBack.push({ path, code });
      else {
        if (isAdopted) preview.adoptedCount += 1;
        preview.bytes += size;
        if (isMarkdownPath(path)) preview.noteCount += 1;
        else preview.assetCount += 1;
        // One step of the visit is enough to learn whether anything refers to the asset.
        if (category === "ordinary-asset" && index.visit({ kind: "path", path }).next().done) unshown.push(path);
      }
      onProgress?.(++files);
      if (slices.due()) await slices.rest();
    }
  }
  return { ...preview, comingAlong: [...comingAlong], unshown, heldBack };
}

/**
 * Errors other than refusals, such as a failed read, are listed as unreadable.
 */
function refusalIn(error: unknown): ShareRefusal {
  return error instanceof ShareAdmissionError ? error.code : "unreadable";
}

export async function buildOwnerShareScopeLinkProjection(
  data: DataLayerInternals,
  roots: readonly string[],
): ReturnType<SharingOperations["buildOwnerShareScopeLinkProjection"]> {
  assertOwnersVault(data);
  const { records, preparation } = data.getLinkBindings();
  const isShared = sharedNoteProbe(data, roots);
  const document: Record<string, unknown> = { __schema: 1 };
  const accessible = new Set<string>();
  const slices = new Slices();
  for (const binding of records) {
    if (binding.state === "tombstone" || !(await isShared(binding.sourceNoteId))) continue;
    accessible.add(binding.sourceNoteId);
    // The source is shared by now, but the target may not be. It must be probed before the
    // projection, which goes by this set.
    if (binding.state === "target" && (await isShared(binding.target.noteId))) accessible.add(binding.target.noteId);
    const shared = projectOwnerBinding(binding, accessible, ownerVaultId(data));
    if (shared) document[shared.key] = shared;
    if (slices.due()) await slices.rest();
  }
  if (preparation) return { document };
  // Titles decide then, for members too. Where those don't tell enough, they are told what the links mean here.
  const originVaultId = ownerVaultId(data);
  for (const { id, subdir } of data.index.listNoteMeta()) {
    if (slices.due()) await slices.rest();
    // The folder is compared first, which spares the probe for notes outside the roots.
    if (!roots.some((root) => isInFolder(subdir, root)) || !(await isShared(id))) continue;
    for (const raw of data.index.links.getOutgoingLinkMap(id).keys()) {
      const link = parseWikilinkTarget(raw);
      // A plain name that fewer than two notes bear is left out, as its title tells enough. `Plan`
      // borne by two notes goes on, and so does `Work/Plan`, however many there are.
      if (!link.target.includes("/") && data.resolveAllForTitle(link.target).length < 2) continue;
      const { noteId } = resolveWikilink(data, link, { sourceNoteId: id });
      if (noteId === null || !(await isShared(noteId))) continue;
      const target = { originVaultId, noteId };
      const binding = createShareLinkBinding(id, link, target, new Set([id, noteId]), { originVaultId });
      // What the first pass recorded under a key wins over what the link resolves to now.
      document[binding.key] ??= binding;
    }
  }
  return { document };
}

/** Tells whether the members of the folders may know of a note. Where the index is behind, its file is read. */
function sharedNoteProbe(data: DataLayerInternals, roots: readonly string[]): (noteId: string) => Promise<boolean> {
  const { fs, index } = data;
  const probe = new NotePrivacyProbe({ fs, isIndexTrusted: true, getNoteMeta: (noteId) => index.getNoteMeta(noteId) });
  return async (noteId) => {
    const known = await probe.probeNotePrivacy(noteId);
    const { path } = known;
    // The slash keeps `Workshop/a.md` out of the root `Work`. An empty root takes in the whole
    // vault, and a note without a path is never inside.
    const isInside = path !== null && roots.some((root) => root === "" || path.startsWith(`${root}/`));
    // An id that several notes bear is refused, since it can't tell which of them is meant.
    return isInside && !isPersonalInbox(data, path) && !known.private && !index.isDuplicateNoteId(noteId);
  };
}

function assertOwnersVault({ workspace }: DataLayerInternals): void {
  if (!workspace.isPersonal) throw new Error("Owner workspace required");
}
