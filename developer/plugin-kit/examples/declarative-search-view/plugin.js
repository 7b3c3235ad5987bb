/**
 * Describes a whole panel as plain data, which the host draws: a heading, a status table, a search
 * over notes and a button. Activation only registers a mount handler, which sets this view for the
 * mounted instance.
 */
const VIEW = {
  version: 1,
  root: {
    id: "root",
    type: "stack",
    gap: "md",
    children: [
      { id: "title", type: "heading", level: 2, text: "Quimbel Example Declarative Search View" },
      {
        id: "summary",
        type: "property-table",
        caption: "Status",
        rows: [{ id: "state", label: "State", value: "Ready", tone: "success" }],
      },
      {
        id: "results",
        type: "search",
        query: "",
        columns: ["title", "updated"],
        presentation: "table",
        pageSize: 100,
        includeBare: false,
        includeAssets: false,
      },
      { id: "refresh", type: "button", label: "Refresh", action: "refresh" },
    ],
  },
};

/**
 * The handler returns what onAction gives it, so the host receives that registration along with
 * the mount.
 */
export default function activate(api) {
  api.lifecycle.onMount(async ({ instanceId }) => {
    const { ui } = api.forLifecycle(instanceId);
    await ui.setView(VIEW);
    return ui.onAction(async () => {});
  });
}
