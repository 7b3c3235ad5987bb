// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { PageParams } from "../../ui/records/workspace/layout";
import { providePluginFileViewers } from "../../ui/viewers/plugin-file-viewers";
import { FilePreviewPage, type FilePreviewVault } from "./file-preview-page";
import { normalizePreviewPath } from "./preview-params";

const bytes = (text: string) => new TextEncoder().encode(text);

/** A page on files in memory, whose reads answer when the test lets them. */
function openPage(initialParams: PageParams, files: Readonly<Record<string, Uint8Array | number>>) {
  const container = document.createElement("div");
  document.body.append(container);
  // Each read waits here until the test calls its answer, so a test chooses which of several
  // finishes first.
  const reads: { path: string; answer: () => void }[] = [];
  let navigate: (params: PageParams) => void = () => {};
  let change = () => {};
  const vault: FilePreviewVault = {
    data: {} as FilePreviewVault["data"],
    kind: "personal",
    workspaceKey: "personal:",
    // A number in files stands for a size without contents, so a 300 MiB film costs no memory. A
    // path with no entry gives null, which is how a file is gone.
    stat: async (path) => {
      const file = files[path];
      return file === undefined ? null : { kind: "file", size: typeof file === "number" ? file : file.length };
    },
    // The bytes are looked up when answer is called, not when the read begins, so an edit to files
    // in between would be what the page gets.
    read: (path) => new Promise((resolve) => reads.push({ path, answer: () => resolve(files[path] as Uint8Array) })),
    listFolder: async () => ({ children: [], files: [] }),
    onFileChange: (_path, listener) => {
      change = listener;
      return () => {};
    },
  };
  const ctx = {
    initialParams,
    navigate: vi.fn(),
    keepNav: vi.fn(),
    setTitle: vi.fn(),
    setContext: vi.fn(),
    onNavigate: (listener: typeof navigate) => {
      navigate = listener;
      return () => {};
    },
  };
  const page = new FilePreviewPage(container, ctx, () => vault);
  const rendered = page.render();
  return {
    page,
    rendered,
    container,
    reads,
    ctx,
    // The wrappers look the variable up at each call. Handing out navigate itself would fix it to
    // whatever it held at this moment, perhaps the no-op.
    navigate: (params: PageParams) => navigate(params),
    change: () => change(),
  };
}

beforeEach(() => {
  localStorage.clear();
});
afterEach(() => document.body.replaceChildren());

// Leading slashes are stripped before backslashes are turned, so /notes/a.txt loses its first
// slash while \a.txt ends up with one. A value that is no string reads as the empty path.
it.each([
  ["/notes/a.txt", "notes/a.txt"],
  ["dir\\a.txt", "dir/a.txt"],
  ["\\a.txt", "/a.txt"],
  [undefined, ""],
])("reads the path %j as %j", (given, path) => {
  expect(normalizePreviewPath(given)).toBe(path);
});

it.each([
  ["old.ppt", 10, "external-open", "Save a copy to open it in another app."],
  ["film.mp4", 300 * 1024 ** 2, null, "This file is 300.0 MiB, over the 256.0 MiB limit for the video viewer."],
  ["run.exe", 10, null, "Quimbel doesn't open programs"],
  ["dump.bin2", 20 * 1024 ** 2, null, "Quimbel can't show .bin2 files."],
  ["gone.txt", undefined, null, "isn't in the vault any more"],
])("says why it doesn't show %s", async (path, size, _viewer, text) => {
  const { rendered, container, reads } = openPage({ path }, size === undefined ? {} : { [path]: size });
  await rendered;
  expect(container.textContent).toContain(text);
  // The name and the answer from stat settle these cases, so no contents are asked for. This also
  // keeps the numbers from being handed out as bytes.
  expect(reads).toEqual([]);
});

it("drops what was read of a file that is no longer wanted", async () => {
  const opened = openPage({ path: "a.txt" }, { "a.txt": bytes("first"), "b.txt": bytes("second") });
  await vi.waitFor(() => expect(opened.reads).toHaveLength(1));
  opened.navigate({ path: "b.txt" });
  await vi.waitFor(() => expect(opened.reads).toHaveLength(2));
  opened.reads[1]!.answer();
  await vi.waitFor(() => expect(opened.container.textContent).toContain("second"));
  // The older read answers last. Waiting for the first render to end gives its bytes the chance to
  // show, without which the check below could pass too early.
  opened.reads[0]!.answer();
  await opened.rendered;
  expect(opened.container.textContent).not.toContain("first");
  expect(opened.page.getViewerDecision()).toMatchObject({ path: "b.txt", viewerId: "text" });
});

