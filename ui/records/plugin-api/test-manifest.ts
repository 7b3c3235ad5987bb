/*
 * Builds sample manifests, from a minimal one to one that fills nearly every kind of declaration.
 * The others all start from `nativeManifest`, and `changes` is spread last, so it replaces whole
 * top-level members and merges nothing within them. `nativeManifest`, `liveManifest` and
 * `fullManifest` give plain values that nobody has validated, so a caller can make them wrong on
 * purpose. `packageOf` and `validLiveManifest` pass theirs through `assertPluginManifestV2` and
 * give typed manifests.
 */
import { contentRevision } from "../../../shared/json/digest";
import { assertPluginManifestV2, type LiveManifest, type PackagedManifest } from "./manifest";

type Members = Readonly<Record<string, unknown>>;

/** The manifest of a small native package, as its author writes it. */
export function nativeManifest(changes: Members = {}): Record<string, unknown> {
  // Made anew on each call, so one caller can alter the result without touching another's. The
  // digest is that of an empty `main.js`; a different entry or content needs a new `integrity` in
  // `changes` as well.
  return {
    id: "hello",
    name: "Hello",
    version: "1.0.0",
    apiVersion: "^1.0",
    runtime: "native",
    platforms: ["desktop"],
    permissions: [],
    contributes: { views: [{ id: "panel", title: "Panel" }] },
    entry: "main.js",
    integrity: { "main.js": contentRevision("") },
    ...changes,
  };
}

export function liveManifest(changes: Members = {}): Record<string, unknown> {
  // Takes `entry` and `integrity` out just to leave them behind, as a live manifest here names no
  // files. `changes` can still put them back.
  const { entry: _entry, integrity: _integrity, ...manifest } = nativeManifest();
  return { ...manifest, runtime: "live-sandboxed", ...changes };
}

/** A package of these files; the first is its entry. */
export function packageOf(
  files: Readonly<Record<string, string | Uint8Array>>,
  changes: Members = {},
): PackagedManifest {
  // Objects list their names in the order written, except that names like "1" come first, so such
  // a name would become the entry wherever it stands.
  const [entry, ...assets] = Object.keys(files);
  const integrity = Object.fromEntries(Object.entries(files).map(([path, bytes]) => [path, contentRevision(bytes)]));
  // Every file after the first is declared as an asset: `main.js` and `logo.svg` give the assets
  // `["logo.svg"]`. With one file the member is left out rather than empty. To declare a
  // stylesheet, pass both `styles` and `assets` in `changes`.
  const manifest = nativeManifest({ entry, ...(assets.length > 0 && { assets }), integrity, ...changes });
  return assertPluginManifestV2(manifest) as PackagedManifest;
}

export function validLiveManifest(changes: Members = {}): LiveManifest {
  return assertPluginManifestV2(liveManifest(changes)) as LiveManifest;
}

/**
 * Has one property for each type, with defaults that keep their own bounds: "list" is in the enum,
 * and its 4 characters lie between 1 and 9. Both the Markdown block and the editor extension below
 * point to this one object, so changing it through either changes it for later calls too.
 */
const config = {
  version: 1,
  type: "object",
  properties: {
    compact: { type: "boolean", title: "Compact", description: "Less space", default: true },
    rows: { type: "integer", title: "Rows", description: "", default: 5, minimum: 1, maximum: 9 },
    ratio: { type: "number", title: "Ratio", description: "", default: 0.5, minimum: 0, maximum: 1 },
    look: {
      ...{ type: "string", title: "Look", description: "", default: "list" },
      ...{ enum: ["list", "grid"], minLength: 1, maxLength: 9 },
    },
  },
  additionalProperties: false,
  required: ["look"],
};

