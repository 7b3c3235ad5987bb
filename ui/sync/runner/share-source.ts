import { isShareServerMessage } from "../../../shared/account/share-frames";
import { BlobTransfer } from "../account/blob-transfer";
import { admitSharedFile } from "../share/admit-shared-file";
import { createShareFileCodec } from "../share/file-codec";
import { ShareGenerationKeyStore } from "../share/generation-keys";
import { ShareEndpoint } from "../share/share-endpoint";
import { workspaceStateScope } from "../share/state-scopes";
import { ServerLine } from "./server-line";
import { SharesPresence } from "./shares-presence";
import type { JoinedWorkspace, SyncRunnerOptions } from "./sync-runner";
import type { RunningSync, SourcePorts, SyncSource } from "./sync-source";

/** The share of which a folder holds a copy. Null without its key. */
export async function openShareSource(
  options: SyncRunnerOptions,
  { binding, metadata, onOutdated }: JoinedWorkspace,
): Promise<SyncSource | null> {
  const { shareSpaceId, keyGeneration, role } = binding;
  const keys = new ShareGenerationKeyStore(options.secrets, shareSpaceId);
  if (!(await keys.has(keyGeneration))) return null;
  const codec = await keys.withKey(keyGeneration, (key) => createShareFileCodec(key));
  const roots = metadata.roots.filter(({ state }) => state === "active");
  const open = async ({ localStateId, records, onLine, ...ports }: SourcePorts): Promise<RunningSync> => {
    const presence = new SharesPresence(options, () => [endpoint]);
    const endpoint: ShareEndpoint = new ShareEndpoint({
      ...ports,
      ...presence.options,
      ...{ shareSpaceId, keyGeneration, role, codec, state: records, deviceId: localStateId },
      stateScope: workspaceStateScope(localStateId, binding),
      roots: roots.map(({ rootScopeId, localMountPath }) => ({ rootScopeId, folder: () => localMountPath })),
      transfer: new BlobTransfer(options.serverUrl),
      admit: admitSharedFile,
      send: (message) => line.send(message as object),
      onNewGeneration: onOutdated,
      onError: (error) => console.warn("[sync]", error),
      now: Date.now,
    });
    const line = new ServerLine({
      ...options,
      isFrame: isShareServerMessage,
      refusals: REFUSALS,
      buildSubscribe: async (accountSessionToken) => [await endpoint.buildSubscribe(accountSessionToken)],
      onFrame: (frame) => {
        // What comes after a refusal is the end of the line.
        if (frame.type !== "share-file-sync-rejected") endpoint.receive(frame);
      },
      onState: (state) => {
        endpoint.setConnected(state.kind === "open");
        onLine(state);
        if (state.kind === "refused") onOutdated();
      },
      now: Date.now,
    });
    return { engine: endpoint, line, remaining: () => 0, presence };
  };
  return { open, close: () => codec.close() };
}

const REFUSALS = {
  membership_ended: "This folder is no longer shared with you. Its files stay on this device.",
  key_changed: "The shared folder has a new key. Sync goes on as soon as this device has it.",
};
