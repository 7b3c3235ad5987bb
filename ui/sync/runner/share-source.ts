/*
 * Opens the sync of a share that this device has joined and hands it out as a SyncSource. Opening
 * makes a ShareConnection and ties it to the vault's data, to presence and to the trash; these
 * read the connection through one variable, which stays null until the first one is open. When the
 * member's role changes or a vanished folder is to be brought back, the source doesn't repair
 * itself but calls onOutdated.
 */
import { ShareGenerationKeyStore } from "../share/generation-keys";
import { orWithhold } from "../share/or-withhold";
import { workspaceStateScope } from "../share/state-scopes";
import { RENAMING_MS } from "./gone-folders";
import { JoinedTrash } from "./joined-trash";
import { ShareConnection } from "./share-connection";
import { SharesPresence } from "./shares-presence";
import type { JoinedWorkspace, SyncRunnerOptions } from "./sync-runner";
import type { SyncSource } from "./sync-source";

/** The share of which a folder holds a copy. Null without its key. */
export async function openShareSource(
  options: SyncRunnerOptions,
  { binding, metadata, onOutdated }: JoinedWorkspace,
): Promise<SyncSource | null> {
  const { data, session, client } = options;
  const { shareSpaceId, keyGeneration, role } = binding;
  const keys = new ShareGenerationKeyStore(options.secrets, shareSpaceId);
  if (!(await keys.has(keyGeneration))) return null;
  // Roots in another state get no folder here: they are neither synced nor named among the shared
  // folders.
  const roots = metadata.roots.filter(({ state }) => state === "active");
  let connection: ShareConnection | null = null;
  // Also tells whether a return is still wanted: undefined means no, which bringBack checks after
  // its request.
  let returning: ReturnType<typeof setInterval> | undefined;
  const stayAway = () => {
    clearInterval(returning);
    returning = undefined;
  };
  /** A start brings a folder back, if somebody hasn't until then. Only the server has what was in it. */
  const bringBack = async () => {
    // Any failure counts as unreachable. The interval then goes on, and the next round asks again.
    const isReachable = await session.withSession((token) => client.me(token)).then(Boolean, () => false);
    // While the request was under way, close() or an overlapping round may have called stayAway.
    // Without this check onOutdated could be called after closing, or twice.
    if (!isReachable || returning === undefined) return;
    stayAway();
    onOutdated();
  };
  return {
    async open({ localStateId, records, ...ports }) {
      connection?.forgetKey();
      // A function and not a list, since presence and trash are made before the connection, which
      // in turn needs their options. Until then they get an empty list.
      const endpoints = () => (connection ? [connection.endpoint] : []);
      const presence = new SharesPresence(options, endpoints);
      const trash = new JoinedTrash(endpoints);
      // Where names are the same, the later entry wins, so what is written out here goes before
      // the options and ports spread above it.
      connection = await ShareConnection.open({
        ...options,
        ...ports,
        ...presence.options,
        ...trash.options,
        ...{ shareSpaceId, keyGeneration, keys, role, state: records.apart(), deviceId: localStateId },
        stateScope: workspaceStateScope(localStateId, binding),
        roots: roots.map(({ rootScopeId, localMountPath }) => ({ rootScopeId, folder: () => localMountPath })),
        admit: (...file) => orWithhold(data.prepareSharedWorkspacePublication(...file)),
        filesShownIn: (...note) => data.filesShownIn(...note),
        noteOf: (path) => data.findNoteOf(path),
        isSecretFile: (path, known) =>
          data.isSecretFile(
            path,
            roots.map(({ localMountPath }) => localMountPath),
            known,
          ),
        takesIn: async (path, bytes) => data.validateSharedIncomingSidecar(path, bytes),
        isOthersWish: (...file) => data.isOthersWish(...file),
        onPrivateFile: (...file) => data.heedPrivateFile(...file),
        onMembersText: (path, bytes) => data.heedMembersText(path, bytes),
        takeLinks: (bytes) => data.applyOwnerShareLinkProjection(bytes),
        refusals: REFUSALS,
        onOutdated,
        onFolderGone() {
          // With ??= a folder reported gone repeatedly still has one interval. A second would
          // overwrite the first one's handle, and stayAway could no longer clear that.
          returning ??= setInterval(() => void bringBack(), RENAMING_MS);
        },
        // The owner lets this member write from now on, or no longer.
        onStatus: (status) => {
          if (status.role !== role) onOutdated();
        },
      });
      const { endpoint } = connection;
      return {
        engine: endpoint,
        marks: {
          sharedFolders: roots.map(({ localMountPath }) => localMountPath),
          markOf: async (path) => endpoint.markAt(path),
          keepSecret: (...file) => endpoint.keepSecret(...file),
          meant: endpoint,
        },
        line: connection.line,
        remaining: () => 0,
        presence,
        trash,
      };
    },
    close() {
      // Stops the timer, so that no later round asks the server for a source that is closed.
      stayAway();
      connection?.forgetKey();
    },
  };
}

const REFUSALS = {
  membership_ended: "This folder is no longer shared with you. Its files stay on this device.",
  key_changed: "The shared folder has a new key. Sync goes on as soon as this device has it.",
};
