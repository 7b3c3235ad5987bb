// @vitest-environment happy-dom
import { afterEach, describe, expect, it, vi } from "vitest";
import { PLUGIN_RESOURCES_PATH } from "../../../shared/bridge/plugin-resources";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import type { PluginSnapshotLease } from "../contracts/inventory";
import { NativePluginSnapshotLoader } from "./native-loader";
import type { PluginResourceAdapter } from "./resource-adapter";
import { verifyPluginSnapshot } from "./snapshot-check";
import { openPackages, packageFiles } from "./test-packages";

// Clears the data layer that is installed for the whole module, so that one test's layer is not
// seen by the next.
afterEach(() => installActiveDataLayer(null));

/**
 * Decoding undefined gives an empty text, so a sheet that was not served fails as a text that
 * differs.
 */
const text = (bytes: Uint8Array | undefined) => new TextDecoder().decode(bytes);
/**
 * Selectors in the sheets below start with this; its "hello" has to be the id under which
 * openLoader makes the package.
 */
const root = '[data-quimbel-plugin-root="hello"]';

/** An approved package of these files, and a loader whose files are served by a map. */
async function openLoader(files: Readonly<Record<string, string>> = {}, changes: object = {}) {
  // The given files come after the empty entry and may replace it. The entry can be empty because
  // importModule is faked and never reads it.
  const { manager } = await openPackages({ hello: packageFiles({ "main.js": "", ...files }, changes) });
  await manager.discover();
  await manager.setEnabled("hello", true);
  await manager.approve("hello");
  const served = new Map<string, { readonly mediaType: string; readonly bytes: Uint8Array }>();
  // Goes into each address, so the same path served twice gets two: main.js is at 1/main.js first
  // and at 2/main.js when it is served next.
  let addresses = 0;
  const adapter: PluginResourceAdapter = {
    async materialize({ path, bytes, mediaType }) {
      addresses += 1;
      const url = `${PLUGIN_RESOURCES_PATH}${addresses}/${path}`;
      served.set(url, { mediaType, bytes });
      return url;
    },
    readBytes: async (url) => served.get(url)?.bytes ?? null,
    remove: async (url) => void served.delete(url),
  };
  // Makes a new activate function at each call, by which a test can tell two evaluations from one.
  const importModule = vi.fn(async (_url: string): Promise<unknown> => ({ activate: () => undefined }));
  const reportDiagnostic = vi.fn();
  // Nothing is fetched for a head that stands in no document.
  const page = { createElement: document.createElement.bind(document), head: document.createElement("head") };
  const native = new NativePluginSnapshotLoader({ adapter, importModule, reportDiagnostic, document: page });
  const loader = {
    async load(given: PluginSnapshotLease) {
      const code = await native.prepare(await verifyPluginSnapshot(given));
      // The entry's address is given back even when loading fails. What is left in the served map
      // afterwards belongs to the package's style sheets and assets.
      return code.load().finally(() => code.release());
    },
  };
  const links = () => [...page.head.querySelectorAll("link")].map(({ dataset, rel }) => [rel, { ...dataset }]);
  const lease = (await manager.acquireValidatedSnapshot("hello"))!;
  return { loader, lease, served, adapter, importModule, reportDiagnostic, links };
}

describe("the code of a package", () => {
  it("is evaluated once, and again only after it failed", async () => {
    const { loader, lease, served, importModule } = await openLoader();
    // Only the first import fails. importEntry then forgets the digest, so a later load may import
    // again instead of getting the same rejection.
    importModule.mockRejectedValueOnce(new Error("no"));
    await expect(loader.load(lease)).rejects.toThrow("no");
    // Both loads may have prepared an address before either imports. Looking in the loader's map
    // and putting the import there happen without an await between, so the second load finds the
    // promise of the first.
    const [first, second] = await Promise.all([loader.load(lease), loader.load(lease)]);
    expect([first.digest, first.module, served.size]).toEqual([lease.digest, second.module, 0]);
    // Three loads make two imports: the failed one at address 1, and one at address 2 that the
    // parallel pair shares.
    expect(importModule.mock.calls).toEqual([["/plugin-resources/1/main.js"], ["/plugin-resources/2/main.js"]]);
  });

  it("may stand in a default export", async () => {
    const { loader, lease, importModule } = await openLoader();
    const activate = () => undefined;
    // The namespace itself has no activate function, which sends importEntry to its default
    // export.
    importModule.mockResolvedValue({ default: { activate } });
    expect((await loader.load(lease)).module.activate).toBe(activate);
  });

  // Each row replaces some fields of a valid lease, and its second column is the end of the
  // expected error code. The rewritten manifest means the same but is indented differently, so it
  // is the bytes that count.
  it.each<[string, string, (lease: PluginSnapshotLease) => Partial<PluginSnapshotLease>]>([
    ["another file", "payload-mismatch", ({ paths }) => ({ paths: [...paths, "more.js"] })],
    ["a file less", "payload-mismatch", ({ paths }) => ({ paths: paths.slice(1) })],
    [
      "a changed file",
      "corrupt",
      ({ readFile }) => ({ readFile: async (path) => (path === "main.js" ? bytes : readFile(path)) }),
    ],
    [
      "a manifest written otherwise",
      "corrupt",
      ({ manifest }) => ({ getFile: () => new TextEncoder().encode(JSON.stringify(manifest, null, 2)) }),
    ],
    ["the digest of another package", "corrupt", () => ({ digest: `sha256:${"0".repeat(64)}` })],
    ["another owner", "plugin-mismatch", () => ({ pluginId: "other" })],
  ])("is refused with %s", async (_, problem, change) => {
    const { loader, lease, importModule } = await openLoader();
    const loading = loader.load({ ...lease, ...change(lease) });
    await expect(loading).rejects.toMatchObject({ code: `plugin.snapshot-${problem}` });
    // The check is awaited before prepare is called, so a refused package gets neither an address
    // nor an evaluation.
    expect(importModule).not.toHaveBeenCalled();
  });
  // The table above can name this constant before its declaration because readFile runs only with
  // the tests, when the whole describe body has been run.
  const bytes = new Uint8Array([1]);

  it("is refused when other bytes are served", async () => {
    const { loader, lease, served, adapter, importModule } = await openLoader();
    // The loader keeps this very adapter object, so a method replaced here takes effect although
    // the loader exists already. The entry is empty, and one byte comes back instead.
    adapter.readBytes = async () => bytes;
    await expect(loader.load(lease)).rejects.toMatchObject({ code: "plugin.resource-corrupt" });
    // The wrong bytes are still in place, yet the error is now about the address: that is judged
    // first.
    adapter.materialize = async () => "data:text/javascript,";
    await expect(loader.load(lease)).rejects.toMatchObject({ code: "plugin.platform-loader-unsafe-url" });
    // When prepare rejects there is nothing to call release on, so the address of the first try
    // must have been taken back while serving it.
    expect([served.size, importModule.mock.calls]).toEqual([0, []]);
  });
});