/** A native manifest with everything that one can declare, each member filled. */
export function fullManifest(): Record<string, unknown> {
  // Spread into the block, the note action and the file viewer. Its three permissions also stand
  // in the manifest's own list.
  const code = { runtime: "native", permissions: ["ui.note.action", "ui.file.viewer", "assets.read"] };
  // `main.js` is the entry taken over from `nativeManifest`; the other three are named under
  // `styles`, `assets` and `editorExtensionBuild`. A file added here should be named there too, as
  // `integrity` is made from this list.
  const files = ["main.js", "main.css", "logo.svg", "proof.json"];
  // Many parts refer to each other by name, so rename them together: the navigation item opens the
  // view "panel", a trigger runs the command "greet", and other triggers read the settings "home",
  // "every" and "file", while the second network entry reads "server". The default of "every" fits
  // its step, as 15 is 5 plus two steps of 5. The key "constructor" is also a member that every
  // plain object inherits, which shows up lookups that don't ask for own members. The first origin
  // has capitals, a default port and a closing slash, so it differs from its normalized form.
  return nativeManifest({
    description: "Says hello",
    permissions: [
      ...["notes.read", "assets.read", "secrets.use", "network.request", "jobs.schedule", "ui.editor.extension"],
      ...["ui.note.action", "ui.file.viewer"],
    ],
    contributes: {
      views: [{ id: "panel", title: "Panel", icon: "hand" }],
      commands: [{ id: "greet", title: "Greet", icon: "hand" }],
      navigationItems: [{ id: "open-panel", title: "Panel", icon: "hand", view: "panel" }],
      searchPresentations: [{ id: "cards", title: "Cards", icon: "hand" }],
      markdownBlocks: [
        { id: "block", title: "Block", ...code, rendererMode: "native-imperative", configSchema: config },
      ],
      editorExtensions: [
        {
          id: "marks",
          title: "Marks",
          hostApiVersion: "1.0.0",
          appliesTo: { modes: ["edit", "read"], noteTypes: ["journal"] },
          priority: { tier: "normal", order: 0 },
          configSchema: config,
        },
      ],
      noteActions: [
        {
          ...{ id: "share", title: "Share", icon: "hand", ...code, surfaces: ["editor", "search"] },
          appliesTo: { noteTypes: ["task"], allTags: ["a"], anyTags: ["b"], requiredProperties: ["due"] },
        },
      ],
      fileViewers: [
        {
          ...{ id: "viewer", title: "Viewer", icon: "hand", ...code, rendererMode: "native-imperative" },
          ...{ extensions: ["pdf"], mediaTypes: ["application/pdf"], maxBytes: 1024, content: "bytes" },
        },
      ],
      settings: {
        sections: [
          {
            id: "general",
            title: "General",
            fields: [
              { key: "home", type: "note", title: "Home", storage: "synced" },
              { key: "every", type: "number", title: "Every", storage: "local", min: 5, step: 5, default: 15 },
              { key: "file", type: "asset", title: "File", storage: "local" },
              { key: "server", type: "url", title: "Server", storage: "synced" },
              { key: "token", type: "secret", title: "Token", storage: "encrypted-secret", sensitiveName: true },
              {
                ...{
                  key: "mode",
                  type: "select",
                  title: "Mode",
                  description: "How",
                  required: true,
                  storage: "synced",
                },
                ...{ options: [{ value: "fast", title: "Fast" }], default: "fast" },
              },
              {
                ...{ key: "constructor", type: "text", title: "Name", storage: "synced", placeholder: "Ada" },
                ...{ minLength: 1, maxLength: 9 },
              },
            ],
          },
        ],
      },
      jobs: [
        {
          id: "fetch",
          title: "Fetch",
          triggers: [
            { type: "startup" },
            { type: "vault-change", noteSetting: "home" },
            { type: "interval-while-active", minutes: 5 },
            { type: "interval-while-active", minutesSetting: "every" },
            { type: "command", command: "greet" },
            { type: "asset-change", pathSetting: "file" },
          ],
          concurrency: "skip-if-running",
        },
      ],
    },
    network: [
      { id: "api", origin: "https://API.example.com:443/" },
      { id: "own", originSetting: "server", requireHttps: true },
    ],
    styles: ["main.css"],
    assets: ["logo.svg"],
    editorExtensionBuild: { proofVersion: 1, path: "proof.json" },
    integrity: Object.fromEntries(files.map((path) => [path, contentRevision("")])),
  });
}
