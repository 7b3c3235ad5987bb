import type { FileRevision } from "../../../shared/account/vault-frames";
import { decodeFilePayload, FilePayloadError, openFileMeta } from "../safety/payload";
import { downloadContent } from "./blobs";
import type { OpenedRevision, WaitingRevision } from "./incoming-queue";
import type { EngineInternals } from "./internals";
import { LineLostError } from "./questions";
import { refusalOfPath } from "./remote-path";

/** Opens a revision that has come, while others are applied. */
export async function openRevision(engine: EngineInternals, item: WaitingRevision): Promise<void> {
  item.opened = await open(engine, item).catch((error: unknown): OpenedRevision => {
    if (error instanceof LineLostError) return { kind: "gone" };
    return { kind: "refused", problem: error instanceof FilePayloadError ? error.stage : "unreadable" };
  });
}

async function open(engine: EngineInternals, item: WaitingRevision): Promise<OpenedRevision> {
  const { vaultKey } = engine.options;
  const { received, isAnswer } = item;
  const { path, revId, parentRevId, encryptedMeta } = received;
  const reason = refusalOfPath(engine.options, path);
  if (reason) return { kind: "refused", problem: "path", reason };
  const meta = await openFileMeta(vaultKey, received, encryptedMeta);
  item.file = meta.file;
  const content = await contentOf(engine, received);
  if (content === undefined) return { kind: "gone" };
  const { bytes } = await decodeFilePayload(vaultKey, received, content, encryptedMeta);
  return { kind: "opened", revision: { path, revId, parentRevId, meta, bytes, ...(isAnswer && { isAnswer }) } };
}

async function contentOf(
  engine: EngineInternals,
  { deleted, encryptedContent, blobRef, path, revId }: FileRevision,
): Promise<string | null | undefined> {
  if (deleted || encryptedContent !== null || !blobRef) return encryptedContent;
  return downloadContent(engine, { path, revId, blobRef });
}
