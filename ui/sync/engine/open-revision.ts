import { isMarkdownPath } from "../../../shared/fs/paths";
import type { FilePayloadMeta } from "../../records/sync/file-payload";
import { sidecarKindOf } from "../../vault/fs/classification";
import { BlobRefusedError } from "../safety/blobs";
import { FilePayloadError, type SealedBytes } from "../safety/payload";
import { acceptedContent } from "./accepted-content";
import type { OpenedRevision, WaitingRevision } from "./incoming-queue";
import type { EngineInternals } from "./internals";
import { hasLeftShare } from "./left-share";
import { LineLostError } from "./questions";
import { UnwantedRevisionError } from "./remote";
import { refusalOfPath } from "./remote-path";

/** So often the content of a revision is fetched, before the revision is named and passed over. */
const MAX_FETCHES = 8;

/** Opens a revision that has come, while others are applied. */
export async function openRevision(engine: EngineInternals, item: WaitingRevision): Promise<void> {
  const { resting, incoming, options, downloads } = engine;
  const { revId } = item.received;
  while (incoming.has(item)) {
    try {
      item.opened = await open(engine, item);
      resting.delete(revId);
      if (incoming.has(item)) downloads.forget(revId);
      return;
    } catch (error) {
      // The next line brings it again.
      if (!incoming.has(item)) return;
      item.opened = failureOf(error);
      if (item.opened) return;
      // A slow line may be busy with what this device sends.
      const isLate = error instanceof LineLostError;
      if (!isLate) options.onError(error);
      const { failures, ms } = resting.add(revId);
      if (failures >= MAX_FETCHES && !isLate) {
        item.opened = { kind: "unreachable" };
        return;
      }
      await new Promise<void>((resolve) => engine.setTimer(resolve, ms));
    }
  }
}

/** Null for trouble that may pass. */
function failureOf(error: unknown): OpenedRevision | null {
  if (error instanceof FilePayloadError) return { kind: "refused", problem: error.stage };
  if (error instanceof UnwantedRevisionError) return { kind: "refused", problem: error.problem };
  return error instanceof BlobRefusedError ? { kind: "unreachable" } : null;
}

async function open(engine: EngineInternals, item: WaitingRevision): Promise<OpenedRevision> {
  const { received, isAnswer } = item;
  const { path, revId, parentRevId } = received;
  const reason = refusalOfPath(engine, path);
  // Which files a share leaves to the vault, they alone tell. And somebody may have deleted a file before they
  // knew of the share, or moved it out here.
  const last = engine.manifest.get(engine.manifest.head(path)?.file ?? "");
  const isOut = last !== undefined && hasLeftShare(engine, last);
  // Beside a note, there may be what belongs to another one of its name.
  const isOfNote = isMarkdownPath(path) || sidecarKindOf(path) !== null;
  const isNew = async () => isOfNote || (await engine.vault.fs.stat(path)) === null;
  // What its owner keeps to themselves comes with the vault, though somebody else's file may have the name here. So does what
  // a share had elsewhere, and didn't take any more. And the vault alone tells if that one was deleted before.
  const isSecretOrOther = async () => {
    const { secret, file, inShare = [] } = await engine.remote.openMeta(received);
    return secret === true || inShare.length > 0 || (last !== undefined && last.file !== file);
  };
  // What it deletes may have come just before it, and wait to be taken in.
  const isWaiting = () => parentRevId !== null && engine.incoming.revision(parentRevId) !== undefined;
  const isKnown = () => engine.manifest.head(path)?.file != null || isWaiting();
  const mayBeOurs = async () => (received.deleted ? isKnown() : isOut || (await isNew()) || isSecretOrOther());
  if (reason && !(reason === "moved-to-share" && (await mayBeOurs()))) {
    return { kind: "refused", problem: "path", reason };
  }
  const meta = await engine.remote.openMeta(received);
  item.file = meta.file;
  item.meta = meta;
  if (isHere(engine, meta.file, revId)) return { kind: "gone" };
  if (received.isUpdate) return openUpdate(engine, item, meta);
  const content = await contentOf(engine, item);
  if (content === undefined) return { kind: "gone" };
  await engine.incoming.makeRoom(item, meta.size);
  if (!engine.incoming.has(item)) return { kind: "gone" };
  const { bytes } = await engine.remote.openRevision(received, content);
  const answer = isAnswer && { isAnswer, storedAt: received.createdAt };
  return { kind: "opened", revision: { path, revId, parentRevId, meta, bytes, ...answer } };
}

/** A share's line brings all that came since the last one began, also what this device has or sent. */
function isHere({ addressing, manifest }: EngineInternals, file: string, revId: string): boolean {
  const { conflict, serverRevId } = manifest.get(file) ?? {};
  return addressing === "by-file" && revId === (conflict?.remoteRevId ?? serverRevId);
}

/** Without the content before it, or if that is another one than its author had, the newest one is fetched whole. */
async function openUpdate(
  engine: EngineInternals,
  { received, isAnswer }: WaitingRevision,
  meta: FilePayloadMeta,
): Promise<OpenedRevision> {
  const { path, revId, parentRevId } = received;
  const before = await contentBefore(engine, meta.file, parentRevId);
  const bytes = before && (await engine.remote.openUpdate(received, meta, before).catch(() => null));
  const revision = { path, revId, parentRevId, meta, bytes, ...(isAnswer && { isAnswer }) };
  if (bytes) return { kind: "opened", revision };
  const whole = await engine.remote.askForHead(path);
  if (whole) engine.receive(whole);
  return { kind: "gone" };
}

/** The revision before may still wait, too. */
async function contentBefore(
  engine: EngineInternals,
  file: string,
  parentRevId: string | null,
): Promise<Uint8Array | null> {
  const waiting = parentRevId === null ? undefined : engine.incoming.revision(parentRevId);
  await waiting?.opening;
  if (waiting?.opened?.kind === "opened") return waiting.opened.revision.bytes;
  return acceptedContent(engine, file, parentRevId);
}

async function contentOf(
  engine: EngineInternals,
  item: WaitingRevision,
): Promise<string | SealedBytes | null | undefined> {
  const { deleted, encryptedContent, blobRef } = item.received;
  if (deleted || encryptedContent !== null || !blobRef) return encryptedContent;
  const { downloads, incoming, remote } = engine;
  const { revId } = item.received;
  // By then the line may be another one, which brings it again.
  const isWanted = () => incoming.revision(revId) !== undefined;
  return downloads.fetch(revId, isWanted, () => remote.download(item.received));
}
