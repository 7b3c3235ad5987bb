/** The file of a vault's Saved Views, with a single one at the top that has one view. */
export function savedViewsFile(name: string, query: string, view: object): string {
  const savedView = {
    kind: "saved-view",
    version: 1,
    id: "shown",
    name,
    parent: { kind: "folder", path: "" },
    config: { query, activeView: "v1", views: [{ id: "v1", name, ...view }] },
    defaultPresentationId: "v1",
    created: "2026-01-01T00:00:00.000Z",
    updated: "2026-01-01T00:00:00.000Z",
  };
  return JSON.stringify({ shown: savedView, __schema: 1 });
}
