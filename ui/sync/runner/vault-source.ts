import { vaultCredential } from "../../../shared/account/credentials";
import { isVaultServerFrame } from "../../../shared/account/vault-frames";
import { BlobTransfer } from "../account/blob-transfer";
import { VAULT_KEY_ENTRY } from "../account/constants";
import { CatchUpCount } from "./batch";
import type { RewriteWarnings } from "./rewrite-warnings";
import { ServerLine } from "./server-line";
import type { CreateSyncEngine } from "./sync-engine";
import type { SyncRunnerOptions } from "./sync-runner";
import type { RunningSync, SourcePorts, SyncSource } from "./sync-source";

/** A vault of the account. Null without its key. */
export async function openVaultSource(
  options: SyncRunnerOptions,
  { createEngine, rewriteWarnings }: { createEngine: CreateSyncEngine; rewriteWarnings: RewriteWarnings },
): Promise<SyncSource | null> {
  const { secrets, vaultId, serverUrl } = options;
  const vaultKey = await secrets.get(VAULT_KEY_ENTRY + vaultId);
  if (!vaultKey) return null;
  const open = async ({ localStateId, records, onLine, ...ports }: SourcePorts): Promise<RunningSync> => {
    const engine = createEngine({
      ...ports,
      vaultId,
      deviceId: localStateId,
      vaultKey,
      state: records,
      transfer: new BlobTransfer(serverUrl),
      send: (message) => line.send(message as object),
      onError: (error) => console.warn("[sync]", error),
      now: Date.now,
    });
    const catchUp = new CatchUpCount();
    const line = new ServerLine({
      ...options,
      isFrame: isVaultServerFrame,
      refusals: REFUSALS,
      buildSubscribe: async (accountSessionToken) => {
        const frames = await engine.buildSubscribe(vaultCredential(vaultKey));
        return frames.map((frame) => ({ ...frame, accountSessionToken }));
      },
      onFrame: (frame) => {
        if (frame.type === "file-rewrite-advisory") {
          void rewriteWarnings.hear(frame).catch((error: unknown) => console.warn("[sync]", error));
        }
        catchUp.hear(frame);
        engine.handleServerMessage(frame);
      },
      onState: (state) => {
        catchUp.begin();
        engine.setConnected(state.kind === "open");
        onLine(state);
      },
      now: Date.now,
    });
    return { engine, line, remaining: () => catchUp.remaining };
  };
  return { open, close: () => void vaultKey.fill(0) };
}

const REFUSALS = {
  not_found: "This vault is no longer on your account. It may have been deleted on another device.",
  forbidden: "The key on this device isn’t the vault’s. Enter its passphrase again.",
};
