// @vitest-environment happy-dom
// @vitest-environment-options { "settings": { "handleDisabledFileLoadingAsSuccess": true } }
import { afterEach, expect, it, vi } from "vitest";
import type { FolderAccess } from "../../../shared/html-embed/folder-snapshot";
import { forgetFolderTrust, listTrustedFolders } from "./folder-trust";
import { renderHtmlView } from "./html-view";
import { inlineFolderAssets, resolveFolderRelativePath } from "./inline-folder-assets";

// Frames run in the window's own tests: this document can't load any.
vi.mock("../../../shared/html-embed/embed-document", async (original) => ({
  ...(await original<object>()),
  // A plain element is enough for the view to add its class to, place and remove. The rest of the
  // module stays real, so documents are still built and measured.
  createEmbedFrame: () => document.createElement("div"),
}));

const workspaceKey = "personal:vault";
const bytes = (text: string) => new TextEncoder().encode(text);
/**
 * atob gives one character for each byte, so the codes are turned back into bytes before they are
 * read as UTF-8.
 */
const text = (data: string) => new TextDecoder().decode(Uint8Array.from(atob(data), (char) => char.charCodeAt(0)));

// Trust lies in localStorage and would outlive a test. The listing is an array of its own, so
// forgetting folders while walking it skips none.
afterEach(() => {
  for (const folder of listTrustedFolders(workspaceKey)) forgetFolderTrust(workspaceKey, folder);
  document.body.replaceChildren();
});

// Seen from "a/b", "../c.png?x#y" loses its query and fragment and goes up one step to "a/c.png";
// "%20" becomes a space. Null stands for what must not resolve: a climb above the top, a hidden
// folder, a full URL, a path from the root, and "%E0", which is no complete UTF-8 sequence.
it.each([
  ["a/b", "../c.png?x#y", "a/c.png"],
  ["", "./d%20e.css", "d e.css"],
  ["a", "../../up.js", null],
  ["a", ".hidden/x.js", null],
  ["a", "https://x.org/a.js", null],
  ["a", "/root.js", null],
  ["a", "b%E0.js", null],
])("seen from %j, %j is %j", (folder, reference, path) => {
  expect(resolveFolderRelativePath(folder, reference)).toBe(path);
});

it("puts a folder's files into a page and keeps each in its place", () => {
  // The script and the style sheet both hold text that would end their own element too early if it
  // were copied in as it is.
  const files = new Map([
    ["js/app.js", bytes('const a = "</script><!--";')],
    ["css/site.css", bytes("b{background:url(../img/x.png)} /* </style> */")],
    ["img/x.png", bytes("PNG")],
  ]);
  const html = `<!doctype html><head><link rel="stylesheet" href="css/site.css" media="print"><script defer src="js/app.js" integrity="x"></script></head>
    <body><img src="img/x.png"><img src="gone.png"><script src="https://x.org/y.js"></script></body>`;
  const result = inlineFolderAssets({ html, files, htmlPath: "index.html" });
  // The script from the web isn't counted as unresolved; only the missing relative picture is.
  expect(result.unresolved).toEqual(["gone.png"]);
  const page = new DOMParser().parseFromString(result.html, "text/html");
  expect(page.querySelector("style")?.media).toBe("print");
  // In CSS "\3C " is an escaped "<", so the parser finds no closing tag inside the style.
  expect(result.html).toContain("\\3C /style> */");
  // An inline script ignores defer. To run after the page is parsed, the script has to move from
  // the head to the end of the body.
  const deferred = page.body.lastElementChild;
  expect(deferred?.localName).toBe("script");
  expect(deferred?.textContent).toBe('const a = "\\u003C/script>\\u003C!--";');
  expect(text(page.querySelector("img")!.src.split(",")[1]!)).toBe("PNG");
  expect(result.html).toContain('src="https://x.org/y.js"');
});