describe("the style sheets of a package", () => {
  // The sheet lies in look/, so img/a.svg in it means look/img/a.svg, while b.png is one folder
  // up. Both are declared as assets.
  const withStyles = (css: string) =>
    openLoader(
      { "look/main.css": css, "look/img/a.svg": "<svg/>", "b.png": "b" },
      { styles: ["look/main.css"], assets: ["look/img/a.svg", "b.png"] },
    );

  it("get the addresses of its files, and apply when they are asked for", async () => {
    // Has a plain reference and one in capitals with quotes and spaces, and the root both bare and
    // inside :where within a media rule.
    const css = `${root} { background: url(img/a.svg), URL( 'img/a.svg' ) } @media print { :where(${root}) p {} }`;
    const { loader, lease, served, reportDiagnostic, links } = await withStyles(css);
    const { resources } = await loader.load(lease);
    const picture = await resources.packageAssets.getUrl("look/img/a.svg");
    const sheet = [...served.values()].find(({ mediaType }) => mediaType === "text/css; charset=utf-8");
    // Both spellings become the same quoted address, and the rest of the sheet stays as it was
    // written.
    expect(text(sheet?.bytes)).toBe(
      `${root} { background: url("${picture}"), url("${picture}") } @media print { :where(${root}) p {} }`,
    );
    // The two are the sheet and the picture. The entry's address is gone again, and b.png, though
    // declared, gets none before somebody asks for it.
    expect([served.size, served.get(picture)?.mediaType, reportDiagnostic.mock.calls]).toEqual([
      2,
      "image/svg+xml",
      [],
    ]);
    // The file is in the package, but being there is not enough: it isn't among the declared
    // assets.
    await expect(resources.packageAssets.getUrl("main.js")).rejects.toMatchObject({
      code: "plugin.package-asset-undeclared",
    });

    const styles = resources.createStyleHandle({ mode: "preview" });
    expect(links()).toEqual([]);
    styles.commit();
    // A second commit must not add a second link.
    styles.commit();
    const path = "look/main.css";
    expect(links()).toEqual([["stylesheet", { quimbelPluginStyle: "hello", quimbelPluginStylePath: path }]]);
    resources.dispose();
    // The addresses are removed asynchronously, hence the waiting.
    await vi.waitFor(() => expect([links(), served.size]).toEqual([[], 0]));
    // A handle that outlives its resources must not bring the sheet back.
    styles.commit();
    expect(links()).toEqual([]);
    await expect(resources.packageAssets.getUrl("b.png")).rejects.toMatchObject({ code: "scope.disposed" });
  });

  it("may reach beyond its own views, which its author is told once", async () => {
    // The root stands only inside a comment and so scopes nothing. Two rules reach beyond the
    // views, yet there is one diagnostic, and the package still loads.
    const { loader, lease, reportDiagnostic } = await withStyles(`/* ${root} { */ body {} p {}`);
    (await loader.load(lease)).resources.dispose();
    expect(reportDiagnostic.mock.calls).toMatchObject([[{ code: "plugin.css-unscoped-selector" }]]);
  });

  // Being declared doesn't help a reference written in a refused way: ../b.png climbs out of
  // look/, and \61 is the CSS escape for "a", which would make it img/a.svg. Only img/c.svg is
  // refused because no such asset is declared.
  it.each([
    ["url(../b.png)", "url-traversal"],
    ["url(/b.png)", "url-unsupported"],
    ["url(https://example.com/a.png)", "url-unsupported"],
    ["url('data:image/png;base64,')", "url-unsupported"],
    ["url(img/c.svg)", "url-undeclared"],
    ["url(img/a.svg", "url-unsupported"],
    ["url(img/\\61.svg)", "url-unsupported"],
  ])("may not name %s", async (reference, problem) => {
    // A good reference comes first, so the picture may already have an address when the bad one is
    // met. That address has to go too.
    const { loader, lease, served } = await withStyles(`${root} { background: url(img/a.svg), ${reference} }`);
    await expect(loader.load(lease)).rejects.toMatchObject({ code: `plugin.css-${problem}` });
    await vi.waitFor(() => expect(served.size).toBe(0));
  });
});
