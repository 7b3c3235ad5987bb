/*
 * Builds one element and refreshes it at once, on each change of the workspace status, and when
 * the connection goes offline or comes back. Describing a share is asynchronous, so refreshes can
 * overlap; a shared counter lets only the latest one write to the element.
 */
import { buildElement } from "../../kit/build-element";
import { getGlobalSyncHandle } from "../../sync/sync-handle";
import { syncScreens } from "../../sync/sync-screens-port";

/** Says below the name of a vault that it is somebody else's, and what one may do there. Hidden for one's own. */
export function createSharedVaultDetails(): HTMLElement {
  const element = buildElement("div", { class: "fp-shared-workspace-details", hidden: true });
  const sync = getGlobalSyncHandle();
  let updates = 0;
  let isOffline = sync.status().kind === "offline";
  const update = async () => {
    const update = ++updates;
    const status = sync.workspaceStatus();
    const summary =
      status.kind === "shared-workspace"
        ? await (await syncScreens().loadOpenShare()).describeOpenShare(status, isOffline)
        : null;
    // If refresh 2 starts while refresh 1 still waits, 1 finds the counter at 2 and gives up,
    // however late it finishes.
    if (update !== updates) return;
    element.hidden = !summary;
    if (!summary) return;
    const { label, role, sync: state, owner, origin } = summary;
    // Once access is revoked, the second line gives the state alone, without a role.
    const hasAccess = status.kind === "shared-workspace" && status.state !== "revoked";
    const lines = [label, hasAccess ? `${role} · ${state}` : state, `Owner ${owner} · Origin ${origin}`];
    element.replaceChildren(...lines.map((text) => buildElement("div", { text, title: text })));
  };
  const show = () =>
    void update().catch((error: unknown) => console.warn("The shared folder could not be told", error));
  sync.onWorkspaceStatusChange(show);
  sync.onStatusChange(({ kind }) => {
    // Changes between two kinds that are both not offline alter nothing shown here.
    if (isOffline === (kind === "offline")) return;
    isOffline = !isOffline;
    show();
  });
  show();
  return element;
}