it("hands a page no notes that lie beside it, whatever it takes them for", () => {
  const secret = "Nobody knows";
  const names = ["Diary.md", "money.csv", "Sketch.excalidraw", "page.html"];
  // Every file holds the same words, so one search of the result shows a leak from whichever of
  // them.
  const files = new Map([...names, "a.js", "a.png"].map((name) => [name, bytes(secret)]));
  // Six ways to ask for one file: script, style sheet, icon, picture, poster and a URL in CSS.
  const uses = (name: string) =>
    `<script type="text/plain" src="${name}"></script><link rel="stylesheet" href="${name}"><link rel="icon" href="${name}">
    <img src="${name}"><video poster="${name}"></video><style>b{background:url(${name})}</style>`;
  const { html, withheld } = inlineFolderAssets({ html: names.map(uses).join(""), files, htmlPath: "index.html" });
  expect(html).not.toContain(secret);
  // A file put in as base64 would hide the words from the check before, so no data URL may appear
  // at all.
  expect(html).not.toContain("data:");
  // Each name is reported once, though the page asks for it six times.
  expect([...withheld].sort()).toEqual([...names].sort());
  // Nor one kind for another: no picture is read as a text.
  const mixed = `<script src="a.png"></script><img src="a.js">`;
  expect(inlineFolderAssets({ html: mixed, files, htmlPath: "index.html" }).withheld).toEqual(["a.png", "a.js"]);
});

it("runs a page with its folder's files only as long as none of them changes", async () => {
  // The accessors below read this record at each call, so a file added later shows up in the next
  // fingerprint.
  const files: Record<string, string> = { "site/index.html": "<script src=a.js></script>", "site/a.js": "run()" };
  const folderAccess: FolderAccess = {
    listChildren: async () => ({
      children: [],
      files: Object.keys(files).map((path) => ({ path, name: path.slice(5) })),
    }),
    readBytes: async (path) => bytes(files[path]!),
  };
  const show = async (workspaceKind = "personal") => {
    const container = document.createElement("div");
    document.body.append(container);
    const onReload = vi.fn();
    // A spy, because whether it is called tells where the page came from: a trusted page is taken
    // from the snapshot, not from here.
    const readBytes = vi.fn(async () => bytes(files["site/index.html"]!));
    const vault = { workspaceKind, workspaceKey, folderAccess };
    await renderHtmlView(container, { path: "site/index.html", ...vault, readBytes, onReload });
    return { container, onReload, readBytes };
  };

  const first = await show();
  const trust = first.container.querySelector<HTMLButtonElement>(".file-preview-html-trust")!;
  expect(trust.textContent).toBe("Trust this folder…");
  trust.click();
  // The dialog opens only after asynchronous work, so the button is looked for until it is there.
  const confirm = await vi.waitFor(() => {
    const button = [...document.querySelectorAll("button")].find((item) => item.textContent === "Trust folder");
    expect(button).toBeDefined();
    return button!;
  });
  confirm.click();
  // The view doesn't redraw itself after trust is given; it asks its owner to, which the next call
  // of show stands for.
  await vi.waitFor(() => expect(first.onReload).toHaveBeenCalled());

  const trusted = await show();
  expect(trusted.container.textContent).toContain("Stop trusting");
  expect(trusted.readBytes).not.toHaveBeenCalled();

  // A page that already runs stays as it is. The fingerprint is compared only when the view is
  // rendered, so the new file counts from the next one on.
  files["site/b.js"] = "new()";
  expect(trusted.container.querySelector(".file-preview-html-frame")).not.toBeNull();
  const changed = await show();
  expect(changed.container.textContent).toContain("The folder has changed since you trusted it");
  expect(changed.container.textContent).toContain("Review and trust…");

  // The folder is still on record under the same key, yet the kind of workspace alone keeps the
  // page from running or being read.
  const shared = await show("shared-workspace");
  expect(shared.container.querySelector(".file-preview-html-frame")).toBeNull();
  expect(shared.readBytes).not.toHaveBeenCalled();
});
