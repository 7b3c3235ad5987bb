import { buildElement } from "../../kit/build-element";
import { getGlobalSyncHandle } from "../../sync/sync-handle";
import { syncScreens } from "../../sync/sync-screens-port";

/** Says below the name of a vault that it is somebody else's, and what one may do there. Hidden for one's own. */
export function createSharedVaultDetails(): HTMLElement {
  const element = buildElement("div", { class: "fp-shared-workspace-details", hidden: true });
  const sync = getGlobalSyncHandle();
  let updates = 0;
  const update = async () => {
    const update = ++updates;
    const status = sync.workspaceStatus();
    const summary =
      status.kind === "shared-workspace" ? await (await syncScreens().loadOpenShare()).describeOpenShare(status) : null;
    if (update !== updates) return;
    element.hidden = !summary;
    if (!summary) return;
    const { label, role, sync: state, owner, origin } = summary;
    const lines = [label, `${role} · ${state}`, `Owner ${owner} · Origin ${origin}`];
    element.replaceChildren(...lines.map((text) => buildElement("div", { text, title: text })));
  };
  const show = () =>
    void update().catch((error: unknown) => console.warn("The shared folder could not be told", error));
  sync.onWorkspaceStatusChange(show);
  show();
  return element;
}
