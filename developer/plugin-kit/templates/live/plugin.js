/** What the panel shows, as plain data. The application draws it. */
const VIEW = {
  version: 1,
  root: {
    id: "root",
    type: "stack",
    gap: "md",
    children: [
      { id: "title", type: "heading", level: 2, text: "Quimbel Kit Live" },
      {
        id: "summary",
        type: "property-table",
        caption: "Status",
        rows: [{ id: "state", label: "State", value: "Ready", tone: "success" }],
      },
      { id: "refresh", type: "button", label: "Refresh", action: "refresh" },
    ],
  },
};

/** The application calls this once. All that the script reaches comes with `api`. */
export default function activate(api) {
  api.lifecycle.onMount(async ({ instanceId }) => {
    const { ui } = api.forLifecycle(instanceId);
    await ui.setView(VIEW);
    // It ends with the panel.
    return ui.onAction(async ({ action }) => {
      if (action !== "refresh") return;
      // The place to read again what the panel shows, and to publish it.
    });
  });
}
