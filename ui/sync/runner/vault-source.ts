/*
 * Opens a vault of the account as a running sync: an engine for the vault's own files, the shares
 * that its owner gives out, and one line to the server. Frames from the line are counted and reach
 * the vault's engine through a gate; the engine's messages leave over the same line. Engine and
 * shares work from one route table, and the returned object joins both sides for the caller.
 */
import { vaultCredential } from "../../../shared/account/credentials";
import { isVaultServerFrame } from "../../../shared/account/vault-frames";
import { BlobTransfer } from "../account/blob-transfer";
import { VAULT_KEY_ENTRY } from "../account/constants";
import { OwnerShares } from "../share/owner-shares";
import { createShareRouteTable } from "../share/route-table";
import { CatchUpCount } from "./batch";
import { FrameGate } from "./frame-gate";
import { JoinedEngine } from "./joined-engine";
import type { RewriteWarnings } from "./rewrite-warnings";
import { ServerLine } from "./server-line";
import { SharedPlaces } from "./shared-places";
import type { CreateSyncEngine, SyncEngine } from "./sync-engine";
import type { SyncRunnerOptions } from "./sync-runner";
import type { OwnedSharesPorts, RunningShares, RunningSync, SourcePorts, SyncSource } from "./sync-source";
import { UnmetShares } from "./unmet-shares";

/**
 * By then, the owner's other devices have what both the vault and a share that is ending have brought, if they are on.
 * There is no answer to wait for: the server tells which revisions it has taken, and nothing of the devices that have
 * them.
 */
const OTHERS_MS = 5000;

export type CreateOwnedShares = (options: SyncRunnerOptions, ports: OwnedSharesPorts) => RunningShares;

interface VaultSourceTools {
  readonly createEngine: CreateSyncEngine;
  readonly createOwnedShares: CreateOwnedShares;
  readonly rewriteWarnings: RewriteWarnings;
  /** Awaited before each page of what this device has missed. */
  readonly beforeCatchUpPage?: (() => Promise<void>) | undefined;
}

/** A vault of the account. Null without its key. */
export async function openVaultSource(
  options: SyncRunnerOptions,
  { createEngine, createOwnedShares, rewriteWarnings, beforeCatchUpPage }: VaultSourceTools,
): Promise<SyncSource | null> {
  const { secrets, vaultId, serverUrl } = options;
  const vaultKey = await secrets.get(VAULT_KEY_ENTRY + vaultId);
  if (!vaultKey) return null;
  const open = async ({ localStateId, records, onLine, ...ports }: SourcePorts): Promise<RunningSync> => {
    const routes = createShareRouteTable();
    // What shares carry must be known before the first file leaves.
    const known = await new OwnerShares(options.data).read().catch((error: unknown) => console.warn("[sync]", error));
    const places = new SharedPlaces({ ...ports, records: records.apart(), localStateId });
    // When the read above failed, known is undefined: moved places are not followed, but the vault
    // still opens.
    if (known) await places.follow(await places.findMoved(known), async () => {});
    routes.replace(known);
    const engine: SyncEngine = createEngine({
      ...ports,
      routes,
      onProgress() {
        ports.onProgress();
        // Like line, shares is declared further down than the callbacks that use it, so
        // createEngine must not call them while it is still building the engine: reading a const
        // before its declaration throws.
        if (engine.leaving === 0) shares.finishMoves();
      },
      async onFirstMeeting() {
        // Read anew rather than taken from known, and not caught: if this fails, nothing is
        // remembered, the routes stay as they were, and the rejection goes to the engine.
        const document = await new OwnerShares(options.data).read();
        await new UnmetShares(records.apart(), localStateId).remember(Object.keys(document.spaces));
        // Else the vault would take what lies in their folders here.
        routes.replace(document);
      },
      vaultId,
      deviceId: localStateId,
      vaultKey,
      state: records,
      transfer: new BlobTransfer(serverUrl),
      send: (message) => line.send(message as object),
      onError: (error) => console.warn("[sync]", error),
      now: Date.now,
    });
    const shares: RunningShares = createOwnedShares(options, {
      ...ports,
      ...{ localStateId, routes, records: records.apart(), baseKey: vaultKey },
      before: engine,
      isOlderCopy: () => engine.mayBeOlderCopy,
      livesElsewhere: (file) => engine.hasLike(file),
      onSettled: () => engine.leaving > 0 && engine.letGo(),
      followFolder: (moves) => engine.followFolder(moves),
      hurryVault: () => engine.hurry(),
      vaultSettled: async () => {
        // What another device has in a folder's last moments may still be on its way there, or from there.
        await new Promise((resolve) => setTimeout(resolve, OTHERS_MS));
        // Comes after the wait, so that changes arriving during it are counted too. With 2 local
        // and 0 remote changes pending the answer is false; only 0 and 0 give true.
        await engine.settled();
        const { pendingLocal, pendingRemote } = engine.progress();
        return pendingLocal + pendingRemote === 0;
      },
    });
    routes.onChange((places) => engine.reconsider(places));
    void engine.sealKept();
    const catchUp = new CatchUpCount();
    const gate = new FrameGate(beforeCatchUpPage, (frame) => engine.handleServerMessage(frame));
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
        gate.take(frame);
        // What the owner's other devices have done in shared folders is here by then.
        if (frame.type === "file-sync-ok") void engine.caughtUp().then(() => shares.refresh());
      },
      // Count and gate begin anew at every state that is reported, not only at "open", and before
      // the engine hears of it, so whatever the engine does on being connected finds them reset.
      onState: (state) => {
        catchUp.begin();
        gate.begin();
        engine.setConnected(state.kind === "open");
        onLine(state);
      },
      now: Date.now,
    });
    const joined = new JoinedEngine(engine, shares);
    return {
      engine: joined,
      marks: {
        get sharedFolders() {
          // Filter and map in one: a route that is moving out yields an empty array and vanishes,
          // any other yields its path.
          return routes.routes().flatMap(({ sourcePath, state }) => (state === "moving-out" ? [] : sourcePath));
        },
        markOf: async (path) => joined.markAt(path),
        keepSecret: (...file) => joined.keepSecret(...file),
        meant: {
          // Every share is asked, and the first path that isn't null wins, in the order of the
          // engines. When none has one, find gives undefined, which becomes null.
          fileMeantBy: (...link) =>
            shares
              .engines()
              .map((share) => share.fileMeantBy(...link))
              .find((path) => path !== null) ?? null,
          namesInNotes: (path) => shares.engines().flatMap((share) => share.namesInNotes(path)),
          async leaveName(...file) {
            // Asked one after another: the first share that answers true ends the loop, so later
            // ones are not called for this file.
            for (const share of shares.engines()) if (await share.leaveName(...file)) return true;
            return false;
          },
        },
      },
      line: {
        get state() {
          return line.state;
        },
        suspend() {
          line.suspend();
          shares.suspend();
        },
        resume() {
          line.resume();
          shares.resume();
        },
        close: () => line.close(),
      },
      remaining: () => catchUp.remaining,
      trash: shares.trash,
      ...(shares.presence && { presence: shares.presence }),
    };
  };
  // Overwrites the very array that was handed to the engine and the shares and that each
  // subscription's credential is made from. Close only once the running sync has stopped, and
  // don't call open afterwards: it doesn't fetch the key again.
  return { open, close: () => void vaultKey.fill(0) };
}

const REFUSALS = {
  not_found: "This vault is no longer on your account. It may have been deleted on another device.",
  forbidden: "The key on this device isn’t the vault’s. Enter its passphrase again.",
};
