import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { isSameWorkspace, type WorkspaceContext } from "../vault/data-layer/workspace/workspace-context";
import {
  assertWorkspaceScopeCurrent,
  getWorkspaceScope,
  subscribeWorkspaceContext,
  type WorkspaceScope,
  WorkspaceScopeError,
} from "../vault/data-layer/workspace-scope";
import type { VaultIndexChangeEvent } from "../vault/index/changes";
import { newKeysOf } from "../vault/index/file-changes";
import type { FileKey } from "../vault/index/records";
import type { NoteSessionAuthority, NoteSessionIdentity, NoteSessionReadOnlyReason } from "./records";

/** Where a session began, and whether it may still write there. */
interface SessionWorkspace {
  scope: WorkspaceScope;
  /** The key by which its file went last. */
  noteId: FileKey;
  readonly initialContext: WorkspaceContext;
  /** Once set, this session never writes again, whatever the workspace becomes. */
  invalidated: boolean;
}

const workspaces = new WeakMap<NoteSessionIdentity, SessionWorkspace>();

/** Names a note in the workspace that is open now, also once a file without an id has got one. */
export function createSessionIdentity(noteId: FileKey): NoteSessionIdentity {
  const scope = getWorkspaceScope();
  const workspace: SessionWorkspace = { scope, noteId, initialContext: scope.context, invalidated: false };
  const identity = Object.freeze({
    get noteId() {
      workspace.noteId = scope.dataLayer?.getFile(workspace.noteId)?.id ?? workspace.noteId;
      return workspace.noteId;
    },
  });
  workspaces.set(identity, workspace);
  return identity;
}

/** To be called with each change of the vault: a new file may go by the key that this one had until then. */
export function followKey(identity: NoteSessionIdentity, event: Pick<VaultIndexChangeEvent, "files">): void {
  const workspace = workspaces.get(identity);
  if (workspace) workspace.noteId = newKeysOf(event).get(workspace.noteId) ?? workspace.noteId;
}

/** Two acquisitions of a note share a session only when this is the same. */
export function workspaceIdentityKey(identity: NoteSessionIdentity): string {
  const workspace = workspaces.get(identity);
  if (!workspace) return "";
  const { context, dataLayer } = workspace.scope;
  const layer = `data-layer:${dataLayer ? idOf(dataLayer) : 0}`;
  if (context.kind === "personal") {
    const vault = dataLayer?.getPersonalPluginVaultIdentity();
    return vault ? `${layer}:personal:${vault}` : `${layer}:personal`;
  }
  if (context.kind === "unavailable") return `${layer}:unavailable:${context.reason}`;
  // Whoever is writing as the folder gets a new key goes on in the same text.
  return `${layer}:shared:${JSON.stringify([context.originVaultId, context.shareSpaceId])}`;
}

/** The data layer of the session's workspace. Fails once another one is open. */
export function dataLayerOf(identity: NoteSessionIdentity): VaultDataLayer {
  const workspace = workspaces.get(identity);
  if (!workspace?.scope.dataLayer) throw new WorkspaceScopeError();
  assertWorkspaceScopeCurrent(workspace.scope);
  return workspace.scope.dataLayer;
}

/** The same, also after another one has taken its place: only for keeping what would be lost otherwise. */
export function ownDataLayerOf(identity: NoteSessionIdentity): VaultDataLayer {
  const dataLayer = workspaces.get(identity)?.scope.dataLayer;
  if (!dataLayer) throw new WorkspaceScopeError();
  return dataLayer;
}

export function evaluateAuthority(
  identity: NoteSessionIdentity,
  context: WorkspaceContext = getWorkspaceScope().context,
): NoteSessionAuthority {
  const workspace = workspaces.get(identity);
  if (!workspace) return revoked("workspace-changed");
  const change = changeSince(workspace.initialContext, context);
  // The folder's owner, or another window, may let this one write again. It goes on in the same text then.
  if (change === "viewer") return readOnly(isEditedElsewhere(context) ? "edited-elsewhere" : change);
  if (change === "inactive") return readOnly(change);
  if (change) {
    workspace.invalidated = true;
    return revoked(change);
  }
  const current = getWorkspaceScope();
  if (workspace.invalidated || current.dataLayer !== workspace.scope.dataLayer) return revoked("workspace-changed");
  workspace.scope = current;
  return isEditedElsewhere(context) ? readOnly("edited-elsewhere") : WRITABLE;
}

function isEditedElsewhere(context: WorkspaceContext): boolean {
  return context.kind !== "unavailable" && context.editedIn !== undefined;
}

export function subscribeWorkspaceAuthority(
  identity: NoteSessionIdentity,
  listener: (authority: NoteSessionAuthority) => void,
): () => void {
  return subscribeWorkspaceContext((context) => listener(evaluateAuthority(identity, context)));
}

const WRITABLE: NoteSessionAuthority = Object.freeze({ status: "writable", readOnly: false, reason: null });

function readOnly(reason: NoteSessionReadOnlyReason): NoteSessionAuthority {
  return Object.freeze({ status: "read-only", readOnly: true, reason });
}

function revoked(reason: NoteSessionReadOnlyReason): NoteSessionAuthority {
  return Object.freeze({ status: "revoked", readOnly: true, reason });
}

function changeSince(initial: WorkspaceContext, context: WorkspaceContext): NoteSessionReadOnlyReason | null {
  if (initial.kind === "unavailable") return "workspace-unavailable";
  if (initial.kind === "personal") return context.kind === "personal" ? null : "workspace-changed";
  if (context.kind !== "shared-workspace" || !isSameWorkspace(initial, context)) return "workspace-changed";
  if (!context.active) return "inactive";
  return context.role === "viewer" ? "viewer" : null;
}

const dataLayerIds = new WeakMap<VaultDataLayer, number>();
let lastDataLayerId = 0;

function idOf(dataLayer: VaultDataLayer): number {
  const id = dataLayerIds.get(dataLayer) ?? ++lastDataLayerId;
  dataLayerIds.set(dataLayer, id);
  return id;
}
