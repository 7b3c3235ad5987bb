// @vitest-environment happy-dom
import { describe, expect, it } from "vitest";
import { encodeText } from "../../../shared/encode-text";
import { packageOf } from "../../records/plugin-api/test-manifest";
import { buildSandboxBootstrapDocument, sandboxMediaType, sandboxScriptHash } from "./page-document";
import { rewriteSandboxStylesheet } from "./page-rules";

/**
 * Builds from a package held in memory. The runtime has to be "sandboxed-page", or the builder
 * refuses the snapshot before it reads the entry.
 */
async function build(html: string, files: Readonly<Record<string, string>> = {}) {
  const all = { "index.html": html, ...files };
  const manifest = packageOf(all, { runtime: "sandboxed-page" });
  // The planner decodes files itself, so they go in as bytes, as in a real snapshot.
  const bytes = new Map(Object.entries(all).map(([path, text]) => [path, encodeText(text)]));
  const snapshot = { pluginId: "hello", digest: `sha256:${"0".repeat(64)}`, manifest, files: bytes };
  // A fixed nonce replaces the random default, so that the test can look for it in the document.
  return buildSandboxBootstrapDocument(snapshot, { bootstrapNonce: "bootstrap-1" });
}

describe("the page of a plug-in", () => {
  it("runs its own scripts alone, in their order", async () => {
    // The script stands between two elements, which shows that it is taken out of the body without
    // disturbing its neighbours.
    const { csp, plan, srcdoc } = await build('<h1 id="a">Hi</h1><script src="main.js"></script><img src="a.png">', {
      "main.js": "run()",
      "a.png": "",
    });
    // The second script is not the plug-in's: the planner adds it at the end to report that the
    // page has loaded.
    expect(plan.scripts.map(({ source }) => source)).toEqual(["run()", expect.stringContaining("loaded")]);
    expect(csp).toContain(await sandboxScriptHash("run()"));
    expect(csp).toContain("connect-src 'none'");
    expect(srcdoc).toContain('data-quimbel-bootstrap-nonce="bootstrap-1"');
    // No node is left where the script was, and the image holds a package path, which the
    // bootstrap later turns into an address.
    expect(plan.body).toMatchObject([
      { name: "h1", attributes: [["id", "a"]], children: ["Hi"] },
      { name: "img", attributes: [["src", { path: "a.png" }]] },
    ]);
  });

  // Each row pairs a piece of markup with the end of its error code. The codes that begin with
  // "entry." carry the prefix that the planner hands to the resolver of addresses.
  it.each([
    ['<b onclick="x()">', "entry-event-handler"],
    ['<b style="color: red">', "entry-attribute-unsupported"],
    ['<b data-quimbel-x="">', "entry-attribute-unsupported"],
    ['<a href="https://example.com">', "entry-url-unsupported"],
    ["<object></object>", "entry-element-unsupported"],
    ['<script type="text/babel"></script>', "script-type-unsupported"],
    ["<script>//# sourceMappingURL=a.map</script>", "script-source-map"],
    ['<script src="https://example.com/a.js"></script>', "entry.url-traversal"],
    ['<img src="../a.png">', "entry.url-traversal"],
    ['<img src="b.png">', "entry.url-undeclared"],
    ['<style>@import "a.css";</style>', "css-unsupported"],
  ])("holds nothing that its cage lacks: %s", async (html, code) => {
    // Planning comes before hashing, so the refusal arrives as a rejection of the whole build.
    await expect(build(html)).rejects.toMatchObject({ code: `plugin.sandbox.${code}` });
  });

  it("names the files of a style sheet by tokens", () => {
    // Declared paths start at the root of the package, while the sheet names its image relative to
    // its own folder: "img/a.png" in "styles/site.css" is "styles/img/a.png".
    const declared = new Set(["styles/img/a.png"]);
    const rewrite = (css: string) => rewriteSandboxStylesheet(css, "styles/site.css", declared, "t");
    expect(rewrite("b { background: url( 'img/a.png' ) }")).toEqual({
      text: 'b { background: url("t-css-0") }',
      replacements: [{ token: "t-css-0", path: "styles/img/a.png" }],
    });
    // This sheet already contains the text of the first token. The bootstrap replaces every
    // occurrence of a token, so it would change the comment as well, and the rewrite throws
    // instead.
    expect(() => rewrite("/* t-css-0 */ b { background: url(img/a.png) }")).toThrow("reconstructed safely");
    // Case does not matter for an extension. A name without a dot is looked up whole, and "a.b/c"
    // is looked up as "b/c", so both get the general type.
    expect(["a.WOFF2", "a", "a.b/c"].map(sandboxMediaType)).toEqual([
      ...["font/woff2", "application/octet-stream", "application/octet-stream"],
    ]);
  });
});