it("keeps showing a file that has changed or is gone, and says which", async () => {
  const files: Record<string, Uint8Array> = { "a.txt": bytes("first") };
  const { page, rendered, container, reads, change } = openPage({ path: "a.txt" }, files);
  await vi.waitFor(() => expect(reads).toHaveLength(1));
  reads[0]!.answer();
  await rendered;
  const notice = () => container.querySelector(".file-preview-changed")?.textContent;
  delete files["a.txt"];
  change();
  await vi.waitFor(() => expect(notice()).toBe("This file isn't in the vault any more."));
  // Five bytes become six. No second read is answered in this test, so the notice has to come
  // without new contents.
  files["a.txt"] = bytes("second");
  change();
  await vi.waitFor(() => expect(notice()).toBe("This file has changed.Show changes"));
  expect(container.textContent).toContain("first");
  // What is shown is what there is: it may only have come from another place.
  files["a.txt"] = bytes("first");
  change();
  await vi.waitFor(() => expect(notice()).toBeUndefined());
  await page.destroy();
});

it("stops loading when it is told to", async () => {
  const { container, reads, rendered } = openPage({ path: "a.txt" }, { "a.txt": bytes("late") });
  await vi.waitFor(() => expect(reads).toHaveLength(1));
  container.querySelector<HTMLButtonElement>(".file-preview-loading button")!.click();
  // The bytes still arrive after the click, and must not replace the message.
  reads[0]!.answer();
  await rendered;
  const body = () => container.querySelector(".file-preview-body")!;
  expect(body().textContent).toBe("Loading was cancelled. Reopen this file to try again.Try again");
  // Trying again asks the vault anew, hence a second entry in reads, and doesn't use the bytes
  // that came late.
  body().querySelector("button")!.click();
  await vi.waitFor(() => expect(reads).toHaveLength(2));
  reads[1]!.answer();
  await vi.waitFor(() => expect(body().textContent).toContain("late"));
});

it("shows a file that comes back", async () => {
  const files: Record<string, Uint8Array> = {};
  const { rendered, container, reads, change } = openPage({ path: "a.txt" }, files);
  await rendered;
  files["a.txt"] = bytes("restored");
  // Nothing navigates here: the change alone makes the page load, after a first render that ended
  // without a file.
  change();
  await vi.waitFor(() => expect(reads).toHaveLength(1));
  reads[0]!.answer();
  await vi.waitFor(() => expect(container.textContent).toContain("restored"));
});

it("shows a plug-in's viewer with the state it had, and the built-in one when the plug-in is gone", async () => {
  const destroy = vi.fn();
  let invalidate = () => {};
  const withdraw = providePluginFileViewers({
    candidates: () => [{ id: "p:v", title: "Viewer" }],
    defaultFor: () => null,
    setDefault: () => {},
    async mount({ container, initialState, publishState, onInvalidated }) {
      container.textContent = `plug-in at ${JSON.stringify(initialState)}`;
      // Published while mount is still running, so the page has to take state before it holds the
      // viewer's handle. From here on row 2 replaces the row 1 it was opened with.
      publishState({ row: 2 });
      invalidate = onInvalidated;
      return { destroy };
    },
  });
  const params = { path: "a.txt", pluginViewerId: "p:v", pluginViewerState: { row: 1 } };
  const { page, rendered, container, reads, ctx, navigate } = openPage(params, { "a.txt": bytes("plain") });
  await rendered;
  expect(container.textContent).toContain('plug-in at {"row":1}');
  expect(page.getState()).toEqual({ pluginViewerId: "p:v", pluginViewerState: { row: 2 } });
  // A null state for the viewer already showing doesn't wipe the one it published.
  navigate({ path: "a.txt", pluginViewerId: "p:v", pluginViewerState: null });
  expect(page.getState()?.pluginViewerState).toEqual({ row: 2 });
  // The params named no selection, so it is filled in as explicit.
  const kept = { ...params, pluginViewerSelection: "explicit", pluginViewerState: { row: 2 } };
  await vi.waitFor(() => expect(ctx.keepNav).toHaveBeenCalledWith(kept));

  // The provider goes first, so that none is left to mount the viewer again once it is
  // invalidated. The read that follows is the first one, since the plug-in's view needed none.
  withdraw();
  invalidate();
  await vi.waitFor(() => expect(reads).toHaveLength(1));
  expect(destroy).toHaveBeenCalledOnce();
  reads[0]!.answer();
  await vi.waitFor(() => expect(container.textContent).toContain("plain"));
});
